// Right-hand sides go to the factor's order of rows, and solutions back.
#include "src/roz/right_hand_sides.hpp"

#include <dod/roz_dispatch.h>

// Only one of two forms lowers the number of threads.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// Turns the flags of the exported calls into a RowOrder and moves vectors by it: gather() brings b
// into x in the factor's order, scatter() takes x back to b or reorders it in place. Matrices with
// an mtype above 10 have a second scale for their rows, n elements behind that of the columns.
bool has_rows_of_its_own(int64_t mtype) { return mtype > 10; }

template <class T, class I>
void gather_for_caller(DOD_ROZ_GATHER_PARAMETERS(I, Real<T>, T)) {
  const int64_t n = *nrows;
  const bool whole = has_rows_of_its_own(*mtype);
  // With the rows' scale, perm[0] = 3 and perm2[2] = 1 bring b's first element to place 0, times
  // scale[n]. Division is left to matrices without a scale for rows.
  const RowOrder<T, I> order =
      *scaling <= 0 ? RowOrder<T, I>{perm}
                    : scaled_order<T>(perm, perm2, scale, n, whole && *first_half == 0,
                                      !whole && *divide != 0);
  gather<T>(order, *first_row - 1, *nthreads, {b, n, *nrhs, n}, {x, n, *nrhs, n});
}

template <class T, class I>
void scatter_for_caller(DOD_ROZ_SCATTER_PARAMETERS(I, Real<T>, T)) {
  // Any other mode leaves the vectors untouched.
  if (*mode != 0 && *mode != 1) return;
  const int64_t n = *nrows;
  const RowOrder<T, I> order =
      *scaling <= 0
          ? RowOrder<T, I>{perm}
          : scaled_order<T>(perm, perm2, scale, n, has_rows_of_its_own(*mtype) && *second_half > 0,
                            *divide != 0);
  // Without b, x is both source and target, so scatter() copies columns before it reorders them.
  // `work` must hold n elements, as it serves where no larger buffer is used, for instance from n
  // = 262144 on.
  scatter<T>(order, *first_row - 1, *nthreads, {x, n, *nrhs, n}, *mode == 1 ? b : nullptr, work);
}

}  // namespace
}  // namespace dod::roz

#define GATHER \
  nthreads, nrows, mtype, nrhs, x, b, perm, perm2, scale, scaling, divide, first_row, first_half
#define SCATTER                                                                                    \
  mode, nthreads, nrows, mtype, nrhs, x, b, work, perm, scale, perm2, thread_cap, scaling, divide, \
      first_row, second_half

// The first form of scatter also changes the caller's thread count, even if the mode is then
// refused: 8 threads, 3 right-hand sides and a cap of 6 leave 3.
#define EXPORT(p, I, R, T)                                                        \
  void dod_roz_##p##psol_fwgath_zazive(DOD_ROZ_GATHER_PARAMETERS(I, R, T)) {      \
    dod::roz::gather_for_caller<T, I>(GATHER);                                    \
  }                                                                               \
  void dod_roz_##p##psol_fwgath_zazive_zel(DOD_ROZ_GATHER_PARAMETERS(I, R, T)) {  \
    dod::roz::gather_for_caller<T, I>(GATHER);                                    \
  }                                                                               \
  void dod_roz_##p##psol_bwscat_zazive(DOD_ROZ_SCATTER_PARAMETERS(I, R, T)) {     \
    *nthreads = std::min({*nthreads, *nrhs, *thread_cap});                        \
    dod::roz::scatter_for_caller<T, I>(SCATTER);                                  \
  }                                                                               \
  void dod_roz_##p##psol_bwscat_zazive_zel(DOD_ROZ_SCATTER_PARAMETERS(I, R, T)) { \
    dod::roz::scatter_for_caller<T, I>(SCATTER);                                  \
  }
DOD_ROZ_FOR_EACH_VECTOR(EXPORT)
