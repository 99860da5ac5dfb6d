// Dot products of plain vectors with the first one conjugated, on all cores and on one.
#pragma once

#include <dod/blas.h>

#include "core/service/by_value.hpp"

namespace dod {

// Both functions fix the steps at 1, so x and y have to be contiguous. ByValue lets sizes and
// steps be written as plain values though the routines expect addresses. The name with an x leads
// to the sequential kernel, the other to the routine that may use a team.
#define DOD_REAL_DOT(p, T)                                        \
  inline T dot(int64_t n, const T* x, const T* y) {               \
    return ByValue{dod_blas_##p##dot}(n, x, 1, y, 1);             \
  }                                                               \
  inline T dot_on_one_thread(int64_t n, const T* x, const T* y) { \
    return ByValue{dod_blas_x##p##dot}(n, x, 1, y, 1);            \
  }
// Real numbers have no conjugate, so the plain product serves here. The complex overloads have the
// same signature, which lets a template call dot for either kind.
DOD_FOR_EACH_REAL(DOD_REAL_DOT)
#undef DOD_REAL_DOT

#define DOD_COMPLEX_DOT(p, T)                                     \
  inline T dot(int64_t n, const T* x, const T* y) {               \
    T result;                                                     \
    ByValue{dod_blas_##p##dotc}(&result, n, x, 1, y, 1);          \
    return result;                                                \
  }                                                               \
  inline T dot_on_one_thread(int64_t n, const T* x, const T* y) { \
    T result;                                                     \
    ByValue{dod_blas_x##p##dotc}(&result, n, x, 1, y, 1);         \
    return result;                                                \
  }
DOD_FOR_EACH_COMPLEX(DOD_COMPLEX_DOT)
#undef DOD_COMPLEX_DOT

}  // namespace dod
