/*
 * Expands the shared CSR kernel macro once, for double-precision complex elements.
 */
#include "core/spblas/csr_kernels.hpp"

DOD_CSR_KERNELS(z, dod_complex_double)
