/* Symmetric and Hermitian indefinite matrices: factorizations and solves, and the partial
 * factorization without interchanges. */
#ifndef DOD_LAPACK_INDEFINITE_H
#define DOD_LAPACK_INDEFINITE_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* sy and sp: full and packed storage of symmetric matrices, he and hp of Hermitian ones.

   trf: A = L D L^T or U D U^T with blocks of one and two columns in D. info is the first zero
   block or, for the upper triangle, the last one. A work array of one element is enough; lwork -1
   asks for its best size, which work takes.

   trs: the solve with these factors.

   la..f: one panel of the factorization, and the update of the rest of the triangle. Factors kb of
   at most nb columns; w has n x nb elements. Packed storage answers uplo T with the number of
   threads in info. */
#define DOD_DECLARE(p, T, sy, sp)                                                                  \
  DOD_EXPORT void dod_lapack_##p##sy##trf(const char* uplo, const int64_t* n, T* a,                \
                                          const int64_t* lda, int64_t* ipiv, T* work,              \
                                          const int64_t* lwork, int64_t* info);                    \
  DOD_EXPORT void dod_lapack_##p##sp##trf(const char* uplo, const int64_t* n, T* ap,               \
                                          int64_t* ipiv, int64_t* info);                           \
  DOD_EXPORT void dod_lapack_##p##sy##trs(const char* uplo, const int64_t* n, const int64_t* nrhs, \
                                          const T* a, const int64_t* lda, const int64_t ipiv[],    \
                                          T* b, const int64_t* ldb, int64_t* info);                \
  DOD_EXPORT void dod_lapack_##p##sp##trs(const char* uplo, const int64_t* n, const int64_t* nrhs, \
                                          const T* ap, const int64_t ipiv[], T* b,                 \
                                          const int64_t* ldb, int64_t* info);                      \
  DOD_EXPORT void dod_lapack_##p##la##sy##f(const char* uplo, const int64_t* n, const int64_t* nb, \
                                            int64_t* kb, T* a, const int64_t* lda, int64_t* ipiv,  \
                                            T* w, const int64_t* ldw, int64_t* info);              \
  DOD_EXPORT void dod_lapack_##p##la##sp##f(const char* uplo, const int64_t* n, const int64_t* nb, \
                                            int64_t* kb, T* ap, int64_t* ipiv, T* w,               \
                                            const int64_t* ldw, int64_t* info);
DOD_DECLARE(s, float, sy, sp)
DOD_DECLARE(d, double, sy, sp)
DOD_DECLARE(c, dod_complex_float, sy, sp)
DOD_DECLARE(z, dod_complex_double, sy, sp)
DOD_DECLARE(c, dod_complex_float, he, hp)
DOD_DECLARE(z, dod_complex_double, he, hp)
#undef DOD_DECLARE

/* The first k steps of A = L D L^T without interchanges for a symmetric matrix, also a complex one,
   whose lower triangle is packed by columns; the rest becomes the Schur complement. spffrtx leaves
   D and L, spffrt2 the reciprocals of D and L D. The reciprocal of zero is zero. The last two
   arguments are not used; the result is 0. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT int64_t dod_lapack_##p##spffrt2(T* ap, const int64_t* n, const int64_t* k, void* x4, \
                                             void* x5);                                           \
  DOD_EXPORT int64_t dod_lapack_##p##spffrtx(T* ap, const int64_t* n, const int64_t* k, void* x4, \
                                             void* x5);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_ROUTINES

#endif
