// Dot products with the first vector conjugated, on all cores and on one.
#pragma once

#include <dod/blas.h>

namespace dod::sparse {

// The BLAS routines take the length and strides by address, hence the local variable; a stride of
// 1 means that both vectors are contiguous. Conjugation changes nothing for real numbers, so the
// plain product serves and its result is returned directly.
#define DOD_REAL_DOT(p, T)                                        \
  inline T dot(int64_t n, const T* x, const T* y) {               \
    const int64_t one = 1;                                        \
    return dod_blas_##p##dot(&n, x, &one, y, &one);               \
  }                                                               \
  inline T dot_on_one_thread(int64_t n, const T* x, const T* y) { \
    const int64_t one = 1;                                        \
    return dod_blas_x##p##dot(&n, x, &one, y, &one);              \
  }
// Both names are overloaded on the element type, so templates can call them without choosing a
// routine. The complex overloads below receive their result through a pointer. There, conjugating
// x makes the product of a vector with itself real: for the single element 3 + 4i it is 25.
DOD_FOR_EACH_REAL(DOD_REAL_DOT)
#undef DOD_REAL_DOT

#define DOD_COMPLEX_DOT(p, T)                                     \
  inline T dot(int64_t n, const T* x, const T* y) {               \
    const int64_t one = 1;                                        \
    T result;                                                     \
    dod_blas_##p##dotc(&result, &n, x, &one, y, &one);            \
    return result;                                                \
  }                                                               \
  inline T dot_on_one_thread(int64_t n, const T* x, const T* y) { \
    const int64_t one = 1;                                        \
    T result;                                                     \
    dod_blas_x##p##dotc(&result, &n, x, &one, y, &one);           \
    return result;                                                \
  }
DOD_FOR_EACH_COMPLEX(DOD_COMPLEX_DOT)
#undef DOD_COMPLEX_DOT

}  // namespace dod::sparse
