// The memory of the BLAS and LAPACK kernels.
#pragma once

#include <dod/types.h>

extern "C" {
// Gets what a call of a kernel works with, unless the process has it. Where there is little,
// threads take turns; without any, for which this returns 0, a call would end the process.
DOD_EXPORT int32_t dod_blas_provide_memory();
}
