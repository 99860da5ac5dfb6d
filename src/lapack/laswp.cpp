// Row interchanges: every thread applies all of them to its own columns.
#include <dod/lapack.h>

#include "core/lapack/kernels.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/columns.hpp"

namespace dod {
namespace {

// Up to here the sequential kernel does the whole call, and trusts its pivots.
constexpr int64_t kFewColumns = 128;

template <class T>
void laswp(const RoutineName& name, int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2,
           const int64_t* ipiv, int64_t incx) {
  if (n <= kFewColumns || dod_serv_get_max_threads() == 1) {
    return core::laswp(n, a, lda, k1, k2, ipiv, incx);
  }
  if (incx == 0 || k2 < k1) return;
  // One bad pivot would make every thread write outside its columns.
  const int64_t* const first = ipiv + k1 - 1 + (incx > 0 ? 0 : (k1 - k2) * incx);
  bool valid = true;
  for (int64_t i = 0; i <= k2 - k1; ++i) valid &= 1 <= first[i * incx] && first[i * incx] <= lda;
  if (check_arguments(name, {{6, valid}})) return;
  // An exchange touches two cache lines for each column.
  const int threads = threads_for_bytes(2.0 * 64 * n * (k2 - k1 + 1));
  run_team(threads, [=](Member me) {
    const Range columns = balanced_range(n, me.index, me.size);
    core::laswp(columns.length, a + columns.start * lda, lda, k1, k2, ipiv, incx);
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
