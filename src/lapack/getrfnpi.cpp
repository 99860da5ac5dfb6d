// LU factorization without interchanges, complete or stopped after nfact steps.
#include <dod/lapack.h>

#include <algorithm>

#include "core/lapack/kernels.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/block_lu.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// The tuning is that of the factorization with interchanges.
template <class T>
int64_t getrfnpi(const RoutineName& getrf, const Matrix<T>& a, int64_t nfact) {
  // More steps than the shorter side has are cut off: with m = 5, n = 3 and nfact = 10, three are
  // done.
  const int64_t m = a.rows, n = a.columns, steps = std::min({nfact, m, n});
  if (steps == 0) return 0;
  // Converting m first makes the whole product floating point, so large sizes can't overflow
  // int64_t.
  const int threads = steps >= tuning(3, getrf, m, n)
                          ? threads_for({.multiplications = double(m) * n * steps / 2})
                          : 1;
  // Factors one panel from its diagonal element down. As width is also the step count, its columns
  // are factored completely: with m = 100, columns 32 to 47 give a 68 by 16 panel and 16 steps.
  const auto factor = [&](Range columns) {
    const int64_t start = columns.start, width = columns.length;
    return Lapack<T>::getrfnpi(m - start, width, width, a.at(start, start), a.ld);
  };
  FirstZeroPivot zero;
  // When this returns false, the sequential call below starts over on the same matrix, so a must
  // still be unchanged then.
  if (threads > 1 && factor_by_blocks(a, steps, tuning(2, getrf, m, n), tuning(1, getrf, m, n),
                                      threads, zero, factor, [](Range, Range) {})) {
    return zero.column;
  }
  return Lapack<T>::getrfnpi(m, n, steps, a.data, a.ld);
}

}  // namespace
}  // namespace dod

// The numbers are argument positions. A failed check leaves its result in info, and the matrix
// isn't touched.
#define EXPORT(p, T)                                                                            \
  void dod_lapack_##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* nfact, T* a, \
                                const int64_t* lda, int64_t* info) {                            \
    *info = dod::check_arguments(                                                               \
        #p "getrfnpi",                                                                          \
        {{1, *m >= 0}, {2, *n >= 0}, {3, *nfact >= 0}, {5, *lda >= std::max<int64_t>(1, *m)}}); \
    if (*info == 0) *info = dod::getrfnpi<T>(#p "getrf", {a, *m, *n, *lda}, *nfact);            \
  }
DOD_FOR_EACH_TYPE(EXPORT)
