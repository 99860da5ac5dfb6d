/* Sequential LAPACK kernels, with LAPACK's own arguments, and the tuning values of the threaded
 * routines. */
#ifndef DOD_CORE_LAPACK_H
#define DOD_CORE_LAPACK_H

#include <dod/types.h>

/* The lists call K with what stands before the precision letter in the exported name, the letter,
   the routine, parameters, arguments and the number of text arguments: the declarations here and
   the definitions in the core library come from the same lines. R is the real type of T. */

/* Factorizations, inverses and solves. */
#define DOD_LAPACK_FACTOR_KERNELS(K, p, T, R)                                                      \
  K(, p, getrs,                                                                                    \
    (const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda,     \
     const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info),                                \
    (trans, n, nrhs, a, lda, ipiv, b, ldb, info), 1)                                               \
  K(, p, gels,                                                                                     \
    (const char* trans, const int64_t* m, const int64_t* n, const int64_t* nrhs, T* a,             \
     const int64_t* lda, T* b, const int64_t* ldb, T* work, const int64_t* lwork, int64_t* info),  \
    (trans, m, n, nrhs, a, lda, b, ldb, work, lwork, info), 1)                                     \
  K(x, p, trtri,                                                                                   \
    (const char* uplo, const char* diag, const int64_t* n, T* a, const int64_t* lda,               \
     int64_t* info),                                                                               \
    (uplo, diag, n, a, lda, info), 2)                                                              \
  K(x, p, pptrf, (const char* uplo, const int64_t* n, T* ap, int64_t* info), (uplo, n, ap, info),  \
    1)                                                                                             \
  K(x, p, pptrs,                                                                                   \
    (const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap, T* b,                   \
     const int64_t* ldb, int64_t* info),                                                           \
    (uplo, n, nrhs, ap, b, ldb, info), 1)                                                          \
  K(x, p, tptrs,                                                                                   \
    (const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* nrhs, \
     const T* ap, T* b, const int64_t* ldb, int64_t* info),                                        \
    (uplo, trans, diag, n, nrhs, ap, b, ldb, info), 3)                                             \
  K(x, p, tbtrs,                                                                                   \
    (const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* kd,   \
     const int64_t* nrhs, const T* ab, const int64_t* ldab, T* b, const int64_t* ldb,              \
     int64_t* info),                                                                               \
    (uplo, trans, diag, n, kd, nrhs, ab, ldab, b, ldb, info), 3)                                   \
  K(x, p, pbtrs,                                                                                   \
    (const char* uplo, const int64_t* n, const int64_t* kd, const int64_t* nrhs, const T* ab,      \
     const int64_t* ldab, T* b, const int64_t* ldb, int64_t* info),                                \
    (uplo, n, kd, nrhs, ab, ldab, b, ldb, info), 1)                                                \
  K(x, p, gbtrf,                                                                                   \
    (const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, T* ab,              \
     const int64_t* ldab, int64_t* ipiv, int64_t* info),                                           \
    (m, n, kl, ku, ab, ldab, ipiv, info), 0)                                                       \
  K(, p, gttrf, (const int64_t* n, T* dl, T* d, T* du, T* du2, int64_t* ipiv, int64_t* info),      \
    (n, dl, d, du, du2, ipiv, info), 0)                                                            \
  K(, p, pttrf, (const int64_t* n, R* d, T* e, int64_t* info), (n, d, e, info), 0)

/* Householder reflectors, and the factorizations, products and matrices that they make up. org and
   orm are ung and unm for complex numbers. A product may write to a while it runs, and restores it:
   threads need copies. */
#define DOD_LAPACK_QR_KERNEL(K, p, T, routine)                                      \
  K(x, p, routine,                                                                  \
    (const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
     const int64_t* lwork, int64_t* info),                                          \
    (m, n, a, lda, tau, work, lwork, info), 0)
/* Builds Q itself from the k reflectors that a factorization left in a, so a is both input and
   output and its reflectors are lost afterwards; any product that still needs them has to run
   first or work on a copy. tau is const here because the factorization has already filled it. With
   the qr routine and m = 100, n = 30, k = 20, the first 20 columns of a hold reflectors on entry
   and all 30 hold orthonormal columns on return. For the lq and rq routines the reflectors lie in
   rows instead. An lwork of -1 only asks for the best size, returned in work[0]. */
#define DOD_LAPACK_GENERATE_KERNEL(K, p, T, routine)                                               \
  K(x, p, routine,                                                                                 \
    (const int64_t* m, const int64_t* n, const int64_t* k, T* a, const int64_t* lda, const T* tau, \
     T* work, const int64_t* lwork, int64_t* info),                                                \
    (m, n, k, a, lda, tau, work, lwork, info), 0)
/* Overwrites C with op(Q) C or C op(Q) without forming Q. Here m and n are the size of C, not that
   of the factored matrix, and side decides which of them is the order of Q: m from the left, n
   from the right; k must not exceed it. For a C of 100 x 8 and 20 reflectors from the left, Q is
   100 x 100 and work needs at least 8 elements, one for each column of C; from the right, Q is 8 x
   8, so 20 reflectors would be refused. The 2 at the end counts side and trans. */
#define DOD_LAPACK_MULTIPLY_KERNEL(K, p, T, routine)                                            \
  K(x, p, routine,                                                                              \
    (const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k, \
     T* a, const int64_t* lda, const T* tau, T* c, const int64_t* ldc, T* work,                 \
     const int64_t* lwork, int64_t* info),                                                      \
    (side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info), 2)
/* The prefixes org and orm are pasted to qr, lq, ql and rq before the helper macros see them, so
   org##qr arrives there as orgqr or ungqr. The last three kernels are the steps of a blocked
   algorithm: larfg makes one reflector and its tau, larft gathers k of them into the triangular
   factor t, and larfb applies the block I - V T V^H to c. larft and larfb must get the same direct
   and storev, or t does not belong to the v it is used with. None of the three has an info
   argument, so a caller gets no error code back. */
#define DOD_LAPACK_REFLECTOR_KERNELS(K, p, T, org, orm)                                         \
  DOD_LAPACK_QR_KERNEL(K, p, T, geqrf)                                                          \
  DOD_LAPACK_QR_KERNEL(K, p, T, gelqf)                                                          \
  DOD_LAPACK_GENERATE_KERNEL(K, p, T, org##qr)                                                  \
  DOD_LAPACK_GENERATE_KERNEL(K, p, T, org##lq)                                                  \
  DOD_LAPACK_GENERATE_KERNEL(K, p, T, org##ql)                                                  \
  DOD_LAPACK_GENERATE_KERNEL(K, p, T, org##rq)                                                  \
  DOD_LAPACK_MULTIPLY_KERNEL(K, p, T, orm##qr)                                                  \
  DOD_LAPACK_MULTIPLY_KERNEL(K, p, T, orm##lq)                                                  \
  DOD_LAPACK_MULTIPLY_KERNEL(K, p, T, orm##ql)                                                  \
  DOD_LAPACK_MULTIPLY_KERNEL(K, p, T, orm##rq)                                                  \
  K(x, p, larfg, (const int64_t* n, T* alpha, T* x, const int64_t* incx, T* tau),               \
    (n, alpha, x, incx, tau), 0)                                                                \
  K(x, p, larft,                                                                                \
    (const char* direct, const char* storev, const int64_t* n, const int64_t* k, const T* v,    \
     const int64_t* ldv, const T* tau, T* t, const int64_t* ldt),                               \
    (direct, storev, n, k, v, ldv, tau, t, ldt), 2)                                             \
  K(x, p, larfb,                                                                                \
    (const char* side, const char* trans, const char* direct, const char* storev,               \
     const int64_t* m, const int64_t* n, const int64_t* k, const T* v, const int64_t* ldv,      \
     const T* t, const int64_t* ldt, T* c, const int64_t* ldc, T* work, const int64_t* ldwork), \
    (side, trans, direct, storev, m, n, k, v, ldv, t, ldt, c, ldc, work, ldwork), 4)

/* Indefinite matrices: sy and sp for symmetric ones, he and hp for Hermitian ones. */
#define DOD_LAPACK_INDEFINITE_KERNELS(K, p, T, sy, sp)                                             \
  K(x, p, sy##trf,                                                                                 \
    (const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, T* work,         \
     const int64_t* lwork, int64_t* info),                                                         \
    (uplo, n, a, lda, ipiv, work, lwork, info), 1)                                                 \
  K(x, p, sy##trs,                                                                                 \
    (const char* uplo, const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda,      \
     const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info),                                \
    (uplo, n, nrhs, a, lda, ipiv, b, ldb, info), 1)                                                \
  K(x, p, sp##trf, (const char* uplo, const int64_t* n, T* ap, int64_t* ipiv, int64_t* info),      \
    (uplo, n, ap, ipiv, info), 1)                                                                  \
  K(x, p, sp##trs,                                                                                 \
    (const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap, const int64_t* ipiv,    \
     T* b, const int64_t* ldb, int64_t* info),                                                     \
    (uplo, n, nrhs, ap, ipiv, b, ldb, info), 1)                                                    \
  K(x, p, la##sy##f,                                                                               \
    (const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* a, const int64_t* lda, \
     int64_t* ipiv, T* w, const int64_t* ldw, int64_t* info),                                      \
    (uplo, n, nb, kb, a, lda, ipiv, w, ldw, info), 1)

/* Reductions to tridiagonal and bidiagonal form, and the eigenvectors of a tridiagonal matrix. */
#define DOD_LAPACK_REDUCTION_KERNELS(K, p, T, R, sytrd, sptrd)                                    \
  K(x, p, sytrd,                                                                                  \
    (const char* uplo, const int64_t* n, T* a, const int64_t* lda, R* d, R* e, T* tau, T* work,   \
     const int64_t* lwork, int64_t* info),                                                        \
    (uplo, n, a, lda, d, e, tau, work, lwork, info), 1)                                           \
  K(x, p, sptrd, (const char* uplo, const int64_t* n, T* ap, R* d, R* e, T* tau, int64_t* info),  \
    (uplo, n, ap, d, e, tau, info), 1)                                                            \
  K(x, p, latrd,                                                                                  \
    (const char* uplo, const int64_t* n, const int64_t* nb, T* a, const int64_t* lda, R* e,       \
     T* tau, T* w, const int64_t* ldw),                                                           \
    (uplo, n, nb, a, lda, e, tau, w, ldw), 1)                                                     \
  K(x, p, labrd,                                                                                  \
    (const int64_t* m, const int64_t* n, const int64_t* nb, T* a, const int64_t* lda, R* d, R* e, \
     T* tauq, T* taup, T* x, const int64_t* ldx, T* y, const int64_t* ldy),                       \
    (m, n, nb, a, lda, d, e, tauq, taup, x, ldx, y, ldy), 0)                                      \
  K(, p, steqr,                                                                                   \
    (const char* compz, const int64_t* n, R* d, R* e, T* z, const int64_t* ldz, R* work,          \
     int64_t* info),                                                                              \
    (compz, n, d, e, z, ldz, work, info), 1)                                                      \
  K(x, p, stein,                                                                                  \
    (const int64_t* n, const R* d, const R* e, const int64_t* m, const R* w,                      \
     const int64_t* iblock, const int64_t* isplit, T* z, const int64_t* ldz, R* work,             \
     int64_t* iwork, int64_t* ifail, int64_t* info),                                              \
    (n, d, e, m, w, iblock, isplit, z, ldz, work, iwork, ifail, info), 0)                         \
  K(x, p, lartg, (const T* f, const T* g, R* c, T* s, T* r), (f, g, c, s, r), 0)                  \
  K(x, p, larnv, (const int64_t* idist, int64_t* iseed, const int64_t* n, T* x),                  \
    (idist, iseed, n, x), 0)

/* T is handed on twice because the real type of a real matrix is T itself; the body has no R and
   must not use one. The last four kernels and sterf are only in this list, as a complex
   eigenproblem is real once it is tridiagonal. laed4 counts its root i from 1. lamrg's steps give
   the direction in which each list is read, 1 or -1, and its index counts from 1: for a = 1, 4, 2,
   3 with n1 = n2 = 2 and both steps 1, index becomes 1, 3, 4, 2. lagts may change tol when job is
   negative, so tol is not const there. */
#define DOD_LAPACK_REAL_KERNELS(K, p, T)                                                           \
  DOD_LAPACK_FACTOR_KERNELS(K, p, T, T)                                                            \
  DOD_LAPACK_REFLECTOR_KERNELS(K, p, T, org, orm)                                                  \
  DOD_LAPACK_INDEFINITE_KERNELS(K, p, T, sy, sp)                                                   \
  DOD_LAPACK_REDUCTION_KERNELS(K, p, T, T, sytrd, sptrd)                                           \
  K(x, p, stedc,                                                                                   \
    (const char* compz, const int64_t* n, T* d, T* e, T* z, const int64_t* ldz, T* work,           \
     const int64_t* lwork, int64_t* iwork, const int64_t* liwork, int64_t* info),                  \
    (compz, n, d, e, z, ldz, work, lwork, iwork, liwork, info), 1)                                 \
  K(x, p, sterf, (const int64_t* n, T* d, T* e, int64_t* info), (n, d, e, info), 0)                \
  K(x, p, gesdd,                                                                                   \
    (const char* jobz, const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* s, T* u,   \
     const int64_t* ldu, T* vt, const int64_t* ldvt, T* work, const int64_t* lwork,                \
     int64_t* iwork, int64_t* info),                                                               \
    (jobz, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, iwork, info), 1)                        \
  /* One root of the secular equation, and the order that merges two sorted lists. */              \
  K(x, p, laed4,                                                                                   \
    (const int64_t* n, const int64_t* i, const T* d, const T* z, T* delta, const T* rho, T* dlam,  \
     int64_t* info),                                                                               \
    (n, i, d, z, delta, rho, dlam, info), 0)                                                       \
  K(x, p, lamrg,                                                                                   \
    (const int64_t* n1, const int64_t* n2, const T* a, const int64_t* step1, const int64_t* step2, \
     int64_t* index),                                                                              \
    (n1, n2, a, step1, step2, index), 0)                                                           \
  /* The factors of a tridiagonal matrix minus lambda, and solves with them. */                    \
  K(x, p, lagtf,                                                                                   \
    (const int64_t* n, T* a, const T* lambda, T* b, T* c, const T* tol, T* d, int64_t* in,         \
     int64_t* info),                                                                               \
    (n, a, lambda, b, c, tol, d, in, info), 0)                                                     \
  K(x, p, lagts,                                                                                   \
    (const int64_t* job, const int64_t* n, const T* a, const T* b, const T* c, const T* d,         \
     const int64_t* in, T* y, T* tol, int64_t* info),                                              \
    (job, n, a, b, c, d, in, y, tol, info), 0)

/* The indefinite kernels are expanded twice because a complex matrix can be symmetric or
   Hermitian, and these differ in whether the mirrored element is conjugated. The names cannot
   clash, since each routine in that list contains sy or sp: the second pass gives hetrf, hptrf and
   lahef beside sytrf, sptrf and lasyf. Eigenvalues, singular values and off-diagonals stay real,
   hence R for d, e and s. stedc and gesdd are written out again since they take a real workspace
   as well: stedc has 13 arguments instead of 11, gesdd 15 instead of 14, so real and complex
   versions cannot share one call. */
#define DOD_LAPACK_COMPLEX_KERNELS(K, p, T, R)                                                     \
  DOD_LAPACK_FACTOR_KERNELS(K, p, T, R)                                                            \
  DOD_LAPACK_REFLECTOR_KERNELS(K, p, T, ung, unm)                                                  \
  DOD_LAPACK_INDEFINITE_KERNELS(K, p, T, sy, sp)                                                   \
  DOD_LAPACK_INDEFINITE_KERNELS(K, p, T, he, hp)                                                   \
  DOD_LAPACK_REDUCTION_KERNELS(K, p, T, R, hetrd, hptrd)                                           \
  K(x, p, stedc,                                                                                   \
    (const char* compz, const int64_t* n, R* d, R* e, T* z, const int64_t* ldz, T* work,           \
     const int64_t* lwork, R* rwork, const int64_t* lrwork, int64_t* iwork, const int64_t* liwork, \
     int64_t* info),                                                                               \
    (compz, n, d, e, z, ldz, work, lwork, rwork, lrwork, iwork, liwork, info), 1)                  \
  K(x, p, gesdd,                                                                                   \
    (const char* jobz, const int64_t* m, const int64_t* n, T* a, const int64_t* lda, R* s, T* u,   \
     const int64_t* ldu, T* vt, const int64_t* ldvt, T* work, const int64_t* lwork, R* rwork,      \
     int64_t* iwork, int64_t* info),                                                               \
    (jobz, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, rwork, iwork, info), 1)

/* K must be a macro with six parameters: prefix, letter, routine, parameters, arguments and text
   count. The parentheses around the parameter and argument lists keep their commas from splitting
   them. An empty prefix is a valid argument: getrs for s gives sgetrs, while larfg for z gives
   xzlarfg. Arguments must follow the order of the parameters; m and n have the same type, so a
   swap would compile unnoticed. The text count must equal the number of const char* arguments,
   which stand first in each list. A routine's argument cannot be called p, T or R, because the
   preprocessor would replace that name. */
#define DOD_LAPACK_KERNELS(K)                                \
  DOD_LAPACK_REAL_KERNELS(K, s, float)                       \
  DOD_LAPACK_REAL_KERNELS(K, d, double)                      \
  DOD_LAPACK_COMPLEX_KERNELS(K, c, dod_complex_float, float) \
  DOD_LAPACK_COMPLEX_KERNELS(K, z, dod_complex_double, double)

/* The lists above only define macros; declarations appear from here on. The first DOD_DECLARE
   drops arguments and texts, which a declaration does not need. Each later one has another body or
   other parameters to suit its DOD_FOR_EACH list, so it must be undefined before the next
   definition. The list form can only declare void functions, whereas getrf_column returns a
   position and the norms return an R. The real pttrs has no uplo because, without conjugation, L
   and its transpose hold the same off-diagonal numbers; for complex types the solver has to know
   which of the two e stores. */
DOD_BEGIN_C
#define DOD_DECLARE(prefix, p, routine, parameters, arguments, texts) \
  DOD_EXPORT void dod_lapack_##prefix##p##routine parameters;
DOD_LAPACK_KERNELS(DOD_DECLARE)
#undef DOD_DECLARE

/* Pairs of matrices: the reduction to Hessenberg and triangular form, and the QZ iteration. */
#define DOD_DECLARE(p, T, R)                                                                       \
  DOD_EXPORT void dod_lapack_x##p##gghrd(                                                          \
      const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,                  \
      const int64_t* ihi, T* a, const int64_t* lda, T* b, const int64_t* ldb, T* q,                \
      const int64_t* ldq, T* z, const int64_t* ldz, int64_t* info);                                \
  DOD_EXPORT void dod_lapack_x##p##hgeqz(                                                          \
      const char* job, const char* compq, const char* compz, const int64_t* n, const int64_t* ilo, \
      const int64_t* ihi, T* h, const int64_t* ldh, T* t, const int64_t* ldt, T* alpha, T* beta,   \
      T* q, const int64_t* ldq, T* z, const int64_t* ldz, T* work, const int64_t* lwork, R* rwork, \
      int64_t* info);
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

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
  DOD_EXPORT void dod_lapack_x##p##potrf(const char* uplo, const int64_t* n, T* a,                 \
                                         const int64_t* lda, int64_t* info);                       \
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
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* Norms. work takes the row sums; those of a triangle are its column sums, too. */
#define DOD_DECLARE_TRIANGLE(p, T, R, routine)                                                   \
  DOD_EXPORT R dod_lapack_ps_x##p##routine(const char* norm, const char* uplo, const int64_t* n, \
                                           const T* a, const int64_t* lda, R* work);
#define DOD_DECLARE(p, T, R)                                                                   \
  DOD_EXPORT R dod_lapack_ps_x##p##lange(const char* norm, const int64_t* m, const int64_t* n, \
                                         const T* a, const int64_t* lda, R* work);             \
  DOD_DECLARE_TRIANGLE(p, T, R, lansy)
DOD_FOR_EACH_TYPE_AND_REAL(DOD_DECLARE)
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
/* The region opened before the first declaration ends here and has to stay paired with it.
   DOD_DECLARE and DOD_DECLARE_TRIANGLE are undefined by now, but the DOD_LAPACK lists stay defined
   so that a source file can expand them with its own K. The two tuning functions just above do not
   share their numbering: the block size is ispec 1 in one and key 4 in the other, the thread limit
   7 and 9. ilaenv takes its numbers by pointer, ilaenv_dt by value. A result of -2 for key 9 means
   no limit and must be tested before it is used as a thread count. */
DOD_END_C

#endif
