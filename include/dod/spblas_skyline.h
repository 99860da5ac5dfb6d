/* Sparse BLAS on triangles in skyline storage. */
#ifndef DOD_SPBLAS_SKYLINE_H
#define DOD_SPBLAS_SKYLINE_H

#include <dod/types.h>

DOD_BEGIN_C

DOD_END_C

#endif
