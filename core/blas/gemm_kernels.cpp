#include "core/blas/gemm_kernels.hpp"

#include <immintrin.h>

#include <algorithm>

#include "core/service/arithmetic.hpp"
#include "core/service/profile.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

// Depth of the panels: one tile's width of B takes half of a 32 KB first-level cache. All roads cut
// the inner dimension alike, so that a sum is added up in the same order on each.
template <class T>
constexpr int64_t kDepth = 2048 / sizeof(Real<T>);

// Rows of A that stay in the second-level cache while all columns of B pass by.
constexpr int64_t kResidentBytes = 448 << 10;

DOD_TARGET_AVX512
namespace avx512 {
constexpr int kVectorBytes = 64, kVectors = 3, kColumns = 8;
inline __m512d load_part(const double* x, int count) {
  return _mm512_maskz_loadu_pd(__mmask8((1 << count) - 1), x);
}
inline __m512 load_part(const float* x, int count) {
  return _mm512_maskz_loadu_ps(__mmask16((1 << count) - 1), x);
}
inline void store_part(double* to, __m512d x, int count) {
  _mm512_mask_storeu_pd(to, __mmask8((1 << count) - 1), x);
}
inline void store_part(float* to, __m512 x, int count) {
  _mm512_mask_storeu_ps(to, __mmask16((1 << count) - 1), x);
}
#include "core/blas/gemm_tiles.inc"
}  // namespace avx512
DOD_TARGET_END

DOD_TARGET_AVX2
namespace avx2 {
constexpr int kVectorBytes = 32, kVectors = 3, kColumns = 4;
inline __m256i first_64(int count) {
  return _mm256_cmpgt_epi64(_mm256_set1_epi64x(count), _mm256_setr_epi64x(0, 1, 2, 3));
}
inline __m256i first_32(int count) {
  return _mm256_cmpgt_epi32(_mm256_set1_epi32(count), _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7));
}
inline __m256d load_part(const double* x, int count) {
  return _mm256_maskload_pd(x, first_64(count));
}
inline __m256 load_part(const float* x, int count) {
  return _mm256_maskload_ps(x, first_32(count));
}
inline void store_part(double* to, __m256d x, int count) {
  _mm256_maskstore_pd(to, first_64(count), x);
}
inline void store_part(float* to, __m256 x, int count) {
  _mm256_maskstore_ps(to, first_32(count), x);
}
#include "core/blas/gemm_tiles.inc"
}  // namespace avx2
DOD_TARGET_END

// What every x86-64 processor has.
namespace sse2 {
constexpr int kVectorBytes = 16, kVectors = 2, kColumns = 4;
template <class R>
using Whole = R __attribute__((ext_vector_type(16 / sizeof(R))));
template <class R>
inline Whole<R> load_part(const R* x, int count) {
  Whole<R> part{};
  for (int i = 0; i < count; ++i) part[i] = x[i];
  return part;
}
template <class R>
inline void store_part(R* to, Whole<R> x, int count) {
  for (int i = 0; i < count; ++i) to[i] = x[i];
}
#include "core/blas/gemm_tiles.inc"
}  // namespace sse2

}  // namespace

template <class T>
const GemmKernel<T>& kernel_for(int32_t code_path) {
  return code_path >= kAvx512 ? avx512::kernel<T>
         : code_path >= kAvx2 ? avx2::kernel<T>
                              : sse2::kernel<T>;
}

#define INSTANCE(p, T) template const GemmKernel<T>& kernel_for<T>(int32_t);
DOD_FOR_EACH_TYPE(INSTANCE)

}  // namespace dod::core

#define EXPORT(p, T)                                                                            \
  void dod_blas_##p##gemm_initialize_kernel_info(int32_t code_path, dod::GemmKernel<T>* info) { \
    *info = dod::core::kernel_for<T>(code_path);                                                \
  }
DOD_FOR_EACH_TYPE(EXPORT)
