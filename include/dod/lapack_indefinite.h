/* Symmetric and Hermitian indefinite matrices: factorizations and solves. */
#ifndef DOD_LAPACK_INDEFINITE_H
#define DOD_LAPACK_INDEFINITE_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
