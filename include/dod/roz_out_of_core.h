/* Factorizations and solves with a factor in a file, with functions for each kind of matrix. They
   work on a solver whose analysis dod_roz_zazive has done. */
#ifndef DOD_ROZ_OUT_OF_CORE_H
#define DOD_ROZ_OUT_OF_CORE_H

#include <dod/roz.h>

/* record leads to the solver: it is ooc_record of the context to which the handle's second word
   points. Of a handle's factors, these functions make and use the one that was made last, or else
   the first. These of the record's 64-bit words are for callers:
     [10] becomes an error, with dod_roz_zazive's numbers, when a solve fails or the factorization
          could not write or read its file. It stays until the caller clears it
     [34] 13 or 23: for a single right-hand side, the factorization takes the solve's first step,
          and the solve leaves that out. For other right-hand sides it must be 0 again
     [35] other than 0: they don't
     [46] 0 or 3; 2: the factorization takes one thread

   Nothing reads the arguments without a name. They are the buffers, lists and tables of a factor,
   which the solver has itself.

   Right-hand sides and solutions are in the order and the scale of the factor, as
   dod_roz_roz_fwd_perm_sol and dod_roz_roz_bwd_perm_sol take them there and back. A factorization
   may change both; a right-hand side whose solve it begins follows. operation 1 solves with the
   transposed matrix, 2 with the conjugated and transposed one; those two functions need vazav[11]
   for the same, where 2 and 1 stand for these. Functions for real symmetric matrices don't read
   operation. */
#define DOD_ROZ_UNREAD_1 const void *
#define DOD_ROZ_UNREAD_2 DOD_ROZ_UNREAD_1, DOD_ROZ_UNREAD_1
#define DOD_ROZ_UNREAD_3 DOD_ROZ_UNREAD_2, DOD_ROZ_UNREAD_1
#define DOD_ROZ_UNREAD_5 DOD_ROZ_UNREAD_3, DOD_ROZ_UNREAD_2
#define DOD_ROZ_UNREAD_7 DOD_ROZ_UNREAD_5, DOD_ROZ_UNREAD_2
#define DOD_ROZ_UNREAD_8 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_1
#define DOD_ROZ_UNREAD_9 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_2
#define DOD_ROZ_UNREAD_12 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_5
#define DOD_ROZ_UNREAD_14 DOD_ROZ_UNREAD_7, DOD_ROZ_UNREAD_7

/* The factorization. It reads and writes rhs only for the first step of a solve. one_by_one other
   than 0 takes pivots of one row only.

   row_pivots and column_pivots tell the interchanges within each supernode, as the context's
   sn_start has them. replaced counts the pivots that were too small, positive and negative the
   eigenvalues. With wants_diagonals = 1, matrix_diagonal gets the diagonal of a symmetric or
   Hermitian matrix, and pivots that of its factor without any scaling, whose elements are squared
   for positive definite matrices. Both are in the order of the factor.

   error is 0, or a negative one as dod_roz_zazive has them, or the number of the row at which the
   matrix turned out not to be positive definite. */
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

/* The solve in place. step is 0 for all of it or 1, 2 and 3 for its forward, diagonal and backward
   step; others do nothing. When the file could not be read, b is of no use. */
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
