/* Sparse BLAS on matrices stored entry by entry, in any order (COO). */
#ifndef DOD_SPBLAS_COO_H
#define DOD_SPBLAS_COO_H

#include <dod/types.h>

DOD_BEGIN_C

DOD_END_C

#endif
