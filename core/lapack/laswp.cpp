/*
 * Exchanges rows of a matrix as a list of pivots says, once for callers with 64-bit integers and
 * once for those with 32-bit ones; both hand over to dod::interchange_rows.
 */
#include <dod/core/lapack.h>

#include "core/lapack/interchange.hpp"

#define EXPORT(p, T)                                                                             \
  void dod_lapack_x##p##laswp(const int64_t* n, T* a, const int64_t* lda, const int64_t* k1,     \
                              const int64_t* k2, const int64_t* ipiv, const int64_t* incx) {     \
    dod::interchange_rows(*n, a, *lda, *k1, *k2, ipiv, *incx);                                   \
  }                                                                                              \
  void dod_lapack_lp64_##p##laswp(const int32_t* n, T* a, const int32_t* lda, const int32_t* k1, \
                                  const int32_t* k2, const int32_t* ipiv, const int32_t* incx) { \
    dod::interchange_rows(*n, a, *lda, *k1, *k2, ipiv, *incx);                                   \
  }
// Each type gets both entries, which differ only in the width of the integers they read.
DOD_FOR_EACH_TYPE(EXPORT)
