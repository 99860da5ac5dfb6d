/* Sparse BLAS on matrices of square blocks, stored by block rows (BSR). m and k count blocks of lb
   rows and columns; indx names their block columns, and positions count from pntrb[0]. The elements
   of a block lie by rows where indices count from 0, and by columns where they count from 1; so do
   dense matrices.

   The letters are those of dod/spblas.h but for these points. D takes the blocks on the diagonal as
   a whole, the other types cut through them. In products an unknown type stands for a symmetric
   matrix whose lower triangle is stored, and unknown letters for the lower triangle and a stored
   diagonal. In solves any type but D is triangular, upper unless L is said, with ones on the
   diagonal unless N is. transa: N for A, anything else for its transpose; C conjugates only in
   products with the types G, S and H. The blocks of a D matrix are never transposed. */
#ifndef DOD_SPBLAS_BSR_H
#define DOD_SPBLAS_BSR_H

#include <dod/types.h>

DOD_BEGIN_C

/* bsrmv: y = alpha op(A) x + beta y; bsrmm: C = alpha op(A) B + beta C for n columns.
   bsrsv: y = alpha op(A)^-1 x; bsrsm: C = alpha op(A)^-1 B, where B may be C. */
#define DOD_DECLARE(w, I, p, T)                                                            \
  DOD_EXPORT void dod_spblas_##w##dod_##p##bsrmv(                                          \
      const char* transa, const I* m, const I* k, const I* lb, const T* alpha,             \
      const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,  \
      const T* x, const T* beta, T* y);                                                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##bsrmm(                                          \
      const char* transa, const I* m, const I* n, const I* k, const I* lb, const T* alpha, \
      const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,  \
      const T* b, const I* ldb, const T* beta, T* c, const I* ldc);                        \
  DOD_EXPORT void dod_spblas_##w##dod_##p##bsrsv(                                          \
      const char* transa, const I* m, const I* lb, const T* alpha, const char* matdescra,  \
      const T* val, const I* indx, const I* pntrb, const I* pntre, const T* x, T* y);      \
  DOD_EXPORT void dod_spblas_##w##dod_##p##bsrsm(                                          \
      const char* transa, const I* m, const I* n, const I* lb, const T* alpha,             \
      const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,  \
      const T* b, const I* ldb, T* c, const I* ldc);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* Square matrices of m block rows; ia holds m + 1 pointers. The cspblas_ names count from 0, the
   others from 1. bsrgemv: y = op(A) x, where C means T; bsrsymv: y = A x for the symmetric matrix
   whose lower triangle, or with uplo U the upper one, is stored; bsrtrsv: y = op(A)^-1 x for a
   triangle. */
#define DOD_DECLARE_SQUARE(w, I, p, T, name)                                                       \
  DOD_EXPORT void dod_spblas_##w##dod_##name##p##bsrgemv(const char* transa, const I* m,           \
                                                         const I* lb, const T* a, const I* ia,     \
                                                         const I* ja, const T* x, T* y);           \
  DOD_EXPORT void dod_spblas_##w##dod_##name##p##bsrsymv(const char* uplo, const I* m,             \
                                                         const I* lb, const T* a, const I* ia,     \
                                                         const I* ja, const T* x, T* y);           \
  DOD_EXPORT void dod_spblas_##w##dod_##name##p##bsrtrsv(                                          \
      const char* uplo, const char* transa, const char* diag, const I* m, const I* lb, const T* a, \
      const I* ia, const I* ja, const T* x, T* y);
#define DOD_DECLARE(w, I, p, T)    \
  DOD_DECLARE_SQUARE(w, I, p, T, ) \
  DOD_DECLARE_SQUARE(w, I, p, T, cspblas_)
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_SQUARE

DOD_END_C

#endif
