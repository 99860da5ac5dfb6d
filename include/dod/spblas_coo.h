/* Sparse BLAS on matrices stored entry by entry (COO). Every argument goes by reference; the lp64_
   names take 32-bit integers.

   val, rowind, colind: values, rows and columns of nnz entries in any order. Several for one place
   add up. transa, matdescra: as for the products of dod/spblas.h and the solves of
   dod/spblas_solve.h. With an unknown type coomv still scales y by beta, while coomm leaves C as it
   is. */
#ifndef DOD_SPBLAS_COO_H
#define DOD_SPBLAS_COO_H

#include <dod/types.h>

DOD_BEGIN_C

/* coomv: y = alpha op(A) x + beta y for an m by k matrix. coomm: C = alpha op(A) B + beta C for n
 * columns. */
#define DOD_DECLARE(w, I, p, T)                                                                  \
  DOD_EXPORT void dod_spblas_##w##dod_##p##coomv(const char* transa, const I* m, const I* k,     \
                                                 const T* alpha, const char* matdescra,          \
                                                 const T* val, const I* rowind, const I* colind, \
                                                 const I* nnz, const T* x, const T* beta, T* y); \
  DOD_EXPORT void dod_spblas_##w##dod_##p##coomm(                                                \
      const char* transa, const I* m, const I* n, const I* k, const T* alpha,                    \
      const char* matdescra, const T* val, const I* rowind, const I* colind, const I* nnz,       \
      const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* coosv: y = alpha op(A)^-1 x for a triangular or diagonal matrix of order m. coosm: C = alpha
   op(A)^-1 B for n columns; B and C may be the same matrix. Both order the entries first; without
   memory for that the result is NaN. */
#define DOD_DECLARE(w, I, p, T)                                                               \
  DOD_EXPORT void dod_spblas_##w##dod_##p##coosv(                                             \
      const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val,    \
      const I* rowind, const I* colind, const I* nnz, const T* x, T* y);                      \
  DOD_EXPORT void dod_spblas_##w##dod_##p##coosm(                                             \
      const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,      \
      const T* val, const I* rowind, const I* colind, const I* nnz, const T* b, const I* ldb, \
      T* c, const I* ldc);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* For matrices of order m: y = op(A) x; y = A x for the symmetric matrix whose lower (uplo L) or
   upper triangle is stored; y = op(A)^-1 x for the triangle that uplo names. The cspblas_ names
   count from 0, the others from 1. */
#define DOD_DECLARE_BASE(w, I, p, T, name)                                                        \
  DOD_EXPORT void dod_spblas_##w##dod_##name##p##coogemv(                                         \
      const char* transa, const I* m, const T* val, const I* rowind, const I* colind,             \
      const I* nnz, const T* x, T* y);                                                            \
  DOD_EXPORT void dod_spblas_##w##dod_##name##p##coosymv(                                         \
      const char* uplo, const I* m, const T* val, const I* rowind, const I* colind, const I* nnz, \
      const T* x, T* y);                                                                          \
  DOD_EXPORT void dod_spblas_##w##dod_##name##p##cootrsv(                                         \
      const char* uplo, const char* transa, const char* diag, const I* m, const T* val,           \
      const I* rowind, const I* colind, const I* nnz, const T* x, T* y);
#define DOD_DECLARE(w, I, p, T)  \
  DOD_DECLARE_BASE(w, I, p, T, ) \
  DOD_DECLARE_BASE(w, I, p, T, cspblas_)
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_BASE

DOD_END_C

#endif
