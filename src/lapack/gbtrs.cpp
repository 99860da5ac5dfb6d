// Solves with a factored band matrix.
#include <dod/lapack.h>

#include "src/lapack/arguments.hpp"
#include "src/lapack/right_hand_sides.hpp"

// Solves systems with the LU factors of a band matrix for many right-hand sides, spread over
// threads. Bad arguments are reported through info before anything is read from the arrays. Then
// the columns of b are handed out in groups, each solved by the x-prefixed routine at b + first *
// ldb; the factors and pivots are shared and only the columns of b differ. The groups discard
// their own info, as the arguments were checked beforehand.
#define EXPORT(p, T)                                                                               \
  void dod_lapack_##p##gbtrs(const char* trans, const int64_t* n, const int64_t* kl,               \
                             const int64_t* ku, const int64_t* nrhs, const T* ab,                  \
                             const int64_t* ldab, const int64_t* ipiv, T* b, const int64_t* ldb,   \
                             int64_t* info) {                                                      \
    *info = dod::check_arguments(#p "gbtrs", {{1, dod::is_one_of("NTC", *trans)},                  \
                                              {2, *n >= 0},                                        \
                                              {3, *kl >= 0},                                       \
                                              {4, *ku >= 0},                                       \
                                              {5, *nrhs >= 0},                                     \
                                              {7, *ldab >= 2 * *kl + *ku + 1},                     \
                                              {10, *ldb >= std::max<int64_t>(1, *n)}});            \
    if (*info || *n == 0 || *nrhs == 0) return;                                                    \
    dod::share_right_hand_sides(*nrhs, *n*(2 * *kl + *ku + 1), [=](int64_t first, int64_t count) { \
      int64_t none;                                                                                \
      dod_lapack_x##p##gbtrs(trans, n, kl, ku, &count, ab, ldab, ipiv, b + first * *ldb, ldb,      \
                             &none);                                                               \
    });                                                                                            \
  }
// A column of the factors spans 2 * kl + ku + 1 elements, for kl = 2 and ku = 1 six of them; times
// n, this is the cost given for one right-hand side.
DOD_FOR_EACH_TYPE(EXPORT)
