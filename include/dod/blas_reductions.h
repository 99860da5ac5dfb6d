/* The BLAS reductions: one table of signatures declares the threaded routines dod_blas_<routine>
   and the core library's sequential kernels dod_blas_x<routine>. */
#ifndef DOD_BLAS_REDUCTIONS_H
#define DOD_BLAS_REDUCTIONS_H

#include <dod/types.h>

/* Each list calls K with the result's type, the routine, its parameters and its arguments. */
#define DOD_VECTOR_REDUCTION(K, routine, R, T) \
  K(R, routine, (const int64_t* n, const T* x, const int64_t* incx), (n, x, incx))
#define DOD_DOT_REDUCTION(K, routine, R, T)                                               \
  K(R, routine,                                                                           \
    (const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy), \
    (n, x, incx, y, incy))
#define DOD_COMPLEX_DOT_REDUCTION(K, routine, T)                                \
  K(void, routine,                                                              \
    (T * result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
     const int64_t* incy),                                                      \
    (result, n, x, incx, y, incy))

/* Sum of |re| + |im|, or 0 unless the increment is positive. */
#define DOD_SUMS(K)                                         \
  DOD_VECTOR_REDUCTION(K, sasum, float, float)              \
  DOD_VECTOR_REDUCTION(K, dasum, double, double)            \
  DOD_VECTOR_REDUCTION(K, scasum, float, dod_complex_float) \
  DOD_VECTOR_REDUCTION(K, dzasum, double, dod_complex_double)

/* Euclidean norm. */
#define DOD_NORMS(K)                                        \
  DOD_VECTOR_REDUCTION(K, snrm2, float, float)              \
  DOD_VECTOR_REDUCTION(K, dnrm2, double, double)            \
  DOD_VECTOR_REDUCTION(K, scnrm2, float, dod_complex_float) \
  DOD_VECTOR_REDUCTION(K, dznrm2, double, dod_complex_double)

#define DOD_REAL_DOTS(K) \
  DOD_DOT_REDUCTION(K, sdot, float, float) DOD_DOT_REDUCTION(K, ddot, double, double)
/* dsdot adds the products of single-precision vectors in double precision. */
#define DOD_DOTS(K) DOD_REAL_DOTS(K) DOD_DOT_REDUCTION(K, dsdot, double, float)

/* dotc conjugates x; the result goes to the first argument. */
#define DOD_COMPLEX_DOTS(K)                               \
  DOD_COMPLEX_DOT_REDUCTION(K, cdotc, dod_complex_float)  \
  DOD_COMPLEX_DOT_REDUCTION(K, cdotu, dod_complex_float)  \
  DOD_COMPLEX_DOT_REDUCTION(K, zdotc, dod_complex_double) \
  DOD_COMPLEX_DOT_REDUCTION(K, zdotu, dod_complex_double)

/* The position, counted from 1, of the first element of largest or smallest |re| + |im|; a NaN wins
   over both. 0 when the vector is empty or the increment is not positive. */
#define DOD_INDEX_REDUCTION(K, p, T)              \
  DOD_VECTOR_REDUCTION(K, i##p##amax, int64_t, T) \
  DOD_VECTOR_REDUCTION(K, i##p##amin, int64_t, T)
#define DOD_INDICES(K)              \
  DOD_INDEX_REDUCTION(K, s, float)  \
  DOD_INDEX_REDUCTION(K, d, double) \
  DOD_INDEX_REDUCTION(K, c, dod_complex_float) DOD_INDEX_REDUCTION(K, z, dod_complex_double)

#define DOD_REDUCTIONS(K) DOD_SUMS(K) DOD_NORMS(K) DOD_DOTS(K) DOD_COMPLEX_DOTS(K) DOD_INDICES(K)

DOD_BEGIN_C
#define DOD_DECLARE(R, routine, parameters, arguments) DOD_EXPORT R dod_blas_x##routine parameters;
DOD_REDUCTIONS(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_C

DOD_BEGIN_ROUTINES
#define DOD_DECLARE(R, routine, parameters, arguments) DOD_EXPORT R dod_blas_##routine parameters;
DOD_REDUCTIONS(DOD_DECLARE)
#undef DOD_DECLARE

/* sb + dsdot, rounded once. */
DOD_EXPORT float dod_blas_sdsdot(const int64_t* n, const float* sb, const float* x,
                                 const int64_t* incx, const float* y, const int64_t* incy);

/* These never thread. */
DOD_EXPORT float dod_blas_sdot_direct(const int64_t* n, const float* x, const int64_t* incx,
                                      const float* y, const int64_t* incy);
DOD_EXPORT double dod_blas_ddot_direct(const int64_t* n, const double* x, const int64_t* incx,
                                       const double* y, const int64_t* incy);
DOD_END_ROUTINES

#endif
