// What the roads of the general matrix product share.
#pragma once

#include "core/blas/kernels.hpp"
#include "src/blas/product.hpp"

namespace dod {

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
