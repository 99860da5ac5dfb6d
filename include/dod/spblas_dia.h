/* Sparse BLAS on matrices stored by diagonals (DIA). Every argument goes by reference; the lp64_
   names take 32-bit integers.

   val: lval by ndiag elements by columns, one diagonal in each. A(i, i + idiag[d]) stands in row i
   of column d; places that lie outside A count for nothing. The diagonals come in any order.
   transa, matdescra: as for the products of dod/spblas.h and the solves of dod/spblas_solve.h, but
   the fourth letter is not read: dense matrices lie by columns. With an unknown type products only
   scale by beta. */
#ifndef DOD_SPBLAS_DIA_H
#define DOD_SPBLAS_DIA_H

#include <dod/types.h>

DOD_BEGIN_C

/* diamv: y = alpha op(A) x + beta y for an m by k matrix. diamm: C = alpha op(A) B + beta C for n
   columns. diasv: y = alpha op(A)^-1 x for a triangular or diagonal matrix of order m. diasm: C =
   alpha op(A)^-1 B. diagemv: y = op(A) x. diasymv: y = A x for a symmetric matrix. diatrsv: y =
   op(A)^-1 x for a triangle. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT void dod_spblas_##w##dod_##p##diamv(const char* transa, const I* m, const I* k,       \
                                                 const T* alpha, const char* matdescra,            \
                                                 const T* val, const I* lval, const I* idiag,      \
                                                 const I* ndiag, const T* x, const T* beta, T* y); \
  DOD_EXPORT void dod_spblas_##w##dod_##p##diamm(                                                  \
      const char* transa, const I* m, const I* n, const I* k, const T* alpha,                      \
      const char* matdescra, const T* val, const I* lval, const I* idiag, const I* ndiag,          \
      const T* b, const I* ldb, const T* beta, T* c, const I* ldc);                                \
  DOD_EXPORT void dod_spblas_##w##dod_##p##diasv(                                                  \
      const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val,         \
      const I* lval, const I* idiag, const I* ndiag, const T* x, T* y);                            \
  DOD_EXPORT void dod_spblas_##w##dod_##p##diasm(                                                  \
      const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,           \
      const T* val, const I* lval, const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, \
      const I* ldc);                                                                               \
  DOD_EXPORT void dod_spblas_##w##dod_##p##diagemv(const char* transa, const I* m, const T* val,   \
                                                   const I* lval, const I* idiag, const I* ndiag,  \
                                                   const T* x, T* y);                              \
  DOD_EXPORT void dod_spblas_##w##dod_##p##diasymv(const char* uplo, const I* m, const T* val,     \
                                                   const I* lval, const I* idiag, const I* ndiag,  \
                                                   const T* x, T* y);                              \
  DOD_EXPORT void dod_spblas_##w##dod_##p##diatrsv(                                                \
      const char* uplo, const char* transa, const char* diag, const I* m, const T* val,            \
      const I* lval, const I* idiag, const I* ndiag, const T* x, T* y);
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
