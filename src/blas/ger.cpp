// A = alpha x y^T + A on all cores, or y^H: every thread updates some of the columns.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

constexpr int64_t kColumnsForThread = 32, kColumnsForTeam = 128;

template <class Kernel, class T>
void ger(Kernel kernel, const int64_t* m, int64_t n, const T* alpha, const T* x,
         const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda) {
  if (n <= 0) return;
  const int threads =
      n < kColumnsForTeam ? 1 : std::min<int64_t>(level2_threads(), n / kColumnsForThread);
  split(n, threads, [=](Slice s) {
    kernel(m, &s.length, alpha, x, incx, s.of(y, *incy), incy, a + s.start * *lda, lda);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, routine)                                                                \
  void dod_blas_##p##routine(const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
                             const int64_t* incx, const T* y, const int64_t* incy, T* a,     \
                             const int64_t* lda) {                                           \
    dod::ger(dod_blas_x##p##routine, m, *n, alpha, x, incx, y, incy, a, lda);                \
  }
DOD_FOR_EACH_GER(EXPORT)
