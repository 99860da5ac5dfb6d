// The steps of a Cholesky factorization by blocks, for one thread and for several.
#pragma once

#include <cmath>

#include "core/blas/gemm.hpp"
#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "core/service/share.hpp"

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
    const Product<T> p = product(rows, columns, finished);
    if (rows.start == columns.start) {
      OneThread::gemmt(triangle_, p.alpha, p.a, p.b, p.beta, p.c);
    } else {
      OneThread::gemm(p.alpha, p.a, p.b, p.beta, p.c);
    }
  }

  // That product. The columns' own operand is B, but A for U.
  Product<T> product(Range rows, Range columns, Range finished) const {
    const Matrix<T> left = part(rows, finished), right = part(columns, finished);
    const Matrix<T> to = part(rows, columns);
    if (lower()) return {T(-1), left, adjoint(right), T(1), to};
    return {T(-1), adjoint(right), left, T(1), to};
  }
  bool lower() const { return triangle_ == Triangle::kLower; }

 private:
  Matrix<T> part(Range rows, Range columns) const {
    return lower() ? a_.block(rows, columns) : a_.block(columns, rows);
  }
  static Operand<T> adjoint(const Matrix<T>& x) { return {x, kAdjoint<T>}; }

  Triangle triangle_;
  Matrix<T> a_;
};

// The kernels take a pivot that isn't a number for a good one, which spoils all that follow. info
// is theirs, and diagonal(j) element j of the factor's diagonal.
template <class DiagonalElement>
int64_t first_failure(int64_t info, int64_t n, const DiagonalElement& diagonal) {
  for (int64_t j = 0; info == 0 && j < n; ++j) {
    if (std::isnan(std::real(diagonal(j)))) return j + 1;
  }
  return info;
}

// Factors the columns by halves, down to blocks that factor_block(columns) factors: it returns 0,
// or what ends the factorization.
template <class T, class FactorBlock>
int64_t factor_by_halves(const Cholesky<T>& cholesky, Range columns, int64_t most,
                         const FactorBlock& factor_block) {
  if (columns.length <= most) return factor_block(columns);
  const Range left{columns.start, (columns.length / 2 + 15) / 16 * 16};
  const Range right{left.end(), columns.length - left.length};
  if (const int64_t info = factor_by_halves(cholesky, left, most, factor_block)) return info;
  cholesky.solve(right, left);
  cholesky.update(right, right, left);
  return factor_by_halves(cholesky, right, most, factor_block);
}

}  // namespace dod
