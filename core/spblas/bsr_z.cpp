/*
 * Stamps the BSR kernels of the shared header for dod_complex_double.
 */
#include "core/spblas/bsr_kernels.hpp"

DOD_BSR_KERNELS(z, dod_complex_double)
