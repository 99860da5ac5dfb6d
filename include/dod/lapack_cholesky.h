/* Cholesky factorizations, and the partial one without interchanges. */
#ifndef DOD_LAPACK_CHOLESKY_H
#define DOD_LAPACK_CHOLESKY_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
