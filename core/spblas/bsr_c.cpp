/*
 * Stamps the BSR kernels for complex elements of type dod_complex_float.
 */
#include "core/spblas/bsr_kernels.hpp"

DOD_BSR_KERNELS(c, dod_complex_float)
