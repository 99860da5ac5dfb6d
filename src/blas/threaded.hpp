// The threaded routines as overloads, for drivers that build on them: threaded::gemm('N', 'T', m,
// n, ...) for every element type, like the sequential core::gemm.
#pragma once

#include <dod/blas.h>

#include <type_traits>

namespace dod::threaded {

#define DOD_OVERLOADS(p, T)                                                                     \
  inline void gemm(char transa, char transb, int64_t m, int64_t n, int64_t k,                   \
                   std::type_identity_t<T> alpha, const T* a, int64_t lda, const T* b,          \
                   int64_t ldb, std::type_identity_t<T> beta, T* c, int64_t ldc) {              \
    dod_blas_##p##gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc); \
  }                                                                                             \
  inline void gemv(char trans, int64_t m, int64_t n, std::type_identity_t<T> alpha, const T* a, \
                   int64_t lda, const T* x, int64_t incx, std::type_identity_t<T> beta, T* y,   \
                   int64_t incy) {                                                              \
    dod_blas_##p##gemv(&trans, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);             \
  }                                                                                             \
  inline void trsv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x,  \
                   int64_t incx) {                                                              \
    dod_blas_##p##trsv(&uplo, &trans, &diag, &n, a, &lda, x, &incx);                            \
  }                                                                                             \
  inline void trmv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x,  \
                   int64_t incx) {                                                              \
    dod_blas_##p##trmv(&uplo, &trans, &diag, &n, a, &lda, x, &incx);                            \
  }
DOD_FOR_EACH_TYPE(DOD_OVERLOADS)
#undef DOD_OVERLOADS

}  // namespace dod::threaded
