/* Reductions of dense matrices to tridiagonal and bidiagonal form. */
#ifndef DOD_LAPACK_REDUCTIONS_H
#define DOD_LAPACK_REDUCTIONS_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
