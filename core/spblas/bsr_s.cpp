/*
 * Stamps the BSR kernels of the shared header for float.
 */
#include "core/spblas/bsr_kernels.hpp"

DOD_BSR_KERNELS(s, float)
