// C = alpha op(A) op(B) + beta C on one triangle of C, on all cores.
#include <dod/blas.h>

#include "src/blas/rank_update.hpp"

// Here op(A) is n by k, op(B) is k by n and C is n by n, so n and k alone give the sizes. Only
// uplo is read at this point; the other arguments pass on as pointers, and triangle_product_of
// builds the product from them.
#define EXPORT(p, T)                                                                            \
  void dod_blas_##p##gemmt(const char* uplo, const char* transa, const char* transb,            \
                           const int64_t* n, const int64_t* k, const T* alpha, const T* a,      \
                           const int64_t* lda, const T* b, const int64_t* ldb, const T* beta,   \
                           T* c, const int64_t* ldc) {                                          \
    dod::update_triangle<T>(                                                                    \
        {dod::triangle_of(*uplo),                                                               \
         dod::triangle_product_of(transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc)}); \
  }
DOD_FOR_EACH_TYPE(EXPORT)
