/* Steps of the analysis on a solver's context: the graph of the matrix, blocks of rows with alike
   patterns, and the factor's entries; and a matrix in such blocks.

   The context has the pattern in a_row_ptr and a_col_index, with whole rows or, where store_u is 0,
   those of the upper triangle. Everything counts from 0, each row's columns ascend, and the
   diagonal is there. Memory that a step takes counts in bytes_now and belongs to the context: the
   caller releases it with dod_serv_free, also where the context is a solver's. The steps return 0,
   -1 for missing arrays or a pattern that makes no sense, and -2 when memory is short. */
#ifndef DOD_ROZ_BLOCKS_H
#define DOD_ROZ_BLOCKS_H

#include <dod/roz.h>
#include <dod/roz_dispatch.h>

DOD_BEGIN_C

#define DOD_DECLARE(p, I, Context)                                                                \
  /* Lists the neighbours of each row in adjncy, from xadj on. The caller brings room for n + 1   \
     integers in xadj, which comes from dod_serv_malloc, xadj_copy, full_ia and tr_colptr, and    \
     for the entries of the pattern in tr_rowind. These take a copy of xadj, where the rows of    \
     the whole matrix begin, and the rows of each column; offdiag_count takes the entries of the  \
     whole matrix beside its diagonal. */                                                         \
  DOD_EXPORT int32_t dod_roz_##p##roz_create_pattern_for_metis_omp(Context* context);             \
  /* Finds blocks of rows that follow each other and share -vazav[36] per cent of their           \
     neighbours. Where vazav[30] or vazav[35] is set, rows that row_mark marks with 1 stay by     \
     themselves. The graph, xadj_copy, full_ia and n then tell of blocks; n_expanded,             \
     scalar_xadj_copy and scalar_full_ia take what they were. vbsr_blk_start has the first row of \
     each block and the number of rows, row_block the block of each row; vbsr_blk_ptr and         \
     vbsr_blk_index the pattern of the blocks, if it isn't symmetric. */                          \
  DOD_EXPORT int32_t dod_roz_##p##roz_create_vbsr_omp(Context* context);                          \
  /* Lists the columns of the whole matrix in full_ja, row by row in the order of vbsr_perm. It   \
     needs tr_colptr, tr_rowind and n_expanded. */                                                \
  DOD_EXPORT int32_t dod_roz_##p##roz_create_full_ja_omp(Context* context);                       \
  /* Counts the entries in each column of the factor for the graph, an order in perm and iperm,   \
     and the elimination tree: the parent of each column, n or less than itself for none. The     \
     caller brings room for n integers in col_count. */                                           \
  DOD_EXPORT int32_t dod_roz_##p##roz_nnz_count_omp(Context* context);
DOD_ROZ_FOR_EACH_COPY(DOD_DECLARE)
#undef DOD_DECLARE

/* Copies a matrix to dense blocks: rows that follow each other become one block where they share
   so many per cent of their pattern, columns are cut where rows are, and blocks without an entry
   are left out. Everything counts from 1. A value has nreal numbers: 1, or 2 if it is complex.

   Block row b has the block columns bja[bia[b] - 1] and so on, ascending; bstart has the first row
   of each block and n + 1. The blocks stand in bvalues in this order, each by columns. Arrays that
   are null come from dod_serv_malloc and are the caller's then. When memory is short or the rows
   don't ascend, nothing is returned. */
#define DOD_DECLARE(p, I, T)                                                                       \
  DOD_EXPORT void dod_roz_##p##convert_to_vbsr(                                                    \
      const I* n, const T* a, const I* ia, const I* ja, I* nblocks, T** bvalues, I** bia, I** bja, \
      I** bstart, I* max_bs, I similarity, I* nvalues, I nreal);
DOD_ROZ_FOR_EACH_PRECISION(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
