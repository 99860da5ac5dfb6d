/* Threaded BLAS. Every argument goes by reference, integers have 64 bits, matrices are stored by columns. */
#ifndef DOD_BLAS_H
#define DOD_BLAS_H

#include <dod/types.h>

DOD_BEGIN_C

/* y = alpha x + y, y = alpha x + beta y, y = x, x <-> y. The direct entry never threads. */
#define DOD_DECLARE(p, T)                                                                              \
  DOD_EXPORT void dod_blas_##p##axpy(const int64_t* n, const T* alpha, const T* x,                     \
                                     const int64_t* incx, T* y, const int64_t* incy);                  \
  DOD_EXPORT void dod_blas_##p##axpy_direct(const int64_t* n, const T* alpha, const T* x,              \
                                            const int64_t* incx, T* y, const int64_t* incy);           \
  DOD_EXPORT void dod_blas_##p##axpby(const int64_t* n, const T* alpha, const T* x,                    \
                                      const int64_t* incx, const T* beta, T* y, const int64_t* incy);  \
  DOD_EXPORT void dod_blas_##p##copy(const int64_t* n, const T* x, const int64_t* incx, T* y,          \
                                     const int64_t* incy);                                             \
  DOD_EXPORT void dod_blas_##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y,                \
                                     const int64_t* incy);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* x = alpha x; csscal and zdscal scale a complex vector by a real. */
#define DOD_FOR_EACH_SCAL(M)                                                             \
  M(s, float, float) M(d, double, double) M(c, dod_complex_float, dod_complex_float)     \
  M(z, dod_complex_double, dod_complex_double) M(cs, dod_complex_float, float)           \
  M(zd, dod_complex_double, double)
#define DOD_DECLARE(p, T, S) \
  DOD_EXPORT void dod_blas_##p##scal(const int64_t* n, const S* alpha, T* x, const int64_t* incx);
DOD_FOR_EACH_SCAL(DOD_DECLARE)
#undef DOD_DECLARE

/* Plane rotation of the pairs (x, y); c is always real. */
#define DOD_FOR_EACH_ROT(M)                                                              \
  M(s, float, float, float) M(d, double, double, double)                                 \
  M(cs, dod_complex_float, float, float) M(zd, dod_complex_double, double, double)       \
  M(c, dod_complex_float, float, dod_complex_float)                                      \
  M(z, dod_complex_double, double, dod_complex_double)
#define DOD_DECLARE(p, T, C, S)                                                                       \
  DOD_EXPORT void dod_blas_##p##rot(const int64_t* n, T* x, const int64_t* incx, T* y,                \
                                    const int64_t* incy, const C* c, const S* s);
DOD_FOR_EACH_ROT(DOD_DECLARE)
#undef DOD_DECLARE

#define DOD_DECLARE(p, T)                                                                             \
  DOD_EXPORT void dod_blas_##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y,               \
                                     const int64_t* incy, const T* param);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
