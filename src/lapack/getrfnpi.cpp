// LU factorization without interchanges, complete or stopped after nfact steps.
#include <dod/lapack.h>

#include <algorithm>

#include "src/service/team.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/block_lu.hpp"

namespace dod {
namespace {

// The tuning is that of the factorization with interchanges.
template <class T>
int64_t getrfnpi(const RoutineName& getrf, int64_t m, int64_t n, int64_t nfact, T* a, int64_t lda) {
  if (m == 0 || n == 0 || nfact == 0) return 0;
  const bool valid = nfact <= std::min(m, n) && lda >= m;
  const bool worth_a_team = valid && nfact >= tuning(3, getrf, m, n);
  const int threads = worth_a_team ? dod_serv_get_max_threads() : 1;
  LuMatrix<T> lu{m, n, a, lda};
  const auto factor = [&](Range columns) {
    const int64_t start = columns.start, width = columns.length;
    return core::getrfnpi(m - start, width, width, lu.at(start, start), lda);
  };
  if (threads > 1 && factor_by_blocks(lu, nfact, tuning(2, getrf, m, n), tuning(1, getrf, m, n),
                                      threads, factor, [](Range, Range) {})) {
    return lu.info;
  }
  return core::getrfnpi(m, n, nfact, a, lda);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                            \
  void dod_lapack_##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* nfact, T* a, \
                                const int64_t* lda, int64_t* info) {                            \
    *info = dod::getrfnpi(#p "getrf", *m, *n, *nfact, a, *lda);                                 \
  }
DOD_FOR_EACH_TYPE(EXPORT)
