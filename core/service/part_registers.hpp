// Registers that are loaded and stored in part: the first count numbers, without touching memory
// beyond them. What is not loaded is 0.
#pragma once

#include <immintrin.h>

#include "core/service/simd.hpp"

namespace dod {

// The overloads are told apart by register and element type, so a kernel calls the same two names
// at each width. Here a bit mask picks the lanes: count 3 gives (1 << 3) - 1 = 0b111, the lowest
// three, and count 0 gives an empty mask.
DOD_TARGET_AVX512
DOD_INLINED inline void load_part(Lanes<double, 64>::Vector& x, const double* from, int count) {
  x = _mm512_maskz_loadu_pd(__mmask8((1u << count) - 1), from);
}
DOD_INLINED inline void load_part(Lanes<float, 64>::Vector& x, const float* from, int count) {
  // A full register also works: 1u has 32 bits, so count 16 gives 0xFFFF.
  x = _mm512_maskz_loadu_ps(__mmask16((1u << count) - 1), from);
}
DOD_INLINED inline void load_part(Lanes<int32_t, 64>::Vector& x, const int32_t* from, int count) {
  x = _mm512_maskz_loadu_epi32(__mmask16((1u << count) - 1), from);
}
DOD_INLINED inline void store_part(Lanes<double, 64>::Vector x, double* to, int count) {
  // Elements whose mask bit is 0 keep what memory held.
  _mm512_mask_storeu_pd(to, __mmask8((1u << count) - 1), x);
}
DOD_INLINED inline void store_part(Lanes<float, 64>::Vector x, float* to, int count) {
  _mm512_mask_storeu_ps(to, __mmask16((1u << count) - 1), x);
}
DOD_INLINED inline void store_part(Lanes<int32_t, 64>::Vector x, int32_t* to, int count) {
  _mm512_mask_storeu_epi32(to, __mmask16((1u << count) - 1), __m512i(x));
}
DOD_TARGET_END

DOD_TARGET_AVX2
DOD_INLINED inline __m256i first_64(int count) {
  // AVX2 masks are vectors whose lanes count by their top bit. Count 3 is greater than 0, 1 and 2
  // but not 3, which gives -1, -1, -1, 0; from 4 on all lanes are set.
  return _mm256_cmpgt_epi64(_mm256_set1_epi64x(count), _mm256_setr_epi64x(0, 1, 2, 3));
}
DOD_INLINED inline __m256i first_32(int count) {
  return _mm256_cmpgt_epi32(_mm256_set1_epi32(count), _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7));
}
DOD_INLINED inline void load_part(Lanes<double, 32>::Vector& x, const double* from, int count) {
  x = _mm256_maskload_pd(from, first_64(count));
}
DOD_INLINED inline void load_part(Lanes<float, 32>::Vector& x, const float* from, int count) {
  x = _mm256_maskload_ps(from, first_32(count));
}
DOD_INLINED inline void load_part(Lanes<int32_t, 32>::Vector& x, const int32_t* from, int count) {
  x = _mm256_maskload_epi32(from, first_32(count));
}
DOD_INLINED inline void store_part(Lanes<double, 32>::Vector x, double* to, int count) {
  _mm256_maskstore_pd(to, first_64(count), x);
}
DOD_INLINED inline void store_part(Lanes<float, 32>::Vector x, float* to, int count) {
  _mm256_maskstore_ps(to, first_32(count), x);
}
DOD_INLINED inline void store_part(Lanes<int32_t, 32>::Vector x, int32_t* to, int count) {
  _mm256_maskstore_epi32(to, first_32(count), __m256i(x));
}
DOD_TARGET_END

// What every x86-64 processor has. Lanes that are known while compiling stay in the register.
template <class R>
DOD_INLINED inline void load_part(typename Lanes<R, 16>::Vector& x, const R* from, int count) {
  x = {};
  // The bound is the lane count, 2 for double and 4 for float, so it is fixed while compiling and
  // only the test depends on count.
  for (int i = 0; i < int(16 / sizeof(R)); ++i) {
    if (i < count) x[i] = from[i];
  }
}
template <class R>
DOD_INLINED inline void store_part(typename Lanes<R, 16>::Vector x, R* to, int count) {
  for (int i = 0; i < int(16 / sizeof(R)); ++i) {
    if (i < count) to[i] = x[i];
  }
}

}  // namespace dod
