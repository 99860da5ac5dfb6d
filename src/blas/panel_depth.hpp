// The width of the blocks in which drivers for many-core processors walk along the order of a matrix.
#pragma once

#include <algorithm>

#include "core/blas/level3.hpp"

namespace dod {

// The depth to which the threaded product packs its operands.
template <class T>
int64_t panel_depth(int32_t code_path) {
  blas_kernel_record record{};
  record.code_path = code_path;
  blas_kernel_info<T> info{};
  core::map_thread_to_kernel(record, info);
  blas_gemm_buffers buffers{};
  core::initialize_buffers({}, {}, info, buffers);
  return std::max<int64_t>(buffers.block_k, 1);
}

}  // namespace dod
