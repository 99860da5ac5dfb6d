/* Threaded BLAS. Every argument goes by reference, integers have 64 bits, matrices are stored by
 * columns. */
#ifndef DOD_BLAS_H
#define DOD_BLAS_H

#include <dod/blas_batch.h>
#include <dod/blas_compact.h>
#include <dod/blas_low_precision.h>
#include <dod/blas_reductions.h>
#include <dod/types.h>

DOD_BEGIN_ROUTINES

/* y = alpha x + y, y = alpha x + beta y, y = x, x <-> y. The direct entry never threads. */
#define DOD_DECLARE(p, T)                                                                     \
  DOD_EXPORT void dod_blas_##p##axpy(const int64_t* n, const T* alpha, const T* x,            \
                                     const int64_t* incx, T* y, const int64_t* incy);         \
  DOD_EXPORT void dod_blas_##p##axpy_direct(const int64_t* n, const T* alpha, const T* x,     \
                                            const int64_t* incx, T* y, const int64_t* incy);  \
  DOD_EXPORT void dod_blas_##p##axpby(const int64_t* n, const T* alpha, const T* x,           \
                                      const int64_t* incx, const T* beta, T* y,               \
                                      const int64_t* incy);                                   \
  DOD_EXPORT void dod_blas_##p##copy(const int64_t* n, const T* x, const int64_t* incx, T* y, \
                                     const int64_t* incy);                                    \
  DOD_EXPORT void dod_blas_##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y,       \
                                     const int64_t* incy);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* x = alpha x; csscal and zdscal scale a complex vector by a real. x stays as it is
   unless incx is positive. */
#define DOD_FOR_EACH_SCAL(M)                   \
  M(s, float, float)                           \
  M(d, double, double)                         \
  M(c, dod_complex_float, dod_complex_float)   \
  M(z, dod_complex_double, dod_complex_double) \
  M(cs, dod_complex_float, float) M(zd, dod_complex_double, double)
#define DOD_DECLARE(p, T, S) \
  DOD_EXPORT void dod_blas_##p##scal(const int64_t* n, const S* alpha, T* x, const int64_t* incx);
DOD_FOR_EACH_SCAL(DOD_DECLARE)
#undef DOD_DECLARE

/* Plane rotation of the pairs (x, y); c is always real. */
/* clang-format off */
#define DOD_FOR_EACH_ROT(M)                                                        \
  M(s, float, float, float) M(d, double, double, double)                           \
  M(cs, dod_complex_float, float, float) M(zd, dod_complex_double, double, double) \
  M(c, dod_complex_float, float, dod_complex_float)                                \
  M(z, dod_complex_double, double, dod_complex_double)
/* clang-format on */
#define DOD_DECLARE(p, T, C, S)                                                        \
  DOD_EXPORT void dod_blas_##p##rot(const int64_t* n, T* x, const int64_t* incx, T* y, \
                                    const int64_t* incy, const C* c, const S* s);
DOD_FOR_EACH_ROT(DOD_DECLARE)
#undef DOD_DECLARE

#define DOD_DECLARE(p, T)                                                               \
  DOD_EXPORT void dod_blas_##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y, \
                                     const int64_t* incy, const T* param);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* y = alpha op(A) x + beta y. */
#define DOD_DECLARE(p, T)                                                                        \
  DOD_EXPORT void dod_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n,      \
                                     const T* alpha, const T* a, const int64_t* lda, const T* x, \
                                     const int64_t* incx, const T* beta, T* y,                   \
                                     const int64_t* incy);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* C = alpha op(A) op(B) + beta C. The direct entries never thread; the jit ones do for all but
   small products. */
#define DOD_DECLARE(name, T)                                                                      \
  DOD_EXPORT void dod_blas_##name(const char* transa, const char* transb, const int64_t* m,       \
                                  const int64_t* n, const int64_t* k, const T* alpha, const T* a, \
                                  const int64_t* lda, const T* b, const int64_t* ldb,             \
                                  const T* beta, T* c, const int64_t* ldc);
#define DOD_DECLARE_GEMM(p, T) \
  DOD_DECLARE(p##gemm, T) DOD_DECLARE(p##gemm_direct, T) DOD_DECLARE(dod_##p##gemm_direct_jit, T)
DOD_FOR_EACH_TYPE(DOD_DECLARE_GEMM)
DOD_DECLARE(cgemm3m_direct, dod_complex_float)
DOD_DECLARE(zgemm3m_direct, dod_complex_double)
#undef DOD_DECLARE_GEMM
#undef DOD_DECLARE

/* Relatives of the general matrix product: the complex one by three real products, and those with a
   real A and complex B and C. */
#define DOD_DECLARE(name, T, A)                                                                   \
  DOD_EXPORT void dod_blas_##name(const char* transa, const char* transb, const int64_t* m,       \
                                  const int64_t* n, const int64_t* k, const T* alpha, const A* a, \
                                  const int64_t* lda, const T* b, const int64_t* ldb,             \
                                  const T* beta, T* c, const int64_t* ldc);
DOD_DECLARE(cgemm3m, dod_complex_float, dod_complex_float)
DOD_DECLARE(zgemm3m, dod_complex_double, dod_complex_double)
DOD_DECLARE(scgemm, dod_complex_float, float)
DOD_DECLARE(dzgemm, dod_complex_double, double)
#undef DOD_DECLARE

/* C = op(A) op(B) + beta C where either or both operands were packed before: for many products with
   the same matrix. pack stores alpha op(A) (identifier A) or alpha op(B) (B) in a buffer of at
   least pack_get_size bytes; compute takes such a buffer, which must not have moved, in place of a
   matrix where the letter is P. m, n and k are those of the product; a packed A serves products
   with any n, a packed B with any m. */
#define DOD_DECLARE(p, T)                                                                        \
  DOD_EXPORT uint64_t dod_blas_##p##gemm_pack_get_size(const char* identifier, const int64_t* m, \
                                                       const int64_t* n, const int64_t* k);      \
  DOD_EXPORT void dod_blas_##p##gemm_pack(                                                       \
      const char* identifier, const char* trans, const int64_t* m, const int64_t* n,             \
      const int64_t* k, const T* alpha, const T* src, const int64_t* ld, T* dest);               \
  DOD_EXPORT void dod_blas_##p##gemm_compute(                                                    \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,                \
      const int64_t* k, const T* a, const int64_t* lda, const T* b, const int64_t* ldb,          \
      const T* beta, T* c, const int64_t* ldc);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* B = alpha op(A)^-1 B or alpha B op(A)^-1 with a triangle A, and the same with op(A) itself. The
   direct entry never threads. */
#define DOD_DECLARE_TRIANGULAR(p, T, name)                                                        \
  DOD_EXPORT void dod_blas_##p##name(                                                             \
      const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m, \
      const int64_t* n, const T* alpha, const T* a, const int64_t* lda, T* b, const int64_t* ldb);
#define DOD_DECLARE(p, T)                   \
  DOD_DECLARE_TRIANGULAR(p, T, trsm)        \
  DOD_DECLARE_TRIANGULAR(p, T, trsm_direct) \
  DOD_DECLARE_TRIANGULAR(p, T, trmm)
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_TRIANGULAR

/* The same product with a packed triangle. */
#define DOD_DECLARE(p, T)                                                                     \
  DOD_EXPORT void dod_blas_##p##ptrmm(const char* side, const char* uplo, const char* transa, \
                                      const char* diag, const int64_t* m, const int64_t* n,   \
                                      const T* alpha, const T* ap, T* b, const int64_t* ldb);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* C = alpha A B + beta C or alpha B A + beta C with a symmetric or a Hermitian A. */
#define DOD_DECLARE_SYMMETRIC(p, T, name)                                                  \
  DOD_EXPORT void dod_blas_##p##name(const char* side, const char* uplo, const int64_t* m, \
                                     const int64_t* n, const T* alpha, const T* a,         \
                                     const int64_t* lda, const T* b, const int64_t* ldb,   \
                                     const T* beta, T* c, const int64_t* ldc);
#define DOD_DECLARE(p, T) DOD_DECLARE_SYMMETRIC(p, T, symm)
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE
#define DOD_DECLARE(p, T) DOD_DECLARE_SYMMETRIC(p, T, hemm)
DOD_FOR_EACH_COMPLEX(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_SYMMETRIC

/* One triangle of the n x n matrix C: C = alpha op(A) op(B) + beta C; with op(A) and its transpose
   (syrk) or conjugate transpose (herk); with two matrices and the mirrored product added (syr2k,
   her2k). The direct entry never threads. */
#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_blas_##p##gemmt(                                                             \
      const char* uplo, const char* transa, const char* transb, const int64_t* n,                  \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,                \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);                                \
  DOD_EXPORT void dod_blas_##p##syrk(const char* uplo, const char* trans, const int64_t* n,        \
                                     const int64_t* k, const T* alpha, const T* a,                 \
                                     const int64_t* lda, const T* beta, T* c, const int64_t* ldc); \
  DOD_EXPORT void dod_blas_##p##syrk_direct(                                                       \
      const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha,     \
      const T* a, const int64_t* lda, const T* beta, T* c, const int64_t* ldc);                    \
  DOD_EXPORT void dod_blas_##p##syr2k(const char* uplo, const char* trans, const int64_t* n,       \
                                      const int64_t* k, const T* alpha, const T* a,                \
                                      const int64_t* lda, const T* b, const int64_t* ldb,          \
                                      const T* beta, T* c, const int64_t* ldc);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

#define DOD_FOR_EACH_HERMITIAN(M) M(c, dod_complex_float, float) M(z, dod_complex_double, double)
#define DOD_DECLARE(p, T, R)                                                                       \
  DOD_EXPORT void dod_blas_##p##herk(const char* uplo, const char* trans, const int64_t* n,        \
                                     const int64_t* k, const R* alpha, const T* a,                 \
                                     const int64_t* lda, const R* beta, T* c, const int64_t* ldc); \
  DOD_EXPORT void dod_blas_##p##her2k(const char* uplo, const char* trans, const int64_t* n,       \
                                      const int64_t* k, const T* alpha, const T* a,                \
                                      const int64_t* lda, const T* b, const int64_t* ldb,          \
                                      const R* beta, T* c, const int64_t* ldc);
DOD_FOR_EACH_HERMITIAN(DOD_DECLARE)
#undef DOD_DECLARE

/* The level-2 updates and products below thread only where the reproducibility mode lets them.
   A = alpha x y^T + A; gerc conjugates y. */
#define DOD_FOR_EACH_GER(M)     \
  M(s, float, ger)              \
  M(d, double, ger)             \
  M(c, dod_complex_float, geru) \
  M(c, dod_complex_float, gerc) M(z, dod_complex_double, geru) M(z, dod_complex_double, gerc)
#define DOD_DECLARE(p, T, routine)                                                          \
  DOD_EXPORT void dod_blas_##p##routine(const int64_t* m, const int64_t* n, const T* alpha, \
                                        const T* x, const int64_t* incx, const T* y,        \
                                        const int64_t* incy, T* a, const int64_t* lda);
DOD_FOR_EACH_GER(DOD_DECLARE)
#undef DOD_DECLARE

/* One triangle of a symmetric A: y = alpha A x + beta y, A = alpha x x^T + A,
   A = alpha x y^T + alpha y x^T + A. */
#define DOD_DECLARE(p, T)                                                                       \
  DOD_EXPORT void dod_blas_##p##symv(                                                           \
      const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,       \
      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy);               \
  DOD_EXPORT void dod_blas_##p##syr(const char* uplo, const int64_t* n, const T* alpha,         \
                                    const T* x, const int64_t* incx, T* a, const int64_t* lda); \
  DOD_EXPORT void dod_blas_##p##syr2(const char* uplo, const int64_t* n, const T* alpha,        \
                                     const T* x, const int64_t* incx, const T* y,               \
                                     const int64_t* incy, T* a, const int64_t* lda);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* A triangular A: x = op(A) x, and the solution of op(A) x = b in the place of b, which never
 * threads. */
#define DOD_DECLARE(p, T)                                                                    \
  DOD_EXPORT void dod_blas_##p##trmv(const char* uplo, const char* trans, const char* diag,  \
                                     const int64_t* n, const T* a, const int64_t* lda, T* x, \
                                     const int64_t* incx);                                   \
  DOD_EXPORT void dod_blas_##p##trsv(const char* uplo, const char* trans, const char* diag,  \
                                     const int64_t* n, const T* a, const int64_t* lda, T* x, \
                                     const int64_t* incx);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_ROUTINES

#endif
