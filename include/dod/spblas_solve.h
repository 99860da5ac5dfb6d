/* Sparse BLAS: solves with triangular and diagonal matrices stored by rows (CSR) or by columns
   (CSC). Every argument goes by reference; the lp64_ names take 32-bit integers.

   transa: N for A, T for its transpose, anything else for its conjugate transpose.
   matdescra: four letters, in either case: the type (T triangular, anything else diagonal), the
   triangle that counts (L lower, else upper), the diagonal (N stored, else ones), and the index
   base (C: indices count from 0 and dense matrices lie by rows; else from 1 and by columns). val,
   indx, pntrb, pntre: as in dod/spblas.h. Positions count from the index base for real matrices,
   from pntrb[0] for complex ones.

   The entries of a row may come in any order, and several for one place add up. A zero or missing
   element on the diagonal gives infinity or NaN. */
#ifndef DOD_SPBLAS_SOLVE_H
#define DOD_SPBLAS_SOLVE_H

#include <dod/types.h>

DOD_BEGIN_C

/* y = alpha op(A)^-1 x for a matrix of order m. */
#define DOD_DECLARE(w, I, p, T)                                                            \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrsv(                                          \
      const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val, \
      const I* indx, const I* pntrb, const I* pntre, const T* x, T* y);                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##cscsv(                                          \
      const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val, \
      const I* indx, const I* pntrb, const I* pntre, const T* x, T* y);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* y = op(A)^-1 x for the triangle that uplo names; ia holds m + 1 row pointers. The cspblas_ names
   count from 0, the others from 1. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrtrsv(const char* uplo, const char* transa,           \
                                                   const char* diag, const I* m, const T* a,       \
                                                   const I* ia, const I* ja, const T* x, T* y);    \
  DOD_EXPORT void dod_spblas_##w##dod_cspblas_##p##csrtrsv(                                        \
      const char* uplo, const char* transa, const char* diag, const I* m, const T* a, const I* ia, \
      const I* ja, const T* x, T* y);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* C = alpha op(A)^-1 B for n columns. B and C may be the same matrix. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##csrsm(                                                  \
      const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,           \
      const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, \
      const I* ldc);                                                                               \
  DOD_EXPORT void dod_spblas_##w##dod_##p##cscsm(                                                  \
      const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,           \
      const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, \
      const I* ldc);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
