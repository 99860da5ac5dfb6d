// The position of the element of largest or smallest magnitude, on all cores.
#include <dod/blas.h>

#include "core/blas/magnitude.hpp"
#include "src/blas/reduce.hpp"

namespace dod {
namespace {

// Positions count from one, and 0 answers an empty vector or a stride that is not positive.
template <class Extreme, class T, class Kernel>
int64_t find(const char* routine, int64_t n, const T* x, int64_t incx, Kernel kernel) {
  constexpr int64_t kShort = 20;  // what is not worth the kernel's preparations
  if (n <= 0 || incx <= 0) return 0;
  if (n == 1) return 1;
  const auto value = [=](int64_t i) { return magnitude(x[i * incx]); };
  if (n <= kShort) return choose<Extreme>(n, value) + 1;
  // The kernel counts from one within its slice, so adding the slice's start gives the position in
  // the whole vector: 3 in a slice that starts at 100 becomes 103.
  const auto part = [=](Slice s) { return s.start + kernel(&s.length, s.of(x, incx), &incx); };
  return reduce(routine, n, threads_for<T>(n, 0.5), part, [=](const int64_t* positions, int count) {
    // The slices' winners compete again by magnitude. Their positions count from one, value counts
    // from zero, hence the subtraction; choose gives an index into positions, not a position.
    return positions[choose<Extreme>(count, [=](int i) { return value(positions[i] - 1); })];
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                               \
  int64_t dod_blas_i##p##amax(const int64_t* n, const T* x, const int64_t* incx) { \
    return dod::find<dod::Largest>(__func__, *n, x, *incx, dod_blas_xi##p##amax);  \
  }                                                                                \
  int64_t dod_blas_i##p##amin(const int64_t* n, const T* x, const int64_t* incx) { \
    return dod::find<dod::Smallest>(__func__, *n, x, *incx, dod_blas_xi##p##amin); \
  }
DOD_FOR_EACH_TYPE(EXPORT)
