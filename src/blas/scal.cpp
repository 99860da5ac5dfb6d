// x = alpha x on all cores.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

template <class Kernel, class T, class S>
void scal(Kernel kernel, int64_t n, S alpha, T* x, int64_t incx) {
  if (n <= 0) return;
  // One vector instead of two: a chunk of the same work is twice as long.
  const int threads = incx ? threads_for<T>(n, 0.5) : 1;
  split(n, threads, [=](Slice s) { kernel(s.length, alpha, s.of(x, incx), incx); });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, S)                                                                  \
  void dod_blas_##p##scal(const int64_t* n, const S* alpha, T* x, const int64_t* incx) { \
    dod::scal(dod::ByValue{dod_blas_x##p##scal}, *n, *alpha, x, *incx);                  \
  }
DOD_FOR_EACH_SCAL(EXPORT)
