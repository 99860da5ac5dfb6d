// Dense work on one supernode in the factorization: its diagonal block, the rows below, and what D
// does to them.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "core/roz/narrow.hpp"
#include "core/roz/pivots.hpp"

namespace dod::roz {

// What became of the pivots.
struct Pivots {
  int64_t replaced = 0;                // those that were too small
  int64_t zero = 0;                    // those that nothing could replace
  int64_t positive = 0, negative = 0;  // eigenvalues of a symmetric or Hermitian matrix
  int64_t sure = 0;                    // pivots that show that it is positive definite
  double smallest = INFINITY;          // the size of the smallest one, as it was found
  double largest = 0;                  // tells how far values have grown

  Pivots& operator+=(const Pivots& other) {
    replaced += other.replaced;
    zero += other.zero;
    positive += other.positive;
    negative += other.negative;
    sure += other.sure;
    smallest = std::min(smallest, other.smallest);
    largest = std::max(largest, other.largest);
    return *this;
  }
  void see(double size) {
    smallest = std::min(smallest, size);
    largest = std::max(largest, std::isnan(size) ? INFINITY : size);  // it has overflowed
  }
};

// Memory for one diagonal block of up to `width` columns.
template <class T>
struct PanelScratch {
  static constexpr int64_t kBlock = 32;  // columns that are factored one at a time

  T* values;        // size(width)
  int64_t* pivots;  // width

  // A block of columns, and one more for the diagonal.
  static int64_t size(int64_t width) { return width * (kBlock + 1); }
};

// ---- D and its pivots

// A value on a Hermitian matrix's diagonal has no imaginary part.
template <class T>
T on_diagonal(Kind kind, T value) {
  if constexpr (kParts<T> == 2) {
    if (kind.hermitian && !kind.lu()) return {value.real(), 0};
  }
  return value;
}

// A pivot, or one of the least size in its direction if there is a least size.
template <class T>
T safe_pivot(T pivot, Real<T> least, Pivots& pivots) {
  const Real<T> size = std::abs(pivot);
  pivots.see(size);
  if (size >= least && size > 0) return pivot;
  ++(least > 0 ? pivots.replaced : pivots.zero);
  return size > 0 ? pivot * (least / size) : T(least);
}

// Does that with all pivots of a diagonal. Mostly there is nothing to replace.
template <class T>
void make_safe(const Matrix<T>& a, Real<T> least, Pivots& pivots) {
  Real<T> smallest = INFINITY, largest = 0, sum = 0;
  for (int64_t k = 0; k < a.columns; ++k) {
    const Real<T> size = std::abs(a(k, k));
    smallest = std::min(smallest, size);
    largest = std::max(largest, size);
    sum += size;
  }
  if (smallest >= least && smallest > 0 && std::isfinite(sum)) {
    pivots.see(smallest);
    return pivots.see(largest);
  }
  for (int64_t k = 0; k < a.columns; ++k) a(k, k) = safe_pivot(a(k, k), least, pivots);
}

// Counts the eigenvalues of D's blocks of 1 and 2; for Hermitian ones off is |D21|^2.
template <class R>
void count_eigenvalue(R pivot, Pivots& pivots) {
  ++(pivot > 0 ? pivots.positive : pivots.negative);
}
template <class R>
void count_eigenvalues(R first, R second, R off, Pivots& pivots) {
  if (first * second < off) {
    ++pivots.positive, ++pivots.negative;
  } else {
    (first > 0 ? pivots.positive : pivots.negative) += 2;
  }
}

template <class T, class I>
void count_eigenvalues(const Matrix<T>& diagonal, const I* ipiv, Pivots& pivots) {
  each_block_of_d(
      diagonal, ipiv, [&](int64_t, T d) { count_eigenvalue(std::real(d), pivots); },
      [&](int64_t, T d11, T d21, T d22) {
        count_eigenvalues(std::real(d11), std::real(d22), std::norm(d21), pivots);
      });
}

// to = x D, for rows of L. Both may be the same.
template <class T, class I>
void multiply_by_d(Kind kind, const Matrix<T>& diagonal, const I* ipiv,
                   const Matrix<const Plain<T>>& x, const Matrix<T>& to) {
  const Conjugation<T> mirror(kind.hermitian);
  each_block_of_d(
      diagonal, ipiv,
      [&](int64_t k, T d) {
        const T* const from = x.at(0, k);
        T* const column = to.at(0, k);
        for (int64_t i = 0; i < x.rows; ++i) column[i] = times(from[i], d);
      },
      [&](int64_t k, T d11, T d21, T d22) {
        const T d12 = mirror(d21);
        for (int64_t i = 0; i < x.rows; ++i) {
          const T x1 = x(i, k), x2 = x(i, k + 1);
          to(i, k) = times(x1, d11) + times(x2, d21);
          to(i, k + 1) = times(x1, d12) + times(x2, d22);
        }
      });
}

// ---- Interchanges

// x = x P^T.
template <class T, class I>
void interchange_columns(const Matrix<T>& x, const I* ipiv) {
  if (!ipiv) return;
  each_interchange(ipiv, x.columns, [&](int64_t k, int64_t p) {
    std::swap_ranges(x.at(0, k), x.at(x.rows, k), x.at(0, p));
  });
}

// ---- Diagonal blocks

// P A P^T = L D L^T with the largest element that is left on the diagonal as the next pivot, or the
// next one if there is no ipiv: then all rows keep their places. Some columns at a time take the
// changes of the columns before them in their block; the others take them when the block is done.
template <class T, class I>
void factor_with_diagonal_pivots(Kind kind, const Matrix<T>& a, I* ipiv, Real<T> least,
                                 const PanelScratch<T>& scratch, Pivots& pivots) {
  const int64_t n = a.columns;
  const Conjugation<T> mirror(kind.hermitian);
  T* const left = scratch.values;  // the diagonal as it is with all changes
  const Matrix<T> scaled{scratch.values + n, n, PanelScratch<T>::kBlock, n};  // L D of the block

  for (int64_t start = 0, end; start < n; start = end) {
    end = std::min(start + PanelScratch<T>::kBlock, n);
    for (int64_t i = start; i < n; ++i) left[i] = on_diagonal(kind, a(i, i));
    for (int64_t k = start; k < end; ++k) {
      int64_t p = k;
      for (int64_t i = k + 1; i < n && ipiv; ++i) {
        if (std::norm(left[i]) > std::norm(left[p])) p = i;
      }
      if (ipiv) ipiv[k] = I(p + 1);
      if (p != k) {
        std::swap(left[k], left[p]);
        std::swap(a(k, k), a(p, p));
        interchange_rows(a.columns_of({0, k}), k, p);
        interchange_rows(scaled.columns_of({0, k - start}), k, p);
        for (int64_t i = k + 1; i < p; ++i) {
          const T below = a(i, k);
          a(i, k) = mirror(a(p, i));
          a(p, i) = mirror(below);
        }
        a(p, k) = mirror(a(p, k));
        std::swap_ranges(a.at(p + 1, k), a.at(n, k), a.at(p + 1, p));
      }

      // The changes of the block's earlier columns.
      const int64_t below = n - k - 1;
      T row[PanelScratch<T>::kBlock];
      for (int64_t j = start; j < k; ++j) row[j - start] = mirror(a(k, j));
      Kernels<T>::gemv('N', below, k - start, T(-1), scaled.at(k + 1, 0), n, row, 1, T(1),
                       a.at(k + 1, k), 1);
      const T pivot = a(k, k) = safe_pivot(on_diagonal(kind, left[k]), least, pivots);
      const T inverse = T(1) / pivot;
      for (int64_t i = k + 1; i < n; ++i) {
        const T value = a(i, k);  // L D
        scaled(i, k - start) = value;
        a(i, k) = times(value, inverse);
        left[i] -= times(value, mirror(a(i, k)));
      }
    }
    const Range block{start, end - start}, rest{end, n - end};
    if (rest.length > 0) {
      OneThread::gemmt(Triangle::kLower, T(-1), scaled.block(rest, {0, block.length}),
                       Operand<T>(a.block(rest, block), kind.mirror()), T(1), a.block(rest, rest));
    }
  }
}

// P A P^T = L D L^T with blocks of 1 and 2 in D.
template <class T, class I>
void factor_bunch_kaufman(Kind kind, const Matrix<T>& a, I* ipiv, Real<T> least,
                          const PanelScratch<T>& scratch, Pivots& pivots) {
  const int64_t n = a.columns, work = n * PanelScratch<T>::kBlock;
  int64_t* const list = scratch.pivots;
  // A zero pivot, which info tells, stands in a column of zeros and is replaced below.
  if (kind.hermitian) {
    Lapack<T>::hetrf('L', n, a.data, a.ld, list, scratch.values, work);
  } else {
    Lapack<T>::sytrf('L', n, a.data, a.ld, list, scratch.values, work);
  }
  for (int64_t k = 0; k < n; ++k) {
    ipiv[k] = I(list[k]);
    const bool two = list[k] < 0;
    // LAPACK leaves the earlier columns as they were before an interchange.
    const int64_t moved = k + two, p = std::abs(list[k]) - 1;
    if (p != moved) interchange_rows(a.columns_of({0, k}), moved, p);
    if (!two) {
      a(k, k) = safe_pivot(on_diagonal(kind, a(k, k)), least, pivots);
      continue;
    }
    T& off = a(k + 1, k);
    if (!(std::abs(off) < least)) {
      const bool is_number = !std::isnan(std::norm(a(k, k)) + std::norm(a(k + 1, k + 1)));
      pivots.see(is_number ? std::abs(off) : NAN);
      ipiv[k + 1] = I(list[k + 1]);
      a(k, k + 1) = off;
    } else {  // nothing in the block is larger
      ipiv[k] = I(k + 1);
      ipiv[k + 1] = I(p + 1);
      a(k, k) = safe_pivot(T(0), least, pivots);
      a(k + 1, k + 1) = safe_pivot(T(0), least, pivots);
    }
    off = T(0);
    ++k;
  }
}

// A = L U with all rows in their places.
template <class T>
void factor_in_order(const Matrix<T>& a, Real<T> least, Pivots& pivots) {
  if (a.columns == 1) a(0, 0) = safe_pivot(a(0, 0), least, pivots);
  if (a.columns < 2) return;
  const Range first{0, a.columns / 2}, rest{first.length, a.columns - first.length};
  const Matrix<T> done = a.block(first, first), l = a.block(rest, first), u = a.block(first, rest),
                  left = a.block(rest, rest);
  factor_in_order(done, least, pivots);
  OneThread::trsm(Side::kLeft, Triangle::kLower, Diagonal::kUnit, T(1), done, u);
  OneThread::trsm(Side::kRight, Triangle::kUpper, Diagonal::kStored, T(1), done, l);
  OneThread::gemm(T(-1), l, u, T(1), left);
  factor_in_order(left, least, pivots);
}

// ---- Panels

// Factorizes a narrow panel of real numbers as a whole, if its pivots are good. Else nothing
// happens.
template <class T, class I>
bool factor_narrow(Kind kind, const Panel<T, I>& panel, Real<T> least_pivot,
                   const PanelScratch<T>& scratch, Pivots& pivots) {
  const int64_t n = panel.l.columns;
  const bool in_order = !panel.ipiv && kind.factorization != Factorization::kCholesky;
  if (kParts<T> == 2 || !is_narrow(n) || in_order) return false;
  const NarrowKernels<T>& kernels = narrow_kernels<T>();
  NarrowPanel<T> narrow{panel.l, panel.u, least_pivot, 0, 0};
  if (kind.lu()) {
    if (!kernels.factor[n - 1](narrow, scratch.pivots)) return false;
    for (int64_t k = 0; k < n; ++k) {
      panel.ipiv[k] = I(scratch.pivots[k]);
      if (panel.jpiv) panel.jpiv[k] = I(k + 1);
    }
  } else if (kind.factorization == Factorization::kCholesky) {
    narrow.least = 0;
    if (!kernels.factor_symmetric[n - 1](narrow, 0, true)) return false;
    pivots.positive += n;
    return true;
  } else {
    // As long as LAPACK would interchange nothing.
    constexpr Real<T> kShare = 0.6403882;  // (1 + sqrt(17)) / 8
    if (kind.factorization != Factorization::kBunchKaufman ||
        !kernels.factor_symmetric[n - 1](narrow, kShare, false)) {
      return false;
    }
    for (int64_t k = 0; k < n; ++k) panel.ipiv[k] = I(k + 1);
    count_eigenvalues(panel.diagonal(), panel.ipiv, pivots);
  }
  pivots.see(narrow.smallest);
  pivots.see(narrow.largest);
  return true;
}

// Factorizes the diagonal block of a panel that has received all its updates. Returns 0; the
// column, from 1, whose pivot spoils a Cholesky factorization; or -1 when another pivot is zero.
template <class T, class I>
int64_t factor_block(Kind kind, const Panel<T, I>& panel, Real<T> least_pivot,
                     const PanelScratch<T>& scratch, Pivots& pivots) {
  const Matrix<T> a = panel.diagonal();
  const int64_t n = a.columns, zero = pivots.zero;
  switch (kind.factorization) {
    case Factorization::kCholesky: {
      const int64_t info = Lapack<T>::potrf('L', n, a.data, a.ld);
      if (info != 0) return info;
      for (int64_t k = 0; k < n; ++k) {  // LAPACK doesn't stop at what isn't a number
        if (!std::isfinite(std::real(a(k, k)))) return k + 1;
      }
      pivots.positive += n;
      return 0;
    }
    case Factorization::kLu: {
      if (!panel.ipiv) {
        factor_in_order(a, least_pivot, pivots);
        return pivots.zero > zero ? -1 : 0;
      }
      Lapack<T>::getrf(n, n, a.data, a.ld, scratch.pivots);
      for (int64_t k = 0; k < n; ++k) {
        panel.ipiv[k] = I(scratch.pivots[k]);
        if (panel.jpiv) panel.jpiv[k] = I(k + 1);
      }
      make_safe(a, least_pivot, pivots);
      return pivots.zero > zero ? -1 : 0;
    }
    case Factorization::kDiagonalPivots:
      factor_with_diagonal_pivots(kind, a, panel.ipiv, least_pivot, scratch, pivots);
      break;
    case Factorization::kBunchKaufman:
      if (!panel.ipiv) {  // which alone could tell of blocks of 2
        factor_with_diagonal_pivots(kind, a, panel.ipiv, least_pivot, scratch, pivots);
        break;
      }
      factor_bunch_kaufman(kind, a, panel.ipiv, least_pivot, scratch, pivots);
      break;
  }
  count_eigenvalues(a, panel.ipiv, pivots);
  return pivots.zero > zero ? -1 : 0;
}

// rows = rows A^-1 with a triangle that is or becomes an upper one.
template <class T>
void divide_rows(Triangle triangle, Diagonal diagonal, const Operand<T>& a, const Matrix<T>& rows) {
  if (rows.empty()) return;
  if (!is_narrow(a.rows())) {
    return OneThread::trsm(Side::kRight, triangle, diagonal, T(1), a, rows);
  }
  const bool conjugated = a.operation == Operation::kConjugated;
  narrow_kernels<T>().finish_rows[!a.plain()][a.rows() - 1](
      {a.stored, diagonal == Diagonal::kUnit, conjugated}, rows);
}

// Finishes rows below a factored diagonal block, and those of U.
template <class T, class I>
void finish_rows(Kind kind, const Matrix<T>& diagonal, const I* ipiv, const Matrix<T>& below,
                 const Matrix<T>& u) {
  const Operand<T> mirrored(diagonal, kind.mirror());
  if (kind.factorization == Factorization::kCholesky) {
    divide_rows(Triangle::kLower, Diagonal::kStored, mirrored, below);
  } else if (kind.lu()) {
    divide_rows(Triangle::kUpper, Diagonal::kStored, Operand<T>(diagonal), below);
    interchange_columns(u, ipiv);
    divide_rows(Triangle::kLower, Diagonal::kUnit, mirrored, u);
  } else {
    interchange_columns(below, ipiv);
    divide_rows(Triangle::kLower, Diagonal::kUnit, mirrored, below);
    divide_by_d(kind, diagonal, ipiv, below.rows,
                [&](int64_t i, int64_t k) -> T& { return below(i, k); });
  }
}

// The same for a diagonal block alone, and for a whole panel.
template <class T, class I>
int64_t factor_diagonal(Kind kind, const Panel<T, I>& panel, Real<T> least_pivot,
                        const PanelScratch<T>& scratch, Pivots& pivots) {
  const Panel<T, I> block{panel.diagonal(), {}, panel.first, panel.ipiv, panel.jpiv};
  if (factor_narrow(kind, block, least_pivot, scratch, pivots)) return 0;
  return factor_block(kind, panel, least_pivot, scratch, pivots);
}
template <class T, class I>
int64_t factor_panel(Kind kind, const Panel<T, I>& panel, Real<T> least_pivot,
                     const PanelScratch<T>& scratch, Pivots& pivots) {
  if (factor_narrow(kind, panel, least_pivot, scratch, pivots)) return 0;
  const int64_t info = factor_block(kind, panel, least_pivot, scratch, pivots);
  if (info <= 0) finish_rows(kind, panel.diagonal(), panel.ipiv, panel.below(), panel.u);
  return info;
}

}  // namespace dod::roz
