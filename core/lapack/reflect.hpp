// One Householder reflector, H = I - tau v v^H, on blocks that the nearest cache holds: what the
// reductions of band matrices do at every step.
#pragma once

#include <dod/types.h>

#include "core/blas/matrix.hpp"

namespace dod {

template <class T>
struct Reflector {
  T tau;
  const T* v;  // as long as the block is high or wide; its first element is stored, too
};

}  // namespace dod

// B = H^H B; B = B H, where work has room for a column; the lower triangle of A = H^H A H, also
// with such room.
#define DOD_DECLARE(p, T)                                                           \
  DOD_EXPORT void dod_lapack_x##p##reflect_left(const dod::Reflector<T>* h,         \
                                                const dod::Matrix<T>* b);           \
  DOD_EXPORT void dod_lapack_x##p##reflect_right(const dod::Reflector<T>* h,        \
                                                 const dod::Matrix<T>* b, T* work); \
  DOD_EXPORT void dod_lapack_x##p##reflect_both(const dod::Reflector<T>* h,         \
                                                const dod::Matrix<T>* a, T* work);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

#define DOD_KERNEL(p, T)                                                          \
  inline void reflect_left(const Reflector<T>& h, const Matrix<T>& b) {           \
    dod_lapack_x##p##reflect_left(&h, &b);                                        \
  }                                                                               \
  inline void reflect_right(const Reflector<T>& h, const Matrix<T>& b, T* work) { \
    dod_lapack_x##p##reflect_right(&h, &b, work);                                 \
  }                                                                               \
  inline void reflect_both(const Reflector<T>& h, const Matrix<T>& a, T* work) {  \
    dod_lapack_x##p##reflect_both(&h, &a, work);                                  \
  }
DOD_FOR_EACH_TYPE(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
