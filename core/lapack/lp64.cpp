// The kernels for callers with 32-bit integers.
#include <algorithm>

#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"

namespace dod {
namespace {

// Returned as info when there is no room for the pivots, before the matrix is touched.
constexpr int32_t kNoMemory = -1002;

template <class T>
int32_t getrf(int32_t m, int32_t n, T* a, int32_t lda, int32_t* ipiv) {
  // A negative m or n gives a count of 0 here, while core::getrf still sees the sizes as they
  // came.
  const int64_t count = std::max(0, std::min(m, n));
  const Buffer<int64_t> pivots = allocate<int64_t>(count);
  if (!pivots) return kNoMemory;
  const int64_t info = core::getrf(m, n, a, lda, pivots.get());
  // This narrows the pivots to 32 bits. A positive info still delivers them; a negative one leaves
  // ipiv as it was.
  if (info >= 0) std::copy_n(pivots.get(), count, ipiv);
  return int32_t(info);
}

// Column by column, so that each column passes through the cache once for all pairs.
template <class T>
void laswp(int32_t n, T* a, int64_t lda, int32_t k1, int32_t k2, const int32_t* ipiv, int64_t incx) {
  if (incx == 0) return;
  const int64_t first = incx > 0 ? k1 : k2, step = incx > 0 ? 1 : -1, pairs = int64_t(k2) - k1 + 1;
  // A negative incx takes the pairs from k2 down to k1. With k1 = 1, k2 = 3 and incx = -2 this is
  // ipiv + 4, so rows 3, 2 and 1 read ipiv[4], ipiv[2] and ipiv[0].
  const int32_t* pivots = ipiv - 1 + (incx > 0 ? k1 : k1 + (int64_t(k1) - k2) * incx);
  for (int32_t j = 0; j < n; ++j) {
    // One element early, because rows and pivots count from 1.
    T* column = a + j * lda - 1;
    for (int64_t i = 0; i < pairs; ++i) std::swap(column[first + i * step], column[pivots[i * incx]]);
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                                \
  void dod_lapack_lp64_##p##getrf(const int32_t* m, const int32_t* n, T* a, const int32_t* lda,     \
                                  int32_t* ipiv, int32_t* info) {                                   \
    *info = dod::getrf(*m, *n, a, *lda, ipiv);                                                      \
  }                                                                                                 \
  void dod_lapack_lp64_##p##laswp(const int32_t* n, T* a, const int32_t* lda, const int32_t* k1,    \
                                  const int32_t* k2, const int32_t* ipiv, const int32_t* incx) {    \
    dod::laswp(*n, a, *lda, *k1, *k2, ipiv, *incx);                                                 \
  }
DOD_FOR_EACH_TYPE(EXPORT)
