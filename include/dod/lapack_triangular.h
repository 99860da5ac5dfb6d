/* Triangular and positive definite matrices in full, packed and band storage: inverses, copies,
 * factorizations and solves. */
#ifndef DOD_LAPACK_TRIANGULAR_H
#define DOD_LAPACK_TRIANGULAR_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* The inverse of a triangle, in its place. info is the first zero on the diagonal: then nothing has
   changed. */
#define DOD_DECLARE(p, T)                                                                     \
  DOD_EXPORT void dod_lapack_##p##trtri(const char* uplo, const char* diag, const int64_t* n, \
                                        T* a, const int64_t* lda, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Copies a block of rows x cols elements, whose first one is (i, j), counted from 1 and in the
   stored triangle, between a packed triangle and a, which holds the block as it is (trans N),
   transposed (T) or transposed and conjugated (C). Elements outside the stored triangle stay as
   they are on both sides. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT void dod_lapack_##p##tppack(const char* uplo, const char* trans, const int64_t* n,   \
                                         T* ap, const int64_t* i, const int64_t* j,               \
                                         const int64_t* rows, const int64_t* cols, const T* a,    \
                                         const int64_t* lda, int64_t* info);                      \
  DOD_EXPORT void dod_lapack_##p##tpunpack(const char* uplo, const char* trans, const int64_t* n, \
                                           const T* ap, const int64_t* i, const int64_t* j,       \
                                           const int64_t* rows, const int64_t* cols, T* a,        \
                                           const int64_t* lda, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Packed storage: the Cholesky factorization, the solve with it, and the solve with a triangle.
   info of pptrf is the order of the first leading minor that is not positive: smaller ones are
   factored then, and what the rest holds is undefined. It is -1002 when the progress callback asked
   to stop. */
#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_lapack_##p##pptrf(const char* uplo, const int64_t* n, T* ap, int64_t* info); \
  DOD_EXPORT void dod_lapack_##p##pptrs(const char* uplo, const int64_t* n, const int64_t* nrhs,   \
                                        const T* ap, T* b, const int64_t* ldb, int64_t* info);     \
  DOD_EXPORT void dod_lapack_##p##tptrs(const char* uplo, const char* trans, const char* diag,     \
                                        const int64_t* n, const int64_t* nrhs, const T* ap, T* b,  \
                                        const int64_t* ldb, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Band storage: the solve with a Cholesky factor and with a triangle. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT void dod_lapack_##p##pbtrs(const char* uplo, const int64_t* n, const int64_t* kd,    \
                                        const int64_t* nrhs, const T* ab, const int64_t* ldab,    \
                                        T* b, const int64_t* ldb, int64_t* info);                 \
  DOD_EXPORT void dod_lapack_##p##tbtrs(const char* uplo, const char* trans, const char* diag,    \
                                        const int64_t* n, const int64_t* kd, const int64_t* nrhs, \
                                        const T* ab, const int64_t* ldab, T* b,                   \
                                        const int64_t* ldb, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Solves tscal (A - w[k] I) x = scale[k] b for each right-hand side k, where A is upper triangular
   and scale keeps x from overflowing. Diagonal elements below a floor, at least smin, are raised to
   it. trans N solves with the leading block of order n - nrhs + k + 1; any other letter with the
   conjugate transpose of the trailing block from (k, k), and divides scale[k] by tscal. cnorm
   bounds the columns above the diagonal, counted from the start of each block. */
#define DOD_DECLARE(p, T, R)                                                                       \
  DOD_EXPORT void dod_lapack_##p##latrsm_uxny(const char* trans, const int64_t* n,                 \
                                              const int64_t* nrhs, const T* a, const int64_t* lda, \
                                              T* x, const int64_t* ldx, R* scale, const R* cnorm,  \
                                              const T* w, const R* smin, const R* tscal);
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_ROUTINES

#endif
