// C = alpha op(A) op(B) + beta C on all cores: the driver and the routes for special shapes.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/blas/gemm.hpp"
#include "src/blas/gemm_strategy.hpp"

namespace dod {
namespace {

// A single row or column of C is a matrix-vector product with the other operand.
template <class T>
void row_or_column(const Product<T>& p) {
  const bool row = p.m == 1, plain_a = p.transa == 'N', plain_b = p.transb == 'N';
  const int64_t one = 1, step_a = plain_a ? p.lda : 1, step_b = plain_b ? 1 : p.ldb;
  if (row) {
    const int64_t rows = plain_b ? p.k : p.n, cols = plain_b ? p.n : p.k;
    threaded_gemv(plain_b ? "T" : "N", &rows, &cols, &p.alpha, p.b, &p.ldb, p.a, &step_a, &p.beta, p.c,
                  &p.ldc);
  } else {
    const int64_t rows = plain_a ? p.m : p.k, cols = plain_a ? p.k : p.m;
    threaded_gemv(plain_a ? "N" : "T", &rows, &cols, &p.alpha, p.a, &p.lda, p.b, &step_b, &p.beta, p.c,
                  &one);
  }
}

template <class T>
void gemm(Product<T> p) {
  if (p.m <= 0 || p.n <= 0) return;
  if (p.alpha == T{}) p.k = 0;  // nothing of A and B may reach C, not even NaN
  if (p.k > 0 && (p.m == 1 || p.n == 1) && p.transa != 'C' && p.transb != 'C') return row_or_column(p);
  if (dod_blas_get_kernel_api_version() != 2) return strategy_gemm(p);
  team_gemm(p, threads_for_blocks(p.m, p.n, p.k));
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m,                \
                          const int64_t* n, const int64_t* k, const T* alpha, const T* a,          \
                          const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                          const int64_t* ldc) {                                                    \
    dod::gemm(dod::product_of(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc));      \
  }
DOD_FOR_EACH_TYPE(EXPORT)
