/* Factorizations and solves of the distributed solver, with functions for each kind of elements.
   They work on a solver whose analysis dod_cpds_zazive has done. All its processes call them
   together and get the same error. */
#ifndef DOD_CPDS_PANELS_H
#define DOD_CPDS_PANELS_H

#include <dod/cpds.h>
#include <dod/roz_out_of_core.h>

DOD_BEGIN_C

/* context is where the second word of the solver's handle points, on each process. Other arrays
   are those of the first process. Nothing reads the arguments without a name: they are the lists,
   tables and buffers of a factor, which the solver has itself.

   The factorization takes the values of the matrix in the caller's order, and makes them the
   factor mnum, from 1, with which the solves go on. one_by_one other than 0 takes pivots of one row
   only. replaced counts the pivots that were too small, positive and negative the eigenvalues; all
   three are 0 on other processes. row_pivots and column_pivots tell the interchanges of rows and
   columns, in the order of the factor. They count from 1 within supernodes that nothing else shows.
   That of the columns is for unsymmetric matrices only. Neither is written for positive definite
   ones.

   error is 0, or the number of a row, from 1, at which the matrix turned out not to be positive
   definite, or -2 for anything else. */
#define DOD_CPDS_FACTORIZE_PARAMETERS(I, T, Context)                                          \
  Context *context, DOD_ROZ_UNREAD_2, const T *values, DOD_ROZ_UNREAD_12, DOD_ROZ_UNREAD_5,   \
      I *row_pivots, DOD_ROZ_UNREAD_7, const I *msglvl, I *error, DOD_ROZ_UNREAD_5,           \
      I *column_pivots, I *replaced, DOD_ROZ_UNREAD_2, const I *one_by_one, DOD_ROZ_UNREAD_1, \
      I *negative, I *positive, DOD_ROZ_UNREAD_9, DOD_ROZ_UNREAD_2, const I *mnum,            \
      DOD_ROZ_UNREAD_2

/* The solve in place, with vectors in the order and the scale of the factor, as
   dod_cpds_fwd_perm_sol and dod_cpds_bwd_perm_sol take them there and back. phase is 0 for all of
   it or 1, 2 and 3 for its forward, diagonal and backward step; others do nothing. transposed 1
   solves with the transposed matrix, 2 with the conjugated and transposed one; those two functions
   need vazav[11] for the same, where 2 and 1 stand for these. error, which is also returned, is 0
   or -2. */
#define DOD_CPDS_SOLVE_END(I) \
  const I *phase, const I *transposed, DOD_ROZ_UNREAD_1, I *error, DOD_ROZ_UNREAD_1
#define DOD_CPDS_SOLVE_ONE_PARAMETERS(I, T, Context) \
  Context *context, DOD_ROZ_UNREAD_14, T *rhs, DOD_ROZ_UNREAD_9, DOD_CPDS_SOLVE_END(I)
#define DOD_CPDS_SOLVE_PARAMETERS(I, T, Context)                                                 \
  Context *context, DOD_ROZ_UNREAD_2, const I *nrhs, DOD_ROZ_UNREAD_9, DOD_ROZ_UNREAD_2, T *rhs, \
      DOD_ROZ_UNREAD_8, DOD_CPDS_SOLVE_END(I)

#define DOD_DECLARE(p, I, Context, kind, T, R)                                                    \
  DOD_EXPORT void dod_roz_##p##blkl_czazive_##kind(DOD_CPDS_FACTORIZE_PARAMETERS(I, T, Context)); \
  DOD_EXPORT void dod_roz_##p##blkl_czazive_vbsr_##kind(                                          \
      DOD_CPDS_FACTORIZE_PARAMETERS(I, T, Context), DOD_ROZ_UNREAD_5);                            \
  /* With one right-hand side. */                                                                 \
  DOD_EXPORT I dod_roz_##p##slv_omp_##kind(DOD_CPDS_SOLVE_ONE_PARAMETERS(I, T, Context));         \
  DOD_EXPORT I dod_roz_##p##slv_omp_vbsr_##kind(DOD_CPDS_SOLVE_ONE_PARAMETERS(I, T, Context),     \
                                                DOD_ROZ_UNREAD_3);                                \
  DOD_EXPORT I dod_roz_##p##slv_omp_nrhs_##kind(DOD_CPDS_SOLVE_PARAMETERS(I, T, Context));        \
  DOD_EXPORT I dod_roz_##p##slv_omp_nrhs_vbsr_##kind(DOD_CPDS_SOLVE_PARAMETERS(I, T, Context),    \
                                                     DOD_ROZ_UNREAD_3);
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
