/*
 * Stamps the BSR kernels for real elements of type double.
 */
#include "core/spblas/bsr_kernels.hpp"

DOD_BSR_KERNELS(d, double)
