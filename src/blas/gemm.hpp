// What the roads of the general matrix product share.
#pragma once

#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/blas/product.hpp"

namespace dod {

#define DOD_OVERLOAD(p, T)                                                                      \
  inline void threaded_gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, \
                            const T* x, int64_t incx, T beta, T* y, int64_t incy) {             \
    dod_blas_##p##gemv(&trans, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);             \
  }
DOD_FOR_EACH_TYPE(DOD_OVERLOAD)
#undef DOD_OVERLOAD

// What a lack of memory is reported under.
template <class T>
constexpr const char* kGemmName = "SGEMM";
template <>
inline constexpr const char* kGemmName<double> = "DGEMM";
template <>
inline constexpr const char* kGemmName<dod_complex_float> = "CGEMM";
template <>
inline constexpr const char* kGemmName<dod_complex_double> = "ZGEMM";

// The whole product on the calling thread.
template <class T>
void run_kernel(const Product<T>& p) {
  core::gemm(p.transa, p.transb, p.m, p.n, p.k, p.alpha, p.a, p.lda, p.b, p.ldb, p.beta, p.c,
             p.ldc);
}

}  // namespace dod
