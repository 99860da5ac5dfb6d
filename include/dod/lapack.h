/* Threaded LAPACK. Every argument goes by reference, integers have 64 bits, matrices are stored by columns. */
#ifndef DOD_LAPACK_H
#define DOD_LAPACK_H

#include <dod/types.h>

DOD_BEGIN_C

/* Every thread of a parallel body that calls threaded routines opens with enter and closes with exit:
   between them those routines run on the thread that calls them. The pairs may be nested. */
DOD_EXPORT void dod_lapack_omp_parallel_enter(void);
DOD_EXPORT void dod_lapack_omp_parallel_exit(void);

/* A = P L U with partial pivoting; info is the first column whose pivot is zero. The second entry is for
   matrices with many more rows than columns and returns 0. */
#define DOD_DECLARE(p, T)                                                                               \
  DOD_EXPORT void dod_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,   \
                                        int64_t* ipiv, int64_t* info);                                  \
  DOD_EXPORT int64_t dod_lapack_##p##getrf_ts(const int64_t* m, const int64_t* n, T* a,                 \
                                              const int64_t* lda, int64_t* ipiv, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
