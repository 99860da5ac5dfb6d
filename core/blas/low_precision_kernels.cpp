/*
 * Supplies the innermost multiplications for packed 32-bit words that hold shorts, bytes or
 * bfloats. Each namespace sets the vector size and tile shape, defines multiply_add for one
 * instruction set, and then includes the same tile code, which is thus compiled once per namespace
 * around that step. The word_kernel specialisations at the end hand out the resulting functions
 * with their tile and block sizes. Where several variants exist for a format, the processor's
 * profile decides between them at run time.
 */
#include "core/blas/low_precision_kernels.hpp"

#include <algorithm>
#include <array>

#include "core/blas/gemm_kernels.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/part_registers.hpp"
#include "core/service/profile.hpp"
#include "core/service/simd.hpp"

// Special instructions stand apart, or the compiler would use them for other processors too.
// clang-format off
#define TARGET_VNNI \
  _Pragma("clang attribute push(__attribute__((target(\"avx512f,avx512dq,avx512bw,avx512vl,avx2,fma,avx512vnni\"))), apply_to = function)")
#define TARGET_BF16 \
  _Pragma("clang attribute push(__attribute__((target(\"avx512f,avx512dq,avx512bw,avx512vl,avx2,fma,avx512bf16\"))), apply_to = function)")
// clang-format on

namespace dod::core {
namespace {

using Words512 = Lanes<int32_t, 64>::Vector;
using Words256 = Lanes<int32_t, 32>::Vector;
using Words128 = Lanes<int32_t, 16>::Vector;

DOD_TARGET_AVX512
namespace avx512_shorts {
constexpr int kVectorBytes = 64, kVectors = 3, kColumns = 8;
DOD_INLINED inline void multiply_add(Words512& sum, const Words512& a, const Words512& b) {
  // Each 32-bit lane gains the sum of two products of shorts: words (3, 4) and (5, 6) add 3 * 5 +
  // 4 * 6 = 39.
  sum += Words512(_mm512_madd_epi16(__m512i(a), __m512i(b)));
}
#include "core/blas/gemm_tiles.inc"
}  // namespace avx512_shorts
DOD_TARGET_END

TARGET_VNNI
namespace vnni_shorts {
constexpr int kVectorBytes = 64, kVectors = 3, kColumns = 8;
DOD_INLINED inline void multiply_add(Words512& sum, const Words512& a, const Words512& b) {
  sum = Words512(_mm512_dpwssd_epi32(__m512i(sum), __m512i(a), __m512i(b)));
}
#include "core/blas/gemm_tiles.inc"
}  // namespace vnni_shorts

namespace vnni_bytes {
constexpr int kVectorBytes = 64, kVectors = 3, kColumns = 8;
DOD_INLINED inline void multiply_add(Words512& sum, const Words512& a, const Words512& b) {
  // The operands are swapped because this instruction takes its unsigned bytes first, and those
  // are in B. Four products go straight into 32 bits, so even 4 * 255 * -128 = -130560 is not cut
  // off at 16 bits.
  sum = Words512(_mm512_dpbusd_epi32(__m512i(sum), __m512i(b), __m512i(a)));
}
#include "core/blas/gemm_tiles.inc"
}  // namespace vnni_bytes
DOD_TARGET_END

TARGET_BF16
namespace bf16_pairs {
constexpr int kVectorBytes = 64, kVectors = 3, kColumns = 8;
using Floats512 = Lanes<float, 64>::Vector;
// b is a copy here, since the empty asm claims to modify it; that forces the word into a register
// before the multiplication.
DOD_INLINED inline void multiply_add(Floats512& sum, const Floats512& a, Floats512 b) {
  asm("" : "+v"(b));  // clang 16 fails on this instruction with a word that it broadcasts itself
  sum = Floats512(_mm512_dpbf16_ps(__m512(sum), __m512bh(a), __m512bh(b)));
}
#include "core/blas/gemm_tiles.inc"
}  // namespace bf16_pairs
DOD_TARGET_END

DOD_TARGET_AVX2
namespace avx2_shorts {
constexpr int kVectorBytes = 32, kVectors = 3, kColumns = 4;
DOD_INLINED inline void multiply_add(Words256& sum, const Words256& a, const Words256& b) {
  sum += Words256(_mm256_madd_epi16(__m256i(a), __m256i(b)));
}
#include "core/blas/gemm_tiles.inc"
}  // namespace avx2_shorts
DOD_TARGET_END

namespace sse2_shorts {
constexpr int kVectorBytes = 16, kVectors = 2, kColumns = 4;
DOD_INLINED inline void multiply_add(Words128& sum, const Words128& a, const Words128& b) {
  sum += Words128(_mm_madd_epi16(__m128i(a), __m128i(b)));
}
#include "core/blas/gemm_tiles.inc"
}  // namespace sse2_shorts

}  // namespace

// Tile, rows, depth and function must come from one namespace, as operands are packed to the
// tile's width.
#define KERNEL(space, Word)                                                       \
  WordKernel<Word> {                                                              \
    {space::kTileRows<Word>, space::kTileColumns<Word>}, space::kBlockRows<Word>, \
        space::kDepth<Word>, space::multiply<Word, true, true>                    \
  }

template <>
WordKernel<float> word_kernel<Floats>() {
  const GemmKernel<float>& kernel = kernel_for<float>(processor_profile().code_path);
  return {kernel.tile, kernel.rows, kernel.depth, kernel.multiply};
}
template <>
WordKernel<float> word_kernel<PairsOfBfloats>() {
  // Nothing is checked here: the caller must know that the processor has AVX-512 and BF16.
  return KERNEL(bf16_pairs, float);
}
template <>
WordKernel<int32_t> word_kernel<FourBytes>() {
  return KERNEL(vnni_bytes, int32_t);
}
template <>
WordKernel<int32_t> word_kernel<PairsOfShorts>() {
  const ProcessorProfile& profile = processor_profile();
  // The tests go upwards, so that vnni only matters once AVX-512 is certain.
  if (profile.code_path < kAvx2) return KERNEL(sse2_shorts, int32_t);
  if (profile.code_path < kAvx512) return KERNEL(avx2_shorts, int32_t);
  return profile.vnni ? KERNEL(vnni_shorts, int32_t) : KERNEL(avx512_shorts, int32_t);
}

}  // namespace dod::core
