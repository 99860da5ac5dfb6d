/* Reductions of dense matrices to tridiagonal and bidiagonal form. Arguments and results are those
 * of LAPACK's routines. */
#ifndef DOD_LAPACK_REDUCTIONS_H
#define DOD_LAPACK_REDUCTIONS_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* A symmetric or Hermitian matrix to real tridiagonal form, T = Q^H A Q: in full storage, in packed
   storage, and one panel of nb columns with the matrix w that updates the rest.

   Q leaves one element as it is: the first for the lower triangle, where ormqr with order n - 1 and
   a from its second row on multiplies the others; the last for the upper triangle, where ormql does
   so with a from its second column on. */
#define DOD_DECLARE(p, T, R, sy, sp)                                                             \
  DOD_EXPORT void dod_lapack_##p##sy##trd(const char* uplo, const int64_t* n, T* a,              \
                                          const int64_t* lda, R* d, R* e, T* tau, T* work,       \
                                          const int64_t* lwork, int64_t* info);                  \
  DOD_EXPORT void dod_lapack_##p##sp##trd(const char* uplo, const int64_t* n, T* ap, R* d, R* e, \
                                          T* tau, int64_t* info);                                \
  DOD_EXPORT void dod_lapack_##p##latrd(const char* uplo, const int64_t* n, const int64_t* nb,   \
                                        T* a, const int64_t* lda, R* e, T* tau, T* w,            \
                                        const int64_t* ldw);
DOD_DECLARE(s, float, float, sy, sp)
DOD_DECLARE(d, double, double, sy, sp)
DOD_DECLARE(c, dod_complex_float, float, he, hp)
DOD_DECLARE(z, dod_complex_double, double, he, hp)
#undef DOD_DECLARE

/* A general matrix to real bidiagonal form, B = Q^H A P, upper if m >= n and lower otherwise:
   whole, and one panel of nb rows and columns with the matrices x and y that update the rest. info
   of gebrd is -1002 when memory was short and work has less than m + n elements; nothing has
   changed then. */
#define DOD_DECLARE(p, T, R)                                                                       \
  DOD_EXPORT void dod_lapack_##p##gebrd(const int64_t* m, const int64_t* n, T* a,                  \
                                        const int64_t* lda, R* d, R* e, T* tauq, T* taup, T* work, \
                                        const int64_t* lwork, int64_t* info);                      \
  DOD_EXPORT void dod_lapack_##p##labrd(const int64_t* m, const int64_t* n, const int64_t* nb,     \
                                        T* a, const int64_t* lda, R* d, R* e, T* tauq, T* taup,    \
                                        T* x, const int64_t* ldx, T* y, const int64_t* ldy);
DOD_FOR_EACH_TYPE_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_ROUTINES

#endif
