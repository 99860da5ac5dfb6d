// Dot products, sums and norms of one thread. OpenBLAS has the dot products of contiguous vectors;
// with increments its complex ones read past the end, its sums of complex magnitudes are wrong on
// some processors, and its dsdot adds in single precision.
#include <dod/blas_reductions.h>

#include "core/blas/magnitude.hpp"
#include "core/blas/vectors.hpp"

namespace dod::core {
namespace {

// A long vector in single precision is added up in pieces, and these in double precision: one by
// one, equal numbers would all be rounded the same way.
template <class T>
constexpr int64_t kPiece = std::is_same_v<Real<T>, float> ? (64 << 10) / sizeof(T) : INT64_MAX;

template <class T, class Part>
auto add_pieces(int64_t n, Part part) {
  using Sum = decltype(part(Slice{}));
  std::conditional_t<kParts<Sum> == 2, std::complex<double>, double> total = 0;
  for (int64_t i = 0; i < n; i += kPiece<T>) {
    total += part(Slice{i, std::min(kPiece<T>, n - i), n});
  }
  return Sum(total);
}

template <class R, class T>
R asum(int64_t n, const T* x, int64_t incx) {
  if (n <= 0 || incx <= 0) return 0;
  if (n > kPiece<T>) {
    return add_pieces<T>(n, [=](Slice s) { return asum<R>(s.length, s.of(x, incx), incx); });
  }
  if (incx != 1) return add<R, true>(n, [=](int64_t i) { return magnitude(x[i * incx]); });
  // The parts of contiguous complex numbers are a real vector.
  const R* const parts = reinterpret_cast<const R*>(x);
  return run_on_processor<32, kInTwoRegisters>([=](auto) DOD_INLINED {
    return add<R>(n * kParts<T>, [=](int64_t i) { return std::abs(parts[i]); });
  });
}

// The norm of n real numbers, whose magnitudes value(i) gives. Where a square could have left the
// range, the numbers are first divided by the largest.
template <class R, bool kApart, class Value>
DOD_INLINED inline R norm(int64_t n, Value value) {
  const auto square = [](double x) { return x * x; };
  constexpr double kLeast = 1e-280, kMost = 1e300;
  const double sum = add<double, kApart>(n, [=](int64_t i) { return square(value(i)); });
  if ((sum > kLeast && sum < kMost) || sum != sum) return R(std::sqrt(sum));
  R largest = 0;
  for (int64_t i = 0; i < n; ++i) largest = std::max(largest, value(i));
  if (largest == 0 || std::isinf(largest)) return largest;
  return largest *
         R(std::sqrt(add<double>(n, [=](int64_t i) { return square(value(i) / largest); })));
}

template <class R, class T>
R nrm2(int64_t n, const T* x, int64_t incx) {
  const R* const parts = reinterpret_cast<const R*>(x);
  const int64_t count = n * kParts<T>, step = std::abs(incx);  // the same in both directions
  if (step == 1) {
    return run_on_processor<32, kInTwoRegisters>([=](auto) DOD_INLINED {
      return norm<R, false>(count, [=](int64_t i) { return std::abs(parts[i]); });
    });
  }
  return norm<R, true>(count, [=](int64_t i) {
    return std::abs(parts[i / kParts<T> * kParts<T> * step + i % kParts<T>]);
  });
}

// Of vectors with any increments, added up in S.
template <class S, class T>
S dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy, bool conjugate = false) {
  x = first_element(n, x, incx);
  y = first_element(n, y, incy);
  const Conjugation<S> conjugation(conjugate);
  return add<S>(n, [=](int64_t i) { return times(conjugation(x[i * incx]), S(y[i * incy])); });
}

}  // namespace
}  // namespace dod::core

#define EXPORT(R, routine, parameters, arguments) \
  R dod_blas_x##routine parameters { return dod::core::asum<R>(*n, x, *incx); }
DOD_SUMS(EXPORT)
#undef EXPORT

#define EXPORT(R, routine, parameters, arguments) \
  R dod_blas_x##routine parameters { return dod::core::nrm2<R>(*n, x, *incx); }
DOD_NORMS(EXPORT)
#undef EXPORT

#define EXPORT(R, routine, parameters, arguments)                                          \
  extern "C" R routine##_ parameters;                                                      \
  R dod_blas_x##routine parameters {                                                       \
    if (*n > dod::core::kPiece<R>) {                                                       \
      return dod::core::add_pieces<R>(*n, [=](dod::Slice s) {                              \
        return dod_blas_x##routine(&s.length, s.of(x, *incx), incx, s.of(y, *incy), incy); \
      });                                                                                  \
    }                                                                                      \
    return *incx == 1 && *incy == 1 ? routine##_ arguments                                 \
                                    : dod::core::dot<R>(*n, x, *incx, y, *incy);           \
  }
DOD_REAL_DOTS(EXPORT)
#undef EXPORT

double dod_blas_xdsdot(const int64_t* n, const float* x, const int64_t* incx, const float* y,
                       const int64_t* incy) {
  if (*incx != 1 || *incy != 1) return dod::core::dot<double>(*n, x, *incx, y, *incy);
  return dod::run_on_processor([=](auto) DOD_INLINED {
    return dod::core::add<double>(*n, [=](int64_t i) { return double(x[i]) * double(y[i]); });
  });
}

#define EXPORT(p, T, routine, conjugate)                                                          \
  extern "C" T p##routine##_(const int64_t*, const T*, const int64_t*, const T*, const int64_t*); \
  void dod_blas_x##p##routine(T* result, const int64_t* n, const T* x, const int64_t* incx,       \
                              const T* y, const int64_t* incy) {                                  \
    if (*n > dod::core::kPiece<T>) {                                                              \
      *result = dod::core::add_pieces<T>(*n, [=](dod::Slice s) {                                  \
        T product;                                                                                \
        dod_blas_x##p##routine(&product, &s.length, s.of(x, *incx), incx, s.of(y, *incy), incy);  \
        return product;                                                                           \
      });                                                                                         \
      return;                                                                                     \
    }                                                                                             \
    *result = *incx == 1 && *incy == 1 ? p##routine##_(n, x, incx, y, incy)                       \
                                       : dod::core::dot<T>(*n, x, *incx, y, *incy, conjugate);    \
  }
#define EXPORT_BOTH(p, T) EXPORT(p, T, dotc, true) EXPORT(p, T, dotu, false)
DOD_FOR_EACH_COMPLEX(EXPORT_BOTH)
