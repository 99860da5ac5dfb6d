// y = x and x <-> y on all cores.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

template <class T>
void copy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy) {
  if (n <= 0) return;
  // One element may fill a vector (incx = 0), but only one thread may write one element.
  const int threads = incy ? threads_for<T>(n) : 1;
  // Each slice finds its own part of both vectors. With a negative step the first elements lie at
  // the far end: of 10 elements with step -1, the slice of the first 5 starts at x + 5, the lowest
  // address it uses.
  split(n, threads,
        [=](Slice s) { Kernels<T>::copy(s.length, s.of(x, incx), incx, s.of(y, incy), incy); });
}

template <class T>
void swap(int64_t n, T* x, int64_t incx, T* y, int64_t incy) {
  if (n <= 0) return;
  // A swap writes both vectors, so a zero step in either one would let several threads write the
  // same element.
  const int threads = incx && incy ? threads_for<T>(n) : 1;
  split(n, threads,
        [=](Slice s) { Kernels<T>::swap(s.length, s.of(x, incx), incx, s.of(y, incy), incy); });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                               \
  void dod_blas_##p##copy(const int64_t* n, const T* x, const int64_t* incx, T* y, \
                          const int64_t* incy) {                                   \
    dod::copy(*n, x, *incx, y, *incy);                                             \
  }                                                                                \
  void dod_blas_##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y,       \
                          const int64_t* incy) {                                   \
    dod::swap(*n, x, *incx, y, *incy);                                             \
  }
// The exported routines take their arguments by address and are defined once for each type.
DOD_FOR_EACH_TYPE(EXPORT)
