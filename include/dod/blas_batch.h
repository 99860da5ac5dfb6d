/* Many independent BLAS problems in one call. In a group layout the problems are numbered through
   the groups: arrays of addresses have an entry for each problem, all other arrays one for each
   group. Their integers have 32 bits when ints_are_32 is not 0. In a strided layout problem i lies
   i strides, counted in elements, after the first one. A negative group size counts as 0. The
   results of one call must not overlap. */
#ifndef DOD_BLAS_BATCH_H
#define DOD_BLAS_BATCH_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES

/* y = alpha x + y, y = x. */
#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_blas_##p##axpy_batch(                                                        \
      const void* n, const T* alpha, const T* const* x, const void* incx, T* const* y,             \
      const void* incy, const void* group_count, const void* group_sizes, int32_t ints_are_32);    \
  DOD_EXPORT void dod_blas_##p##copy_batch(const void* n, const T* const* x, const void* incx,     \
                                           T* const* y, const void* incy, const void* group_count, \
                                           const void* group_sizes, int32_t ints_are_32);          \
  DOD_EXPORT void dod_blas_##p##axpy_batch_strided(                                                \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const int64_t* stridex,   \
      T* y, const int64_t* incy, const int64_t* stridey, const int64_t* batch_size);               \
  DOD_EXPORT void dod_blas_##p##copy_batch_strided(                                                \
      const int64_t* n, const T* x, const int64_t* incx, const int64_t* stridex, T* y,             \
      const int64_t* incy, const int64_t* stridey, const int64_t* batch_size);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* y = alpha op(A) x + beta y. */
#define DOD_DECLARE(p, T)                                                                       \
  DOD_EXPORT void dod_blas_##p##gemv_batch(                                                     \
      const char* trans, const void* m, const void* n, const T* alpha, const T* const* a,       \
      const void* lda, const T* const* x, const void* incx, const T* beta, T* const* y,         \
      const void* incy, const void* group_count, const void* group_sizes, int32_t ints_are_32); \
  DOD_EXPORT void dod_blas_##p##gemv_batch_strided(                                             \
      const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,        \
      const int64_t* lda, const int64_t* stridea, const T* x, const int64_t* incx,              \
      const int64_t* stridex, const T* beta, T* y, const int64_t* incy, const int64_t* stridey, \
      const int64_t* batch_size);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* C = diag(x) A (side L) or A diag(x) (side R); C may be A itself. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT void dod_blas_##p##dgmm_batch(                                                       \
      const char* side, const void* m, const void* n, const T* const* a, const void* lda,         \
      const T* const* x, const void* incx, T* const* c, const void* ldc, const void* group_count, \
      const void* group_sizes, int32_t ints_are_32);                                              \
  DOD_EXPORT void dod_blas_##p##dgmm_batch_strided(                                               \
      const char* side, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda,       \
      const int64_t* stridea, const T* x, const int64_t* incx, const int64_t* stridex, T* c,      \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* C = alpha op(A) op(B) + beta C, for complex numbers also from three real products like gemm3m. */
#define DOD_DECLARE_PRODUCT(p, T, routine)                                                      \
  DOD_EXPORT void dod_blas_##p##routine##_batch(                                                \
      const char* transa, const char* transb, const void* m, const void* n, const void* k,      \
      const T* alpha, const T* const* a, const void* lda, const T* const* b, const void* ldb,   \
      const T* beta, T* const* c, const void* ldc, const void* group_count,                     \
      const void* group_sizes, int32_t ints_are_32);                                            \
  DOD_EXPORT void dod_blas_##p##routine##_batch_strided(                                        \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,               \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea, \
      const T* b, const int64_t* ldb, const int64_t* strideb, const T* beta, T* c,              \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size);
#define DOD_DECLARE(p, T) DOD_DECLARE_PRODUCT(p, T, gemm)
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE
#define DOD_DECLARE(p, T) DOD_DECLARE_PRODUCT(p, T, gemm3m)
DOD_FOR_EACH_COMPLEX(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_PRODUCT

/* op(A) X = alpha B (side L) or X op(A) = alpha B (side R), where X replaces B. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT void dod_blas_##p##trsm_batch(                                                       \
      const char* side, const char* uplo, const char* transa, const char* diag, const void* m,    \
      const void* n, const T* alpha, const T* const* a, const void* lda, T* const* b,             \
      const void* ldb, const void* group_count, const void* group_sizes, int32_t ints_are_32);    \
  DOD_EXPORT void dod_blas_##p##trsm_batch_strided(                                               \
      const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m, \
      const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea,   \
      T* b, const int64_t* ldb, const int64_t* strideb, const int64_t* batch_size);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* C = alpha A A^T + beta C (trans N) or alpha A^T A + beta C on one triangle of C. */
#define DOD_DECLARE(p, T)                                                                      \
  DOD_EXPORT void dod_blas_##p##syrk_batch(                                                    \
      const char* uplo, const char* trans, const void* n, const void* k, const T* alpha,       \
      const T* const* a, const void* lda, const T* beta, T* const* c, const void* ldc,         \
      const void* group_count, const void* group_sizes, int32_t ints_are_32);                  \
  DOD_EXPORT void dod_blas_##p##syrk_batch_strided(                                            \
      const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha, \
      const T* a, const int64_t* lda, const int64_t* stridea, const T* beta, T* c,             \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_ROUTINES

#endif
