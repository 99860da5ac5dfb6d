// The kernels of the matrix product inside the core library.
#pragma once

#include "core/blas/gemm.hpp"

namespace dod::core {

// Those for a code path of the processor profile.
template <class T>
const GemmKernel<T>& kernel_for(int32_t code_path);

}  // namespace dod::core
