// The rank-1 updates. OpenBLAS has them, but refuses a zero increment, which repeats one element.
#include "core/blas/kernels.hpp"

namespace dod::core {
namespace {

template <class T>
void repeat_element(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y,
                    int64_t incy, bool conjugate, T* a, int64_t lda) {
  if (incy < 0) y += (1 - n) * incy;
  for (int64_t j = 0; j < n; ++j) {
    T element = y[j * incy];
    if constexpr (!std::is_floating_point_v<T>) {
      if (conjugate) element = std::conj(element);
    }
    axpy(m, alpha * element, x, incx, a + j * lda, 1);
  }
}

}  // namespace
}  // namespace dod::core

#define KERNEL(p, T, routine, conjugate)                                                       \
  extern "C" void p##routine##_(const int64_t*, const int64_t*, const T*, const T*,            \
                                const int64_t*, const T*, const int64_t*, T*, const int64_t*); \
  void dod_blas_x##p##routine(const int64_t* m, const int64_t* n, const T* alpha, const T* x,  \
                              const int64_t* incx, const T* y, const int64_t* incy, T* a,      \
                              const int64_t* lda) {                                            \
    if (*incx && *incy) return p##routine##_(m, n, alpha, x, incx, y, incy, a, lda);           \
    dod::core::repeat_element(*m, *n, *alpha, x, *incx, y, *incy, conjugate, a, *lda);         \
  }
KERNEL(s, float, ger, false)
KERNEL(d, double, ger, false)
KERNEL(c, dod_complex_float, geru, false)
KERNEL(c, dod_complex_float, gerc, true)
KERNEL(z, dod_complex_double, geru, false)
KERNEL(z, dod_complex_double, gerc, true)
