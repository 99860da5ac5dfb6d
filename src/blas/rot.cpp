// Plane rotations of the pairs (x, y) on all cores, plain and modified.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// Each pair (x, y) is rotated on its own, so slices can run in any order without changing the
// result. The kernel comes in as a parameter because c and s may have other types than the
// vectors.
template <class Kernel, class T, class C, class S>
void rot(Kernel kernel, int64_t n, T* x, int64_t incx, T* y, int64_t incy, const C* c, const S* s) {
  if (n <= 0) return;
  // A zero increment puts all pairs on one element, which threads would overwrite for each other,
  // so one thread then takes them in sequence.
  const int threads = incx && incy ? threads_for<T>(n) : 1;
  split(n, threads, [=](Slice slice) {
    kernel(slice.length, slice.of(x, incx), incx, slice.of(y, incy), incy, c, s);
  });
}

template <class T>
void rotm(int64_t n, T* x, int64_t incx, T* y, int64_t incy, const T* param) {
  constexpr T kIdentity = -2;  // the flag in param[0]
  // The order of the tests matters: param is read only once n is known to be positive. The
  // identity leaves both vectors untouched and starts no team.
  if (n <= 0 || param[0] == kIdentity) return;
  const int threads = incx && incy ? threads_for<T>(n) : 1;
  split(n, threads, [=](Slice s) {
    Kernels<T>::rotm(s.length, s.of(x, incx), incx, s.of(y, incy), incy, param);
  });
}

}  // namespace
}  // namespace dod

// The sequential routine of the same type becomes the kernel that runs on each slice.
#define EXPORT(p, T, C, S)                                                                       \
  void dod_blas_##p##rot(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
                         const C* c, const S* s) {                                               \
    dod::rot(dod::ByValue{dod_blas_x##p##rot}, *n, x, *incx, y, *incy, c, s);                    \
  }
DOD_FOR_EACH_ROT(EXPORT)
#undef EXPORT

#define EXPORT(p, T)                                                                              \
  void dod_blas_##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
                          const T* param) {                                                       \
    dod::rotm(*n, x, *incx, y, *incy, param);                                                     \
  }
DOD_FOR_EACH_REAL(EXPORT)
