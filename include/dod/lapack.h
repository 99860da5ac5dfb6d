/* Threaded LAPACK. Every argument goes by reference, integers have 64 bits, matrices are stored by
 * columns. */
#ifndef DOD_LAPACK_H
#define DOD_LAPACK_H

#include <dod/lapack_apply_q.h>
#include <dod/lapack_band_reductions.h>
#include <dod/lapack_batch.h>
#include <dod/lapack_cholesky.h>
#include <dod/lapack_compact.h>
#include <dod/lapack_eigen.h>
#include <dod/lapack_indefinite.h>
#include <dod/lapack_qr.h>
#include <dod/lapack_reductions.h>
#include <dod/lapack_rotations.h>
#include <dod/lapack_triangular.h>
#include <dod/types.h>

DOD_BEGIN_ROUTINES

/* Every thread of a parallel body that calls threaded routines opens with enter and closes with
   exit: between them those routines run on the thread that calls them. The pairs may be nested. */
DOD_EXPORT void dod_lapack_omp_parallel_enter(void);
DOD_EXPORT void dod_lapack_omp_parallel_exit(void);

/* The largest usual group of threads, from 32 to 1, that divides the number of threads and the
   sizes of all their teams. */
DOD_EXPORT int64_t dod_lapack_common_block_factor(int64_t threads, int64_t least_panel,
                                                  int64_t least_update, int64_t panel,
                                                  int64_t update);

/* A = P L U with partial pivoting; info is the first column whose pivot is zero. The second entry
   is for matrices with many more rows than columns and returns 0. getrfnpi takes the first nfact
   steps without interchanges. */
#define DOD_DECLARE(p, T)                                                                        \
  DOD_EXPORT void dod_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a,                \
                                        const int64_t* lda, int64_t* ipiv, int64_t* info);       \
  DOD_EXPORT int64_t dod_lapack_##p##getrf_ts(const int64_t* m, const int64_t* n, T* a,          \
                                              const int64_t* lda, int64_t* ipiv, int64_t* info); \
  DOD_EXPORT void dod_lapack_##p##getrfnpi(const int64_t* m, const int64_t* n,                   \
                                           const int64_t* nfact, T* a, const int64_t* lda,       \
                                           int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Band matrices: LU with partial pivoting, in LAPACK's storage, and the solve with it. The
   factorization reports its progress and stores info -1002 when it is asked to stop. */
#define DOD_DECLARE(p, T)                                                                       \
  DOD_EXPORT void dod_lapack_##p##gbtrf(const int64_t* m, const int64_t* n, const int64_t* kl,  \
                                        const int64_t* ku, T* ab, const int64_t* ldab,          \
                                        int64_t* ipiv, int64_t* info);                          \
  DOD_EXPORT void dod_lapack_##p##gbtrs(const char* trans, const int64_t* n, const int64_t* kl, \
                                        const int64_t* ku, const int64_t* nrhs, const T* ab,    \
                                        const int64_t* ldab, const int64_t ipiv[], T* b,        \
                                        const int64_t* ldb, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Solves with tridiagonal matrices that are factored with interchanges (gttrs), as positive
   definite (pttrs) and without interchanges (dttrsb). */
#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_lapack_##p##gttrs(                                                           \
      const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl, const T* d,           \
      const T* du, const T* du2, const int64_t ipiv[], T* b, const int64_t* ldb, int64_t* info);   \
  DOD_EXPORT void dod_lapack_##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, \
                                         const T* dl, const T* d, const T* du, T* b,               \
                                         const int64_t* ldb, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

#define DOD_DECLARE(p, T)                                                                  \
  DOD_EXPORT void dod_lapack_##p##pttrs(const int64_t* n, const int64_t* nrhs, const T* d, \
                                        const T* e, T* b, const int64_t* ldb, int64_t* info);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE
#define DOD_DECLARE(p, T, R)                                                                     \
  DOD_EXPORT void dod_lapack_##p##pttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, \
                                        const R* d, const T* e, T* b, const int64_t* ldb,        \
                                        int64_t* info);
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* Row interchanges; copying a matrix or one of its triangles; setting the part off the diagonal to
   alpha and the diagonal to beta. */
#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_lapack_##p##laswp(const int64_t* n, T* a, const int64_t* lda,                \
                                        const int64_t* k1, const int64_t* k2,                      \
                                        const int64_t ipiv[], const int64_t* incx);                \
  DOD_EXPORT void dod_lapack_##p##lacpy(const char* uplo, const int64_t* m, const int64_t* n,      \
                                        const T* a, const int64_t* lda, T* b, const int64_t* ldb); \
  DOD_EXPORT void dod_lapack_##p##laset(const char* uplo, const int64_t* m, const int64_t* n,      \
                                        const T* alpha, const T* beta, T* a, const int64_t* lda);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Norms of general, symmetric and Hermitian matrices: M largest element, O or 1 column sum, I row
   sum, F or E Frobenius. work takes the row sums. */
#define DOD_DECLARE(p, T, R)                                                               \
  DOD_EXPORT R dod_lapack_##p##lange(const char* norm, const int64_t* m, const int64_t* n, \
                                     const T* a, const int64_t* lda, R* work);             \
  DOD_EXPORT R dod_lapack_##p##lansy(const char* norm, const char* uplo, const int64_t* n, \
                                     const T* a, const int64_t* lda, R* work);
DOD_FOR_EACH_TYPE_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE
DOD_EXPORT float dod_lapack_clanhe(const char* norm, const char* uplo, const int64_t* n,
                                   const dod_complex_float* a, const int64_t* lda, float* work);
DOD_EXPORT double dod_lapack_zlanhe(const char* norm, const char* uplo, const int64_t* n,
                                    const dod_complex_double* a, const int64_t* lda, double* work);

DOD_END_ROUTINES

#endif
