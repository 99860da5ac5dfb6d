// The LU factorization for callers with 32-bit integers.
#include <algorithm>

#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"

namespace dod {
namespace {

// Returned in place of LAPACK's info, so callers must tell it apart from the small negative values
// that name a bad argument.
constexpr int32_t kNoMemory = -1002;

// Factors a in place with the 64-bit kernel; only the pivots need a second array, because their
// elements differ in width.
template <class T>
int32_t getrf(int32_t m, int32_t n, T* a, int32_t lda, int32_t* ipiv) {
  const int64_t count = std::max(0, std::min(m, n));
  const Buffer<int64_t> pivots = allocate<int64_t>(count);
  if (!pivots) return kNoMemory;
  const int64_t info = Lapack<T>::getrf(m, n, a, lda, pivots.get());
  // A positive info still comes with a full set of pivots, while a negative one leaves the buffer
  // unset, so ipiv is then not touched.
  if (info >= 0) std::copy_n(pivots.get(), count, ipiv);
  return int32_t(info);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                            \
  void dod_lapack_lp64_##p##getrf(const int32_t* m, const int32_t* n, T* a, const int32_t* lda, \
                                  int32_t* ipiv, int32_t* info) {                               \
    *info = dod::getrf(*m, *n, a, *lda, ipiv);                                                  \
  }
DOD_FOR_EACH_TYPE(EXPORT)
