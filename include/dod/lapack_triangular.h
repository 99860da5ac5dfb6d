/* Triangular and positive definite matrices in full, packed and band storage: inverses, copies,
 * factorizations and solves. */
#ifndef DOD_LAPACK_TRIANGULAR_H
#define DOD_LAPACK_TRIANGULAR_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
