// A symmetric or Hermitian matrix of which one triangle is stored, beside the matrix that it is
// multiplied with.
#pragma once

#include "core/blas/level3.hpp"

namespace dod {

// C = alpha A B + beta C or alpha B A + beta C. The vectors of B and C are their columns where A
// stands on the left, and their rows where it stands on the right.
template <class T, bool kHermitian>
struct SymmetricProduct {
  bool left, upper;
  int64_t order, vectors;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T* c;
  int64_t ldc;

  // Any letter but L and U counts as right and lower.
  SymmetricProduct(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                   const T* b, int64_t ldb, T* c, int64_t ldc)
      : left(is_letter(side, 'L')),
        upper(is_letter(uplo, 'U')),
        order(left ? m : n),
        vectors(left ? n : m),
        alpha(alpha),
        a(a),
        lda(lda),
        b(b),
        ldb(ldb),
        c(c),
        ldc(ldc) {}

  // Element i of vector v.
  const T* b_at(int64_t i, int64_t v) const { return left ? b + i + v * ldb : b + v + i * ldb; }
  T* c_at(int64_t i, int64_t v) const { return left ? c + i + v * ldc : c + v + i * ldc; }

  SymmetricProduct share(Range range) const {
    SymmetricProduct some = *this;
    some.vectors = range.length;
    some.b = b_at(0, range.start);
    some.c = c_at(0, range.start);
    return some;
  }

  // What the elements `from` of B give to the elements `to` of C through a block of the whole
  // matrix A.
  template <class Gemm>
  void run_block(Range to, Range from, char trans, const T* block, int64_t ld, T beta,
                 Gemm gemm) const {
    if (left) {
      gemm(trans, 'N', to.length, vectors, from.length, alpha, block, ld, b_at(from.start, 0), ldb,
           beta, c_at(to.start, 0), ldc);
    } else {
      gemm('N', trans, vectors, to.length, from.length, alpha, b_at(from.start, 0), ldb, block, ld,
           beta, c_at(to.start, 0), ldc);
    }
  }

  // The same for a block beside the diagonal, which is stored as it is or, on the other side,
  // transposed.
  template <class Gemm>
  void run_beside(Range to, Range from, T beta, Gemm gemm) const {
    if (to.length <= 0 || from.length <= 0) return;
    const Range rows = left ? to : from, columns = left ? from : to;
    if (upper == (rows.start < columns.start)) {
      run_block(to, from, 'N', a + rows.start + columns.start * lda, lda, beta, gemm);
    } else {
      run_block(to, from, kHermitian ? 'C' : 'T', a + columns.start + rows.start * lda, lda, beta,
                gemm);
    }
  }
};

}  // namespace dod
