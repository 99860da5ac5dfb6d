/*
 * Stamps the CSR kernels of the shared header for dod_complex_float.
 */
#include "core/spblas/csr_kernels.hpp"

DOD_CSR_KERNELS(c, dod_complex_float)
