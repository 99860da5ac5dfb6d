// The width of the blocks in which drivers for many-core processors walk along the order of a
// matrix.
#pragma once

#include "core/blas/level3.hpp"

namespace dod {

// The depth to which the threaded product packs its operands.
template <class T>
int64_t panel_depth(int32_t code_path) {
  blas_kernel_info<T> info;
  core::initialize_kernel_info(code_path, info);
  blas_gemm_buffers buffers;
  core::initialize_buffers(info, buffers);
  return buffers.block_k;
}

}  // namespace dod
