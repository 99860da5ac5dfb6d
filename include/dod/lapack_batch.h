/* Factorizations and solves of many matrices in one call. */
#ifndef DOD_LAPACK_BATCH_H
#define DOD_LAPACK_BATCH_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
