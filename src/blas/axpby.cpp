// y = alpha x + beta y on all cores.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// Cuts the n elements into slices and hands each to one kernel call; the exports unpack their
// references and call this template.
template <class T>
void axpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  // Alpha 0 alone must still scale y by beta.
  if (n <= 0 || (alpha == T{} && beta == T{1})) return;
  // A zero incy puts every update on one element, where threads would race.
  const int threads = incx && incy ? threads_for<T>(n) : 1;
  split(n, threads, [=](Slice s) {
    Kernels<T>::axpby(s.length, alpha, s.of(x, incx), incx, beta, s.of(y, incy), incy);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                          \
  void dod_blas_##p##axpby(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                           const T* beta, T* y, const int64_t* incy) {                        \
    dod::axpby(*n, *alpha, x, *incx, *beta, y, *incy);                                        \
  }
DOD_FOR_EACH_TYPE(EXPORT)
