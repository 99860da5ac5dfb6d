/*
 * Expands the shared CSR kernel macro once, for float elements.
 */
#include "core/spblas/csr_kernels.hpp"

DOD_CSR_KERNELS(s, float)
