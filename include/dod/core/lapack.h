/* Sequential LAPACK kernels, with LAPACK's own arguments, and the tuning values of the threaded
 * routines. */
#ifndef DOD_CORE_LAPACK_H
#define DOD_CORE_LAPACK_H

#include <dod/types.h>

/* The lists call K with what stands before the precision letter in the exported name, the letter,
   the routine, parameters, arguments and the number of text arguments: the declarations here and
   the definitions in the core library come from the same lines. */
#define DOD_LAPACK_INDEFINITE_KERNEL(K, p, T, routine)                                     \
  K(x, p, routine,                                                                         \
    (const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, T* work, \
     const int64_t* lwork, int64_t* info),                                                 \
    (uplo, n, a, lda, ipiv, work, lwork, info), 1)
#define DOD_LAPACK_KERNELS_OF(K, p, T, R)                                                       \
  K(x, p, getrs,                                                                                \
    (const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda,  \
     const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info),                             \
    (trans, n, nrhs, a, lda, ipiv, b, ldb, info), 1)                                            \
  K(x, p, potrf, (const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info), \
    (uplo, n, a, lda, info), 1)                                                                 \
  DOD_LAPACK_INDEFINITE_KERNEL(K, p, T, sytrf)                                                  \
  K(x, p, geqrf,                                                                                \
    (const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work,             \
     const int64_t* lwork, int64_t* info),                                                      \
    (m, n, a, lda, tau, work, lwork, info), 0)                                                  \
  K(x, p, gbtrf,                                                                                \
    (const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, T* ab,           \
     const int64_t* ldab, int64_t* ipiv, int64_t* info),                                        \
    (m, n, kl, ku, ab, ldab, ipiv, info), 0)                                                    \
  K(, p, gttrf, (const int64_t* n, T* dl, T* d, T* du, T* du2, int64_t* ipiv, int64_t* info),   \
    (n, dl, d, du, du2, ipiv, info), 0)                                                         \
  K(, p, pttrf, (const int64_t* n, R* d, T* e, int64_t* info), (n, d, e, info), 0)

#define DOD_LAPACK_KERNELS(K)                                  \
  DOD_LAPACK_KERNELS_OF(K, s, float, float)                    \
  DOD_LAPACK_KERNELS_OF(K, d, double, double)                  \
  DOD_LAPACK_KERNELS_OF(K, c, dod_complex_float, float)        \
  DOD_LAPACK_KERNELS_OF(K, z, dod_complex_double, double)      \
  DOD_LAPACK_INDEFINITE_KERNEL(K, c, dod_complex_float, hetrf) \
  DOD_LAPACK_INDEFINITE_KERNEL(K, z, dod_complex_double, hetrf)

DOD_BEGIN_C
#define DOD_DECLARE_KERNEL(prefix, p, routine, parameters, arguments, texts) \
  DOD_EXPORT void dod_lapack_##prefix##p##routine parameters;
DOD_LAPACK_KERNELS(DOD_DECLARE_KERNEL)
#undef DOD_DECLARE_KERNEL

#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_lapack_x##p##getrf(const int64_t* m, const int64_t* n, T* a,                 \
                                         const int64_t* lda, int64_t* ipiv, int64_t* info);        \
  /* One column of a panel, or some of its rows: x -= L u, where the last of L's count columns     \
   * is first divided by its pivot. Returns the place of x's largest element, from 0. */           \
  DOD_EXPORT int64_t dod_lapack_x##p##getrf_column(const int64_t* m, const int64_t* count, T* l,   \
                                                   const int64_t* lda, const T* u, const T* pivot, \
                                                   T* x);                                          \
  /* The first nfact steps of Gaussian elimination without interchanges; info is the first zero    \
   * pivot. */                                                                                     \
  DOD_EXPORT void dod_lapack_x##p##getrfnpi(const int64_t* m, const int64_t* n,                    \
                                            const int64_t* nfact, T* a, const int64_t* lda,        \
                                            int64_t* info);                                        \
  DOD_EXPORT void dod_lapack_x##p##lacpy(const char* uplo, const int64_t* m, const int64_t* n,     \
                                         const T* a, const int64_t* lda, T* b,                     \
                                         const int64_t* ldb);                                      \
  DOD_EXPORT void dod_lapack_x##p##laset(const char* uplo, const int64_t* m, const int64_t* n,     \
                                         const T* alpha, const T* beta, T* a, const int64_t* lda); \
  DOD_EXPORT void dod_lapack_x##p##gbtrs(const char* trans, const int64_t* n, const int64_t* kl,   \
                                         const int64_t* ku, const int64_t* nrhs, const T* ab,      \
                                         const int64_t* ldab, const int64_t* ipiv, T* b,           \
                                         const int64_t* ldb, int64_t* info);                       \
  /* Solves with a tridiagonal A = L U: dl below L's unit diagonal; d, du and du2 are those of U.  \
   * dttrsb takes factors without interchanges. */                                                 \
  DOD_EXPORT void dod_lapack_x##p##gttrs(                                                          \
      const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl, const T* d,           \
      const T* du, const T* du2, const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info);    \
  DOD_EXPORT void dod_lapack_ps_x##p##dttrsb(                                                      \
      const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl, const T* d,           \
      const T* du, T* b, const int64_t* ldb, int64_t* info);                                       \
  DOD_EXPORT void dod_lapack_x##p##laswp(const int64_t* n, T* a, const int64_t* lda,               \
                                         const int64_t* k1, const int64_t* k2,                     \
                                         const int64_t* ipiv, const int64_t* incx);                \
  /* 32-bit integers; the pivots come back in 32 bits too. */                                      \
  DOD_EXPORT void dod_lapack_lp64_##p##getrf(const int32_t* m, const int32_t* n, T* a,             \
                                             const int32_t* lda, int32_t* ipiv, int32_t* info);    \
  DOD_EXPORT void dod_lapack_lp64_##p##laswp(const int32_t* n, T* a, const int32_t* lda,           \
                                             const int32_t* k1, const int32_t* k2,                 \
                                             const int32_t* ipiv, const int32_t* incx);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Solves with a definite tridiagonal A = L D L^H; uplo says whether e is L's diagonal or that of
 * L^H. */
#define DOD_DECLARE(p, T)                                                                   \
  DOD_EXPORT void dod_lapack_x##p##pttrs(const int64_t* n, const int64_t* nrhs, const T* d, \
                                         const T* e, T* b, const int64_t* ldb, int64_t* info);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE
#define DOD_DECLARE(p, T, R)                                                                      \
  DOD_EXPORT void dod_lapack_x##p##pttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, \
                                         const R* d, const T* e, T* b, const int64_t* ldb,        \
                                         int64_t* info);
DOD_DECLARE(c, dod_complex_float, float)
DOD_DECLARE(z, dod_complex_double, double)
#undef DOD_DECLARE

/* Norms. work takes the row sums; those of a triangle are its column sums, too. */
#define DOD_DECLARE_TRIANGLE(p, T, R, routine)                                                   \
  DOD_EXPORT R dod_lapack_ps_x##p##routine(const char* norm, const char* uplo, const int64_t* n, \
                                           const T* a, const int64_t* lda, R* work);
#define DOD_DECLARE(p, T, R)                                                                   \
  DOD_EXPORT R dod_lapack_ps_x##p##lange(const char* norm, const int64_t* m, const int64_t* n, \
                                         const T* a, const int64_t* lda, R* work);             \
  DOD_DECLARE_TRIANGLE(p, T, R, lansy)
DOD_DECLARE(s, float, float)
DOD_DECLARE(d, double, double)
DOD_DECLARE(c, dod_complex_float, float)
DOD_DECLARE(z, dod_complex_double, double)
DOD_DECLARE_TRIANGLE(c, dod_complex_float, float, lanhe)
DOD_DECLARE_TRIANGLE(z, dod_complex_double, double, lanhe)
#undef DOD_DECLARE
#undef DOD_DECLARE_TRIANGLE

/* Tuning values for a routine, named in capitals, and a matrix of n1 x n2. ispec 1 asks for the
   block size, 2 for the smallest one, 3 for the order from which blocks and threads pay, 7 for the
   most threads that are of use. */
DOD_EXPORT int64_t dod_lapack_ilaenv(const int64_t* ispec, const char* name, const char* options,
                                     const int64_t* n1, const int64_t* n2, const int64_t* n3,
                                     const int64_t* n4);
/* The same by numbers: precision 0 to 3 for s, d, c and z; routine 0 for the compact ones, 1 for
   getsqr, 2 geqrf, 3 getrf, 4 potrf. key 4 asks for the block size, 5 for the smallest one, 9 for
   the most threads that are of use, where -2 sets no limit, 0, 1, 11 and 12 for the threads that
   share a block. */
DOD_EXPORT int64_t dod_lapack_ilaenv_dt(int64_t precision, int64_t routine, int64_t key, int64_t m,
                                        int64_t n);
DOD_END_C

#endif
