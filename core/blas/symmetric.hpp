// A symmetric or Hermitian matrix of which one triangle is stored, beside the matrix that it is
// multiplied with.
#pragma once

#include "core/blas/operations.hpp"

namespace dod {

// C = alpha A B + beta C with A on the left, C = alpha B A + beta C with A on the right. The
// vectors of B and C are their columns or their rows.
template <class T, bool kHermitian>
struct SymmetricProduct {
  Side side;
  Triangle triangle;
  T alpha;
  Matrix<const T> a, b;
  Matrix<T> c;

  int64_t order() const { return a.rows; }
  int64_t vectors() const { return count_vectors(side, c); }

  // The same for some of the vectors.
  SymmetricProduct share(Range some) const {
    return {side, triangle, alpha, a, vectors_of(side, b, some), vectors_of(side, c, some)};
  }

  // What the elements `from` of B give to the elements `to` of C, which lie beside them: their
  // block of A is stored as it is or, on the other side of the diagonal, transposed.
  template <class Blas>
  void multiply_beside(Range to, Range from, T beta) const {
    if (to.length <= 0 || from.length <= 0) return;
    const Range rows = side == Side::kLeft ? to : from, columns = side == Side::kLeft ? from : to;
    const bool stored = (triangle == Triangle::kUpper) == (rows.start < columns.start);
    const Operand<T> block = stored       ? a.block(rows, columns)
                             : kHermitian ? conjugated(a.block(columns, rows))
                                          : transposed(a.block(columns, rows));
    Blas::gemm(side, alpha, block, elements_of(side, b, from), beta, elements_of(side, c, to));
  }
};

// The product that the arguments of a BLAS call name.
template <bool kHermitian, class T>
SymmetricProduct<T, kHermitian> symmetric_product_of(const char* side, const char* uplo,
                                                     const int64_t* m, const int64_t* n,
                                                     const T* alpha, const T* a, const int64_t* lda,
                                                     const T* b, const int64_t* ldb, T* c,
                                                     const int64_t* ldc) {
  const int64_t order = side_of(*side) == Side::kLeft ? *m : *n;
  return {side_of(*side),          triangle_of(*uplo), *alpha,
          {a, order, order, *lda}, {b, *m, *n, *ldb},  {c, *m, *n, *ldc}};
}

}  // namespace dod
