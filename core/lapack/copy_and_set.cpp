// Copies and fills of matrices or their triangles on one thread.
#include <dod/core/lapack.h>

#include "core/lapack/part.hpp"

// Reads the arguments, which come by pointer, and hands them to copy_columns or set_columns, with
// a pair of functions for each element type. The column range runs from 0 over all n, so one call
// covers the whole part that uplo selects.
#define EXPORT(p, T)                                                                            \
  void dod_lapack_x##p##lacpy(const char* uplo, const int64_t* m, const int64_t* n, const T* a, \
                              const int64_t* lda, T* b, const int64_t* ldb) {                   \
    dod::copy_columns(dod::part_of(*uplo), *m, {0, *n}, a, *lda, b, *ldb);                      \
  }                                                                                             \
  void dod_lapack_x##p##laset(const char* uplo, const int64_t* m, const int64_t* n,             \
                              const T* alpha, const T* beta, T* a, const int64_t* lda) {        \
    dod::set_columns(dod::part_of(*uplo), *m, {0, *n}, *alpha, *beta, a, *lda);                 \
  }
DOD_FOR_EACH_TYPE(EXPORT)
