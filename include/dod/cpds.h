/* The direct sparse solver on many processes, which MPI connects. */
#ifndef DOD_CPDS_H
#define DOD_CPDS_H

#include <dod/roz.h>

DOD_BEGIN_C

/* As dod_roz_zazive, but all processes of a communicator call it together and get the same error.
   comm is the address of the communicator's 32-bit Fortran handle, as MPI_Comm_c2f gives it; -1
   stands for one process without MPI. n, mtype, phase, nrhs, maxfct, mnum and the settings must
   agree on all processes, but for [40] and [41]. Negative vazav[36] has no effect here.

   vazav[39] says where the data lie. With 0, the first process brings the matrix and the right-hand
   sides and gets the solution. Otherwise each process brings the rows vazav[40] to vazav[41] of the
   matrix and of b, which count from 1, and none if the last is less than the first. Rows may belong
   to several processes: what these bring is added, so that between 331 and 333 only one of them may
   bring such a row. ia, ja, a and b then hold these rows only. x, or b with [5], has room for the
   solution: all of it on the first process with 1 and on every process with 3, its own rows on each
   with 2. Of several right-hand sides and solutions, each begins behind what a process has of the
   one before. perm remains with the first process, whose x also takes a Schur complement.

   MPI is opened when the first communicator comes, through libdod_mpi.so, which is built for Open
   MPI. DOD_MPI_LIBRARY can name the same library for another MPI. Threads that solve at the same
   time need communicators of their own and MPI_THREAD_MULTIPLE. */
#define DOD_DECLARE(p, I)                                                                         \
  DOD_EXPORT void dod_cpds_##p##zazive(                                                           \
      void** handle, const I* maxfct, const I* mnum, const I* mtype, const I* phase, const I* n,  \
      const void* a, const I* ia, const I* ja, I* perm, const I* nrhs, I* vazav, const I* msglvl, \
      void* b, void* x, I* error, const int32_t* comm);                                           \
  /* The threads that a parallel region opened here should have. */                               \
  DOD_EXPORT void dod_cpds_##p##cpds_get_num_threads(I* threads);
DOD_ROZ_FOR_EACH_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Matrices and vectors of which each process has some rows. All processes of a communicator
   call these together and get the same error; mtype tells which numbers are complex. vazav[40] and
   [41] are a process's first and last row, as above. With vazav[36] above 1, rows and columns are
   blocks of so many, and an entry is a square of them. */

#define DOD_CPDS_FOR_EACH_COPY(M) \
  M(, int64_t, double)            \
  M(sp_, int64_t, float)          \
  M(lp64_, int32_t, double)       \
  M(lp64_sp_, int32_t, float)
#define DOD_DECLARE(p, I, R)                                                                       \
  /* Gives the first process the whole matrix in arrays that it releases with dod_serv_free. What  \
     several processes have of an entry is added, for which each row's columns must ascend. a_full \
     becomes null unless all bring values. The matrix counts from 1 and its blocks lie by columns. \
     With vazav[34] 1, what the processes bring counts from 0, and its blocks lie by rows. */      \
  DOD_EXPORT void dod_roz_##p##assemble_csr_full(                                                  \
      const void* reserved1, const I* n, const I* mtype, const I* vazav, const I* ia, const I* ja, \
      const R* a, I** ia_full, I** ja_full, R** a_full, const void* reserved11,                    \
      const void* reserved12, const void* reserved13, const I* phase, const int32_t* comm,         \
      I* error);                                                                                   \
  /* The same for right-hand sides; rows that nobody has are 0. */                                 \
  DOD_EXPORT void dod_roz_##p##assemble_rhs_full(                                                  \
      const void* reserved1, const I* n, const I* nrhs, const I* mtype, const I* vazav,            \
      const void* reserved6, const R* b, R** b_full, const int32_t* comm, I* error);               \
  /* Gives every process its rows of the solution that the first one has. */                       \
  DOD_EXPORT void dod_roz_##p##distr_sol(const void* reserved1, const I* n, const I* nrhs,         \
                                         const I* mtype, const I* vazav, const R* x_full, R* x,    \
                                         const int32_t* comm, I* error);
DOD_CPDS_FOR_EACH_COPY(DOD_DECLARE)
#undef DOD_DECLARE

/* y = A x for the columns that the first process has. All processes call it with the whole matrix,
   which counts from 1; if mtype is even, that is its upper triangle. On the others, x and y are
   room for one column or, of several, for their share: nrhs / nprocs, and one more on the first few
   of them if some are left. status is 0 or an error. */
#define DOD_DECLARE_PRODUCT(p, I, T)                                                               \
  DOD_EXPORT void dod_roz_##p##amuxy_czazive(                                                      \
      I* status, const I* n, const I* nrhs, const I* mtype, const I* nprocs, const void* reserved, \
      const I* ia, const I* ja, const T* a, T* x, T* y, T* work, const int32_t* comm);
#define DOD_DECLARE(p, I, Context, kind, T, R) DOD_DECLARE_PRODUCT_##kind(p, I, T)
#define DOD_DECLARE_PRODUCT_real(p, I, T) DOD_DECLARE_PRODUCT(p, I, T)
#define DOD_DECLARE_PRODUCT_cmplx(p, I, T) DOD_DECLARE_PRODUCT(p##c_, I, T)
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_PRODUCT
#undef DOD_DECLARE_PRODUCT_real
#undef DOD_DECLARE_PRODUCT_cmplx

/* Counts the entries of a factor: in all, in each row without the diagonal, and in each column.
   Arrays count from 1; parent has the elimination tree, with more than n for a root. Rows need only
   their entries below the diagonal of the reordered matrix. The first process calls this and the
   others the slave, which has nothing to do. error becomes -2 when memory is short and is otherwise
   left as it is. */
#define DOD_DECLARE(p, I)                                                                        \
  DOD_EXPORT void dod_roz_##p##lnnt_czazive(const I* n, const I* ia, const I* ja, const I* perm, \
                                            const I* invp, const I* parent, int64_t* total_nnz,  \
                                            I* row_counts, I* col_counts, const void* reserved,  \
                                            I* error, const int32_t* comm);                      \
  DOD_EXPORT void dod_roz_##p##lnnt_czazive_slave(const I* n, const int32_t* comm);
DOD_ROZ_FOR_EACH_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Steps on the context of such a solver, or on copies of it, which all processes take
   together. They return 0 or an error as dod_cpds_zazive does, such as -1 if what a step needs
   isn't there. */

#define DOD_DECLARE(p, I, Context, kind, T, R)                                                  \
  /* Takes the values of the matrix that a_values shows on the first process: those of the last \
     call of dod_cpds_zazive, if vazav[39] was 0, or what the caller puts there. */             \
  DOD_EXPORT int32_t dod_cpds_##p##copy_a2l_value_##kind(Context* context);                     \
  /* Factorizes them, as phase 22 does. */                                                      \
  DOD_EXPORT int32_t dod_cpds_##p##fct_omp_driver_##kind(Context* context);
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

/* The steps of a solve with the current factor. The caller puts nrhs right-hand sides into b and
   room for the solution into x, both where vazav[39] wants them, and room for all of their rows
   into rhs on every process. solve_part names the step that is meant, or 0 for a whole solve. */
#define DOD_DECLARE(p, I, Context, kind, T, R)                                                     \
  /* Takes the right-hand sides to the order and the scale of the factor, in rhs, and the solution \
     back. With vazav[30], only marked rows are taken. */                                          \
  DOD_EXPORT int32_t dod_cpds_##p##fwd_perm_sol_##kind(Context* context);                          \
  DOD_EXPORT int32_t dod_cpds_##p##bwd_perm_sol_##kind(Context* context);                          \
  /* Solves with what the first process has in rhs, which gets the solution there. */              \
  DOD_EXPORT int32_t dod_cpds_##p##slv_omp_driver_##kind(Context* context);                        \
  DOD_EXPORT int32_t dod_cpds_##p##slv_omp_driver_nrhs_##kind(Context* context);                   \
  /* Corrects the solution in x, with rhs as work space and vazav[7], [8], [11] and [25] as for    \
     dod_roz_zazive, until the size of the residual is below the tolerance or more than 0.9 times  \
     that of the first one. vazav[6] takes the number of residuals that were looked at before      \
     that, or else of the corrections. With vazav[7] = 0 nothing is corrected, and a negative one  \
     gives the error -4. */                                                                        \
  DOD_EXPORT int32_t dod_cpds_##p##refinement_##kind(Context* context);
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

/* What the analysis has found. Each step needs those before it, but for the one that lists columns.
   Everything counts from 0 except where the factor's structure lies, and belongs to the solver. */
#define DOD_DECLARE(p, I, Context)                                                                 \
  /* The neighbours of each row in the graph of A + A^T: adjncy has those of the rows that         \
     row_dist gives to this process, from xadj on, and offdiag_count says how many. Where all rows \
     begin stands in xadj_copy and, for the matrix with both triangles, in full_ia. A matrix whose \
     rows the analysis has moved appears that way. */                                              \
  DOD_EXPORT int32_t dod_cpds_##p##create_pattern_for_metis_omp(Context* context);                 \
  /* The order of elimination: perm[k] is the k-th row, and iperm has its place. sn_ranges has the \
     first and the last place of what each process eliminates by itself, and of what they share.   \
     sizes takes 2 * nranks numbers of rows: each process's own ones, those that groups of them    \
     share, from the smallest group to all processes, and 0. */                                    \
  DOD_EXPORT int32_t dod_cpds_##p##my_metis_omp(Context* context, I* sizes);                       \
  /* The parent of each column in the elimination tree, or -1. */                                  \
  DOD_EXPORT int32_t dod_cpds_##p##parent_omp(Context* context);                                   \
  /* How many entries each column of the factor has, in col_count. */                              \
  DOD_EXPORT int32_t dod_cpds_##p##nnz_count_omp(Context* context);                                \
  /* The columns of the matrix, in full_ja, row by row: this process's own ones in the order of    \
     elimination, then those that are shared. */                                                   \
  DOD_EXPORT int32_t dod_cpds_##p##create_full_ja_omp(Context* context);                           \
  /* The supernodes of the factor and their rows, from 1: nsuper, sn_start, sn_of_col,             \
     row_index_start, row_index, and where columns would begin in l_ptr and u_ptr. */              \
  DOD_EXPORT int32_t dod_cpds_##p##symfct_omp(Context* context);                                   \
  /* How many earlier supernodes change each one. */                                               \
  DOD_EXPORT int32_t dod_cpds_##p##nmod_omp(Context* context);
DOD_ROZ_FOR_EACH_COPY(DOD_DECLARE)
#undef DOD_DECLARE

/* These have nothing to do: the analysis has prepared all that a factorization needs. */
#define DOD_DECLARE(p, I, Context)                                         \
  DOD_EXPORT int32_t dod_cpds_##p##create_vbsr_omp(Context* context);      \
  DOD_EXPORT int32_t dod_cpds_##p##for_parallel_fct_omp(Context* context); \
  DOD_EXPORT int32_t dod_cpds_##p##matrix2factor_omp(Context* context);    \
  DOD_EXPORT int32_t dod_cpds_##p##matrix2factor_nonsym_omp(Context* context);
DOD_ROZ_FOR_EACH_COPY(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
