// Vectors as the kernels' loops want them: side by side, and summed in lanes.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/service/arithmetic.hpp"
#include "core/service/share.hpp"
#include "core/service/simd.hpp"

namespace dod::core {

// Where element 0 of a vector of n lies: a backward vector begins at its far end.
template <class T>
T* first_element(int64_t n, T* x, int64_t inc) {
  return inc < 0 ? x - (n - 1) * inc : x;
}

// x = beta x from element 0 on; x is not read where beta is 0.
template <class T>
void scale(int64_t n, T beta, T* x, int64_t inc) {
  if (beta == T(1)) return;
#pragma unroll 4
  for (int64_t i = 0; i < n; ++i) x[i * inc] = beta == T{} ? T{} : scaled(beta, x[i * inc]);
}

// Calls work(piece, memory) for pieces of n elements that fit into half of a first-level cache,
// with room on the stack for as many elements.
template <class T, class Work>
DOD_INLINED inline void each_piece(int64_t n, Work work) {
  constexpr int64_t kLength = (16 << 10) / sizeof(T);
  alignas(64) char memory[kLength * sizeof(T)];
  for (int64_t first = 0; first < n; first += kLength) {
    work(Range{first, std::min(kLength, n - first)}, reinterpret_cast<T*>(memory));
  }
}

// The vector itself if its elements lie side by side, else a copy of them; x is element 0.
template <class T>
const T* contiguous(int64_t n, const T* x, int64_t inc, T* copy) {
  if (inc == 1) return x;
  for (int64_t i = 0; i < n; ++i) copy[i] = x[i * inc];
  return copy;
}

// Adds term(0) to term(n - 1) in lanes, which the compiler turns into vectors. Where the terms lie
// apart, it would leave the lanes in memory.
template <class R, bool kApart = false, class Term>
DOD_INLINED inline R add(int64_t n, Term term) {
  constexpr int kLanes = 128 / sizeof(R);
  R lanes[kLanes] = {}, sum = 0;
  int64_t i = 0;
  for (; i + kLanes <= n; i += kLanes) {
    if constexpr (kApart) {
#pragma unroll
      for (int lane = 0; lane < kLanes; ++lane) lanes[lane] += term(i + lane);
    } else {
      for (int lane = 0; lane < kLanes; ++lane) lanes[lane] += term(i + lane);
    }
  }
  for (; i < n; ++i) sum += term(i);
  for (R part : lanes) sum += part;
  return sum;
}

}  // namespace dod::core
