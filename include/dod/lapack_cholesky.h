/* Cholesky factorizations, and the partial one without interchanges. */
#ifndef DOD_LAPACK_CHOLESKY_H
#define DOD_LAPACK_CHOLESKY_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* A = U^H U for uplo U, else L L^H; the other triangle stays as it is. info is the order of the
   first leading minor that is not positive, or -1002 when the progress callback asked to stop. */
#define DOD_DECLARE(p, T)                                                         \
  DOD_EXPORT void dod_lapack_##p##potrf(const char* uplo, const int64_t* n, T* a, \
                                        const int64_t* lda, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* The first k steps of A = L D L^T without interchanges for a symmetric matrix, also a complex one,
   whose lower triangle is packed by columns; the rest becomes the Schur complement. spffrtx leaves
   D and L, spffrt2 the reciprocals of D and L D. The reciprocal of zero is zero. The last two
   arguments are not used; the result is 0. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT int64_t dod_lapack_##p##spffrt2(T* ap, const int64_t* n, const int64_t* k, void* x4, \
                                             void* x5);                                           \
  DOD_EXPORT int64_t dod_lapack_##p##spffrtx(T* ap, const int64_t* n, const int64_t* k, void* x4, \
                                             void* x5);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_ROUTINES

#endif
