// The first element of largest or smallest magnitude. A NaN wins over both, so that the answer does
// not depend on how a vector is cut.
#include <dod/blas_reductions.h>

#include <algorithm>
#include <utility>

#include "core/blas/magnitude.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"

// Functions with such wide vectors are all inlined, so no call depends on how they are passed.
#pragma clang diagnostic ignored "-Wpsabi"

namespace dod::core {
namespace {

// Magnitudes that are compared at once: several registers full, whose steps do not wait for each
// other.
template <class R>
using Magnitudes = typename Lanes<R, 128>::Vector;
template <class R>
constexpr int kLanes = Lanes<R, 128>::kCount;

template <class R, int... pair>
DOD_INLINED inline Magnitudes<R> add_pairs(Magnitudes<R> a, Magnitudes<R> b,
                                           std::integer_sequence<int, pair...>) {
  return __builtin_shufflevector(a, b, 2 * pair...) +
         __builtin_shufflevector(a, b, 2 * pair + 1 ...);
}

template <class T>
DOD_INLINED inline Magnitudes<Real<T>> load(const T* x) {
  using R = Real<T>;
  Magnitudes<R> registers[kParts<T>];
  __builtin_memcpy(registers, x, sizeof registers);
  for (auto& lanes : registers) lanes = __builtin_elementwise_abs(lanes);
  if constexpr (kParts<T> == 1) {
    return registers[0];
  } else {
    return add_pairs<R>(registers[0], registers[1], std::make_integer_sequence<int, kLanes<R>>());
  }
}

template <class Extreme, class V>
DOD_INLINED inline auto extreme_of(V lanes) {
  if constexpr (std::is_floating_point_v<V>) {
    return lanes;
  } else {
    const auto low = lanes.lo, high = lanes.hi;
    return extreme_of<Extreme>(Extreme::wins(high, low) ? high : low);
  }
}

// Goes through x, of at least kLanes elements, in blocks, and searches only the one that holds the
// answer for its position; -1 where x has a NaN.
template <class Extreme, class T>
DOD_INLINED inline int64_t find(int64_t n, const T* x) {
  using R = Real<T>;
  constexpr int64_t kBlock = 4096 / sizeof(R);
  auto nan = load(x) != load(x);
  int64_t found = 0;
  R best = magnitude(*x);
  for (int64_t start = 0; start < n; start += kBlock) {
    // The last lanes of x may be looked at twice.
    const int64_t last = std::min(start + kBlock, n) - kLanes<R>;
    int64_t i = std::min(start, last);
    Magnitudes<R> extreme = load(x + i);
    for (;; i = std::min(i + kLanes<R>, last)) {
      const Magnitudes<R> lanes = load(x + i);
      extreme = Extreme::wins(lanes, extreme) ? lanes : extreme;
      nan |= lanes != lanes;
      if (i == last) break;
    }
    if (const R value = extreme_of<Extreme>(extreme); Extreme::wins(value, best)) {
      best = value;
      found = start;
    }
  }
  if (__builtin_reduce_or(nan)) return -1;
  while (found + kLanes<R> <= n && !__builtin_reduce_or(load(x + found) == best))
    found += kLanes<R>;
  while (magnitude(x[found]) != best) ++found;
  return found;
}

template <class Extreme, class T>
int64_t find(int64_t n, const T* x, int64_t incx) {
  using R = Real<T>;
  const auto value = [=](int64_t i) { return magnitude(x[i * incx]); };
  if (n < kLanes<R>) return choose<Extreme>(n, value);
  if (incx == 1) {
    const int64_t found = run_on_processor([=](auto) DOD_INLINED { return find<Extreme>(n, x); });
    return found >= 0 ? found : choose<Extreme>(n, value);
  }
  constexpr int kBlock = 256;
  R block[kBlock], best = value(0);
  int64_t found = 0;
  for (int64_t start = 0; start < n && best == best; start += kBlock) {
    const int length = std::min<int64_t>(kBlock, n - start);
#pragma unroll 4
    for (int i = 0; i < length; ++i) block[i] = value(start + i);
    const int64_t here = find<Extreme>(length, block, 1);
    if (Extreme::wins(block[here], best) || block[here] != block[here]) {
      best = block[here];
      found = start + here;
    }
  }
  return found;
}

template <class Extreme, class T>
int64_t position(int64_t n, const T* x, int64_t incx) {
  return n > 0 && incx > 0 ? find<Extreme>(n, x, incx) + 1 : 0;
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                \
  int64_t dod_blas_xi##p##amax(const int64_t* n, const T* x, const int64_t* incx) { \
    return dod::core::position<dod::Largest>(*n, x, *incx);                         \
  }                                                                                 \
  int64_t dod_blas_xi##p##amin(const int64_t* n, const T* x, const int64_t* incx) { \
    return dod::core::position<dod::Smallest>(*n, x, *incx);                        \
  }
DOD_FOR_EACH_TYPE(EXPORT)
