// Products with the Q of a factorization on all cores, for drivers that build on them.
#pragma once

#include <algorithm>
#include <array>

#include "src/blas/dot.hpp"
#include "src/lapack/reflectors.hpp"
#include "src/service/team.hpp"

namespace dod {

// Runs work(part) for each part of a number of them, on whichever member of a team is free. All
// members call this, between two meetings.
template <class Work>
void share_parts(Member me, int64_t parts, const Work& work) {
  for (int64_t part = me.index; part < parts; part = me.size + me.next_part()) work(part);
}

// The runs in which a team takes vectors through the blocks of reflectors: as long as a cache holds
// them, and as many for each member.
class Runs {
 public:
  static constexpr int64_t kLongest = 256;

  Runs(int64_t vectors, int threads)
      : vectors_(vectors),
        count_(std::min(vectors,
                        (vectors + kLongest * threads - 1) / (kLongest * threads) * threads)) {}

  int64_t count() const { return count_; }
  Range operator[](int64_t run) const { return balanced_range(vectors_, run, count_); }

 private:
  int64_t vectors_, count_;
};

// How many reflectors are applied at a time. With few vectors the products among the reflectors are
// most of the work, and narrow blocks need fewer of them.
inline int64_t block_width(int64_t usual, int64_t reflectors, int64_t vectors) {
  constexpr int64_t kFew = 64, kNarrow = 16;
  return std::min(vectors < kFew ? kNarrow : usual, reflectors);
}

// C = op(H) C or C op(H), where H is the product of all reflectors; width is the usual one of a
// block.
template <class T>
class ReflectorProduct {
 public:
  ReflectorProduct(const Reflectors<T>& h, Side side, Operation operation, const Matrix<T>& c,
                   int64_t width)
      : h_(h),
        side_(side),
        operation_(operation),
        c_(c),
        width_(block_width(width, h.count(), vectors())),
        threads_(threads_for(
            {.multiplications = 2. * double(h.order()) * double(h.count()) * double(vectors())})) {}

  // The elements of memory that run() needs.
  int64_t room() const { return width_ * (h_.count() + threads_ * run_length()); }

  // The same with matrices that lie elsewhere, on the threads that there is room for.
  ReflectorProduct moved(const T* stored, T* c) const {
    ReflectorProduct result = *this;
    result.h_.stored.data = stored;
    result.c_.data = c;
    return result;
  }

  void run(T* memory) const {
    if (side_ == Side::kLeft && c_.columns <= kFewColumns && h_.by_columns()) {
      return run_team(int(std::min<int64_t>(threads_, c_.columns)),
                      [&](Member me) { apply_to_few(c_.columns_of(me.share(c_.columns))); });
    }
    const ReflectorBlocks<T> blocks{h_, width_, memory};
    run_team(threads_, [&](Member me) {
      share_parts(me, blocks.count(), [&](int64_t block) { blocks.form_factor(block); });
      me.meet();
      T* const work = memory + width_ * (h_.count() + me.index * run_length());
      const Runs runs(vectors(), me.size);
      share_parts(me, runs.count(),
                  [&](int64_t run) { apply(blocks, vectors_of(side_, c_, runs[run]), work); });
    });
  }

  // The same on the calling thread and one by one, for which an element for each vector is enough:
  // the factor of a single reflector is its tau.
  void run_one_by_one(T* work) const { apply({h_, 1, const_cast<T*>(h_.tau)}, c_, work); }

 private:
  static constexpr int64_t kFewColumns = 10;  // more take less time with blocks of reflectors

  int64_t vectors() const { return count_vectors(side_, c_); }
  int64_t run_length() const { return std::min(Runs::kLongest, vectors()); }

  // Calls work(block) in the order in which that many blocks of reflectors meet C.
  template <class Work>
  void each_block(int64_t count, const Work& work) const {
    const bool ascending =
        (side_ == Side::kLeft) == ((operation_ != Operation::kPlain) == h_.forward());
    for (int64_t step = 0; step < count; ++step) work(ascending ? step : count - 1 - step);
  }

  void apply(const ReflectorBlocks<T>& blocks, const Matrix<T>& c, T* work) const {
    each_block(blocks.count(), [&](int64_t block) {
      blocks.apply(blocks.range(block), side_, operation_, c, work);
    });
  }

  // For few vectors the products among the reflectors would be most of the work. One by one they
  // need none, and the second pass over a reflector finds it in the cache.
  void apply_to_few(const Matrix<T>& c) const {
    const Conjugation<T> adjoined(operation_ != Operation::kPlain), conjugated(true);
    each_block(h_.count(), [&](int64_t j) {
      const Reflectors<T> h = h_.part({j, 1});
      const Matrix<T> touched = c.rows_of(h.touched({j, 1}));
      const Matrix<T> at_unit = touched.rows_of(h.units()), rest = touched.rows_of(h.rest());
      const T* const v = h.stored.at(h.rest().start, 0);
      std::array<T, kFewColumns> factors = {};  // at first C^H v
      if (c.columns == 1) {
        factors[0] = dot_on_one_thread(rest.rows, rest.data, v);
      } else {
        Kernels<T>::gemv(kAdjoint<T>, rest.rows, rest.columns, 1, rest.data, rest.ld, v, 1, 0,
                         factors.data(), 1);
      }
      for (int64_t i = 0; i < c.columns; ++i) {
        factors[i] = times(adjoined(*h.tau), at_unit(0, i) + conjugated(factors[i]));
        at_unit(0, i) -= factors[i];
      }
      if (c.columns == 1) {
        Kernels<T>::axpy(rest.rows, -factors[0], v, 1, rest.data, 1);
      } else {
        Kernels<T>::geru(rest.rows, rest.columns, -1, v, 1, factors.data(), 1, rest.data, rest.ld);
      }
    });
  }

  Reflectors<T> h_;
  Side side_;
  Operation operation_;
  Matrix<T> c_;
  int64_t width_;
  int threads_;
};

}  // namespace dod
