// The first element of largest or smallest magnitude. A NaN wins over both, so that the answer does not
// depend on how a vector is cut.
#include <dod/blas_reductions.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/blas/magnitude.hpp"
#include "core/service/isa.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// Two passes over one block at a time: its magnitudes into a buffer, then the extreme of many lanes at
// once. Only the block that holds the answer is searched for its position.
template <class Extreme, class T>
[[gnu::always_inline]] inline int64_t find(int64_t n, const T* x, int64_t incx) {
  using R = decltype(magnitude(*x));
  constexpr int kBlock = 2048 / sizeof(R), kLanes = 128 / sizeof(R);
  constexpr R kNan = std::numeric_limits<R>::quiet_NaN();
  int64_t where = 0;
  R best = 0;
  for (int64_t start = 0; start < n && best == best; start += kBlock) {
    const int length = std::min<int64_t>(kBlock, n - start);
    const T* const first = x + start * incx;
    R block[kBlock];
    if (incx == 1) {
      for (int i = 0; i < length; ++i) block[i] = magnitude(first[i]);
    } else {
      for (int i = 0; i < length; ++i) block[i] = magnitude(first[i * incx]);
    }
    for (int i = length; i % kLanes; ++i) block[i] = block[0];

    R extreme[kLanes], nan[kLanes];
    for (int lane = 0; lane < kLanes; ++lane) extreme[lane] = nan[lane] = block[lane];
    for (int i = kLanes; i < length; i += kLanes) {
      for (int lane = 0; lane < kLanes; ++lane) {
        const R value = block[i + lane];
        extreme[lane] = Extreme::wins(value, extreme[lane]) ? value : extreme[lane];
        nan[lane] = value == value ? nan[lane] : value;
      }
    }
    R found = extreme[0];
    for (int lane = 0; lane < kLanes; ++lane) {
      if (Extreme::wins(extreme[lane], found)) found = extreme[lane];
    }
    if (std::any_of(nan, nan + kLanes, [](R value) { return value != value; })) found = kNan;
    if (start == 0 || found != found || Extreme::wins(found, best)) {
      best = found;
      where = start;
    }
  }
  for (;; ++where) {
    const R value = magnitude(x[where * incx]);
    if (value == best || value != value) return where + 1;
  }
}

DOD_TARGET_AVX2
template <class Extreme, class T>
int64_t find_avx2(int64_t n, const T* x, int64_t incx) {
  return find<Extreme>(n, x, incx);
}
DOD_TARGET_END

template <class Extreme, class T>
int64_t position(int64_t n, const T* x, int64_t incx) {
  if (n <= 0 || incx <= 0) return 0;
  return processor_profile().code_path >= kAvx2 ? find_avx2<Extreme>(n, x, incx)
                                                : find<Extreme>(n, x, incx);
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
