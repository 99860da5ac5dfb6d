/* Eigenvalues and eigenvectors of symmetric tridiagonal matrices. Arguments and results are those
 * of LAPACK's routines. */
#ifndef DOD_LAPACK_EIGEN_H
#define DOD_LAPACK_EIGEN_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* Eigenvectors of given eigenvalues by inverse iteration. */
#define DOD_DECLARE(p, T, R)                                                                       \
  DOD_EXPORT void dod_lapack_##p##stein(const int64_t* n, const R* d, const R* e,                  \
                                        const int64_t* m, const R* w, const int64_t iblock[],      \
                                        const int64_t isplit[], T* z, const int64_t* ldz, R* work, \
                                        int64_t* iwork, int64_t* ifail, int64_t* info);
DOD_FOR_EACH_TYPE_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* All eigenvalues and, if wanted, eigenvectors by divide and conquer. laed0 does what stedc does
   once its arguments are checked; laed2 and laed3 are the two phases of a merge: they find what
   needs no new eigenvalue, and compute the others with their vectors. */
#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_lapack_##p##stedc(const char* compz, const int64_t* n, T* d, T* e, T* z,     \
                                        const int64_t* ldz, T* work, const int64_t* lwork,         \
                                        int64_t* iwork, const int64_t* liwork, int64_t* info);     \
  DOD_EXPORT void dod_lapack_##p##laed0(                                                           \
      const int64_t* icompq, const int64_t* qsiz, const int64_t* n, T* d, T* e, T* q,              \
      const int64_t* ldq, T* qstore, const int64_t* ldqs, T* work, int64_t* iwork, int64_t* info); \
  DOD_EXPORT void dod_lapack_##p##laed2(int64_t* k, const int64_t* n, const int64_t* n1, T* d,     \
                                        T* q, const int64_t* ldq, int64_t* indxq, T* rho, T* z,    \
                                        T* dlamda, T* w, T* q2, int64_t* indx, int64_t* indxc,     \
                                        int64_t* indxp, int64_t* coltyp, int64_t* info);           \
  DOD_EXPORT void dod_lapack_##p##laed3(const int64_t* k, const int64_t* n, const int64_t* n1,     \
                                        T* d, T* q, const int64_t* ldq, const T* rho, T* dlamda,   \
                                        T* q2, const int64_t indx[], const int64_t ctot[], T* w,   \
                                        T* s, int64_t* info);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

#define DOD_DECLARE(p, T, R)                                                                     \
  DOD_EXPORT void dod_lapack_##p##stedc(const char* compz, const int64_t* n, R* d, R* e, T* z,   \
                                        const int64_t* ldz, T* work, const int64_t* lwork,       \
                                        R* rwork, const int64_t* lrwork, int64_t* iwork,         \
                                        const int64_t* liwork, int64_t* info);                   \
  DOD_EXPORT void dod_lapack_##p##laed0(const int64_t* qsiz, const int64_t* n, R* d, R* e, T* q, \
                                        const int64_t* ldq, T* qstore, const int64_t* ldqs,      \
                                        R* rwork, int64_t* iwork, int64_t* info);
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* One level of divide and conquer from below. Level 0 solves blocks of nb rows, level l makes
   blocks of nb 2^l rows out of pairs. d gets the eigenvalues, each block's in ascending order. q
   keeps the vectors of all levels, those of level l from element n nb (2^l - 1) on, the block that
   starts in row j (from 0) j nb 2^l elements later; its leading dimension is min(n, nb 2^l), at
   level 0 nb. Above level 0 they have the vectors of the level below for rows. With lwork = -1
   work[0] gets the length that work needs. first is not used. */
DOD_EXPORT void dod_lapack_dstedc_merge(const void* first, const int64_t* lev, const int64_t* n,
                                        const int64_t* nb, double* d, double* e, double* q,
                                        double* work, const int64_t* lwork);
DOD_END_ROUTINES

#endif
