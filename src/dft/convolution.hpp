// The transform of a long line as a convolution, for lengths that have no factors to cut them by.
//
// With the chirp c(j) = e^(-i pi j^2 / n), element k of a transform is c(k) times the sum of
// x[j] c(j) / c(k - j) over all j. Such a convolution of 3 m elements is three of m, if 3 doesn't
// divide m: part t adds up elements j, j + m and j + 2 m, each turned by t j thirds of a circle,
// and each of its results belongs to all three of them, turned back. One after the other, the parts
// need a third of the memory.
//
// A part's signal is a matrix. Its columns are transformed first and, once they are turned, its
// rows; there the filter takes effect, and all goes back the same way. So every row passes through
// the cache but once, and nothing has to be brought into another order.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <memory>
#include <new>

#include "core/dft/factors.hpp"
#include "core/dft/lines.hpp"
#include "core/dft/roots.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/simd.hpp"
#include "src/dft/passes.hpp"
#include "src/dft/work_memory.hpp"

namespace dod {

// Products and sums part by part: as a whole, numbers in single precision travel in pairs, which
// keeps the compiler from filling registers with several of them.
template <class R>
DOD_INLINED inline std::complex<R> product(const std::complex<R>& a, const std::complex<R>& b) {
  return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}
// The first summand is put where the others are added.
template <class First, class Y>
DOD_INLINED inline void add(First first, Y& to, const Y& x) {
  Real<Y>* const sums = reinterpret_cast<Real<Y>*>(&to);
  const Real<Y>* const parts = reinterpret_cast<const Real<Y>*>(&x);
  for (int i = 0; i < kParts<Y>; ++i) sums[i] = first ? parts[i] : sums[i] + parts[i];
}
template <class Y>
DOD_INLINED inline void set(Y& to, const Y& x) {
  add(std::true_type(), to, x);
}

template <class R>
class Convolution {
 public:
  using T = std::complex<R>;
  static constexpr int kThirds = 3;

  // Null when memory is short.
  static std::unique_ptr<const Convolution> make(int64_t n, int threads);

  int64_t size() const { return n_; }

  // Writes the first `results` elements of a forward transform. element(j, mirrored, factor)
  // returns element j of the line times a factor; the constant `mirrored` says whether it stands in
  // the second half. result(x) makes the caller's numbers, which the parts add up.
  template <class Element, class Result, class Y>
  int32_t run(int threads, R scale, int64_t results, Element element, Result result, Y* to) const;

 private:
  explicit Convolution(int64_t n) : n_(n) { choose_size(); }

  const int64_t n_;
  int64_t rows_, columns_, length_;
  PlanPointer row_plan_, column_plan_;
  // The first half of the chirp, which then runs backward.
  Buffer<T> chirp_;
  // What the rows are multiplied by: all those of the second part, which the third one mirrors, and
  // half of the first one's, which mirror each other.
  Buffer<T> filters_[2];
  // For element j of row k the turn is the root j k of the length: the product of one of the row's
  // starts and one of its first turns. With about as many of both the tables are the shortest.
  static constexpr int64_t kRun = 64;
  Buffer<T> turns_;
  mutable WorkMemory memory_;

  void choose_size();
  bool plan(int threads);

  // Where n is odd, every other c(j) has its sign changed, which makes up for that of another
  // 1 / c(k - j), or the chirp would repeat after n elements with the opposite sign.
  T chirp_element(int64_t j) const {
    return T(dod::chirp_element(n_ % 2 && j % 2 ? n_ - j : j, n_));
  }
  static T third(int64_t thirds) {
    return {R(kTurns<kThirds>.cosine[thirds % kThirds]),
            -R(kTurns<kThirds>.sine[thirds % kThirds])};
  }
  T filter_signal(int part, int64_t i) const;

  template <class Visit>
  DOD_INLINED void each_element(int part, Range share, int64_t end, Visit visit) const;

  int64_t turns_of_row() const { return kRun + (columns_ + kRun - 1) / kRun; }

  // ---- The steps of a part, each for a share of its columns, rows or elements

  template <class Element>
  void gather(int part, Range share, Element element, T* signal) const {
    run_on_processor([=, this](auto) DOD_INLINED {
      each_element(part, share, n_,
                   [=](int64_t i, int64_t j, auto first, auto mirrored, const T& factor)
                       DOD_INLINED { add(first, signal[i], element(j, mirrored, factor)); });
    });
  }
  int32_t transform_columns(Direction way, R scale, Range share, T* signal) const {
    T* const first = signal + share.start;
    return core::transform(*column_plan_, way, scale, share.length, {first, columns_, 1},
                           {first, columns_, 1});
  }
  // `turns` has room for those of a row, and keeps them for the way back.
  int32_t transform_row(int64_t row, T* x, T* turns) const;
  void filter_row(int part, int64_t row, T* x) const;
  int32_t transform_row_back(T* x, const T* turns) const;
  template <class Result, class Y>
  void deliver(int part, Range share, const T* signal, int64_t results, Result result,
               Y* to) const {
    run_on_processor([=, this](auto) DOD_INLINED {
      fixed(part == 0, [=, this](auto first) DOD_INLINED {
        this->each_element((kThirds - part) % kThirds, share, results,
                           [=](int64_t i, int64_t k, auto, auto, const T& factor) DOD_INLINED {
                             add(first, to[k], result(product(factor, signal[i])));
                           });
      });
    });
  }
};

// ---- Plans

template <class R>
void Convolution<R>::choose_size() {
  // Without the factor 3. Columns of a power of 2 would share few places in a cache.
  const auto next_size = [](int64_t least) {
    for (int64_t size = (least + 7) / 8 * 8;; size += 8) {
      int64_t rest = size;
      for (const int64_t prime : {2, 5, 7}) {
        while (rest % prime == 0) rest /= prime;
      }
      if (rest == 1) return size;
    }
  };
  // Near a square neither rows nor columns outgrow the caches much sooner than the others.
  const double least = double(2 * n_ - 1) / kThirds, side = std::sqrt(least);
  double best = 1e300;
  for (int64_t rows = next_size(int64_t(side / 1.5)); double(rows) < 1.5 * side;
       rows = next_size(rows + 1)) {
    const int64_t columns = next_size(int64_t(std::ceil(least / double(rows))));
    const double cost = double(rows * columns) * (cost_of_group(rows) + cost_of_group(columns));
    if (cost >= best) continue;
    best = cost;
    rows_ = rows;
    columns_ = columns;
  }
  length_ = rows_ * columns_;
}

// Element i of the signal that makes a part's filter.
template <class R>
std::complex<R> Convolution<R>::filter_signal(int part, int64_t i) const {
  T sum = 0;
  for (int64_t place = i - kThirds * length_; place < n_; place += length_) {
    const int64_t j = std::abs(place);
    if (j >= n_) continue;
    sum += times(third(part * (place + kThirds * length_)), std::conj(chirp_[std::min(j, n_ - j)]));
  }
  return sum;
}

template <class R>
std::unique_ptr<const Convolution<R>> Convolution<R>::make(int64_t n, int threads) {
  std::unique_ptr<Convolution> made(new (std::nothrow) Convolution(n));
  return made && made->plan(threads) ? std::move(made) : nullptr;
}

template <class R>
bool Convolution<R>::plan(int threads) {
  row_plan_ = plan_lines<R>(columns_);
  column_plan_ = plan_lines<R>(rows_);
  chirp_ = allocate<T>(n_ / 2 + 1);
  filters_[0] = allocate<T>((rows_ / 2 + 1) * columns_);
  filters_[1] = allocate<T>(length_);
  turns_ = allocate<T>(rows_ * turns_of_row());
  const Buffer<T> signal = allocate<T>(length_);
  for (const void* needed :
       {chirp_.get(), filters_[0].get(), filters_[1].get(), turns_.get(), signal.get()}) {
    if (!needed) return false;
  }
  if (!row_plan_ || !column_plan_) return false;
  Steps steps;
  run_team(threads, [&](Member me) {
    const Buffer<T> turns = allocate<T>(columns_);
    steps.take(me, [&]() -> int32_t {
      if (!turns) return DOD_DFT_NO_MEMORY;
      const Range elements = me.share(n_ / 2 + 1, 8), rows = me.share(rows_);
      for (int64_t j = elements.start; j < elements.end(); ++j) chirp_[j] = chirp_element(j);
      for (int64_t k = rows.start; k < rows.end(); ++k) {
        T* turn = turns_.get() + k * turns_of_row();
        for (int64_t j = 0; j < kRun; ++j) *turn++ = T(root(j * k % length_, length_));
        for (int64_t j = 0; j < columns_; j += kRun) *turn++ = T(root(j * k % length_, length_));
      }
      return 0;
    });
    for (const int part : {0, 1}) {
      steps.take(me, [&] {
        const Range mine = me.share(length_, 8);
        for (int64_t i = mine.start; i < mine.end(); ++i) signal[i] = filter_signal(part, i);
        return 0;
      });
      steps.take(me, [&] {
        return transform_columns(kForward, R(1) / R(kThirds * length_), me.share(columns_, 8),
                                 signal.get());
      });
      steps.take(me, [&]() -> int32_t {
        const Range rows = me.share(part == 0 ? rows_ / 2 + 1 : rows_);
        for (int64_t k = rows.start; k < rows.end(); ++k) {
          T* const row = signal.get() + k * columns_;
          if (transform_row(k, row, turns.get())) return DOD_DFT_NO_MEMORY;
          std::copy_n(row, columns_, filters_[part].get() + k * columns_);
        }
        return 0;
      });
    }
  });
  return steps.status() == 0;
}

// ---- Running

// Calls visit(i, j, first, mirrored, factor) for the elements j < end that meet at i of a part, the
// first one or others, and their turned chirp.
template <class R>
template <class Visit>
DOD_INLINED inline void Convolution<R>::each_element(int part, Range share, int64_t end,
                                                     Visit visit) const {
  // A block stays in the cache until all have met there.
  constexpr int64_t kBlock = 1536;
  T turns[kBlock + kThirds];
  for (int64_t i = 0; i < kBlock + kThirds; ++i) turns[i] = third(part * i);
  for (int64_t start = share.start; start < share.end(); start += kBlock) {
    const int64_t past = std::min(start + kBlock, share.end());
    for (int64_t before = 0; start + before < end; before += length_) {
      const int64_t middle = std::clamp(n_ / 2 + 1 - before, start, past);
      const int64_t last = std::clamp(end - before, middle, past);
      const T* const turn = turns + (start + before) % kThirds - start;
      const T *const chirp = chirp_.get() + before, *const mirrored = chirp_.get() + n_ - before;
      fixed(before == 0, [=](auto first) DOD_INLINED {
        for (int64_t i = start; i < middle; ++i) {
          visit(i, before + i, first, std::false_type(), product(turn[i], chirp[i]));
        }
        for (int64_t i = middle; i < last; ++i) {
          visit(i, before + i, first, std::true_type(), product(turn[i], mirrored[-i]));
        }
      });
    }
  }
}

template <class R>
int32_t Convolution<R>::transform_row(int64_t row, T* x, T* turns) const {
  run_on_processor([=, count = columns_, first = turns_.get() + row * turns_of_row()](auto)
                       DOD_INLINED {
                         for (int64_t start = 0; start < count; start += kRun) {
                           const T turn = first[kRun + start / kRun];
                           const int64_t end = std::min(kRun, count - start);
                           for (int64_t j = 0; j < end; ++j)
                             set(turns[start + j], product(turn, first[j]));
                         }
                         for (int64_t j = 0; j < count; ++j) set(x[j], product(x[j], turns[j]));
                       });
  return core::transform(*row_plan_, kForward, R(1), 1, {x, 1, 0}, {x, 1, 0});
}

template <class R>
int32_t Convolution<R>::transform_row_back(T* x, const T* turns) const {
  if (core::transform(*row_plan_, kBackward, R(1), 1, {x, 1, 0}, {x, 1, 0})) return 1;
  run_on_processor([=, count = columns_](auto) DOD_INLINED {
    for (int64_t j = 0; j < count; ++j) {
      set(x[j], product(x[j], T(turns[j].real(), -turns[j].imag())));
    }
  });
  return 0;
}

template <class R>
void Convolution<R>::filter_row(int part, int64_t row, T* x) const {
  const bool mirrored = part == 2 || (part == 0 && row > rows_ / 2);
  const int64_t source = mirrored && row > 0 ? rows_ - row : row;
  run_on_processor([=, count = columns_,
                    filter = filters_[part > 0].get() + source * columns_](auto) DOD_INLINED {
    if (!mirrored) {
      for (int64_t k = 0; k < count; ++k) set(x[k], product(x[k], filter[k]));
      return;
    }
    // Row 0 mirrors itself from its second element on.
    const T* const last = filter + count - (row > 0);
    x[0] = product(x[0], row > 0 ? *last : *filter);
    for (int64_t k = 1; k < count; ++k) set(x[k], product(x[k], last[-k]));
  });
}

template <class R>
template <class Element, class Result, class Y>
int32_t Convolution<R>::run(int threads, R scale, int64_t results, Element element, Result result,
                            Y* to) const {
  Buffer<char> memory = memory_.take(length_ * sizeof(T));
  if (!memory) return DOD_DFT_NO_MEMORY;
  T* const signal = reinterpret_cast<T*>(memory.get());
  Steps steps;
  run_team(threads, [&](Member me) {
    const Range mine = me.share(length_, 8), columns = me.share(columns_, 8);
    const Range rows = me.share(rows_);
    const Buffer<T> turns = allocate<T>(columns_);
    steps.take_last([&] { return turns ? 0 : DOD_DFT_NO_MEMORY; });
    for (int part = 0; part < kThirds; ++part) {
      steps.take(me, [&] {
        gather(part, mine, element, signal);
        return 0;
      });
      steps.take(me, [&] { return transform_columns(kForward, R(1), columns, signal); });
      steps.take(me, [&]() -> int32_t {
        for (int64_t k = rows.start; k < rows.end(); ++k) {
          T* const row = signal + k * columns_;
          if (transform_row(k, row, turns.get())) return DOD_DFT_NO_MEMORY;
          filter_row(part, k, row);
          if (transform_row_back(row, turns.get())) return DOD_DFT_NO_MEMORY;
        }
        return 0;
      });
      steps.take(me, [&] { return transform_columns(kBackward, scale, columns, signal); });
      steps.take_last([&] {
        deliver(part, mine, signal, results, result, to);
        return 0;
      });
    }
  });
  memory_.give_back(std::move(memory));
  return steps.status();
}

}  // namespace dod
