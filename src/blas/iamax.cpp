// The position of the element of largest or smallest magnitude, on all cores.
#include <dod/blas.h>

#include "core/blas/magnitude.hpp"
#include "src/blas/reduce.hpp"

namespace dod {
namespace {

// The first of count candidates, in their order, that none of the others beats. A NaN beats all.
template <class Extreme, class T, class Candidate>
int64_t choose(const T* x, int64_t incx, int count, Candidate candidate) {
  int64_t chosen = candidate(0);
  auto best = magnitude(x[(chosen - 1) * incx]);
  for (int i = 1; i < count && best == best; ++i) {
    const int64_t position = candidate(i);
    const auto value = magnitude(x[(position - 1) * incx]);
    if (Extreme::wins(value, best) || value != value) {
      best = value;
      chosen = position;
    }
  }
  return chosen;
}

template <class Extreme, class T, class Kernel>
int64_t find(const char* routine, int64_t n, const T* x, int64_t incx, Kernel kernel) {
  constexpr int64_t kShort = 20;  // what is not worth the kernel's preparations
  if (n <= 0 || incx <= 0) return 0;
  if (n == 1) return 1;
  if (n <= kShort) return choose<Extreme>(x, incx, n, [](int i) { return i + 1; });
  const auto part = [=](Slice s) { return s.start + kernel(&s.length, s.of(x, incx), &incx); };
  return reduce(routine, n, threads_for<T>(n, 2 * kVectorChunk), part,
                [=](const int64_t* positions, int count) {
                  return choose<Extreme>(x, incx, count, [=](int i) { return positions[i]; });
                });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                     \
  int64_t dod_blas_i##p##amax(const int64_t* n, const T* x, const int64_t* incx) {       \
    return dod::find<dod::Largest>(__func__, *n, x, *incx, dod_blas_xi##p##amax);        \
  }                                                                                      \
  int64_t dod_blas_i##p##amin(const int64_t* n, const T* x, const int64_t* incx) {       \
    return dod::find<dod::Smallest>(__func__, *n, x, *incx, dod_blas_xi##p##amin);       \
  }
DOD_FOR_EACH_TYPE(EXPORT)
