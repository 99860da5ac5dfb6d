/* The solve with a factor given by its arrays, from the caller's right-hand sides to the solution,
   and its first and last step: bringing vectors to the factor's order of rows and back. */
#ifndef DOD_ROZ_DISPATCH_H
#define DOD_ROZ_DISPATCH_H

#include <dod/types.h>

DOD_BEGIN_C

/* What a solve is asked for. Functions with integers of 32 bits take the lower half of each word,
   but for pivot_variant, serial_kernels and variable_blocks. */
typedef struct {
  int64_t n; /* rows, or blocks of rows */
  int64_t reserved1[3];
  int64_t real_flag; /* 1: real elements, else complex ones */
  int64_t reserved5[2];
  int64_t scatter_mode; /* the solution goes 0 to x, 1 to b */
  int64_t reserved8[2];
  int64_t cgs_messages; /* not 0: each iteration of dod_roz_c_pre_cgs_zazive prints a line */
  int64_t mtype;        /* as in dod_roz_zazive */
  int64_t reserved12[2];
  int64_t num_threads; /* for 2000 rows or blocks and more */
  int64_t reserved15[7];
  int64_t kernel_buffer_len; /* not needed */
  int64_t reserved23[7];
  int64_t nsuper; /* supernodes */
  int64_t reserved31[8];
  /* For dod_roz_c_pre_cgs_zazive: the largest step, the most iterations, and how many of them may
     pass before a step is smaller than the root of the tolerance. cgs_failed is an output. */
  int64_t cgs_bound, cgs_limit, cgs_patience, cgs_failed;
  int64_t reserved43[4];
  int64_t solve_status; /* out: -1 after a failure, else as it was */
  int64_t reserved48;
  /* out: 0; 1 when memory is short; -1 for an unknown mtype or sizes that make no sense */
  int64_t solve_error;
  int64_t
      pivot_variant; /* how an indefinite matrix was factorized: 0 and 2 with pivots of one row */
  int64_t reserved51[3];
  int64_t stage;          /* 0 everything, 1 forward, 2 diagonal, 3 backward */
  int64_t serial_kernels; /* 1: the solve itself runs on one thread */
  int64_t reserved56[3];
  int64_t tree_threads; /* not needed */
  int64_t reserved60[6];
  int64_t scaling;   /* 1: the matrix was scaled before its factorization */
  int64_t transpose; /* solves with 1 the transposed, 2 the conjugated and transposed matrix */
  int64_t reserved68[22];
  int64_t serial_solve; /* 1: as serial_kernels; not 0: one right-hand side has one thread */
  /* Not 0: the last trailing_rows rows or blocks are a Schur complement. Stage 2 solves with its
     factor, and stages 1 and 3 leave it alone. */
  int64_t trailing_block;
  int64_t reserved92[3];
  int64_t trailing_rows;
  int64_t reserved96[8];
  int64_t block_size; /* rows in a block; 1 without blocks */
  int64_t reserved105;
  int64_t variable_blocks; /* 1: blocks each have a size of their own */
} zazive_solve_params;

/* Each list calls M with what a name carries for its integers and precision, and with their types;
   the second also with the element type, for which names of complex functions carry a c. */
#define DOD_ROZ_FOR_EACH_PRECISION(M) \
  M(, int64_t, double)                \
  M(sp_, int64_t, float)              \
  M(lp64_, int32_t, double)           \
  M(lp64_sp_, int32_t, float)
#define DOD_ROZ_FOR_EACH_VECTOR(M)   \
  M(, int64_t, double, double)       \
  M(sp_, int64_t, float, float)      \
  M(lp64_, int32_t, double, double)  \
  M(lp64_sp_, int32_t, float, float) \
  DOD_ROZ_FOR_EACH_COMPLEX_VECTOR(M)
#define DOD_ROZ_FOR_EACH_COMPLEX_VECTOR(M)        \
  M(c_, int64_t, double, dod_complex_double)      \
  M(sp_c_, int64_t, float, dod_complex_float)     \
  M(lp64_c_, int32_t, double, dod_complex_double) \
  M(lp64_sp_c_, int32_t, float, dod_complex_float)

/* x and b hold nrhs columns of as many rows as the matrix has; elements are real or complex. The
   solution replaces one of them; x is then in the factor's order unless it has the solution. work
   has room for a column, which a solution in x needs.

   Place i of the factor has row or block perm[i] of the matrix, from 1. An unsymmetric matrix that
   was scaled has also had its rows interchanged: row perm[i] on the diagonal is row
   perm2[perm[i]] of the caller's. scale then has a factor for each column and, after them, one for
   each row of the caller's; otherwise one for each row and column.

   The factor's arrays are those that dod/roz.h describes for dod_roz_blkslv_ll, and row_supernode
   has each row's or block's supernode. For blocks of varying size vblock_start and
   vblock_start_orig have their first rows, in the factor's order and in the caller's, and one more.

   solve_controls[59] says which vectors have only their last solve_controls[60] rows or blocks, in
   the factor's order: 1 both, 2 the right-hand sides, 3 the solution. The rest of the right-hand
   sides counts as zero. Between two steps such vectors also have the other rows of the supernode in
   which they begin, and of the Schur complement. kernel_flags has room for two words. */
#define DOD_ROZ_DISPATCH_PARAMETERS(I, R)                                                         \
  const I *nrhs, void *x, void *b, const I *perm, const void *reserved5, const I *xsuper,         \
      const int64_t *xlindx, const I *lindx, const int64_t *xlnz, const void *lnz,                \
      const int64_t *xunz, const void *unz, const I *row_supernode, const I *ipiv, const I *jpiv, \
      zazive_solve_params *params, const int64_t *solve_controls, void *work, const I *perm2,     \
      const R *scale, const I *tree_ranges, I *kernel_flags, const int64_t *vblock_xlnz,          \
      const int64_t *vblock_rowpos, const int64_t *vblock_start, const I *vblock_start_orig
#define DOD_DECLARE(p, I, R) \
  DOD_EXPORT void dod_roz_##p##sssslv_thr_zazive(DOD_ROZ_DISPATCH_PARAMETERS(I, R));
DOD_ROZ_FOR_EACH_PRECISION(DOD_DECLARE)
#undef DOD_DECLARE

/* Rows from first_row on, in the factor's order, are brought there or back; with scaling > 0 they
   are also scaled. Matrices with mtype > 10 have one scale and permutation for columns and another
   for rows, as above. The right-hand sides belong to rows unless first_half is set, solutions to
   columns unless second_half is positive. */
#define DOD_ROZ_GATHER_PARAMETERS(I, R, T)                                              \
  const I *nthreads, const I *nrows, const I *mtype, const I *nrhs, T *x, const T *b,   \
      const I *perm, const I *perm2, const R *scale, const I *scaling, const I *divide, \
      const I *first_row, const I *first_half
/* mode 0 leaves the solution in x and needs work for a column, mode 1 leaves it in b. */
#define DOD_ROZ_SCATTER_PARAMETERS(I, R, T)                                                       \
  const I *mode, I *nthreads, const I *nrows, const I *mtype, const I *nrhs, T *x, T *b, T *work, \
      const I *perm, const R *scale, const I *perm2, const I *thread_cap, const I *scaling,       \
      const I *divide, const I *first_row, const I *second_half
#define DOD_DECLARE(p, I, R, T)                                                            \
  DOD_EXPORT void dod_roz_##p##psol_fwgath_zazive(DOD_ROZ_GATHER_PARAMETERS(I, R, T));     \
  DOD_EXPORT void dod_roz_##p##psol_fwgath_zazive_zel(DOD_ROZ_GATHER_PARAMETERS(I, R, T)); \
  /* Also lowers nthreads to nrhs and thread_cap. */                                       \
  DOD_EXPORT void dod_roz_##p##psol_bwscat_zazive(DOD_ROZ_SCATTER_PARAMETERS(I, R, T));    \
  DOD_EXPORT void dod_roz_##p##psol_bwscat_zazive_zel(DOD_ROZ_SCATTER_PARAMETERS(I, R, T));
DOD_ROZ_FOR_EACH_VECTOR(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
