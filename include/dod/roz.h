/* The direct sparse solver. dod_roz_zazive takes a matrix from its analysis to the solution; the
   other functions are the steps that it is made of. */
#ifndef DOD_ROZ_H
#define DOD_ROZ_H

#include <dod/types.h>

/* What the threaded steps know of a solver: its matrix, its factor and its settings. I is the type
   of integers. Rows and columns count from 0 in the matrix, in perm and in iperm, and from 1 in the
   supernodes; values have the element type of the function that is called.

   The library neither sets nor reads these fields, which only keep the others in their places:
   n_levels, blk_to_row, vbsr_iperm, vbsr_l_ptr, vbsr_u_ptr, vbsr_row_ptr, level_ranges,
   thread_work_len, slv_fixed_work_len, super_marks, thread_work, slv_span_work, slv_fixed_work. */
#define DOD_ZAZIVE_OMP_CTX(I)                                                          \
  {                                                                                    \
    int64_t order;                                                                     \
    int64_t bytes_now, bytes_peak;                                                     \
    int32_t comm, rank, nranks; /* of a distributed solver; -1, 0 and 1 without one */ \
    I nthreads, nrhs, msglvl;                                                          \
    I store_u, is_lu;                                                                  \
    I solve_part; /* 0 everything, 1 forward, 2 diagonal, 3 backward */                \
    I mtype, phase;                                                                    \
    I n_sn_ranges, n_levels;                                                           \
    I* vazav;                                                                          \
    I *a_row_ptr, *a_col_index;                                                        \
    void* a_values;                                                                    \
    void *rhs, *b, *x;                                                                 \
    I matrix_index;                                                                    \
    I n;                                                                               \
    I *vbsr_blk_ptr, *vbsr_blk_index;                                                  \
    I is_vbsr;                                                                         \
    I* vbsr_blk_start;                                                                 \
    I n_expanded;                                                                      \
    I* blk_to_row;                                                                     \
    I *vbsr_perm, *vbsr_iperm;                                                         \
    int64_t *vbsr_l_ptr, *vbsr_u_ptr, *vbsr_row_ptr;                                   \
    int64_t a2l_count;                                                                 \
    I *sn_ranges, *level_ranges;                                                       \
    I *perm, *iperm;                                                                   \
    int64_t thread_work_len;                                                           \
    I *sn_start, *sn_of_col;                                                           \
    I nsuper;                                                                          \
    int64_t *l_ptr, *u_ptr, *row_index_start;                                          \
    I* row_index;                                                                      \
    void **l_values_table, **u_values_table;                                           \
    void* diag_store;                                                                  \
    int64_t* diag_offsets;                                                             \
    I slv_fixed_work_len;                                                              \
    I** ipiv_table;                                                                    \
    void* ooc_record;                                                                  \
    I *super_marks, *a2l_row_start;                                                    \
    void *thread_work, *slv_span_work, *slv_fixed_work, *a2l_values;                   \
    I n_trailing, schur_only, schur_sparse_flag;                                       \
    I *schur_row_ptr, *schur_col_index;                                                \
    void* schur_values;                                                                \
    I *alt_blk_ptr, *alt_blk_index;                                                    \
    I *xadj, *adjncy, *xadj_copy, *full_ia; /* the rest is for dod/roz_blocks.h */     \
    I *tr_colptr, *tr_rowind;                                                          \
    I offdiag_count;                                                                   \
    I *row_mark, *row_block, *scalar_xadj_copy, *scalar_full_ia, *full_ja;             \
    I *parent, *col_count;                                                             \
    I *row_dist, *nmod; /* for dod/cpds.h */                                           \
    void* solver;       /* the library's own: the rest of what it keeps */             \
  }
typedef struct DOD_ZAZIVE_OMP_CTX(int64_t) zazive_omp_ctx;
typedef struct DOD_ZAZIVE_OMP_CTX(int32_t) zazive_omp_ctx_lp64;

/* Each list calls M with what a name carries for its integers and precision, the integer type and
   that of the context. The second adds real or cmplx, the element type and its real type. */
#define DOD_ROZ_FOR_EACH_COPY(M)         \
  M(, int64_t, zazive_omp_ctx)           \
  M(sp_, int64_t, zazive_omp_ctx)        \
  M(lp64_, int32_t, zazive_omp_ctx_lp64) \
  M(lp64_sp_, int32_t, zazive_omp_ctx_lp64)
#define DOD_ROZ_FOR_EACH_WIDTH(M) M(, int64_t) M(lp64_, int32_t)
#define DOD_ROZ_FOR_EACH(M)                                                 \
  M(, int64_t, zazive_omp_ctx, real, double, double)                        \
  M(, int64_t, zazive_omp_ctx, cmplx, dod_complex_double, double)           \
  M(sp_, int64_t, zazive_omp_ctx, real, float, float)                       \
  M(sp_, int64_t, zazive_omp_ctx, cmplx, dod_complex_float, float)          \
  M(lp64_, int32_t, zazive_omp_ctx_lp64, real, double, double)              \
  M(lp64_, int32_t, zazive_omp_ctx_lp64, cmplx, dod_complex_double, double) \
  M(lp64_sp_, int32_t, zazive_omp_ctx_lp64, real, float, float)             \
  M(lp64_sp_, int32_t, zazive_omp_ctx_lp64, cmplx, dod_complex_float, float)

DOD_BEGIN_C

/* Analyses (phase 11), factorizes (22) and solves (33); 12, 13 and 23 do several of these, -1
   releases everything. 331, 332 and 333 are the steps of a solve: forward, diagonal and backward.
   Each takes as b what the one before has left in x. They leave the solution as the factor gives
   it, where 13, 23 and 33 correct it. A solve reads none of a, ia and ja. Phases 11 and 12 look
   longer for a good order of the rows than 13, since many factorizations may follow.
   handle is an array of 64 words, zero before the first call. maxfct factors with one pattern can
   be kept; mnum, from 1, says which is meant.

   mtype is 2 for real symmetric positive definite matrices, -2 for other real symmetric ones, 11
   for all other real ones; 4 for Hermitian positive definite matrices, -4 for other Hermitian ones,
   6 for complex symmetric ones, 13 for all other complex ones. Symmetric and Hermitian matrices
   come as their upper triangle, whose rows may be empty. Each row's columns ascend.

   error is 0; -1 for arguments that make no sense, such as a matrix with an empty row; -2 when
   memory is short; -3 when the matrix is singular, or too near to that, and has no solution for b;
   -4 when it is not positive definite, -5 when it is too large for the analysis, -11 when the
   factor's file could not be written or read, -13 when the progress callback asked to stop.

   vazav holds settings, which are usually 0, and results:
     [5]  1: the solution replaces b
     [6]  out: how often the solution was corrected or, with [7], looked at
     [7]  phases 13, 23 and 33 correct the solution until its residual stops to shrink, so many
          times at most; negative: with residuals in twice the working precision. With 0 the library
          corrects what is wrong by more than rounding. Either way it reports -3 rather than a wrong
          solution, and x has the best that was found; of positive definite matrices it looks at
          those that are nearly singular. In single precision it can overlook that a tall frame
          lacks a support, which types -2 and -4 notice
     [8]  the power of ten of a residual that is small enough for [7], or 0
     [11] solves with 1 the conjugated and transposed, 2 the transposed matrix
     [12] whether the analysis brings large entries to the diagonal, for which it needs the values:
          0 where the diagonal is poor, 1 always, -1 never. Of an indefinite matrix, it pairs rows
          without a good diagonal element with others and eliminates both as one. Later
          factorizations keep that. Not for positive definite matrices; 1 is as 0 with [30] or [35]
     [13] out: pivots that were too small and have been replaced
     [20] for indefinite matrices: 2 takes pivots of one row only
     [21], [22] out: positive and negative eigenvalues of a symmetric or Hermitian matrix
     [25] negative: phases 13, 23 and 33 replace it by the size of the residual, a 32-bit float: the
          root of its mean square over the size of the first right-hand side that isn't zero, or
          over 1 if all are
     [27] 1: single precision: a, b and x have float elements
     [30] only the rows that perm marks with 1 count: 2 of b, 3 of the solution, 1 of both. The
          analysis needs to know of it
     [34] 1: rows and columns count from 0
     [35] 1: the factorization stores the Schur complement of the marked rows in x, by rows, and
          leaves it to the caller to solve with it between 331 and 333. 331 takes the diagonal step,
          too, and leaves the right-hand side for it in the marked rows of x; 332 is an error, and
          [21] and [22] count the other rows only. 2: it stores and factorizes that, too. The other
          rows must be regular by themselves. The analysis needs to know of it
     [36] negative: rows that follow each other and share so many per cent of their pattern, -80 for
          example, are ordered and eliminated as one, which makes the analysis faster where a mesh
          has several unknowns in each node. More than 1 is an error
     [38] 1: a factorization repeats only what other values than those of the one before change, and
          leaves the same bits as a complete one
     [59] other than 0: the factorization keeps the factor in a temporary file in TMPDIR

   Several threads may factorize different matrices of a handle at the same time, and solve with the
   others. */
#define DOD_DECLARE(p, I)                                                                         \
  DOD_EXPORT void dod_roz_##p##zazive(void** handle, const I* maxfct, const I* mnum,              \
                                      const I* mtype, const I* phase, const I* n, const void* a,  \
                                      const I* ia, const I* ja, I* perm, const I* nrhs, I* vazav, \
                                      const I* msglvl, void* b, void* x, I* error);
DOD_ROZ_FOR_EACH_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* The memory that a call may take for the panels of a factor in a file, which needs room for some
   of them at least. 0: what the environment's DOD_ZAZIVE_MEMORY says, also in megabytes, or else
   half of the free memory. */
DOD_EXPORT void dod_roz_set_panel_memory(double megabytes);

/* ---- Steps on a solver's context, to which the second word of its handle points, or on a copy of
   that. matrix_index, from 0, names the factor that is meant: in the solver's own context the one
   that was made last. The steps return 0 or an error as dod_roz_zazive does, such as -1 if what a
   step needs isn't there. */

#define DOD_DECLARE(p, I, Context, kind, T, R)                                      \
  /* Phase 22 for the values in a_values and the settings in vazav: those of the    \
     last call, or what the caller puts there. */                                   \
  DOD_EXPORT int32_t dod_roz_##p##roz_fct_omp_driver_##kind(Context* context);      \
  /* The solve, or the step of it that solve_part names, on nrhs right-hand sides   \
     in rhs. These are in the order and the scale of the factor, which every        \
     factorization can change. */                                                   \
  DOD_EXPORT int32_t dod_roz_##p##roz_slv_omp_driver_##kind(Context* context);      \
  /* The same on as many threads as all right-hand sides together deserve. */       \
  DOD_EXPORT int32_t dod_roz_##p##roz_slv_omp_driver_nrhs_##kind(Context* context); \
  /* Bring them there from b, and the solution from there to x. */                  \
  DOD_EXPORT int32_t dod_roz_##p##roz_fwd_perm_sol_##kind(Context* context);        \
  DOD_EXPORT int32_t dod_roz_##p##roz_bwd_perm_sol_##kind(Context* context);        \
  /* Copies the matrix's values to where the factor's blocks take them from. */     \
  DOD_EXPORT int32_t dod_roz_##p##roz_copy_a2l_value_omp_##kind(Context* context);
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Threads. */

#define DOD_DECLARE(p, I)                                           \
  DOD_EXPORT void dod_roz_##p##roz_get_num_threads(I* threads);     \
  DOD_EXPORT void dod_roz_##p##roz_get_omp_num_threads(I* threads); \
  DOD_EXPORT I dod_roz_##p##get_dynamic_zazive(void);               \
  DOD_EXPORT int32_t dod_roz_##p##zazive_max_threads(void);
DOD_ROZ_FOR_EACH_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* Hand out a counter's value and move it up or down. flag, 0 or 1, chooses one of two locks. */
#define DOD_DECLARE(p, I, Context)                                                      \
  DOD_EXPORT void dod_roz_##p##get_panel(int64_t* out, int64_t* counter, int32_t flag); \
  DOD_EXPORT void dod_roz_##p##get_inv_panel(int64_t* out, int64_t* counter, int32_t flag);
DOD_ROZ_FOR_EACH_COPY(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Analysis.

   Graphs are ordered by nested dissection, the same way for any number of threads. options[0] = 0
   takes the defaults; otherwise bit 1 of options[5] orders connected components one by one, rows
   with more than options[6] / 10 times the average number of neighbours come last, and options[7]
   separators are tried for each cut. tree_ranges takes pairs of a first and a last place: nparts
   leaves, one pair that is not used, and the separators, each before those of its two parts. err
   becomes -1 when memory is short, and has another value for graphs that are too large or aren't
   any: each edge belongs to the neighbours of both its ends, and no row to its own.

   A part of a graph comes as METIS 4's record of a graph with integers of the function's width. Its
   rows get the places before lastvtx, and its memory is released. They may have weights. Of METIS's
   control record, nseps counts. */

#define DOD_DECLARE(p, I)                                                                        \
  /* Orders a graph by nested dissection and gives the ranges of the separator tree's top. */    \
  DOD_EXPORT void dod_roz_##p##metis_nodend_zazive_zel(                                          \
      const I* nvtxs, I* xadj, I* adjncy, const I* numflag, const I* options, I* perm, I* iperm, \
      const I* nthreads, I* tree_ranges, I* nparts, I* err);                                     \
  /* One branch of that dissection. */                                                           \
  DOD_EXPORT void dod_roz_##p##metis_mlevelnesteddissection_zazive(                              \
      void* ctrl, void* graph, I* order, float ubfactor, I lastvtx, I* tree_ranges, I leaf,      \
      I nleaves, I width, I nthreads, I node_base, I* err);                                      \
  /* Where each of a matrix's values goes in the factor. */                                      \
  DOD_EXPORT void dod_roz_##p##invs_perm_mod_zazive(                                             \
      const I* n, const I* ia, const I* ja, const I* perm, const I* iperm, const I* nsuper,      \
      const I* super_col, const void* reserved, const int64_t* struct_ptr, const I* struct_row,  \
      const int64_t* col_lpos, I* map_apos, I* comb_ptr, I* comb_col, I* comb_src, I* work_a,    \
      int64_t* work_b, void* sort_extra, I* map_ptr, int64_t* map_lpos, I* map_row,              \
      const I* want_row);                                                                        \
  /* The neighbours of each row, without itself. */                                              \
  DOD_EXPORT void dod_roz_##p##ladj_mod_zazive(                                                  \
      const I* n, const void* reserved2, const void* reserved3, const I* nthreads,               \
      const I* serial_flag, const I* ia, const I* ja, const void* reserved8, I* adj_ptr,         \
      I* adj_ind, I* fill_work, const I* mode);                                                  \
  /* The entries of the factor, in all and in each row and column. */                            \
  DOD_EXPORT void dod_roz_##p##lnnt_zazive(                                                      \
      const I* n, const I* adj_ptr, const I* adj_ind, const I* perm, const I* iperm,             \
      const I* parent, int64_t* lnnz, I* rowcount, I* colcount, const void* reserved, I* err);
DOD_ROZ_FOR_EACH_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- The factor given by its arrays, for callers who have their own analysis or a factor from
   elsewhere. All integers go by reference. Rows, columns and places in arrays count from 1, unless
   it is said otherwise. Arrays that tell where something begins also have the end.

   The factor's rows have an order of their own: in place i is row perm[i] of the matrix. It is
     L L^H             with fact_type 0
     L D L^T, L D L^H  with fact_type 2. fct_mode is 0 if D has blocks of 1 and 2, else 1; fct_sign
                       is 1 for symmetric, -1 for Hermitian matrices
     L U               with unsym 1
   Solves call these ftype, diagpiv, symm and unsym. There, L L^T stands for L L^H with symm 1.

   Columns that follow each other and have the same rows below them may form a supernode.
     xsuper         the first column of each supernode
     xlindx, lindx  its rows, ascending: its own columns, then those below
     xlnz, lnz      each column's values in these rows, so that a supernode is a dense matrix. In
                    the square at its top, the diagonal block, L has a unit diagonal beside D or U
     xunz, unz      of L U: each row's values to the right of the diagonal block, in the order of
                    the rows below it
     ipiv           for each row, which one of its diagonal block it was interchanged with, from the
                    block's first row on, as getrf has them or sytrf for a lower triangle; here the
                    interchanges concern all columns of L. A block of 2 in D has the element below
                    its diagonal above it, and there a zero. Null: every row keeps its place, and D
                    has blocks of 1
     piv2, jpiv     the same for the columns of L U, which the library leaves in their places

   The factorization takes the matrix, and which supernodes change which.
     a              its values
     ia             where each column of the factor begins among the entries of L; null if lnz and
                    unz have the values already
     apos, avpos    for each entry its place in lnz, and the number of its value in a. The place is
                    negative if that is the value of its mirror image
     iau, aposu     the same for the rows of U. Their avpos and arow stand behind those of L
     scaling        1, with fact_type 2: values are multiplied by scale[arow], for each entry its
                    row in the matrix, and scale[val_col], for each value its column. Of L U, the
                    factors of the rows stand behind those of the columns
     nupd, xupd     how many earlier supernodes have rows among the columns of each one, and where
                    they begin, from 0, in
     updsn, updlen  which ones, and how many rows they have from the first of these on
     order          the supernodes, each behind those that change it; signs don't count. Null: the
                    library finds an order
     pivot_eps      the least size of a pivot. Smaller ones are replaced, but a zero is an error
                    with 0
     schur_mode     1: schur takes the Schur complement of the last nschur columns, by rows; 2: they
                    are factorized, too; 0: as all others. They begin with a supernode's first
                    column; snode has the supernode of each column
     diag_flag      1: adiag and fdiag take the diagonals of the matrix and of the factor, squared
                    for L L^H
     done           becomes 1 for each supernode that is factorized. Before, done[0] must be 0:
                    other numbers say that the matrix has blocks, which lie by rows; of blocks that
                    vary they say nothing
     work_total     what the progress callback takes for 100 per cent, or 0
   count_a becomes the number of replaced pivots, count_b and count_c those of positive and negative
   eigenvalues.

   The solve replaces the nrhs columns of rhs, in the factor's order. phase is 0 for all of it, or
   1, 2 and 3 for its forward, diagonal and backward step; with fwd_diag, 1 also takes the diagonal
   one. trans is 1 for the transposed, 2 for the conjugated and transposed matrix. The supernodes
   from first_super to last_super take part; with solve_ctl[1] = 2 all of them in the backward step,
   with 3 in the forward one.

   With bs > 1, rows and columns above are blocks of bs ones, but for pivots and diagonals. Places
   in lnz, unz and a count blocks, too. Those of a lie by columns, and the first entry of a column
   is the diagonal block. apos is xlnz[column] and the row's number in its list, from 0, and aposu
   xunz[column] and its number below the diagonal block.

   vbsr is for blocks that each have a size of their own. xlnz then only counts them.
     xblk           the first row of each block
     xlnzb, xlnzv   where each column of blocks begins in lnz
     lindx_off      for each entry of lindx, its first row in the supernode, from 0
     avoff          where each block begins in a, from 0. With bs = 1, as L U needs it, there are
                    single values instead, and apos and xunz count these

   The other arguments are room to work in, of which the library has its own, and aren't read. */

#define DOD_ROZ_FACTORIZE_PARAMETERS(I, T, R)                                                      \
  const void *reserved1, const I *val_col, const T *a, const I *nthreads, const I *n,              \
      const I *nsuper, const int64_t *work_total, const int64_t *xlindx, const I *lindx,           \
      const int64_t *xlnz, T *lnz, int64_t *indmap, int64_t *relind, const I *tmp_len, T *tmp,     \
      const I *nupd, const int64_t *xupd, const I *snode, const I *xsuper, I *ipiv, const I *ia,   \
      const int64_t *apos, const I *avpos, const I *perm, const void *reserved25, const I *msglvl, \
      I *error, const void *reserved28, const int64_t *xunz, T *unz, const I *iau,                 \
      const int64_t *aposu, I *piv2, I *count_a, const R *pivot_eps, const R *scale,               \
      const I *fct_mode, const I *scaling, I *count_c, I *count_b, const I *arow, I *done,         \
      const I *updsn, const I *updlen, const I *unsym, const I *fact_type, const I *fct_sign,      \
      const I *schur_mode, const I *nschur, T *schur, T *adiag, T *fdiag, const I *diag_flag,      \
      const I *bs, const I *order
#define DOD_ROZ_SOLVE_PARAMETERS(I, T)                                                            \
  const I *bs, const I *n, const I *nthreads, const I *nrhs, const I *ldw, const I *nsuper,       \
      const I *first_super, const I *last_super, const I *xsuper, const int64_t *xlindx,          \
      const I *lindx, const int64_t *xlnz, const T *lnz, const int64_t *xunz, const T *unz,       \
      const I *ipiv, const I *jpiv, T *rhs, const I *diagpiv, const I *solve_ctl, const I *ftype, \
      const I *unsym, const I *symm, const I *phase, const I *trans, const I *fwd_diag, I *status

#define DOD_DECLARE(p, I, Context, kind, T, R)                                                    \
  /* Factorizes the supernodes. Returns and stores 0; the matrix's column that spoils a Cholesky  \
     factorization; -2 when memory is short, -13 when the progress callback asked to stop, -1 for \
     another failure. */                                                                          \
  DOD_EXPORT I dod_roz_##p##blkl_ll_##kind(DOD_ROZ_FACTORIZE_PARAMETERS(I, T, R));                \
  DOD_EXPORT I dod_roz_##p##blkl_ll_vbsr_##kind(                                                  \
      DOD_ROZ_FACTORIZE_PARAMETERS(I, T, R), const void* reserved56, const int64_t* xlnzb,        \
      const int64_t* lindx_off, const int64_t* avoff, const int64_t* xblk);                       \
  /* Solves with the factor. Returns and stores 0, 2 when memory is short, or -1 for sizes that   \
     make no sense. */                                                                            \
  DOD_EXPORT I dod_roz_##p##blkslv_ll_##kind(DOD_ROZ_SOLVE_PARAMETERS(I, T));                     \
  DOD_EXPORT I dod_roz_##p##blkslv_ll_vbsr_##kind(DOD_ROZ_SOLVE_PARAMETERS(I, T),                 \
                                                  const int64_t* xlnzv, const int64_t* lindx_off, \
                                                  const int64_t* xblk);
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
