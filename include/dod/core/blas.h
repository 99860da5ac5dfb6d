/* The sequential kernels dod_blas_x<routine>: one thread, exactly the elements given, every
   argument by reference. */
#ifndef DOD_CORE_BLAS_H
#define DOD_CORE_BLAS_H

#include <dod/types.h>

/* Each list calls K with precision letter, routine, parameters and arguments: the declarations here
   and the definitions in the core library come from the same lines. */
#define DOD_VECTOR_KERNELS(K, p, T)                                                          \
  K(p, axpy,                                                                                 \
    (const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y,                \
     const int64_t* incy),                                                                   \
    (n, alpha, x, incx, y, incy))                                                            \
  K(p, axpby,                                                                                \
    (const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* beta, T* y, \
     const int64_t* incy),                                                                   \
    (n, alpha, x, incx, beta, y, incy))                                                      \
  K(p, copy, (const int64_t* n, const T* x, const int64_t* incx, T* y, const int64_t* incy), \
    (n, x, incx, y, incy))                                                                   \
  K(p, swap, (const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy),       \
    (n, x, incx, y, incy))

/* The scalar's type can differ from the vector's: csscal, zdscal. */
#define DOD_SCAL_KERNEL(K, p, T, S) \
  K(p, scal, (const int64_t* n, const S* alpha, T* x, const int64_t* incx), (n, alpha, x, incx))

/* Rotates the pairs (x_i, y_i) in place as in BLAS: x_i becomes c x_i + s y_i, and y_i becomes c
   y_i - s x_i with the old x_i, which is why neither vector is const. With c = 0.6 and s = 0.8 the
   pair (1, 2) turns into (2.2, 0.4). Cosine and sine have types of their own because a complex
   rotation has a real cosine, while its sine is real (csrot, zdrot) or complex (crot, zrot). For a
   complex sine the second line takes its conjugate. */
#define DOD_ROT_KERNEL(K, p, T, C, S)                                                    \
  K(p, rot,                                                                              \
    (const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const C* c, \
     const S* s),                                                                        \
    (n, x, incx, y, incy, c, s))

/* The modified rotation of BLAS multiplies each pair (x_i, y_i) by a 2 x 2 matrix H. param points
   to five numbers: a flag, then h11, h21, h12 and h22, by columns. The flag tells which of the
   four are read and which are implied ones, minus ones or zeros, so the entries that it implies
   need not be set. There is one type parameter because vectors and param share their precision,
   and the list below expands this for s and d only. */
#define DOD_ROTM_KERNEL(K, p, T)                                                              \
  K(p, rotm,                                                                                  \
    (const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const T* param), \
    (n, x, incx, y, incy, param))

/* y = alpha op(A) x + beta y, where m and n are the shape of A as stored, not of op(A). The
   lengths of the vectors therefore change places with trans: for m = 3 and n = 2, x has 2 elements
   and y has 3 with trans N, but x has 3 and y has 2 with T or C. lda is the distance between the
   starts of neighbouring columns and stays at least m in both cases. y is read as well as written
   unless beta is 0. */
#define DOD_GEMV_KERNEL(K, p, T)                                                        \
  K(p, gemv,                                                                            \
    (const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, \
     const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,          \
     const int64_t* incy),                                                              \
    (trans, m, n, alpha, a, lda, x, incx, beta, y, incy))

/* The kernels named _columns do a thread's part of a routine: columns first to last, counted from 0
   and without the last, of the n that one triangle stores. Their vectors have increment 1. Products
   are added to y. */
#define DOD_TRIANGULAR_VECTOR_KERNELS(K, p, T)                                                     \
  K(p, trmv,                                                                                       \
    (const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a,          \
     const int64_t* lda, T* x, const int64_t* incx),                                               \
    (uplo, trans, diag, n, a, lda, x, incx))                                                       \
  K(p, trmv_columns,                                                                               \
    (const char* uplo, const char* trans, const char* diag, const int64_t* n,                      \
     const int64_t* first, const int64_t* last, const T* a, const int64_t* lda, const T* x, T* y), \
    (uplo, trans, diag, n, first, last, a, lda, x, y))                                             \
  K(p, trsv,                                                                                       \
    (const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a,          \
     const int64_t* lda, T* x, const int64_t* incx),                                               \
    (uplo, trans, diag, n, a, lda, x, incx))

/* A + alpha x y^T into A; gerc conjugates y. */
#define DOD_GER_KERNEL(K, p, T, routine)                                                  \
  K(p, routine,                                                                           \
    (const int64_t* m, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
     const T* y, const int64_t* incy, T* a, const int64_t* lda),                          \
    (m, n, alpha, x, incx, y, incy, a, lda))

/* A symmetric matrix, of which one triangle is stored, times a vector; updated by one vector or by
 * two. */
#define DOD_SYMV_KERNELS(K, p, T)                                                        \
  K(p, symv,                                                                             \
    (const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
     const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy),         \
    (uplo, n, alpha, a, lda, x, incx, beta, y, incy))                                    \
  K(p, symv_columns,                                                                     \
    (const char* uplo, const int64_t* n, const int64_t* first, const int64_t* last,      \
     const T* alpha, const T* a, const int64_t* lda, const T* x, T* y),                  \
    (uplo, n, first, last, alpha, a, lda, x, y))
/* syr adds alpha x x^T to A and syr2 adds alpha (x y^T + y x^T), both on the triangle that uplo
   names. The _columns forms have no increments, so a strided vector must be copied to a contiguous
   one first. Threads with disjoint ranges of columns write disjoint parts of A and need no sum
   afterwards. Ranges of equal width are not equal work: in an upper triangle with n = 100, column
   j has j + 1 elements, so columns 0 to 70 without the last hold 2485 of the 5050, about half. */
#define DOD_SYR_KERNELS(K, p, T)                                                                \
  K(p, syr,                                                                                     \
    (const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* a, \
     const int64_t* lda),                                                                       \
    (uplo, n, alpha, x, incx, a, lda))                                                          \
  K(p, syr2,                                                                                    \
    (const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx,       \
     const T* y, const int64_t* incy, T* a, const int64_t* lda),                                \
    (uplo, n, alpha, x, incx, y, incy, a, lda))                                                 \
  K(p, syr_columns,                                                                             \
    (const char* uplo, const int64_t* n, const int64_t* first, const int64_t* last,             \
     const T* alpha, const T* x, T* a, const int64_t* lda),                                     \
    (uplo, n, first, last, alpha, x, a, lda))                                                   \
  K(p, syr2_columns,                                                                            \
    (const char* uplo, const int64_t* n, const int64_t* first, const int64_t* last,             \
     const T* alpha, const T* x, const T* y, T* a, const int64_t* lda),                         \
    (uplo, n, first, last, alpha, x, y, a, lda))

/* C = alpha op(A) op(B) + beta C, where m, n and k describe the operands after op: op(A) is m x k,
   op(B) is k x n and C is m x n. The leading dimensions belong to the matrices as stored. With m =
   2, n = 3, k = 4, transa T and transb N, A is stored as 4 x 2 and B as 4 x 3, so lda and ldb must
   be at least 4 and ldc at least 2. A and B are const, and C must not overlap them. */
#define DOD_GEMM_KERNEL(K, p, T)                                                                   \
  K(p, gemm,                                                                                       \
    (const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k, \
     const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb,               \
     const T* beta, T* c, const int64_t* ldc),                                                     \
    (transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc))

/* syrk forms alpha A A^T + beta C with trans N and alpha A^T A + beta C when transposed; syr2k
   forms alpha (A B^T + B A^T) + beta C or its transposed counterpart. n is the order of C and k
   the other dimension of A: for n = 3 and k = 5, A is stored as 3 x 5 with N but as 5 x 3
   otherwise, which raises the least lda from 3 to 5. Only the triangle of C that uplo names is
   updated. Complex matrices are transposed without conjugation here, so alpha and beta may be
   complex too. */
#define DOD_MATRIX_KERNELS(K, p, T)                                                           \
  K(p, syrk,                                                                                  \
    (const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha, \
     const T* a, const int64_t* lda, const T* beta, T* c, const int64_t* ldc),                \
    (uplo, trans, n, k, alpha, a, lda, beta, c, ldc))                                         \
  K(p, syr2k,                                                                                 \
    (const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha, \
     const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,     \
     const int64_t* ldc),                                                                     \
    (uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc))

/* C = alpha A B + beta C with side L and alpha B A + beta C with side R. B and C are m x n in both
   cases, while the order of A follows the side: for m = 4 and n = 2 it is 4 with L and 2 with R,
   and lda has to fit that. Only the triangle of A named by uplo is read. The routine is a
   parameter because symm and hemm have the same signature; they differ in that hemm takes the
   conjugates of the stored elements for the other triangle. */
#define DOD_SYMMETRIC_KERNEL(K, p, T, routine)                                               \
  K(p, routine,                                                                              \
    (const char* side, const char* uplo, const int64_t* m, const int64_t* n, const T* alpha, \
     const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,    \
     const int64_t* ldc),                                                                    \
    (side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc))

/* Both routines overwrite the m x n matrix B, so a caller that still needs it must keep a copy.
   trmm replaces it by alpha op(A) B (side L) or alpha B op(A) (side R); trsm replaces it by the X
   that solves op(A) X = alpha B or X op(A) = alpha B. For 1 x 1 matrices with A = 2, alpha = 3 and
   B = 4, trmm leaves 24 and trsm leaves 6. A has order m with side L and n with side R. With diag
   U its diagonal counts as ones and is not read. */
#define DOD_TRIANGULAR_KERNELS(K, p, T)                                                           \
  K(p, trmm,                                                                                      \
    (const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,  \
     const int64_t* n, const T* alpha, const T* a, const int64_t* lda, T* b, const int64_t* ldb), \
    (side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb))                                      \
  K(p, trsm,                                                                                      \
    (const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,  \
     const int64_t* n, const T* alpha, const T* a, const int64_t* lda, T* b, const int64_t* ldb), \
    (side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb))

/* C = alpha op(A) op(A)^H + beta C and its two-matrix form; beta is real, and so is alpha in the
 * first. */
#define DOD_HERMITIAN_KERNELS(K, p, T, R)                                                     \
  K(p, herk,                                                                                  \
    (const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const R* alpha, \
     const T* a, const int64_t* lda, const R* beta, T* c, const int64_t* ldc),                \
    (uplo, trans, n, k, alpha, a, lda, beta, c, ldc))                                         \
  K(p, her2k,                                                                                 \
    (const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha, \
     const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const R* beta, T* c,     \
     const int64_t* ldc),                                                                     \
    (uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc))

/* clang-format off */
#define DOD_GER_KERNELS(K)                                                                    \
  DOD_GER_KERNEL(K, s, float, ger) DOD_GER_KERNEL(K, d, double, ger)                          \
  DOD_GER_KERNEL(K, c, dod_complex_float, geru) DOD_GER_KERNEL(K, c, dod_complex_float, gerc) \
  DOD_GER_KERNEL(K, z, dod_complex_double, geru) DOD_GER_KERNEL(K, z, dod_complex_double, gerc)
/* K pastes the precision letters before the routine, so cs with scal gives csscal and zd with rot
   gives zdrot. The two-letter entries have complex vectors with real factors, and a one-letter
   entry of the same routine has to exist beside them under its own name. No separators stand
   between the entries: K must bring its own semicolon or function body. Parameters and arguments
   travel in parentheses, which keeps their commas from splitting them on the way through the
   nested macros. */
#define DOD_ELEMENTWISE_KERNELS(K)                                                         \
  DOD_VECTOR_KERNELS(K, s, float) DOD_VECTOR_KERNELS(K, d, double)                         \
  DOD_VECTOR_KERNELS(K, c, dod_complex_float) DOD_VECTOR_KERNELS(K, z, dod_complex_double) \
  DOD_SCAL_KERNEL(K, s, float, float) DOD_SCAL_KERNEL(K, d, double, double)                \
  DOD_SCAL_KERNEL(K, c, dod_complex_float, dod_complex_float)                              \
  DOD_SCAL_KERNEL(K, z, dod_complex_double, dod_complex_double)                            \
  DOD_SCAL_KERNEL(K, cs, dod_complex_float, float)                                         \
  DOD_SCAL_KERNEL(K, zd, dod_complex_double, double)                                       \
  DOD_ROT_KERNEL(K, s, float, float, float) DOD_ROT_KERNEL(K, d, double, double, double)   \
  DOD_ROT_KERNEL(K, cs, dod_complex_float, float, float)                                   \
  DOD_ROT_KERNEL(K, zd, dod_complex_double, double, double)                                \
  DOD_ROT_KERNEL(K, c, dod_complex_float, float, dod_complex_float)                        \
  DOD_ROT_KERNEL(K, z, dod_complex_double, double, dod_complex_double)                     \
  DOD_ROTM_KERNEL(K, s, float) DOD_ROTM_KERNEL(K, d, double)
/* Those that OpenBLAS has in good quality, and all. */
#define DOD_OPENBLAS_KERNELS(K)                                                            \
  DOD_MATRIX_KERNELS(K, s, float) DOD_MATRIX_KERNELS(K, d, double)                         \
  DOD_MATRIX_KERNELS(K, c, dod_complex_float) DOD_MATRIX_KERNELS(K, z, dod_complex_double) \
  DOD_HERMITIAN_KERNELS(K, c, dod_complex_float, float)                                    \
  DOD_HERMITIAN_KERNELS(K, z, dod_complex_double, double)
/* The declarations below come from this list: the entry for z and gemv becomes void
   dod_blas_xzgemv with the parameters of DOD_GEMV_KERNEL. K gets no result type, so a routine that
   returns a value does not fit in here. symv and syr with their _columns forms appear for s and d
   only, hemm and the Hermitian updates for c and z only. gemmt and ptrmm are declared by hand
   further down, so code that expands this list does not reach them. The two shorter lists are
   contained in it; expanding one of them beside it would name their kernels twice. */
#define DOD_BLAS_KERNELS(K)                                                              \
  DOD_ELEMENTWISE_KERNELS(K) DOD_OPENBLAS_KERNELS(K)                                     \
  DOD_GEMV_KERNEL(K, s, float) DOD_GEMV_KERNEL(K, d, double)                             \
  DOD_GEMV_KERNEL(K, c, dod_complex_float) DOD_GEMV_KERNEL(K, z, dod_complex_double)     \
  DOD_TRIANGULAR_VECTOR_KERNELS(K, s, float) DOD_TRIANGULAR_VECTOR_KERNELS(K, d, double) \
  DOD_TRIANGULAR_VECTOR_KERNELS(K, c, dod_complex_float)                                 \
  DOD_TRIANGULAR_VECTOR_KERNELS(K, z, dod_complex_double)                                \
  DOD_SYMV_KERNELS(K, s, float) DOD_SYMV_KERNELS(K, d, double)                           \
  DOD_SYR_KERNELS(K, s, float) DOD_SYR_KERNELS(K, d, double) DOD_GER_KERNELS(K)          \
  DOD_GEMM_KERNEL(K, s, float) DOD_GEMM_KERNEL(K, d, double)                             \
  DOD_GEMM_KERNEL(K, c, dod_complex_float) DOD_GEMM_KERNEL(K, z, dod_complex_double)     \
  DOD_SYMMETRIC_KERNEL(K, s, float, symm) DOD_SYMMETRIC_KERNEL(K, d, double, symm)       \
  DOD_SYMMETRIC_KERNEL(K, c, dod_complex_float, symm)                                    \
  DOD_SYMMETRIC_KERNEL(K, z, dod_complex_double, symm)                                   \
  DOD_SYMMETRIC_KERNEL(K, c, dod_complex_float, hemm)                                    \
  DOD_SYMMETRIC_KERNEL(K, z, dod_complex_double, hemm)                                   \
  DOD_TRIANGULAR_KERNELS(K, s, float) DOD_TRIANGULAR_KERNELS(K, d, double)               \
  DOD_TRIANGULAR_KERNELS(K, c, dod_complex_float) DOD_TRIANGULAR_KERNELS(K, z, dod_complex_double)
/* clang-format on */

DOD_BEGIN_C
#define DOD_DECLARE_KERNEL(p, routine, parameters, arguments) \
  DOD_EXPORT void dod_blas_x##p##routine parameters;
DOD_BLAS_KERNELS(DOD_DECLARE_KERNEL)
#undef DOD_DECLARE_KERNEL

/* C = alpha op(A) op(B) + beta C on one triangle of C. */
#define DOD_DECLARE(p, T)                                                           \
  DOD_EXPORT void dod_blas_x##p##gemmt(                                             \
      const char* uplo, const char* transa, const char* transb, const int64_t* n,   \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b, \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* B = alpha op(A) B or alpha B op(A) with a packed triangle. */
#define DOD_DECLARE(p, T)                                                                      \
  DOD_EXPORT void dod_blas_x##p##ptrmm(const char* side, const char* uplo, const char* transa, \
                                       const char* diag, const int64_t* m, const int64_t* n,   \
                                       const T* alpha, const T* ap, T* b, const int64_t* ldb);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_C

#endif
