// Sums of magnitudes and Euclidean norms on all cores.
#include <dod/blas.h>

#include "src/blas/reduce.hpp"

namespace dod {
namespace {

template <class T, class Kernel, class Combine>
auto norm(const char* routine, int64_t n, const T* x, int64_t incx, Kernel kernel,
          Combine combine) {
  const auto part = [=](Slice s) { return kernel(&s.length, s.of(x, incx), &incx); };
  if (n <= 0) return decltype(part(Slice{})){};
  const int threads = incx ? threads_for<T>(n, 0.5) : 1;
  return reduce(routine, n, threads, part, combine);
}

// The norm of the slices' norms; the kernel knows how to keep squares in range.
struct Norm {
  const int64_t one = 1;
  float operator()(const float* norms, int64_t count) const {
    return dod_blas_xsnrm2(&count, norms, &one);
  }
  double operator()(const double* norms, int64_t count) const {
    return dod_blas_xdnrm2(&count, norms, &one);
  }
};

}  // namespace
}  // namespace dod

#define EXPORT(R, routine, parameters, arguments)                              \
  R dod_blas_##routine parameters {                                            \
    return dod::norm(__func__, *n, x, *incx, dod_blas_x##routine, dod::Sum{}); \
  }
DOD_SUMS(EXPORT)
#undef EXPORT

#define EXPORT(R, routine, parameters, arguments)                               \
  R dod_blas_##routine parameters {                                             \
    return dod::norm(__func__, *n, x, *incx, dod_blas_x##routine, dod::Norm{}); \
  }
DOD_NORMS(EXPORT)
