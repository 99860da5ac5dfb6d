// Dot products on all cores.
#include <dod/blas.h>

#include "src/blas/reduce.hpp"

namespace dod {
namespace {

// R is named by the caller and may be wider than T: dod_blas_sdsdot sums products of floats in
// double.
template <class R, class T, class Kernel>
R dot(const char* routine, int64_t n, const T* x, int64_t incx, const T* y, int64_t incy,
      Kernel kernel) {
  // An empty product is zero, so dod_blas_sdsdot then returns just *sb.
  if (n <= 0) return R{};
  const int threads = incx && incy ? threads_for<T>(n) : 1;
  // The kernels take sizes and steps by address. Those addresses point into the slice and the
  // captured copies, which outlive the call.
  const auto part = [=](Slice s) -> R {
    return kernel(&s.length, s.of(x, incx), &incx, s.of(y, incy), &incy);
  };
  // Each slice yields a partial product, and Sum adds these up to the result.
  return reduce(routine, n, threads, part, Sum{});
}

}  // namespace
}  // namespace dod

// Inside the macro __func__ is the name of the exported routine, which is what reduce gets to
// know.
#define EXPORT(R, routine, parameters, arguments)                              \
  R dod_blas_##routine parameters {                                            \
    return dod::dot<R>(__func__, *n, x, *incx, y, *incy, dod_blas_x##routine); \
  }
DOD_DOTS(EXPORT)
#undef EXPORT

#define EXPORT(R, routine, parameters, arguments)                               \
  void dod_blas_##routine parameters {                                          \
    using T = std::remove_pointer_t<decltype(result)>;                          \
    *result = dod::dot<T>(__func__, *n, x, *incx, y, *incy, [](auto... given) { \
      T product;                                                                \
      dod_blas_x##routine(&product, given...);                                  \
      return product;                                                           \
    });                                                                         \
  }
DOD_COMPLEX_DOTS(EXPORT)

float dod_blas_sdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx,
                      const float* y, const int64_t* incy) {
  // *sb is added in double, and only the final sum is rounded to float.
  return *sb + dod::dot<double>(__func__, *n, x, *incx, y, *incy, dod_blas_xdsdot);
}

// The direct routines go straight to the kernel on the calling thread, without the test for an
// empty vector and without a team.
float dod_blas_sdot_direct(const int64_t* n, const float* x, const int64_t* incx, const float* y,
                           const int64_t* incy) {
  return dod_blas_xsdot(n, x, incx, y, incy);
}

double dod_blas_ddot_direct(const int64_t* n, const double* x, const int64_t* incx, const double* y,
                            const int64_t* incy) {
  return dod_blas_xddot(n, x, incx, y, incy);
}
