// The sequential kernels that OpenBLAS has already.
#include <dod/core/blas.h>

#include <concepts>
#include <cstring>

#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// Takes n elements of contiguous vectors in two steps, work(length, start), so that the long one starts at
// a cache line: OpenBLAS is up to half as fast again there, and memory from malloc seldom starts at one.
template <class T, class Work>
void from_line(int64_t n, const T* x, bool contiguous, Work work) {
  constexpr int64_t kLeast = 400, kLine = 64 / sizeof(T);  // a step costs as much as a few dozen elements
  const int64_t place = reinterpret_cast<uintptr_t>(x) / sizeof(T) % kLine;
  const int64_t before = contiguous && place && n >= kLeast ? kLine - place : 0;
  if (before) work(before, 0);
  work(n - before, before);
}

// What stands between a caller and OpenBLAS; which of these it is follows from the routine's parameters.
template <class... A>
auto kernel(void (*routine)(A...)) {
  return routine;
}

// Only routines whose results do not depend on it start from a line.
template <std::floating_point T>
auto kernel(void (*scal)(const int64_t*, const T*, T*, const int64_t*)) {
  return [=](const int64_t* n, const T* alpha, T* x, const int64_t* incx) {
    from_line(*n, x, *incx == 1, [=](int64_t length, int64_t start) { scal(&length, alpha, x + start, incx); });
  };
}

template <std::floating_point T>
auto kernel(void (*axpy)(const int64_t*, const T*, const T*, const int64_t*, T*, const int64_t*)) {
  return [=](const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y, const int64_t* incy) {
    // With AVX2 the last few elements are rounded differently.
    const bool alike = processor_profile().code_path != kAvx2;
    from_line(*n, y, alike && *incx == 1 && *incy == 1, [=](int64_t length, int64_t start) {
      axpy(&length, alpha, x + start, incx, y + start, incy);
    });
  };
}

template <std::floating_point T>
auto kernel(void (*rot)(const int64_t*, T*, const int64_t*, T*, const int64_t*, const T*, const T*)) {
  return [=](const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const T* c, const T* s) {
    from_line(*n, y, *incx == 1 && *incy == 1, [=](int64_t length, int64_t start) {
      rot(&length, x + start, incx, y + start, incy, c, s);
    });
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
