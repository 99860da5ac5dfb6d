/* Factorizations and solves with a factor in a file, with functions for each kind of matrix. They
   work on a solver that dod_roz_zazive has analysed, and in the order that it has found for the
   rows. */
#ifndef DOD_ROZ_OUT_OF_CORE_H
#define DOD_ROZ_OUT_OF_CORE_H

#include <dod/roz.h>

/* record leads to the solver: it is ooc_record of the context to which the handle's second word
   points. Some of its 64-bit words are the caller's:
     [10] becomes an error, as dod_roz_zazive has them, of the solve or of the factor's file
     [34] 13 or 23: a factorization for a single right-hand side takes the first step of its solve,
   and the solve leaves that out [35] other than 0: they don't [46] 2: the factorization takes one
   thread; otherwise 0 or 3

   Arguments without a name are the buffers, lists and tables of a factor, which the solver has
   itself. Nothing reads them. */
#define DOD_ROZ_UNREAD_1 const void *
#define DOD_ROZ_UNREAD_2 DOD_ROZ_UNREAD_1, DOD_ROZ_UNREAD_1
#define DOD_ROZ_UNREAD_3 DOD_ROZ_UNREAD_2, DOD_ROZ_UNREAD_1
#define DOD_ROZ_UNREAD_5 DOD_ROZ_UNREAD_3, DOD_ROZ_UNREAD_2
#define DOD_ROZ_UNREAD_7 DOD_ROZ_UNREAD_5, DOD_ROZ_UNREAD_2
#define DOD_ROZ_UNREAD_8 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_1
#define DOD_ROZ_UNREAD_9 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_2
#define DOD_ROZ_UNREAD_12 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_5
#define DOD_ROZ_UNREAD_14 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_7

/* The factorization. values are those of the matrix as it was analysed. rhs is in the factor's
   order and scaled, as dod_roz_roz_fwd_perm_sol leaves it; it is read and written only for the
   first step of a solve. operation is that of the solve, below.

   Results: row_pivots and column_pivots tell the interchanges within each supernode. With
   wants_diagonals = 1, matrix_diagonal gets the diagonal of a symmetric or Hermitian matrix, and
   pivots that of the factor, whose elements are squared for positive definite matrices. replaced
   counts the pivots that were too small, positive and negative the eigenvalues. one_by_one other
   than 0 takes pivots of one row only.

   error is 0, the number of a row that shows that the matrix is not positive definite, or a
   negative one as dod_roz_zazive has them. */
#define DOD_ROZ_FILE_FACTORIZE_BEGIN(I, T)                                                    \
  DOD_ROZ_UNREAD_2, const T *values, DOD_ROZ_UNREAD_1, const I *nthreads, DOD_ROZ_UNREAD_7,   \
      const I *operation, DOD_ROZ_UNREAD_8, I *row_pivots, DOD_ROZ_UNREAD_7, const I *msglvl, \
      I *error, DOD_ROZ_UNREAD_1, T *matrix_diagonal, T *pivots, const I *wants_diagonals,    \
      DOD_ROZ_UNREAD_1
#define DOD_ROZ_FILE_FACTORIZE_END(I, T) \
  void *record, DOD_ROZ_UNREAD_1, const I *nrhs, T *rhs, DOD_ROZ_UNREAD_1

#define DOD_ROZ_FILE_FACTORIZE_DEFINITE(I, T) \
  DOD_ROZ_FILE_FACTORIZE_BEGIN(I, T), DOD_ROZ_UNREAD_9, DOD_ROZ_FILE_FACTORIZE_END(I, T)
#define DOD_ROZ_FILE_FACTORIZE_INDEFINITE(I, T)                                           \
  DOD_ROZ_FILE_FACTORIZE_BEGIN(I, T), I *replaced, DOD_ROZ_UNREAD_2, const I *one_by_one, \
      DOD_ROZ_UNREAD_1, I *negative, I *positive, DOD_ROZ_UNREAD_9,                       \
      DOD_ROZ_FILE_FACTORIZE_END(I, T)
#define DOD_ROZ_FILE_FACTORIZE_WHOLE(I, T) \
  DOD_ROZ_FILE_FACTORIZE_BEGIN(I, T), DOD_ROZ_UNREAD_14, DOD_ROZ_FILE_FACTORIZE_END(I, T)
#define DOD_ROZ_FILE_FACTORIZE_UNSYMMETRIC(I, T)                                       \
  DOD_ROZ_FILE_FACTORIZE_BEGIN(I, T), DOD_ROZ_UNREAD_5, I *column_pivots, I *replaced, \
      DOD_ROZ_UNREAD_12, DOD_ROZ_FILE_FACTORIZE_END(I, T)

/* The solve in place, with right-hand sides in the factor's order and scaled. operation 1 solves
   with the transposed matrix, 2 with the conjugated and transposed one. step is 0 for the whole
   solve or 1, 2 and 3 for its forward, diagonal and backward step; others do nothing. After an
   error b is of no use. */
#define DOD_ROZ_FILE_SOLVE_BEGIN(I) \
  const I *ldb, const I *nrhs, DOD_ROZ_UNREAD_1, const I *nthreads, DOD_ROZ_UNREAD_7

#define DOD_ROZ_FILE_SOLVE_DEFINITE(I, T)                                                    \
  DOD_ROZ_FILE_SOLVE_BEGIN(I), const I *operation, DOD_ROZ_UNREAD_1, T *b, DOD_ROZ_UNREAD_3, \
      const int64_t *step, void *record
#define DOD_ROZ_FILE_SOLVE_INDEFINITE(I, T)                                                  \
  DOD_ROZ_FILE_SOLVE_BEGIN(I), const I *operation, DOD_ROZ_UNREAD_1, T *b, DOD_ROZ_UNREAD_3, \
      DOD_ROZ_UNREAD_1, const int64_t *step, void *record
#define DOD_ROZ_FILE_SOLVE_WHOLE(I, T)                                                       \
  DOD_ROZ_FILE_SOLVE_BEGIN(I), DOD_ROZ_UNREAD_2, const I *operation, DOD_ROZ_UNREAD_1, T *b, \
      DOD_ROZ_UNREAD_3, const int64_t *step, void *record
#define DOD_ROZ_FILE_SOLVE_UNSYMMETRIC(I, T)                                                 \
  DOD_ROZ_FILE_SOLVE_BEGIN(I), DOD_ROZ_UNREAD_2, const I *operation, DOD_ROZ_UNREAD_2, T *b, \
      DOD_ROZ_UNREAD_3, const int64_t *step, void *record

/* Calls M(factorization, solve, arguments, mtype, I, T) for all of them, with the mtype that stands
   for the kind in dod_roz_zazive. */
#define DOD_ROZ_FILE_KINDS(M, p, I, R, C)                                                         \
  M(dod_roz_##p##blkl_ooc_omp_zazive, dod_roz_##p##blkslvs_ooc_zazive, DEFINITE, 2, I, R)         \
  M(dod_roz_##p##ch_blkl_ooc_omp_zazive, dod_roz_##p##ch_blkslvs_ooc_zazive, DEFINITE, 4, I, C)   \
  M(dod_roz_##p##blkldl_ooc_omp_zazive, dod_roz_##p##blkldlslvs_ooc_zazive, INDEFINITE, -2, I, R) \
  M(dod_roz_##p##ch_blkldl_ooc_omp_zazive, dod_roz_##p##ch_blkldlslvs_ooc_zazive, INDEFINITE, -4, \
    I, C)                                                                                         \
  M(dod_roz_##p##c_blkl_ooc_omp_zazive, dod_roz_##p##c_blkslvs_ooc_zazive, INDEFINITE, 6, I, C)   \
  M(dod_roz_##p##blklu_ooc_omp_zazive, dod_roz_##p##blkslv_ooc_zazive, WHOLE, 11, I, R)           \
  M(dod_roz_##p##c_blklu_ooc_omp_zazive, dod_roz_##p##c_blkslv_ooc_zazive, WHOLE, 13, I, C)       \
  M(dod_roz_##p##blklu_unsym_ooc_omp_zazive, dod_roz_##p##blkslv_unsym_ooc_zazive, UNSYMMETRIC,   \
    11, I, R)                                                                                     \
  M(dod_roz_##p##c_blklu_unsym_ooc_omp_zazive, dod_roz_##p##c_blkslv_unsym_ooc_zazive,            \
    UNSYMMETRIC, 13, I, C)
#define DOD_ROZ_FOR_EACH_IN_FILE(M)                                 \
  DOD_ROZ_FILE_KINDS(M, , int64_t, double, dod_complex_double)      \
  DOD_ROZ_FILE_KINDS(M, sp_, int64_t, float, dod_complex_float)     \
  DOD_ROZ_FILE_KINDS(M, lp64_, int32_t, double, dod_complex_double) \
  DOD_ROZ_FILE_KINDS(M, lp64_sp_, int32_t, float, dod_complex_float)

DOD_BEGIN_C

#define DOD_DECLARE(factorization, solve, arguments, mtype, I, T)          \
  DOD_EXPORT void factorization(DOD_ROZ_FILE_FACTORIZE_##arguments(I, T)); \
  DOD_EXPORT void solve(DOD_ROZ_FILE_SOLVE_##arguments(I, T));
DOD_ROZ_FOR_EACH_IN_FILE(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
