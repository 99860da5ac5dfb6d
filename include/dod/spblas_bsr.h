/* Sparse BLAS on matrices of square blocks, stored by block rows (BSR). */
#ifndef DOD_SPBLAS_BSR_H
#define DOD_SPBLAS_BSR_H

#include <dod/types.h>

DOD_BEGIN_C

DOD_END_C

#endif
