// One panel of the factorization A = L D L^T or U D U^T of an indefinite matrix, D having blocks of
// one and two columns: symmetric or Hermitian, in full or packed storage.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/blas/magnitude.hpp"
#include "core/blas/operations.hpp"
#include "core/blas/reductions.hpp"
#include "core/blas/triangle.hpp"
#include "core/service/arithmetic.hpp"

namespace dod {

// One triangle of a square matrix in full storage.
template <class T>
struct FullTriangle {
  Triangle triangle;
  T* data;
  int64_t n, ld;

  Range rows(int64_t j) const { return StoredTriangle(triangle, n).stored(j); }
  T* column(int64_t j) const { return data + j * ld; }
  Matrix<T> block(Range rows, Range columns) const {
    return Matrix<T>{data, n, n, ld}.block(rows, columns);
  }
};

// y -= A(rows, columns) x, all of it stored.
template <class T>
void subtract_product(const FullTriangle<T>& a, Range rows, Range columns, const T* x, int64_t incx,
                      T* y) {
  if (rows.length <= 0 || columns.length <= 0) return;
  Kernels<T>::gemv('N', rows.length, columns.length, -1, a.column(columns.start) + rows.start, a.ld,
                   x, incx, 1, y, 1);
}

// Columns are taken from the left for the lower triangle and from the right for the upper one;
// everything else is the same for both.
template <class T, bool kHermitian, class Stored>
class IndefinitePanel {
  using R = Real<T>;

 public:
  // w has width columns; column j of the matrix has one of them.
  IndefinitePanel(const Stored& a, int64_t width, T* w, int64_t ldw, int64_t* ipiv)
      : a_(a),
        lower_(a.triangle == Triangle::kLower),
        width_(width),
        first_(lower_ ? 0 : a.n - width),
        w_(w),
        ldw_(ldw),
        ipiv_(ipiv) {}

  // Elements in front of a column from which on its rows are worth sharing.
  static constexpr int64_t kShared = 1 << 15;

  // Factors at most width columns. share(n, work) runs work(range) for ranges that make up n rows.
  // Returns the first column, counted from 1, in which nothing but zeros was left, or 0.
  template <class Share>
  int64_t factor(const Share& share) {
    const R alpha = (1 + std::sqrt(R(17))) / 8;  // bounds the growth of both kinds of blocks alike
    int64_t zero = 0;
    while (done_ < a_.n && (width_ >= a_.n || done_ < width_ - 1)) {
      const int64_t k = lower_ ? done_ : a_.n - 1 - done_;
      T* const x = w(k);
      load(share, k, x);
      const R pivot = size(x[k]);
      const Largest beside = largest(x, open(), k);
      if (pivot == 0 && beside.size == 0) {
        // What the earlier columns have left of it belongs to L and D, too.
        const Range rows = open();
        std::copy_n(x + rows.start, rows.length, a_.column(k) + rows.start);
        if (zero == 0) zero = k + 1;
        ipiv_[k] = k + 1;
        ++done_;
        continue;
      }
      int64_t chosen = k, columns = 1;
      if (beside.row >= 0 && !(pivot >= alpha * beside.size)) {
        T* const y = w(k + step());
        load(share, beside.row, y);
        // Rounding can leave either column almost without the element that both have.
        if (size(y[k]) > size(x[beside.row])) x[beside.row] = adjoint(y[k]);
        const R side = size(x[beside.row]);
        const R row = std::max(largest(y, open(), beside.row).size, side);
        // The bound can vanish, but a zero is no pivot.
        if (pivot == 0 || !(pivot >= alpha * side * (side / row))) {
          chosen = beside.row;
          if (size(y[chosen]) >= alpha * row) {
            const Range rows = open();
            std::copy_n(y + rows.start, rows.length, x + rows.start);
          } else {
            columns = 2;
          }
        }
      }
      const int64_t last = k + (columns - 1) * step();
      if (chosen != last) interchange(k, last, chosen);
      if (columns == 1) {
        store_column(k);
        ipiv_[k] = chosen + 1;
      } else {
        store_pair(k, last);
        ipiv_[k] = ipiv_[last] = -(chosen + 1);
      }
      done_ += columns;
    }
    return zero;
  }

  // Brings the rest of the triangle up to date, A -= L (L D)^T or with its conjugate: that is what
  // subtract(rest, factored columns, L D) does. Returns how many columns are factored.
  template <class Subtract>
  int64_t finish(const Subtract& subtract) {
    const Range rest = open(), before = finished();
    if (rest.length > 0 && before.length > 0) {
      subtract(rest, before, Matrix<T>{w(before.start), a_.n, before.length, ldw_}.rows_of(rest));
    }
    if constexpr (kHermitian) {
      for (int64_t j = rest.start; j < rest.end(); ++j) a_.column(j)[j] = a_.column(j)[j].real();
    }
    restore_order();
    return done_;
  }

 private:
  // ---- Places

  int64_t step() const { return lower_ ? 1 : -1; }
  T* w(int64_t j) const { return w_ + (j - first_) * ldw_; }
  // Rows and columns that are still to be factored, and those that are.
  Range open() const { return lower_ ? Range{done_, a_.n - done_} : Range{0, a_.n - done_}; }
  Range finished() const { return lower_ ? Range{0, done_} : Range{a_.n - done_, done_}; }

  // ---- Elements

  static T adjoint(T value) { return Conjugation<T>(kHermitian)(value); }
  // The diagonal of a Hermitian matrix is real, whatever its imaginary parts hold.
  static T on_diagonal(T value) {
    if constexpr (kHermitian) {
      return value.real();
    } else {
      return value;
    }
  }
  static R size(T value) { return magnitude(value); }

  // The place of the largest element of x in the rows but one; none has a magnitude of zero.
  struct Largest {
    int64_t row = -1;
    R size = 0;
  };
  static Largest largest(const T* x, Range rows, int64_t except) {
    Largest found;
    for (const Range part :
         {Range{rows.start, except - rows.start}, Range{except + 1, rows.end() - except - 1}}) {
      if (part.length == 0) continue;
      const int64_t row = part.start + Reductions<T>::iamax(part.length, x + part.start, 1) - 1;
      if (found.row < 0 || size(x[row]) > found.size) found = {row, size(x[row])};
    }
    return found;
  }

  // ---- The panel

  // Column j of the open rows, up to date.
  template <class Share>
  void load(const Share& share, int64_t j, T* x) {
    const Range rows = open(), stored = a_.rows(j);
    const int64_t first = std::max(rows.start, stored.start);
    const int64_t end = std::min(rows.end(), stored.end());
    for (int64_t i = rows.start; i < first; ++i) x[i] = adjoint(a_.column(i)[j]);
    std::copy_n(a_.column(j) + first, end - first, x + first);
    for (int64_t i = end; i < rows.end(); ++i) x[i] = adjoint(a_.column(i)[j]);
    x[j] = on_diagonal(x[j]);
    const Range before = finished();
    const auto subtract = [&](Range mine) {
      subtract_product(a_, {rows.start + mine.start, mine.length}, before, w(before.start) + j,
                       ldw_, x + rows.start + mine.start);
    };
    if (rows.length * before.length >= kShared) {
      share(rows.length, subtract);
    } else {
      subtract(Range{0, rows.length});
    }
    x[j] = on_diagonal(x[j]);
  }

  // Interchanges rows and columns from and to. Column from itself comes out of w afterwards.
  void interchange(int64_t k, int64_t from, int64_t to) {
    T* const source = a_.column(from);
    T* const target = a_.column(to);
    target[to] = on_diagonal(source[from]);
    for (int64_t i = from + step(); i != to; i += step()) a_.column(i)[to] = adjoint(source[i]);
    const Range rows = lower_ ? Range{to + 1, a_.n - to - 1} : Range{0, to};
    std::copy_n(source + rows.start, rows.length, target + rows.start);
    const Range before = finished();
    for (int64_t j = before.start; j < before.end(); ++j) {
      std::swap(a_.column(j)[from], a_.column(j)[to]);
      std::swap(w(j)[from], w(j)[to]);
    }
    for (int64_t j = k;; j += step()) {
      std::swap(w(j)[from], w(j)[to]);
      if (j == from) break;
    }
  }

  // The reciprocal of a tiny pivot would be infinite, so such a one is multiplied by this first,
  // and what it divides is too.
  static R lift_of(T pivot) {
    using Limits = std::numeric_limits<R>;
    return size(pivot) < Limits::min() ? 1 / Limits::epsilon() : 1;
  }

  // A block of one column: w keeps L D, conjugated where the update needs it.
  void store_column(int64_t k) {
    const Range rows = open();
    T* const x = w(k);
    T* const l = a_.column(k);
    l[k] = x[k];
    const Range others = lower_ ? Range{k + 1, rows.length - 1} : Range{0, rows.length - 1};
    const R lift = lift_of(x[k]);
    const T reciprocal = T(1) / (lift * x[k]);
    for (int64_t i = others.start; i < others.end(); ++i) {
      l[i] = times(lift * x[i], reciprocal);
      x[i] = adjoint(x[i]);
    }
  }

  void store_pair(int64_t k, int64_t next) {
    const Range rows = open();
    T* const x = w(k);
    T* const y = w(next);
    const T coupling = x[next];
    const T a = y[next] / coupling, b = x[k] / adjoint(coupling);
    const R lift = lift_of(coupling);
    const T scale = T(1) / on_diagonal(times(a, b) - T(1)) / (lift * coupling);
    const Range others = lower_ ? Range{k + 2, rows.length - 2} : Range{0, rows.length - 2};
    T* const l = a_.column(k);
    T* const m = a_.column(next);
    for (int64_t i = others.start; i < others.end(); ++i) {
      l[i] = times(adjoint(scale), lift * (times(a, x[i]) - y[i]));
      m[i] = times(scale, lift * (times(b, y[i]) - x[i]));
      x[i] = adjoint(x[i]);
      y[i] = adjoint(y[i]);
    }
    l[k] = x[k];
    l[next] = coupling;
    m[next] = y[next];
    x[next] = adjoint(coupling);
  }

  // Every column of L keeps only the interchanges that came before it.
  void restore_order() {
    const Range before = finished();
    const int64_t far = lower_ ? before.start : before.end() - 1;
    for (int64_t j = far + (done_ - 1) * step(), left = done_; left > 0;) {
      const int64_t last = j;
      const int64_t columns = ipiv_[j] < 0 ? 2 : 1, other = std::abs(ipiv_[j]) - 1;
      j -= columns * step();
      left -= columns;
      if (other == last) continue;
      for (int64_t c = 0; c < left; ++c) {
        T* const column = a_.column(far + c * step());
        std::swap(column[last], column[other]);
      }
    }
  }

  Stored a_;
  bool lower_;
  int64_t width_;
  int64_t first_;  // the column to which w's first one belongs
  T* w_;
  int64_t ldw_;
  int64_t* ipiv_;
  int64_t done_ = 0;
};

}  // namespace dod
