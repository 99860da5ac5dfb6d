// QR factorization of a panel, if wanted with its triangular factor T: the product of its
// reflectors is I - V T V^H. Columns are halved down to a few, which one pass over the rows for
// each brings up to date. A crew, or OneWorker, shares the rows.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "core/blas/gemm.hpp"
#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/qr_panel.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/apply_q.hpp"
#include "src/lapack/arguments.hpp"
#include "src/service/crew.hpp"

namespace dod {

// What a panel is computed with.
template <class T>
struct PanelMemory {
  int64_t width;  // the most reflectors that are brought to others at once
  T* t;           // their triangular factor, where nobody asks for that of all
  T* products;    // of vectors: `room` elements for each worker, at least width of them
  int64_t room;
};

// Memory for a panel with so many reflectors and columns; false when it could not be had.
template <class T>
class PanelBuffer {
 public:
  PanelBuffer(int64_t reflectors, int64_t columns, int workers) {
    constexpr int64_t kWidth = 128, kColumns = 512;
    const int64_t width = std::min(reflectors, kWidth);
    const int64_t room = round_up(std::max(width * std::min(columns, kColumns), kNarrowPanel), 16);
    buffer_ = allocate<T>(workers * room + width * width);
    if (!buffer_) return;
    memory_ = {width, buffer_.get() + workers * room, buffer_.get(), room};
  }
  explicit operator bool() const { return buffer_ != nullptr; }
  const PanelMemory<T>& get() const { return memory_; }

 private:
  Buffer<T> buffer_;
  PanelMemory<T> memory_ = {};
};

// Asked after every few columns but the first, with the number of the first of them. A panel for
// which it says true is left as it is then.
using StopAt = std::function<bool(int64_t)>;

template <class T, class Team>
class QrPanel {
 public:
  QrPanel(const Matrix<T>& a, T* tau, Team& team, const PanelMemory<T>& memory, StopAt stop = {})
      : a_(a), tau_(tau), team_(team), memory_(memory), stop_(std::move(stop)) {}

  void factor() {
    const int64_t width = memory_.width;
    factor({0, a_.columns}, {memory_.t, width, width, width}, false);
  }
  // t takes the factor of all reflectors, above and on its diagonal.
  void factor(const Matrix<T>& t) { factor({0, a_.columns}, t, true); }

 private:
  using R = Real<T>;

  int64_t reflectors(Range columns) const {
    return std::clamp<int64_t>(a_.rows - columns.start, 0, columns.length);
  }

  void factor(Range columns, const Matrix<T>& t, bool whole_t) {
    const int64_t count = reflectors(columns);
    if (count == 0) return;
    if (columns.length <= kNarrowPanel) {
      factor_narrow(columns, t);
      stopped_ = stop_ && columns.start > 0 && stop_(columns.start + 1);
      return;
    }
    const int64_t half = round_up((count + 1) / 2, kNarrowPanel);
    const Range left{columns.start, std::min({half, count, memory_.width})};
    const Range right{left.end(), columns.length - left.length};
    const Range first{0, left.length}, second{left.length, count - left.length};
    factor(left, t, true);
    if (stopped_) return;
    update(left, t, right);
    factor(right, whole_t ? t.block(second, second) : t, whole_t);
    if (!stopped_ && whole_t && second.length > 0) {
      connect(left, {right.start, second.length}, t, t.block(first, second));
    }
  }

  // ---- Several reflectors at once

  // Brings the factored columns to others: C = C - V T^H V^H C.
  void update(Range factored, const Matrix<T>& t, Range others) {
    const int64_t most = memory_.room / factored.length;
    for (int64_t j = others.start; j < others.end(); j += most) {
      const Range some{j, std::min(most, others.end() - j)};
      const Matrix<T> units = a_.block(factored, factored), top = a_.block(factored, some);
      const Matrix<T> w{memory_.products, factored.length, some.length, factored.length};
      each_element(w, [&](int64_t i, int64_t k) { w(i, k) = top(i, k); });
      OneThread::trmm(Side::kLeft, Triangle::kLower, Diagonal::kUnit, T(1), adjoint<T>(units), w);
      add_products(factored.end(), factored, some, w);
      OneThread::trmm(Side::kLeft, Triangle::kUpper, Diagonal::kStored, T(1), adjoint<T>(t), w);
      team_.each([&](Worker me) {
        const Range rows = rows_below(factored.end(), me);
        OneThread::gemm(T(-1), a_.block(rows, factored), w, T(1), a_.block(rows, some));
      });
      OneThread::trmm(Side::kLeft, Triangle::kLower, Diagonal::kUnit, T(1), units, w);
      each_element(w, [&](int64_t i, int64_t k) { top(i, k) -= w(i, k); });
    }
  }

  // The part of T between the factors of two neighbours, left and right: -T1 (V1^H V2) T2.
  void connect(Range left, Range right, const Matrix<T>& t, const Matrix<T>& corner) {
    const Conjugation<T> conjugate(true);
    const Matrix<T> beside = a_.block(right, left), units = a_.block(right, right);
    each_element(corner, [&](int64_t i, int64_t k) { corner(i, k) = conjugate(beside(k, i)); });
    OneThread::trmm(Side::kRight, Triangle::kLower, Diagonal::kUnit, T(1), units, corner);
    const int64_t most = memory_.room / left.length;
    for (int64_t j = 0; j < right.length; j += most) {
      const Range some{j, std::min(most, right.length - j)};
      add_products(right.end(), left, {right.start + j, some.length}, corner.columns_of(some));
    }
    const Range second{left.length, right.length};
    OneThread::trmm(Side::kLeft, Triangle::kUpper, Diagonal::kStored, T(-1), t, corner);
    OneThread::trmm(Side::kRight, Triangle::kUpper, Diagonal::kStored, T(1),
                    t.block(second, second), corner);
  }

  // W = W + A^H B for two groups of columns, from a row on.
  void add_products(int64_t first_row, Range a, Range b, const Matrix<T>& w) {
    const auto own = [&](int worker) {
      return worker == 0 ? w : Matrix<T>{products(worker), w.rows, w.columns, w.rows};
    };
    team_.each([&](Worker me) {
      const Range rows = rows_below(first_row, me);
      OneThread::gemm(T(1), adjoint<T>(a_.block(rows, a)), a_.block(rows, b), T(me.index == 0),
                      own(me.index));
    });
    for (int worker = 1; worker < team_.size(); ++worker) {
      const Matrix<T> part = own(worker);
      each_element(w, [&](int64_t i, int64_t k) { w(i, k) += part(i, k); });
    }
  }

  // ---- A few columns

  // The last reflector, which still has to reach the rows below its diagonal.
  struct Pending {
    T scale;                // makes a vector of its column
    T taken[kNarrowPanel];  // from each column on the right, for a 1 in the vector
  };

  void factor_narrow(Range columns, const Matrix<T>& t) {
    const int64_t count = reflectors(columns);
    int exponents[kNarrowPanel];
    const bool scaled = scale_columns(columns, exponents);
    Pending last;
    for (int64_t c = 0; c < count; ++c) {
      const int64_t j = columns.start + c;
      const Matrix<T> row = a_.block({j, 1}, columns);
      if (c > 0) reflect(row, c - 1, last);
      const T* const products = multiply_column(columns, c, c > 0 ? &last : nullptr);
      last.scale = make_reflector(columns, c, std::real(products[c]));
      meet_others(row, c, tau_[j], products, t, last);
    }
    team_.each([&](Worker me) {
      const Range rows = rows_below(columns.start + count, me);
      Kernels<T>::scal(rows.length, last.scale, a_.at(rows.start, columns.start + count - 1), 1);
    });
    if (scaled) restore_columns(columns, exponents);
  }

  // One row by itself; the workers do the same with theirs.
  static void reflect(const Matrix<T>& row, int64_t reflector, const Pending& last) {
    T& v = row(0, reflector);
    v = times(last.scale, v);
    for (int64_t k = reflector + 1; k < row.columns; ++k) row(0, k) -= times(v, last.taken[k]);
  }

  // Brings the rows below the diagonal's element of column c up to date, and returns that column's
  // products there with all others.
  const T* multiply_column(Range columns, int64_t c, const Pending* last) {
    team_.each([&](Worker me) {
      const Range rows = rows_below(columns.start + c + 1, me);
      do_step(PanelStep<T>{a_.block(rows, columns), c, last ? last->taken : nullptr,
                           last ? last->scale : T(1), products(me.index)});
    });
    T* const sums = products(0);
    for (int worker = 1; worker < team_.size(); ++worker) {
      for (int64_t k = 0; k < columns.length; ++k) sums[k] += products(worker)[k];
    }
    return sums;
  }

  // below is the sum of squares below the diagonal. Returns what makes the column there a vector.
  T make_reflector(Range columns, int64_t c, R below) {
    // A smaller sum can have lost too much.
    constexpr R kLeast = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
    const int64_t j = columns.start + c;
    T& alpha = a_(j, j);
    if (!(below >= kLeast)) {
      Lapack<T>::larfg(a_.rows - j, &alpha, &alpha + 1, 1, tau_ + j);
      multiply_column(columns, c, nullptr);
      return T(1);
    }
    const R beta = -std::copysign(std::sqrt(std::norm(alpha) + below), std::real(alpha));
    const T scale = T(1) / (alpha - beta);
    tau_[j] = (beta - alpha) / beta;
    alpha = beta;
    return scale;
  }

  // Reflects the row of the diagonal, where the vector has its 1, and makes the column of T.
  static void meet_others(const Matrix<T>& row, int64_t c, T tau, const T* products,
                          const Matrix<T>& t, Pending& last) {
    const Conjugation<T> conjugate(true);
    const auto product = [&](int64_t k) {
      return times(tau, conjugate(row(0, k)) + times(last.scale, products[k]));
    };
    for (int64_t k = 0; k < c; ++k) t(k, c) = -product(k);
    Kernels<T>::trmv('U', 'N', 'N', c, t.data, t.ld, t.at(0, c), 1);
    t(c, c) = tau;
    for (int64_t k = c + 1; k < row.columns; ++k) {
      last.taken[k] = conjugate(product(k));
      row(0, k) -= last.taken[k];
    }
  }

  // ---- Very large and very small columns

  // Sums of squares would overflow or vanish. So these columns are factored with elements around 1:
  // that changes neither vectors nor tau. Says whether there are any.
  bool scale_columns(Range columns, int (&exponents)[kNarrowPanel]) {
    using Limits = std::numeric_limits<R>;
    team_.each([&](Worker me) {
      const Range rows = rows_below(columns.start, me);
      for (int64_t k = 0; k < columns.length; ++k) {
        const R* const x = reinterpret_cast<R*>(a_.at(rows.start, columns.start + k));
        const int64_t count = rows.length * kParts<T>;
        products(me.index)[k] =
            Lapack<R>::lange('M', count, 1, x, std::max<int64_t>(1, count), nullptr);
      }
    });
    bool any = false;
    for (int64_t k = 0; k < columns.length; ++k) {
      R largest = 0;
      for (int worker = 0; worker < team_.size(); ++worker) {
        largest = std::max(largest, std::real(products(worker)[k]));
      }
      const int exponent = largest > 0 && largest <= Limits::max() ? std::ilogb(largest) : 0;
      const bool usual = exponent > Limits::min_exponent / 3 && exponent < Limits::max_exponent / 3;
      exponents[k] = usual ? 0 : exponent;
      any |= !usual;
    }
    if (any) {
      team_.each([&](Worker me) {
        for (int64_t k = 0; k < columns.length; ++k) {
          shift(rows_below(columns.start, me), columns.start + k, -exponents[k]);
        }
      });
    }
    return any;
  }

  // Of a factored column only what belongs to R has the matrix's scale.
  void restore_columns(Range columns, const int (&exponents)[kNarrowPanel]) {
    for (int64_t k = 0; k < columns.length; ++k) {
      const int64_t rows = std::min(k + 1, reflectors(columns));
      shift({columns.start, rows}, columns.start + k, exponents[k]);
    }
  }

  // Multiplies some of a column's elements by a power of two.
  void shift(Range rows, int64_t column, int exponent) const {
    if (exponent == 0) return;
    R* const x = reinterpret_cast<R*>(a_.at(rows.start, column));
    for (int64_t i = 0; i < rows.length * kParts<T>; ++i) x[i] = std::ldexp(x[i], exponent);
  }

  // ---- Shares

  // A worker's rows from the first one on. They stay the same from step to step, and so in its
  // caches.
  Range rows_below(int64_t first, Worker me) const {
    const Range mine = me.share(a_.rows, 64 / sizeof(T));
    const int64_t start = std::max(first, mine.start);
    return {start, std::max<int64_t>(mine.end() - start, 0)};
  }

  T* products(int worker) const { return memory_.products + worker * memory_.room; }

  template <class Do>
  static void each_element(const Matrix<T>& a, Do apply) {
    for (int64_t j = 0; j < a.columns; ++j) {
      for (int64_t i = 0; i < a.rows; ++i) apply(i, j);
    }
  }

  Matrix<T> a_;
  T* tau_;
  Team& team_;
  PanelMemory<T> memory_;
  StopAt stop_;
  bool stopped_ = false;
};

// B = A^H on all cores.
template <class T>
void copy_adjoint(const Matrix<T>& a, const Matrix<T>& b);

// A = Q R, with the rows shared by as many threads as that deserves. t, if not null, takes the
// triangular factor of the reflectors.
template <class T>
void factor_panel(const Matrix<T>& a, T* tau, T* t = nullptr, int64_t ldt = 0,
                  const StopAt& stop = {});

// For a matrix that consists mostly of columns beside a square: factor(square) comes first, and
// then its reflectors go to the others. False, with nothing done, when memory is short.
template <class T, class Factor>
bool factor_wide(const Matrix<T>& a, const T* tau, Factor factor) {
  const Matrix<T> square = a.columns_of({0, a.rows});
  const ReflectorProduct<T> product(
      {Direction::kForward, Storage::kByColumns, square, tau}, Side::kLeft, kAdjoint<T>,
      a.columns_of({a.rows, a.columns - a.rows}), tuning(1, "dormqr", a.rows, a.rows));
  const Buffer<T> memory = allocate<T>(product.room());
  if (!memory) return false;
  factor(square);
  product.run(memory.get());
  return true;
}

// Calls factor(A^H), of which the factors Q and R are those of the LQ factorization of A, and
// returns their adjoints to A. False, with nothing done, when memory is short.
template <class T, class Factor>
bool factor_adjoint(const Matrix<T>& a, Factor factor) {
  const Buffer<T> memory = allocate<T>(a.rows * a.columns);
  if (!memory) return false;
  const Matrix<T> b{memory.get(), a.columns, a.rows, a.columns};
  copy_adjoint(a, b);
  factor(b);
  copy_adjoint(b, a);
  return true;
}

}  // namespace dod
