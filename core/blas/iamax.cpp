// The first element of largest or smallest magnitude. A NaN wins over both, so that the answer does not
// depend on how a vector is cut.
#include <dod/blas_reductions.h>

#include <algorithm>

#include "core/blas/magnitude.hpp"
#include "core/service/isa.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// What is done to many lanes at once, which the compiler turns into vectors.
template <class R>
constexpr int kLanes = 128 / sizeof(R);

// The extreme of a block, or NaN where there is one. The block has room for whole lanes.
template <class Extreme, class R>
[[gnu::always_inline]] inline R extreme_of(R* block, int length) {
  for (; length % kLanes<R>; ++length) block[length] = block[0];
  R extreme[kLanes<R>], nan[kLanes<R>];
  for (int lane = 0; lane < kLanes<R>; ++lane) extreme[lane] = nan[lane] = block[lane];
  for (int i = kLanes<R>; i < length; i += kLanes<R>) {
    for (int lane = 0; lane < kLanes<R>; ++lane) {
      const R value = block[i + lane];
      extreme[lane] = Extreme::wins(value, extreme[lane]) ? value : extreme[lane];
      nan[lane] = value == value ? nan[lane] : value;
    }
  }
  R found = extreme[0];
  for (int lane = 0; lane < kLanes<R>; ++lane) {
    if (nan[lane] != nan[lane]) return nan[lane];
    if (Extreme::wins(extreme[lane], found)) found = extreme[lane];
  }
  return found;
}

// The first element from start on whose magnitude is value or NaN; there is one.
template <class T, class R>
[[gnu::always_inline]] inline int64_t search(int64_t start, int64_t n, const T* x, int64_t incx, R value) {
  const auto is_found = [=](int64_t i) {
    const R here = magnitude(x[i * incx]);
    return here == value || here != here;
  };
  for (bool any = false; incx == 1 && start + kLanes<R> <= n; start += kLanes<R>) {
    for (int lane = 0; lane < kLanes<R>; ++lane) any |= is_found(start + lane);
    if (any) break;
  }
  while (!is_found(start)) ++start;
  return start;
}

// Goes through x in blocks, and searches only the one that holds the answer for its position.
template <class Extreme, class T>
[[gnu::always_inline]] inline int64_t find(int64_t n, const T* x, int64_t incx) {
  using R = decltype(magnitude(*x));
  constexpr int kBlock = 2048 / sizeof(R);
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
    const R found = extreme_of<Extreme>(block, length);
    if (start == 0 || found != found || Extreme::wins(found, best)) {
      best = found;
      where = start;
    }
  }
  return search(where, n, x, incx, best) + 1;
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
