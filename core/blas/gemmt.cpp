// The sequential product restricted to one triangle, which OpenBLAS lacks: recursion leaves nearly all the
// work to gemm.
#include <algorithm>

#include "core/blas/kernels.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/letter.hpp"

namespace dod::core {
namespace {

template <class T>
struct TriangleProduct {
  bool upper;
  char transa, transb;
  int64_t k;
  T alpha;
  int64_t lda, ldb;
  T beta;
  int64_t ldc;

  // Row i of op(A), column j of op(B).
  const T* row(const T* a, int64_t i) const { return a + (is_letter(transa, 'N') ? i : i * lda); }
  const T* column(const T* b, int64_t j) const { return b + (is_letter(transb, 'N') ? j * ldb : j); }

  // Small enough to compute the whole square and keep half of it.
  static constexpr int64_t kSquare = 32;

  void run(int64_t n, const T* a, const T* b, T* c) const {
    if (n <= kSquare) return square(n, a, b, c);
    const int64_t half = (n / 2 + kSquare - 1) / kSquare * kSquare, rest = n - half;
    run(half, a, b, c);
    if (upper) {
      gemm(transa, transb, half, rest, k, alpha, a, lda, column(b, half), ldb, beta, c + half * ldc, ldc);
    } else {
      gemm(transa, transb, rest, half, k, alpha, row(a, half), lda, b, ldb, beta, c + half, ldc);
    }
    run(rest, row(a, half), column(b, half), c + half * (ldc + 1));
  }

  void square(int64_t n, const T* a, const T* b, T* c) const {
    T product[kSquare * kSquare];
    gemm(transa, transb, n, n, k, alpha, a, lda, b, ldb, T{}, product, n);
    for (int64_t j = 0; j < n; ++j) {
      const int64_t first = upper ? 0 : j, last = upper ? j + 1 : n;
      for (int64_t i = first; i < last; ++i) {
        T& out = c[i + j * ldc];
        out = beta == T{} ? product[i + j * n] : product[i + j * n] + scaled(beta, out);
      }
    }
  }
};

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                                  \
  void dod_blas_x##p##gemmt(const char* uplo, const char* transa, const char* transb,                 \
                            const int64_t* n, const int64_t* k, const T* alpha, const T* a,           \
                            const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,  \
                            const int64_t* ldc) {                                                     \
    if (*n <= 0) return;                                                                              \
    dod::core::TriangleProduct<T>{dod::is_letter(*uplo, 'U'), *transa, *transb, *k, *alpha,     \
                                  *lda, *ldb, *beta, *ldc}                                            \
        .run(*n, a, b, c);                                                                            \
  }
DOD_FOR_EACH_TYPE(EXPORT)
