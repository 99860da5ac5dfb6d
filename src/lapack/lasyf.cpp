// Panels of the factorization of indefinite matrices, for callers that drive it themselves.
#include <dod/lapack.h>

#include "core/service/letter.hpp"
#include "src/lapack/indefinite_panel.hpp"

// A panel needs a second column to look for a pivot in. Without one nothing happens; that of a
// Hermitian matrix in full storage does not even set info.
#define EXPORT(p, T, sy, sp, hermitian)                                                       \
  void dod_lapack_##p##la##sy##f(const char* uplo, const int64_t* n, const int64_t* nb,       \
                                 int64_t* kb, T* a, const int64_t* lda, int64_t* ipiv, T* w,  \
                                 const int64_t* ldw, int64_t* info) {                         \
    if (!hermitian) *info = 0;                                                                \
    if (*n < 1 || *nb < 2) return;                                                            \
    const dod::FullTriangle<T> triangle{dod::triangle_of(*uplo), a, *n, *lda};                \
    *kb = dod::factor_panel<hermitian>(triangle, *nb, w, *ldw, ipiv, *info);                  \
  }                                                                                           \
  void dod_lapack_##p##la##sp##f(const char* uplo, const int64_t* n, const int64_t* nb,       \
                                 int64_t* kb, T* ap, int64_t* ipiv, T* w, const int64_t* ldw, \
                                 int64_t* info) {                                             \
    *info = dod::is_letter(*uplo, 'T') ? dod_serv_get_max_threads() : 0;                      \
    if (*info) return;                                                                        \
    *kb = 0;                                                                                  \
    if (*n < 1 || *nb < 1) return;                                                            \
    const dod::PackedTriangle<T> triangle{dod::triangle_of(*uplo), ap, *n};                   \
    *kb = dod::factor_panel<hermitian>(triangle, *nb, w, *ldw, ipiv, *info);                  \
  }
EXPORT(s, float, sy, sp, false)
EXPORT(d, double, sy, sp, false)
EXPORT(c, dod_complex_float, sy, sp, false)
EXPORT(z, dod_complex_double, sy, sp, false)
EXPORT(c, dod_complex_float, he, hp, true)
EXPORT(z, dod_complex_double, he, hp, true)
