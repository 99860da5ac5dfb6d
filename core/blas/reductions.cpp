// Dot products, sums and norms of one thread. OpenBLAS has them already, but its sums of complex
// magnitudes are wrong on some processors, its dsdot adds in single precision, and its strided
// complex products read past the end of a vector.
#include <dod/blas_reductions.h>

#include "core/blas/magnitude.hpp"
#include "core/blas/vectors.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// The real numbers of a contiguous complex vector are summed as one vector of twice the length.
template <class R>
[[gnu::always_inline]] inline R add_magnitudes(int64_t n, const R* x) {
  return add<R>(n, [=](int64_t i) { return std::abs(x[i]); });
}

[[gnu::always_inline]] inline double add_products(int64_t n, const float* x, const float* y) {
  return add<double>(n, [=](int64_t i) { return double(x[i]) * double(y[i]); });
}

template <class R>
[[gnu::always_inline]] inline double add_squares(int64_t n, const R* x) {
  return add<double>(n, [=](int64_t i) { return double(x[i]) * double(x[i]); });
}

DOD_TARGET_AVX2
template <class R>
double add_squares_avx2(int64_t n, const R* x) {
  return add_squares(n, x);
}
template <class R>
R add_magnitudes_avx2(int64_t n, const R* x) {
  return add_magnitudes(n, x);
}
double add_products_avx2(int64_t n, const float* x, const float* y) {
  return add_products(n, x, y);
}
DOD_TARGET_END

template <class R, class T>
R asum(int64_t n, const T* x, int64_t incx) {
  if (n <= 0 || incx <= 0) return 0;
  if (incx != 1) return add<R>(n, [=](int64_t i) { return magnitude(x[i * incx]); });
  const R* const parts = reinterpret_cast<const R*>(x);
  const int64_t count = n * (sizeof(T) / sizeof(R));
  return processor_profile().code_path >= kAvx2 ? add_magnitudes_avx2(count, parts)
                                                : add_magnitudes(count, parts);
}

// OpenBLAS has the careful norm, which is several times as slow.
template <class R, class T>
R norm(R (*careful)(const int64_t*, const T*, const int64_t*), int64_t n, const T* x,
       int64_t incx) {
  // Between these sums of squares nothing that counts was lost to a square out of range.
  constexpr double kLeast = 1e-280, kMost = 1e300;
  if (n > 0 && incx == 1) {
    const R* const parts = reinterpret_cast<const R*>(x);
    const int64_t count = n * (sizeof(T) / sizeof(R));
    const double sum = processor_profile().code_path >= kAvx2 ? add_squares_avx2(count, parts)
                                                              : add_squares(count, parts);
    if (sum > kLeast && sum < kMost) return R(std::sqrt(sum));
  }
  return careful(&n, x, &incx);
}

double dsdot(int64_t n, const float* x, int64_t incx, const float* y, int64_t incy) {
  if (n <= 0) return 0;
  if (incx == 1 && incy == 1) {
    return processor_profile().code_path >= kAvx2 ? add_products_avx2(n, x, y)
                                                  : add_products(n, x, y);
  }
  x = first_element(n, x, incx);
  y = first_element(n, y, incy);
  return add<double>(n, [=](int64_t i) { return double(x[i * incx]) * double(y[i * incy]); });
}

template <class R>
std::complex<R> strided_dot(bool conjugate, int64_t n, const std::complex<R>* x, int64_t incx,
                            const std::complex<R>* y, int64_t incy) {
  x = first_element(n, x, incx);
  y = first_element(n, y, incy);
  const Conjugation<std::complex<R>> conjugation(conjugate);
  std::complex<R> sum = 0;
  for (int64_t i = 0; i < n; ++i) sum += times(conjugation(x[i * incx]), y[i * incy]);
  return sum;
}

}  // namespace
}  // namespace dod::core

#define EXPORT(R, routine, parameters, arguments) \
  R dod_blas_x##routine parameters { return dod::core::asum<R>(*n, x, *incx); }
DOD_SUMS(EXPORT)
#undef EXPORT

double dod_blas_xdsdot(const int64_t* n, const float* x, const int64_t* incx, const float* y,
                       const int64_t* incy) {
  return dod::core::dsdot(*n, x, *incx, y, *incy);
}

#define EXPORT(R, routine, parameters, arguments) \
  extern "C" R routine##_ parameters;             \
  R dod_blas_x##routine parameters { return dod::core::norm(routine##_, *n, x, *incx); }
DOD_NORMS(EXPORT)
#undef EXPORT

#define FORWARD(R, routine, parameters, arguments) \
  extern "C" R routine##_ parameters;              \
  R dod_blas_x##routine parameters { return routine##_ arguments; }
DOD_REAL_DOTS(FORWARD)

#define EXPORT(p, T, routine, conjugate)                                                          \
  extern "C" T p##routine##_(const int64_t*, const T*, const int64_t*, const T*, const int64_t*); \
  void dod_blas_x##p##routine(T* result, const int64_t* n, const T* x, const int64_t* incx,       \
                              const T* y, const int64_t* incy) {                                  \
    *result = *incx == 1 && *incy == 1                                                            \
                  ? p##routine##_(n, x, incx, y, incy)                                            \
                  : dod::core::strided_dot(conjugate, *n, x, *incx, y, *incy);                    \
  }
#define EXPORT_BOTH(p, T) EXPORT(p, T, dotc, true) EXPORT(p, T, dotu, false)
DOD_FOR_EACH_COMPLEX(EXPORT_BOTH)
