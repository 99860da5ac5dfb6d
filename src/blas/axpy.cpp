// y = alpha x + y on all cores.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// Cuts the n elements into slices and adds alpha x to y with one kernel call for each. The plain
// exports unpack their references and come through here; the direct ones hand their pointers on to
// another routine, past this early return and split.
template <class T>
void axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy) {
  // With alpha 0, x is not read, so a NaN in it does not reach y.
  if (n <= 0 || alpha == T{}) return;
  // With a zero increment all threads would meet in one element.
  const int threads = incx && incy ? threads_for<T>(n) : 1;
  // Slices update separate elements of y, so threads need no lock.
  split(n, threads, [=](Slice s) {
    Kernels<T>::axpy(s.length, alpha, s.of(x, incx), incx, s.of(y, incy), incy);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##axpy(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y, \
                          const int64_t* incy) {                                                   \
    dod::axpy(*n, *alpha, x, *incx, y, *incy);                                                     \
  }                                                                                                \
  void dod_blas_##p##axpy_direct(const int64_t* n, const T* alpha, const T* x,                     \
                                 const int64_t* incx, T* y, const int64_t* incy) {                 \
    dod_blas_x##p##axpy(n, alpha, x, incx, y, incy);                                               \
  }
DOD_FOR_EACH_TYPE(EXPORT)
