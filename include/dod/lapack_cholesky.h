/* Cholesky factorizations. */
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
DOD_END_ROUTINES

#endif
