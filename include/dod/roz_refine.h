/* Corrections of solutions, and solves that need no factorization: refinement, conjugate gradients
   squared, diagonal matrices, and products with the matrix. */
#ifndef DOD_ROZ_REFINE_H
#define DOD_ROZ_REFINE_H

#include <dod/roz_dispatch.h>
#include <dod/roz_fused.h>

DOD_BEGIN_C

/* ---- Refinement. All right-hand sides are corrected together, with vazav[7], [8], [11] and [25]
   as for dod_roz_zazive, until the size of the residual is below the tolerance or more than 0.9
   times that of the first one. vazav[6] takes the number of residuals that were looked at before
   that, or else of the corrections. With vazav[7] = 0 nothing is corrected. */
#define DOD_DECLARE(p, I, Context, kind, T, R)                                                     \
  /* Corrects the solution in the context's x, with its vector rhs as work space. Returns 0, or an \
     error as dod_roz_zazive does. */                                                              \
  DOD_EXPORT int32_t dod_roz_##p##roz_refinement_##kind(Context *context);                         \
  /* Corrects as many solutions as the last call of dod_roz_zazive had. values may be others than  \
     those that were factorized: the residuals are theirs. Their size is the root of their mean    \
     square over the norm of all right-hand sides divided by the number of elements. phase,        \
     kernel_scalar and change_list aren't read. */                                                 \
  DOD_EXPORT void dod_roz_##p##iter_ref_##kind(DOD_ROZ_FUSED_PARAMETERS(I, T, R));
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Products and diagonal matrices, with mtype as in dod_roz_zazive. */

/* y = op(A) x for nrhs vectors. A has n rows of blocks, from 1, of bs rows and columns each; their
   elements lie by rows if blocks_by_rows is 1, else by columns. trans is 0 for A, 1 for the
   transposed and 2 for the conjugated and transposed matrix. */
#define DOD_DECLARE(p, I, R, T)                                                           \
  DOD_EXPORT void dod_roz_##p##amuxy_zazive(                                              \
      const I *trans, const I *n, const I *nrhs, const I *mtype, const I *blocks_by_rows, \
      const I *reserved6, const I *ia, const I *ja, const T *a, const T *x, T *y, const I *bs);
DOD_ROZ_FOR_EACH_VECTOR(DOD_DECLARE)
#undef DOD_DECLARE

/* Solves with the diagonal matrix of the n values in a if do_solve is 1; copy_back 1 brings the
   solution to b, too. error is 0, or -i if row i, from 1, is the first with a zero, and then
   nothing is solved. The real functions count the positive eigenvalues and the others before that
   row; the complex ones take the conjugated matrix if conjugated is 1. */
#define DOD_ROZ_DIAGONAL_PARAMETERS(I, T)                                                \
  const I *n, const I *nrhs, const I *ia, const I *ja, const T *a, T *b, T *x, I *error, \
      const I *copy_back, const I *do_solve, const I *nthreads
#define DOD_DECLARE(p, I, R)                                                               \
  DOD_EXPORT void dod_roz_##p##diag_zazive(DOD_ROZ_DIAGONAL_PARAMETERS(I, R), I *positive, \
                                           I *others);
DOD_ROZ_FOR_EACH_PRECISION(DOD_DECLARE)
#undef DOD_DECLARE
#define DOD_DECLARE(p, I, R, T) \
  DOD_EXPORT void dod_roz_##p##diag_zazive(DOD_ROZ_DIAGONAL_PARAMETERS(I, T), const I *conjugated);
DOD_ROZ_FOR_EACH_COMPLEX_VECTOR(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Conjugate gradients squared. The system is M^-1 A x = r, where M is a matrix near A that is
   easy to solve with. Vectors are blocks of nrhs columns with n rows; shadow, often a copy of the
   first r, stays as it is.

   cgs_i begins. Then, each time: cgs_a makes the next p; the caller puts M^-1 A p into v; cgs_b
   adds the step to x and leaves it in v; the caller subtracts M^-1 A v from r. The caller also
   decides when that is enough. A status other than 0 says that no step is possible from here: 1 and
   2 come from cgs_a, when the product of r and shadow has grown too much or vanishes; 3 and 4 from
   cgs_b, when the step does. Columns whose r is zero stay as they are.

   scalars has seven words for each column: the product of r and shadow, and the one before it; beta
   and alpha; both as they were in the last complete step; the product of v and shadow. */
#define DOD_ROZ_CGS_PARAMETERS(I, T)                                                         \
  const I *nrhs, const I *n, const T *r, T *x, T *q, T *p, T *v, const T *shadow, I *status, \
      I *iteration, T *scalars, const void *reserved12, const void *reserved13,              \
      const void *reserved14, const I *nthreads
#define DOD_DECLARE(p, I, R)                                        \
  DOD_EXPORT void dod_roz_##p##cgs_i(DOD_ROZ_CGS_PARAMETERS(I, R)); \
  DOD_EXPORT void dod_roz_##p##cgs_a(DOD_ROZ_CGS_PARAMETERS(I, R)); \
  DOD_EXPORT void dod_roz_##p##cgs_b(DOD_ROZ_CGS_PARAMETERS(I, R));
DOD_ROZ_FOR_EACH_PRECISION(DOD_DECLARE)
#undef DOD_DECLARE

/* The whole iteration for a complex matrix and a factor of one near it, which is given as to
   dod_roz_sssslv_thr_zazive. x has M^-1 b when it begins and then the solution. It ends when a step
   is smaller than real_params[12] times that b; with copy_back the solution then also replaces
   shadow. The settings are the words cgs_* of params. work has room for exactly 10 n nrhs + 18 nrhs
   + 4 nrhs num_threads real numbers, and column for n complex ones.

   status is 0, or 1 to 4 as above; -1 when a step is larger than params->cgs_bound, -2 when there
   is little progress, -3 when the iterations are used up, -4 for another work_length.
   params->cgs_failed becomes 1 unless a solution was found, and params->solve_error -3 when the
   factor could not be solved with, -2 for another work_length, else 0. */
#define DOD_ROZ_CGS_SOLVE_PARAMETERS(I, R, T)                                                      \
  const I *n, const I *nrhs, const T *a, const I *ia, const I *ja, T *shadow, T *x, const I *perm, \
      const void *reserved9, const I *xsuper, const int64_t *xlindx, const I *lindx,               \
      const int64_t *xlnz, const T *lnz, const int64_t *xunz, const T *unz,                        \
      const I *row_supernode, const I *ipiv, const I *jpiv, I *status,                             \
      zazive_solve_params *params, const double *real_params, T *column, R *work,                  \
      const I *work_length, I *iterations, const I *copy_back, const I *perm2, const R *scale,     \
      const void *reserved30, const void *reserved31, const void *reserved32,                      \
      const void *reserved33, const void *reserved34
#define DOD_DECLARE(p, I, R, T) \
  DOD_EXPORT void dod_roz_##p##pre_cgs_zazive(DOD_ROZ_CGS_SOLVE_PARAMETERS(I, R, T));
DOD_ROZ_FOR_EACH_COMPLEX_VECTOR(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
