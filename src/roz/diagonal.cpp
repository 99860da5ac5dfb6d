// Solves with diagonal matrices, which need no factorization.
#include <dod/roz_refine.h>

#include "src/roz/right_hand_sides.hpp"

// Callers also name the pattern, which a diagonal matrix doesn't need.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// Returns the first row with a zero, from 1, or 0. Counts the values before it.
template <class T, class I>
I find_zero(const T* a, I n, I& positive, I& others) {
  positive = others = 0;
  for (I i = 0; i < n; ++i) {
    // A negative zero ends the search too, while a NaN passes and counts among the others.
    if (a[i] == T(0)) return i + 1;
    // Only the real part decides for complex values, so 3i goes to the others. With 2, -1, 0, 5
    // both counts end at 1 and the result is 3.
    ++(std::real(a[i]) > 0 ? positive : others);
  }
  return 0;
}

// The counts are set even if no solve is asked for, and a zero in row 3 gives an error of -3.
template <class T, class I>
void solve_diagonal(DOD_ROZ_DIAGONAL_PARAMETERS(I, T), bool conjugated, I& positive, I& others) {
  *error = -find_zero(a, *n, positive, others);
  // A zero ends the call before x or b is written, so the division below never meets one.
  if (*error != 0 || *do_solve != 1) return;
  // Transposing leaves a diagonal matrix as it is, so conjugating its values is all that a
  // conjugate transposed solve needs.
  const Conjugation<T> conjugate(conjugated);
  const Matrix<T> from{b, *n, *nrhs, *n}, to{x, *n, *nrhs, *n};
  share_places(to, 0, *nthreads, [&](Range rows, Member) {
    for (int64_t j = 0; j < to.columns; ++j) {
      for (int64_t i = rows.start; i < rows.end(); ++i) to(i, j) = from(i, j) / conjugate(a[i]);
      // This range of the column has been read from b by now, so it can be overwritten.
      if (*copy_back == 1) std::copy_n(to.at(rows.start, j), rows.length, from.at(rows.start, j));
    }
  });
}

}  // namespace
}  // namespace dod::roz

#define DIAGONAL n, nrhs, ia, ja, a, b, x, error, copy_back, do_solve, nthreads

#define EXPORT(p, I, R)                                                                      \
  void dod_roz_##p##diag_zazive(DOD_ROZ_DIAGONAL_PARAMETERS(I, R), I* positive, I* others) { \
    dod::roz::solve_diagonal<R, I>(DIAGONAL, false, *positive, *others);                     \
  }
DOD_ROZ_FOR_EACH_PRECISION(EXPORT)
#undef EXPORT

#define EXPORT(p, I, R, T)                                                                \
  void dod_roz_##p##diag_zazive(DOD_ROZ_DIAGONAL_PARAMETERS(I, T), const I* conjugated) { \
    I positive, others;                                                                   \
    dod::roz::solve_diagonal<T, I>(DIAGONAL, *conjugated == 1, positive, others);         \
  }
DOD_ROZ_FOR_EACH_COMPLEX_VECTOR(EXPORT)
