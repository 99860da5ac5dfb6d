// Gaussian elimination without interchanges, complete or stopped after nfact steps.
#include <algorithm>

#include "core/lapack/kernels.hpp"
#include "core/lapack/pivot.hpp"

namespace dod {
namespace {

// Works column by column: column j first gets its j rows of U from the columns beside it, then its
// rows from j down are updated. Needs 1 <= n <= m.
template <class T>
int64_t eliminate_columns(int64_t m, int64_t n, T* a, int64_t lda) {
  int64_t info = 0;
  T pivot(1);
  for (int64_t j = 0; j < n; ++j) {
    T* const x = a + j * lda;
    core::solve_beside(j, a, lda, x);
    Lapack<T>::getrf_column(m - j, j, a + j, lda, x, pivot, x + j);
    // Handed to the next getrf_column call; the last column has no successor, so its rows n to m -
    // 1 are divided after the loop.
    pivot = x[j];
    if (pivot == T{} && !info) info = j + 1;
  }
  core::divide_by_pivot(m - n, a + n + (n - 1) * lda, pivot);
  return info;
}

// nfact <= min(m, n). A panel is halved; what lies right of the eliminated columns is updated at
// once.
template <class T>
int64_t eliminate(int64_t m, int64_t n, int64_t nfact, T* a, int64_t lda) {
  T* corner = a + nfact * (lda + 1);
  if (n > nfact) {
    const int64_t info = eliminate(m, nfact, nfact, a, lda);
    // This makes the rows of U right of the triangle, which the product below reads, so the order
    // is fixed.
    Kernels<T>::trsm('L', 'L', 'N', 'U', nfact, n - nfact, 1, a, lda, corner - nfact, lda);
    Kernels<T>::gemm('N', 'N', m - nfact, n - nfact, nfact, -1, a + nfact, lda, corner - nfact, lda,
                     1, corner, lda);
    return info;
  }
  if (n <= core::kNarrow) return eliminate_columns(m, n, a, lda);
  const int64_t left = n / 2, right = n - left;
  const int64_t first = eliminate(m, n, left, a, lda);
  const int64_t second = eliminate(m - left, right, right, a + left * (lda + 1), lda);
  // The second half counts from its own corner: with n = 7, left is 3, and its column 2 is
  // reported as 5. An earlier zero pivot in the first half wins.
  return first ? first : second ? left + second : 0;
}

}  // namespace
}  // namespace dod

// Steps are cut to the smaller dimension: nfact = 10 on a 6 by 4 matrix runs 4.
#define EXPORT(p, T)                                                                             \
  void dod_lapack_x##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* nfact, T* a, \
                                 const int64_t* lda, int64_t* info) {                            \
    const int64_t steps = std::min({*nfact, *m, *n});                                            \
    *info = steps > 0 ? dod::eliminate(*m, *n, steps, a, *lda) : 0;                              \
  }
DOD_FOR_EACH_TYPE(EXPORT)
