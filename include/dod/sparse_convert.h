/* Other forms of a sparse matrix: conversions between the formats, the transpose, sorted rows and
   copies. */
#ifndef DOD_SPARSE_CONVERT_H
#define DOD_SPARSE_CONVERT_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* convert_csr and convert_bsr make a new handle of op(A), which keeps nothing of the caller's
   arrays. Entries for one place are added up where the format changes. Rows and columns that fill
   no block are filled up with zeros.

   order sorts the indices of each row, in CSC of each column, and moves the values with them; the
   caller's arrays change. copy_sparse_matrix gives the handle copies of these arrays, and leaves
   them to the caller. transposeMatrix makes the transpose or the conjugate transpose once for all
   later products, with the values as they are: like optimize, call it again after a change. These
   three don't support COO matrices. */
#define DOD_DECLARE(w, I)                                                                  \
  DOD_EXPORT int32_t dod_sparse_convert_csr_##w(const sparse_handle* a, int32_t operation, \
                                                sparse_handle** made);                     \
  DOD_EXPORT int32_t dod_sparse_convert_bsr_##w(const sparse_handle* a, I block_size,      \
                                                int32_t block_layout, int32_t operation,   \
                                                sparse_handle** made);                     \
  DOD_EXPORT int32_t dod_sparse_order_##w(sparse_handle* a);                               \
  DOD_EXPORT int32_t dod_sparse_copy_sparse_matrix_##w(sparse_handle* a);                  \
  DOD_EXPORT int32_t dod_sparse_transposeMatrix_##w(sparse_handle* a, int32_t operation);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* export_csr_data hands out the rows of op(A) as CSR arrays that count from the matrix's base; row
   i ends where the next one begins. sorted tells whether the columns of each row are known to
   ascend. Where borrowed is 1 the arrays are the handle's, to be left unchanged, and last as long
   as it does; those of another form of the matrix get its new values when it is exported again.
   Else release them with dod_serv_free (dod/serv.h). After a failure nothing has been written.

   convert_coo_to_csr does the same for a COO matrix, always with new arrays. convert_4arrays_format
   gives a matrix with gaps between its rows arrays of its own without gaps; export_csr_data does so
   too.

   bsrbsr makes a new handle with other blocks, larger or smaller by a whole factor. It returns
   DOD_SPARSE_OK, DOD_SPARSE_FAILED without a BSR matrix, -2 out of memory, -9 when neither size is
   a multiple of the other, -10 when blocks are left over, -20 for an unknown layout. The argument
   after the layout is not read. convert_bsr_transpose makes the transpose of a BSR matrix,
   conjugated for DOD_SPARSE_CONJUGATED; the two arguments after the handle are not read.

   csrbsr converts plain arrays. job[0]: 0 to blocks, 1 to CSR. job[1]: what all arrays count from.
   job[2]: 0 when the elements of a block lie by rows, 1 by columns. job[3]: 1 drops zeros on the
   way to CSR. job[5]: to blocks, -1 counts them, 0 stores their places and 1 also their values; to
   CSR, 0 leaves out the values. Call it twice to make blocks: the first call leaves their number in
   block_pntr[0]. block_stride, block_size^2 or more, is the way from one block to the next. rows
   counts blocks on the way to CSR. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_export_csr_data_##w(                                         \
      sparse_handle* a, int32_t operation, I* sorted, I* rows, I* columns, I** row_starts,         \
      I** column_indices, T** values, I* borrowed);                                                \
  DOD_EXPORT int32_t dod_sparse_##p##_convert_coo_to_csr_##w(                                      \
      const sparse_handle* a, I** row_starts, I** column_indices, T** values, I* sorted);          \
  DOD_EXPORT int32_t dod_sparse_##p##_convert_4arrays_format_##w(sparse_handle* a);                \
  DOD_EXPORT int32_t dod_sparse_##p##_do_order_##w(sparse_handle* a);                              \
  DOD_EXPORT I dod_sparse_##p##_bsrbsr_##w(const sparse_handle* a, I block_size,                   \
                                           int32_t block_layout, int32_t operation,                \
                                           sparse_handle** made);                                  \
  DOD_EXPORT int32_t dod_sparse_##p##_convert_bsr_transpose_##w(                                   \
      const sparse_handle* a, I block_size, int32_t block_layout, int32_t operation,               \
      sparse_handle** made);                                                                       \
  DOD_EXPORT int32_t dod_sparse_##p##_csrbsr_##w(const I* job, const I* rows, const I* block_size, \
                                                 const I* block_stride, T* val, I* indx, I* pntr,  \
                                                 T* block_val, I* block_indx, I* block_pntr);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
