// The steps of a Cholesky factorization by blocks, for one thread and for several.
#pragma once

#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"

namespace dod {

// The functions speak of L. U is its adjoint, and holds the block of rows and columns as that of
// columns and rows.
template <class T>
class Cholesky {
 public:
  Cholesky(Triangle triangle, const Matrix<T>& a) : triangle_(triangle), a_(a) {}

  // The rows below a factored block on the diagonal.
  void solve(Range rows, Range columns) const {
    OneThread::trsm(lower() ? Side::kRight : Side::kLeft, triangle_, Diagonal::kStored, T(1),
                    adjoint(part(columns, columns)), part(rows, columns));
  }

  // Subtracts the product of what rows and columns have in finished columns. On the diagonal only
  // the real parts count.
  void update(Range rows, Range columns, Range finished) const {
    const Matrix<T> left = part(rows, finished), right = part(columns, finished);
    const Matrix<T> to = part(rows, columns);
    const Operand<T> a = lower() ? Operand<T>(left) : adjoint(right);
    const Operand<T> b = lower() ? adjoint(right) : Operand<T>(left);
    if (rows.start == columns.start) {
      OneThread::gemmt(triangle_, T(-1), a, b, T(1), to);
    } else {
      OneThread::gemm(T(-1), a, b, T(1), to);
    }
  }

 private:
  bool lower() const { return triangle_ == Triangle::kLower; }
  Matrix<T> part(Range rows, Range columns) const {
    return lower() ? a_.block(rows, columns) : a_.block(columns, rows);
  }
  static Operand<T> adjoint(const Matrix<T>& x) { return {x, kAdjoint<T>}; }

  Triangle triangle_;
  Matrix<T> a_;
};

}  // namespace dod
