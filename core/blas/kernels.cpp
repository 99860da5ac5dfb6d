// The sequential kernels that OpenBLAS has already.
#include "core/blas/kernels.hpp"

#include <concepts>
#include <cstring>
#include <utility>

#include "core/blas/columns.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// Takes n elements of contiguous vectors in two steps, work(length, start), so that the long one
// starts at a cache line: OpenBLAS is up to half as fast again there, and memory from malloc seldom
// starts at one.
template <class T, class Work>
void from_line(int64_t n, const T* x, bool contiguous, Work work) {
  constexpr int64_t kLeast = 400;  // a step costs as much as a few dozen elements
  constexpr int64_t kLine = 64 / sizeof(T);
  const int64_t place = reinterpret_cast<uintptr_t>(x) / sizeof(T) % kLine;
  const int64_t before = contiguous && place && n >= kLeast ? kLine - place : 0;
  if (before) work(before, 0);
  work(n - before, before);
}

// Two loops that the compiler turns into better vector code than OpenBLAS has.
template <class R>
DOD_INLINED inline void multiply(int64_t n, std::complex<R> alpha, std::complex<R>* x) {
  const R re = alpha.real(), im = alpha.imag();
  R* const parts = reinterpret_cast<R*>(x);
  for (int64_t i = 0; i < 2 * n; i += 2) {
    const R a = parts[i], b = parts[i + 1];
    parts[i] = re * a - im * b;
    parts[i + 1] = re * b + im * a;
  }
}

template <class T>
DOD_INLINED inline void exchange(int64_t n, T* x, T* y) {
  for (int64_t i = 0; i < n; ++i) std::swap(x[i], y[i]);
}

// What stands between a caller and OpenBLAS; which of these it is follows from the routine's
// parameters.
template <class... A>
auto kernel(void (*routine)(A...)) {
  return routine;
}

// Only routines whose results do not depend on it start from a line.
template <std::floating_point T>
auto kernel(void (*scal)(const int64_t*, const T*, T*, const int64_t*)) {
  return [=](const int64_t* n, const T* alpha, T* x, const int64_t* incx) {
    from_line(*n, x, *incx == 1, [=, factor = *alpha](int64_t length, int64_t start) {
      scal(&length, &factor, x + start, incx);
    });
  };
}

template <std::floating_point T>
auto kernel(void (*axpy)(const int64_t*, const T*, const T*, const int64_t*, T*, const int64_t*)) {
  return [=](const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y,
             const int64_t* incy) {
    // With AVX2 the last few elements are rounded differently.
    const bool alike = processor_profile().code_path != kAvx2;
    from_line(*n, y, alike && *incx == 1 && *incy == 1,
              [=, factor = *alpha](int64_t length, int64_t start) {
                axpy(&length, &factor, x + start, incx, y + start, incy);
              });
  };
}

template <std::floating_point T>
auto kernel(void (*rot)(const int64_t*, T*, const int64_t*, T*, const int64_t*, const T*,
                        const T*)) {
  return [=](const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const T* c,
             const T* s) {
    from_line(*n, y, *incx == 1 && *incy == 1, [=](int64_t length, int64_t start) {
      rot(&length, x + start, incx, y + start, incy, c, s);
    });
  };
}

template <std::floating_point T>
auto kernel(void (*swap)(const int64_t*, T*, const int64_t*, T*, const int64_t*)) {
  return [=](const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy) {
    if (*incx != 1 || *incy != 1) return swap(n, x, incx, y, incy);
    from_line(*n, y, true, [=](int64_t length, int64_t start) {
      run_on_processor([=](auto) DOD_INLINED { exchange(length, x + start, y + start); });
    });
  };
}

// A complex vector that is swapped, or scaled or rotated by reals, is a real one of twice the
// length.
template <std::floating_point R>
auto kernel(void (*swap)(const int64_t*, std::complex<R>*, const int64_t*, std::complex<R>*,
                         const int64_t*)) {
  return [=](const int64_t* n, std::complex<R>* x, const int64_t* incx, std::complex<R>* y,
             const int64_t* incy) {
    if (*incx != 1 || *incy != 1) return swap(n, x, incx, y, incy);
    core::swap(2 * *n, reinterpret_cast<R*>(x), 1, reinterpret_cast<R*>(y), 1);
  };
}

template <std::floating_point R>
auto kernel(void (*scal)(const int64_t*, const R*, std::complex<R>*, const int64_t*)) {
  return [=](const int64_t* n, const R* alpha, std::complex<R>* x, const int64_t* incx) {
    if (*incx != 1) return scal(n, alpha, x, incx);
    core::scal(2 * *n, *alpha, reinterpret_cast<R*>(x), 1);
  };
}

template <std::floating_point R>
auto kernel(void (*scal)(const int64_t*, const std::complex<R>*, std::complex<R>*,
                         const int64_t*)) {
  return
      [=](const int64_t* n, const std::complex<R>* alpha, std::complex<R>* x, const int64_t* incx) {
        if (*incx != 1) return scal(n, alpha, x, incx);
        if (alpha->imag() == 0) {
          return core::scal(2 * *n, alpha->real(), reinterpret_cast<R*>(x), 1);
        }
        run_on_processor([=](auto) DOD_INLINED { multiply(*n, *alpha, x); });
      };
}

template <std::floating_point R>
auto kernel(void (*rot)(const int64_t*, std::complex<R>*, const int64_t*, std::complex<R>*,
                        const int64_t*, const R*, const R*)) {
  return [=](const int64_t* n, std::complex<R>* x, const int64_t* incx, std::complex<R>* y,
             const int64_t* incy, const R* c, const R* s) {
    if (*incx != 1 || *incy != 1) return rot(n, x, incx, y, incy, c, s);
    core::rot(2 * *n, reinterpret_cast<R*>(x), 1, reinterpret_cast<R*>(y), 1, c, s);
  };
}

template <class T>
auto kernel(void (*copy)(const int64_t*, const T*, const int64_t*, T*, const int64_t*)) {
  return [=](const int64_t* n, const T* x, const int64_t* incx, T* y, const int64_t* incy) {
    // As long as the nearest cache holds both vectors, the C library is faster.
    constexpr int64_t kShort = (16 << 10) / sizeof(T);
    if (*incx != 1 || *incy != 1 || *n > kShort) return copy(n, x, incx, y, incy);
    if (*n > 0) std::memmove(y, x, *n * sizeof(T));
  };
}

}  // namespace
}  // namespace dod::core

#define FORWARD(p, routine, parameters, arguments) \
  extern "C" void p##routine##_ parameters;        \
  void dod_blas_x##p##routine parameters { dod::core::kernel(p##routine##_) arguments; }
DOD_OPENBLAS_KERNELS(FORWARD)
