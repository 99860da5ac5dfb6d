/* Factorizations of many small matrices that are stored interleaved. */
#ifndef DOD_LAPACK_COMPACT_H
#define DOD_LAPACK_COMPACT_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
