// The element types that typed tests run with, and the routine that each of them has.
#pragma once

#include <dod/types.h>
#include <gtest/gtest.h>

#include <type_traits>

namespace test {

using Precisions = testing::Types<float, double, dod_complex_float, dod_complex_double>;
using RealPrecisions = testing::Types<float, double>;
using ComplexPrecisions = testing::Types<dod_complex_float, dod_complex_double>;

// The one of the four that belongs to T.
template <class T, class S, class D, class C, class Z>
constexpr auto by_type(S s, D d, C c, Z z) {
  if constexpr (std::is_same_v<T, float>) {
    return s;
  } else if constexpr (std::is_same_v<T, double>) {
    return d;
  } else if constexpr (std::is_same_v<T, dod_complex_float>) {
    return c;
  } else {
    static_assert(std::is_same_v<T, dod_complex_double>);
    return z;
  }
}

}  // namespace test

// DOD_ROUTINE(T, dod_blas_, gemm) is dod_blas_sgemm, dod_blas_dgemm and so on, as T says.
#define DOD_ROUTINE(T, prefix, name) \
  test::by_type<T>(prefix##s##name, prefix##d##name, prefix##c##name, prefix##z##name)
#define DOD_REAL_ROUTINE(T, prefix, name) \
  test::by_type<T>(prefix##s##name, prefix##d##name, nullptr, nullptr)
// The name of a kernel, by which its calls are counted.
#define DOD_KERNEL_NAME(T, name) test::by_type<T>("s" #name, "d" #name, "c" #name, "z" #name)
