#include "core/blas/small_gemm.hpp"

#include <algorithm>

#include "core/service/arithmetic.hpp"
#include "core/service/part_registers.hpp"
#include "core/service/profile.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

// Each register tile of C is computed for a run of problems before the next tile. This much of them
// stays in the caches of a core, and is long enough for the processor to see which matrix is next
// and to ask the memory for it.
constexpr int64_t kRunBytes = 64 << 10;

// Elements of op(A) in a run; a single one can be larger.
template <class T>
constexpr int64_t kRoom = std::max<int64_t>(
    kRunBytes / sizeof(T), SmallProducts<T>::kMostOrder* SmallProducts<T>::kMostOrder);

DOD_TARGET_AVX512
namespace avx512 {
constexpr int kBytes = 64, kVectors = 3, kColumns = 8;
#include "core/blas/small_gemm.inc"
}  // namespace avx512
DOD_TARGET_END

DOD_TARGET_AVX2
namespace avx2 {
constexpr int kBytes = 32, kVectors = 3, kColumns = 4;
#include "core/blas/small_gemm.inc"
}  // namespace avx2
DOD_TARGET_END

// What every x86-64 processor has.
namespace sse2 {
constexpr int kBytes = 16, kVectors = 2, kColumns = 4;
#include "core/blas/small_gemm.inc"
}  // namespace sse2

template <class T>
void multiply(const SmallProducts<T>& all, Range problems) {
  const int32_t path = processor_profile().code_path;
  (path >= kAvx512 ? avx512::multiply_each<T>
   : path >= kAvx2 ? avx2::multiply_each<T>
                   : sse2::multiply_each<T>)(all, problems);
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                               \
  void dod_blas_x##p##gemm_small(const dod::SmallProducts<T>* all, int64_t first, int64_t count) { \
    dod::core::multiply(*all, {first, count});                                                     \
  }
DOD_FOR_EACH_TYPE(EXPORT)
