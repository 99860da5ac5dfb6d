// Row interchanges: every thread applies all of them to its own columns.
#include <dod/lapack.h>

#include "core/lapack/kernels.hpp"
#include "src/lapack/arguments.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// Checks all pivots first, then gives each thread a slice of the columns, in which it makes all
// exchanges in their order.
template <class T>
void laswp(const RoutineName& name, int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2,
           const int64_t* ipiv, int64_t incx) {
  if (n <= 0 || incx == 0 || k2 < k1) return;
  // The entry with the lowest address for a negative incx is read last: with k1 = 1, k2 = 4 and
  // incx = -1 the loop starts at ipiv[3] and ends at ipiv[0].
  const int64_t* const first = ipiv + k1 - 1 + (incx > 0 ? 0 : (k1 - k2) * incx);
  bool valid = true;
  for (int64_t i = 0; i <= k2 - k1; ++i) valid &= 1 <= first[i * incx] && first[i * incx] <= lda;
  // A wrong pivot ends the call before any row has moved. The bound is lda, as the number of rows
  // is not an argument.
  if (check_arguments(name, {{6, valid}})) return;
  // An exchange touches two cache lines for each column.
  split(n, threads_for({.bytes = 2.0 * 64 * n * (k2 - k1 + 1)}), [=](Slice columns) {
    Lapack<T>::laswp(columns.length, a + columns.start * lda, lda, k1, k2, ipiv, incx);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                        \
  void dod_lapack_##p##laswp(const int64_t* n, T* a, const int64_t* lda, const int64_t* k1, \
                             const int64_t* k2, const int64_t* ipiv, const int64_t* incx) { \
    dod::laswp(#p "laswp", *n, a, *lda, *k1, *k2, ipiv, *incx);                             \
  }
DOD_FOR_EACH_TYPE(EXPORT)
