// Dense work on one supernode in the factorization.
#pragma once

#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "core/roz/factor.hpp"

namespace dod::roz {

// What became of the pivots.
struct Pivots {
  int64_t replaced = 0;                // those that were too small
  int64_t positive = 0, negative = 0;  // eigenvalues of a symmetric or Hermitian matrix

  Pivots& operator+=(const Pivots& other) {
    replaced += other.replaced;
    positive += other.positive;
    negative += other.negative;
    return *this;
  }
};

// Factorizes a panel that has received all its updates. Returns the column, from 1, whose pivot
// spoils a Cholesky factorization, or 0.
template <class T, class I>
int64_t factor_panel(Kind kind, const Panel<T, I>& panel, Pivots& pivots) {
  const Matrix<T> diagonal = panel.diagonal();
  const int64_t info = Lapack<T>::potrf('L', diagonal.columns, diagonal.data, diagonal.ld);
  if (info != 0) return info;
  OneThread::trsm(Side::kRight, Triangle::kLower, Diagonal::kStored, T(1),
                  Operand<T>(diagonal, kind.mirror()), panel.below());
  pivots.positive += diagonal.columns;
  return 0;
}

}  // namespace dod::roz
