/* Factorizations of many small matrices of one shape in compact arrays, which blas_compact.h
   describes. All arguments but info go by value.

   info is -i when argument i is invalid, which an unknown format is here too; then nothing is
   computed. Otherwise it is what the first matrix that fails would get alone. A matrix without an
   inverse or a Cholesky factor has no meaning afterwards; the others are not affected. work is not
   used, but work[0] becomes 1 unless lwork is 0: that is what a query, with lwork -1, asks for. */
#ifndef DOD_LAPACK_COMPACT_H
#define DOD_LAPACK_COMPACT_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES

/* getrfnp: A = L U without interchanges, info the first zero pivot. getrinp: the inverse, in place
   of these factors. potrf: A = L L^H or, with DOD_COMPACT_UPPER, U^H U. geqrf: A = Q R; tau is a
   compact array as well, with min(m, n) elements for each matrix. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT void dod_lapack_##p##getrfnp_compact(int32_t layout, int64_t m, int64_t n, T* ap,    \
                                                  int64_t ldap, int64_t* info, int32_t format,    \
                                                  int64_t nm);                                    \
  DOD_EXPORT void dod_lapack_##p##getrinp_compact(int32_t layout, int64_t n, T* ap, int64_t ldap, \
                                                  T* work, int64_t lwork, int64_t* info,          \
                                                  int32_t format, int64_t nm);                    \
  DOD_EXPORT void dod_lapack_##p##potrf_compact(int32_t layout, int32_t uplo, int64_t n, T* ap,   \
                                                int64_t ldap, int64_t* info, int32_t format,      \
                                                int64_t nm);                                      \
  DOD_EXPORT void dod_lapack_##p##geqrf_compact(int32_t layout, int64_t m, int64_t n, T* ap,      \
                                                int64_t ldap, T* tau, T* work, int64_t lwork,     \
                                                int64_t* info, int32_t format, int64_t nm);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_ROUTINES

#endif
