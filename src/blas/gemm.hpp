// What the roads of the general matrix product share.
#pragma once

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

// The product on core libraries that offer no kernel records (kernel interfaces 0 and 1).
template <class T>
void strategy_gemm(const Product<T>& product);

}  // namespace dod
