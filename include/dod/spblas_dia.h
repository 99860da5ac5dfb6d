/* Sparse BLAS on matrices stored by diagonals (DIA). */
#ifndef DOD_SPBLAS_DIA_H
#define DOD_SPBLAS_DIA_H

#include <dod/types.h>

DOD_BEGIN_C

DOD_END_C

#endif
