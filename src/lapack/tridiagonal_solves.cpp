// Solves with factored tridiagonal matrices.
#include <dod/lapack.h>

#include "src/lapack/arguments.hpp"
#include "src/lapack/right_hand_sides.hpp"

using dod::check_arguments;
using dod::is_one_of;
using dod::share_right_hand_sides;

// dttrsb compares ldb with n itself, so that an empty system goes with ldb = 0.
#define EXPORT(p, T)                                                                          \
  void dod_lapack_##p##gttrs(const char* trans, const int64_t* n, const int64_t* nrhs,        \
                             const T* dl, const T* d, const T* du, const T* du2,              \
                             const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info) {  \
    *info = check_arguments(#p "gttrs", {{1, is_one_of("NTC", *trans)},                       \
                                         {2, *n >= 0},                                        \
                                         {3, *nrhs >= 0},                                     \
                                         {10, *ldb >= std::max<int64_t>(1, *n)}});            \
    if (*info || *n == 0 || *nrhs == 0) return;                                               \
    share_right_hand_sides(*nrhs, *n, [=](int64_t first, int64_t count) {                     \
      int64_t none;                                                                           \
      dod_lapack_x##p##gttrs(trans, n, &count, dl, d, du, du2, ipiv, b + first * *ldb, ldb,   \
                             &none);                                                          \
    });                                                                                       \
  }                                                                                           \
  void dod_lapack_##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs,       \
                              const T* dl, const T* d, const T* du, T* b, const int64_t* ldb, \
                              int64_t* info) {                                                \
    *info = check_arguments(                                                                  \
        #p "dttrsb",                                                                          \
        {{1, is_one_of("NTC", *trans)}, {2, *n >= 0}, {3, *nrhs >= 0}, {8, *ldb >= *n}});     \
    if (*info || *n == 0 || *nrhs == 0) return;                                               \
    share_right_hand_sides(*nrhs, *n, [=](int64_t first, int64_t count) {                     \
      int64_t none;                                                                           \
      dod_lapack_ps_x##p##dttrsb(trans, n, &count, dl, d, du, b + first * *ldb, ldb, &none);  \
    });                                                                                       \
  }
// Argument numbers are positions in the parameter list, so ldb is 10 in gttrs but 8 in dttrsb,
// which has no du2 and no ipiv. The checks come first, and an empty system or no right-hand side
// returns before any work is shared out. A share is a run of whole columns: one with first = 4 and
// count = 3 starts at b + 4 * ldb and solves columns 4 to 6. The factors are only read, so the
// shares can use the same arrays. A kernel's status goes to a local variable of its share, which
// keeps *info as the checks left it and spares the shares a common place to write.
DOD_FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, T)                                                                              \
  void dod_lapack_##p##pttrs(const int64_t* n, const int64_t* nrhs, const T* d, const T* e, T* b, \
                             const int64_t* ldb, int64_t* info) {                                 \
    *info = check_arguments(                                                                      \
        #p "pttrs", {{1, *n >= 0}, {2, *nrhs >= 0}, {6, *ldb >= std::max<int64_t>(1, *n)}});      \
    if (*info || *n == 0 || *nrhs == 0) return;                                                   \
    share_right_hand_sides(*nrhs, *n, [=](int64_t first, int64_t count) {                         \
      int64_t none;                                                                               \
      dod_lapack_x##p##pttrs(n, &count, d, e, b + first * *ldb, ldb, &none);                      \
    });                                                                                           \
  }
DOD_FOR_EACH_REAL(EXPORT)
#undef EXPORT

#define EXPORT(p, T, R)                                                                           \
  void dod_lapack_##p##pttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const R* d, \
                             const T* e, T* b, const int64_t* ldb, int64_t* info) {               \
    *info = check_arguments(#p "pttrs", {{1, is_one_of("UL", *uplo)},                             \
                                         {2, *n >= 0},                                            \
                                         {3, *nrhs >= 0},                                         \
                                         {7, *ldb >= std::max<int64_t>(1, *n)}});                 \
    if (*info || *n == 0 || *nrhs == 0) return;                                                   \
    share_right_hand_sides(*nrhs, *n, [=](int64_t first, int64_t count) {                         \
      int64_t none;                                                                               \
      dod_lapack_x##p##pttrs(uplo, n, &count, d, e, b + first * *ldb, ldb, &none);                \
    });                                                                                           \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
