/*
 * Compiles one source of kernels, gemm_tiles.inc, three times, each in its own namespace with its
 * own vector size and tile constants. The including namespace has to define these constants, and
 * multiply_add has to come before it. At run time kernel_for picks one of the three tables by code
 * path, and the exported functions copy it out.
 */
#include "core/blas/gemm_kernels.hpp"

#include <algorithm>
#include <array>

#include "core/service/arithmetic.hpp"
#include "core/service/part_registers.hpp"
#include "core/service/profile.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

template <class V>
DOD_INLINED inline void multiply_add(V& sum, const V& a, const V& b) {
  sum += a * b;
}

DOD_TARGET_AVX512
namespace avx512 {
constexpr int kVectorBytes = 64, kVectors = 3, kColumns = 8;
#include "core/blas/gemm_tiles.inc"
}  // namespace avx512
DOD_TARGET_END

DOD_TARGET_AVX2
namespace avx2 {
constexpr int kVectorBytes = 32, kVectors = 3, kColumns = 4;
#include "core/blas/gemm_tiles.inc"
}  // namespace avx2
DOD_TARGET_END

// What every x86-64 processor has.
namespace sse2 {
// Both target regions are closed by now, so that this copy gets no AVX instructions.
constexpr int kVectorBytes = 16, kVectors = 2, kColumns = 4;
#include "core/blas/gemm_tiles.inc"
}  // namespace sse2

}  // namespace

template <class T>
const GemmKernel<T>& kernel_for(int32_t code_path) {
  return code_path >= kAvx512 ? avx512::kernel<T>
         : code_path >= kAvx2 ? avx2::kernel<T>
                              : sse2::kernel<T>;
}

// The header only declares the template, so other sources link against these instances.
#define INSTANCE(p, T) template const GemmKernel<T>& kernel_for<T>(int32_t);
DOD_FOR_EACH_TYPE(INSTANCE)

}  // namespace dod::core

#define EXPORT(p, T)                                                                            \
  void dod_blas_##p##gemm_initialize_kernel_info(int32_t code_path, dod::GemmKernel<T>* info) { \
    *info = dod::core::kernel_for<T>(code_path);                                                \
  }
DOD_FOR_EACH_TYPE(EXPORT)
