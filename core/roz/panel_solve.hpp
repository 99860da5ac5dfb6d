// Dense work on one supernode in the solve. x holds the right-hand sides, one in each column.
#pragma once

#include "core/blas/operations.hpp"
#include "core/roz/factor.hpp"

namespace dod::roz {

// Solves with the diagonal block of L, and with its mirror image.
template <class T, class I>
void solve_diagonal_forward(Kind, const Panel<T, I>& panel, const Matrix<T>& x) {
  OneThread::trsm(Side::kLeft, Triangle::kLower, Diagonal::kStored, T(1), panel.diagonal(), x);
}
template <class T, class I>
void solve_diagonal_backward(Kind kind, const Panel<T, I>& panel, const Matrix<T>& x) {
  OneThread::trsm(Side::kLeft, Triangle::kLower, Diagonal::kStored, T(1),
                  Operand<T>(panel.diagonal(), kind.mirror()), x);
}

}  // namespace dod::roz
