/* Sparse BLAS on triangles in skyline storage. Every argument goes by reference; the lp64_ names
   take 32-bit integers.

   val: the segments one after another: the rows of a lower triangle or the columns of an upper one,
   each from its first stored element to the diagonal. Segment i begins at val[pntr[i] - pntr[0]].
   transa, matdescra: as for the products of dod/spblas.h and the solves of dod/spblas_solve.h, with
   these differences. Nothing is conjugated: C means T, and H means S. The fourth letter is not
   read: dense matrices lie by columns. In products an unknown type, G too, is the identity; only U
   asks for a unit diagonal. Solves take every type but D for a triangle. */
#ifndef DOD_SPBLAS_SKYLINE_H
#define DOD_SPBLAS_SKYLINE_H

#include <dod/types.h>

DOD_BEGIN_C

/* skymv: y = alpha op(A) x + beta y for an m by k matrix. skymm: C = alpha op(A) B + beta C for n
   columns. skysv: y = alpha op(A)^-1 x for a matrix of order m. skysm: C = alpha op(A)^-1 B for n
   columns. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##skymv(                                                  \
      const char* transa, const I* m, const I* k, const T* alpha, const char* matdescra,           \
      const T* val, const I* pntr, const T* x, const T* beta, T* y);                               \
  DOD_EXPORT void dod_spblas_##w##dod_##p##skymm(                                                  \
      const char* transa, const I* m, const I* n, const I* k, const T* alpha,                      \
      const char* matdescra, const T* val, const I* pntr, const T* b, const I* ldb, const T* beta, \
      T* c, const I* ldc);                                                                         \
  DOD_EXPORT void dod_spblas_##w##dod_##p##skysv(const char* transa, const I* m, const T* alpha,   \
                                                 const char* matdescra, const T* val,              \
                                                 const I* pntr, const T* x, T* y);                 \
  DOD_EXPORT void dod_spblas_##w##dod_##p##skysm(                                                  \
      const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,           \
      const T* val, const I* pntr, const T* b, const I* ldb, T* c, const I* ldc);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
