/* What is done with the reflectors of a factorization: products with Q, Q itself, and the pair of
 * routines for matrices with many more rows than columns. */
#ifndef DOD_LAPACK_APPLY_Q_H
#define DOD_LAPACK_APPLY_Q_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
