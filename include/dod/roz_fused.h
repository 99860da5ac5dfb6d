/* The direct sparse solver's factorization and solve in one call, with functions for each kind of
   matrix. They work on the handle of dod_roz_zazive, which has analysed the matrix and releases all
   in the end. */
#ifndef DOD_ROZ_FUSED_H
#define DOD_ROZ_FUSED_H

#include <dod/roz.h>

/* The four forms of a function: for one right-hand side or as many as the last call of
   dod_roz_zazive had, on a team of threads or on the caller's alone. */
#define DOD_ROZ_FUSED(M, name, kind, ...)  \
  M(name##_##kind, 0, 0, __VA_ARGS__)      \
  M(name##_nrhs_##kind, 1, 0, __VA_ARGS__) \
  M(name##_seq_##kind, 0, 1, __VA_ARGS__)  \
  M(name##_seq_nrhs_##kind, 1, 1, __VA_ARGS__)

/* The kinds, each with the mtype, vazav[11] and vazav[20] that stand for it in dod_roz_zazive. */
#define DOD_ROZ_FUSED_REAL(M, p, ...)                                                    \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_unsym_fct_slv, real, 11, 0, 0, __VA_ARGS__)          \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_unsym_fct_slv_t, real, 11, 2, 0, __VA_ARGS__)        \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_sym_pos_fct_slv, real, 2, 0, 0, __VA_ARGS__)         \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_sym_indef_diag_fct_slv, real, -2, 0, 2, __VA_ARGS__) \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_sym_indef_bk_fct_slv, real, -2, 0, 1, __VA_ARGS__)
#define DOD_ROZ_FUSED_COMPLEX(M, p, ...)                                                    \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_unsym_fct_slv, cmplx, 13, 0, 0, __VA_ARGS__)            \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_unsym_fct_slv_c, cmplx, 13, 1, 0, __VA_ARGS__)          \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_unsym_fct_slv_t, cmplx, 13, 2, 0, __VA_ARGS__)          \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_her_pos_fct_slv, cmplx, 4, 0, 0, __VA_ARGS__)           \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_her_pos_fct_slv_t, cmplx, 4, 2, 0, __VA_ARGS__)         \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_her_indef_diag_fct_slv, cmplx, -4, 0, 2, __VA_ARGS__)   \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_her_indef_diag_fct_slv_t, cmplx, -4, 2, 2, __VA_ARGS__) \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_her_indef_bk_fct_slv, cmplx, -4, 0, 1, __VA_ARGS__)     \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_her_indef_bk_fct_slv_t, cmplx, -4, 2, 1, __VA_ARGS__)   \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_sym_indef_diag_fct_slv, cmplx, 6, 0, 2, __VA_ARGS__)    \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_sym_indef_diag_fct_slv_c, cmplx, 6, 1, 2, __VA_ARGS__)  \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_sym_indef_bk_fct_slv, cmplx, 6, 0, 1, __VA_ARGS__)      \
  DOD_ROZ_FUSED(M, dod_roz_##p##roz_sym_indef_bk_fct_slv_c, cmplx, 6, 1, 1, __VA_ARGS__)

/* Calls M(function, several, sequential, mtype, operation, pivoting, I, T, R) for all of them. */
#define DOD_ROZ_FOR_EACH_FUSED(M)                                      \
  DOD_ROZ_FUSED_REAL(M, , int64_t, double, double)                     \
  DOD_ROZ_FUSED_REAL(M, sp_, int64_t, float, float)                    \
  DOD_ROZ_FUSED_REAL(M, lp64_, int32_t, double, double)                \
  DOD_ROZ_FUSED_REAL(M, lp64_sp_, int32_t, float, float)               \
  DOD_ROZ_FUSED_COMPLEX(M, , int64_t, dod_complex_double, double)      \
  DOD_ROZ_FUSED_COMPLEX(M, sp_, int64_t, dod_complex_float, float)     \
  DOD_ROZ_FUSED_COMPLEX(M, lp64_, int32_t, dod_complex_double, double) \
  DOD_ROZ_FUSED_COMPLEX(M, lp64_sp_, int32_t, dod_complex_float, float)

/* matrix_number, from 1, says which of the handle's factors is meant. phase is 12 or 22 for the
   factorization, 13 or 23 for that and the solve, 33 for the solve, or one of its steps: 331, 332
   and 333. Any other phase and a matrix of another kind give an error as dod_roz_zazive does.

   The matrix has the pattern that was analysed, so that row_ptr and col_idx aren't read; nor is
   kernel_scalar, as the solver finds by itself which pivots are too small. Of vazav, the settings
   [5], [11], [20], [30] and [35] have no effect here, and the results [6], [21], [22] and [25]
   aren't written. These have:
     [13] out: grows by the pivots that were too small
     [26] 1: a factorization looks for values that aren't numbers, and gives the error -13
     [38] 1: as for dod_roz_zazive. change_list[0] counts the rows with other values, and 0 keeps
          the factor. Which ones they are, as callers list behind it, the solver finds by itself.
          Null: nothing is known of them

   message_level 1 prints the times and the operations of the factorization. */
#define DOD_ROZ_FUSED_PARAMETERS(I, T, R)                                                       \
  const I *matrix_number, const I *phase, I *vazav, const I *row_ptr, const I *col_idx,         \
      const T *values, const R *kernel_scalar, const I *change_list, T *solution, const T *rhs, \
      void **handle, const I *message_level, I *error

DOD_BEGIN_C

#define DOD_DECLARE(function, several, sequential, mtype, operation, pivoting, I, T, R) \
  DOD_EXPORT void function(DOD_ROZ_FUSED_PARAMETERS(I, T, R));
DOD_ROZ_FOR_EACH_FUSED(DOD_DECLARE)
#undef DOD_DECLARE

/* The solve alone, for a matrix of any kind and as many right-hand sides as the last call of
   dod_roz_zazive had, which are solved with together. vazav[11] says with which matrix,
   message_level 1 prints the time; only matrix_number, the vectors and the handle are needed
   besides. */
#define DOD_DECLARE(p, I, Context, kind, T, R)                                             \
  DOD_EXPORT void dod_roz_##p##roz_slv_nrhs_par_##kind(DOD_ROZ_FUSED_PARAMETERS(I, T, R)); \
  DOD_EXPORT void dod_roz_##p##roz_slv_nrhs_seq_##kind(DOD_ROZ_FUSED_PARAMETERS(I, T, R));
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
