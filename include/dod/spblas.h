/* Sparse BLAS on matrices stored by rows (CSR) or by columns (CSC). Every argument goes by
   reference; the lp64_ names take 32-bit integers.

   transa: N for A, T for its transpose, anything else for its conjugate transpose.
   matdescra: four letters, in either case: the type (G general, S symmetric, H Hermitian, T
   triangular, A antisymmetric, D diagonal; with any other letter nothing happens), the triangle
   that counts (L lower, else upper), the diagonal (N stored, else ones), and the index base (C:
   indices count from 0 and dense matrices lie by rows; else from 1 and by columns). val, indx,
   pntrb, pntre: entries pntrb[i] to pntre[i] - 1 are row i of A in the csr routines and column i in
   the csc routines. They count from the index base, but from pntrb[0] in the complex mm routines. */
#ifndef DOD_SPBLAS_H
#define DOD_SPBLAS_H

#include <dod/spblas_bsr.h>
#include <dod/spblas_coo.h>
#include <dod/spblas_dia.h>
#include <dod/spblas_skyline.h>
#include <dod/spblas_solve.h>
#include <dod/types.h>

DOD_BEGIN_C

/* y = alpha op(A) x + beta y for an m by k matrix. With transa N the order of a symmetric, Hermitian
   or antisymmetric matrix is m for csrmv, k for cscmv, and so is that of a triangular or diagonal
   one whose other size is 0. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrmv(const char* transa, const I* m, const I* k,       \
                                                 const T* alpha, const char* matdescra,            \
                                                 const T* val, const I* indx, const I* pntrb,      \
                                                 const I* pntre, const T* x, const T* beta, T* y); \
  DOD_EXPORT void dod_spblas_##w##dod_##p##cscmv(const char* transa, const I* m, const I* k,       \
                                                 const T* alpha, const char* matdescra,            \
                                                 const T* val, const I* indx, const I* pntrb,      \
                                                 const I* pntre, const T* x, const T* beta, T* y);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* y = op(A) x for a square matrix of order m; ia holds m + 1 row pointers. csrsymv takes the
   symmetric matrix whose lower (uplo L) or upper triangle is stored. The cspblas_ names count from
   0, the others from 1. */
#define DOD_DECLARE(w, I, p, T)                                                                 \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrgemv(const char* transa, const I* m, const T* a,  \
                                                   const I* ia, const I* ja, const T* x, T* y); \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrsymv(const char* uplo, const I* m, const T* a,    \
                                                   const I* ia, const I* ja, const T* x, T* y); \
  DOD_EXPORT void dod_spblas_##w##dod_cspblas_##p##csrgemv(                                     \
      const char* transa, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y);  \
  DOD_EXPORT void dod_spblas_##w##dod_cspblas_##p##csrsymv(                                     \
      const char* uplo, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* C = alpha op(A) B + beta C for an m by k matrix A and n columns. */
#define DOD_DECLARE(w, I, p, T)                                                           \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrmm(                                         \
      const char* transa, const I* m, const I* n, const I* k, const T* alpha,             \
      const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre, \
      const T* b, const I* ldb, const T* beta, T* c, const I* ldc);                       \
  DOD_EXPORT void dod_spblas_##w##dod_##p##cscmm(                                         \
      const char* transa, const I* m, const I* n, const I* k, const T* alpha,             \
      const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre, \
      const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* The routines below take three arrays for each matrix (values, column numbers, row pointers),
   counted from 1. trans: N for the matrix itself, T or any other letter for its transpose, C for
   its conjugate transpose.

   csradd: C = A + beta op(B) for an m by n matrix A. csrmultcsr: C = op(A) B for an m by n matrix A
   and k columns. request 0 makes all of C, 1 only its row pointers ic, 2 the rest for an ic made
   before. c and jc hold nzmax entries; with request 2, 0 stands for the size that ic tells. info:
   0, or the first row of C that did not fit (the rows before it are made), or -1 without memory.
   sort: whose rows csrmultcsr sorts by their columns, A and B in place: 1 A and C, 2 B and C, 3
   all, 4 A, 5 B, 6 A and B, 7 none, else C. csradd always sorts C, and neither A nor B. */
#define DOD_DECLARE(w, I, p, T)                                                                   \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csradd(                                                \
      const char* trans, const I* request, const I* sort, const I* m, const I* n, const T* a,     \
      const I* ja, const I* ia, const T* beta, const T* b, const I* jb, const I* ib, T* c, I* jc, \
      I* ic, const I* nzmax, I* info);                                                            \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrmultcsr(                                            \
      const char* trans, const I* request, const I* sort, const I* m, const I* n, const I* k,     \
      T* a, I* ja, const I* ia, T* b, I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax,     \
      I* info);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* C = op(A) B for an m by n matrix A into a dense C of k columns, stored by columns. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrmultd(                                               \
      const char* trans, const I* m, const I* n, const I* k, const T* a, const I* ja, const I* ia, \
      const T* b, const I* jb, const I* ib, T* c, const I* ldc);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
