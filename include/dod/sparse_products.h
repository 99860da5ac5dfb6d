/* Sums and products of sparse matrices. Where products repeat, dod_sparse_transposeMatrix
   (dod/sparse_convert.h) spares them to make the transpose each time. */
#ifndef DOD_SPARSE_PRODUCTS_H
#define DOD_SPARSE_PRODUCTS_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* C = op(A) B as a new handle in the format of both, which must be the same: CSR, CSC, or BSR with
   blocks of one size. The columns of its rows are in no order; dod_sparse_order sorts them. */
#define DOD_DECLARE(w, I)                                                           \
  DOD_EXPORT int32_t dod_sparse_spmm_##w(int32_t operation, const sparse_handle* a, \
                                         const sparse_handle* b, sparse_handle** c);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* How much of a sparse product a call makes. */
enum {
  DOD_SPARSE_WHOLE = 90,
  DOD_SPARSE_COUNTS = 91, /* only the row pointers, from which the next makes the rest later */
  DOD_SPARSE_REST = 92,
  DOD_SPARSE_PATTERN = 93, /* all but the values */
  DOD_SPARSE_REST_OF_PATTERN = 94
};

/* add: C = alpha op(A) + B as a new handle, for two CSR matrices or two BSR matrices with blocks of
   one size. Positions count from 1 only where they do so in both, and blocks lie by columns only
   where they do so in both.

   sp2md: C = alpha op(A) op(B) + beta C for a dense C with that layout. Both descriptors must be
   general, with the diagonal stored, and both formats the same, but not COO. Blocks must lie by
   rows where positions count from 0, and by columns where they count from 1.

   The others take the arrays of handles as create describes them, and give C the base c_base. rows
   and columns are those of C. by_columns: 0 when the elements of the blocks lie by rows.

   spmm: C = A B. Arrays that *c_starts, *c_columns and *c_values lead to are used; null ones are
   made, for dod_serv_free (dod/serv.h) to release. In any stage, row pointers that are there count
   as those of the finished C and, where values are made, columns as those of its pattern. What a
   stage doesn't make becomes null, and needs no place: c_columns and c_values may be null. Where
   columns are made for given row pointers, DOD_SPARSE_INVALID is returned if a row has not as many
   as these say. After a failure nothing has changed hands.

   spmmd: C = alpha A B + beta C for a dense C. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_add_##w(int32_t operation, const sparse_handle* a, T alpha,  \
                                              const sparse_handle* b, sparse_handle** c);          \
  DOD_EXPORT int32_t dod_sparse_##p##_sp2md_##w(                                                   \
      int32_t a_operation, sparse_descr a_descr, const sparse_handle* a, int32_t b_operation,      \
      sparse_descr b_descr, const sparse_handle* b, T alpha, T beta, T* c, int32_t layout, I ldc); \
  DOD_EXPORT int32_t dod_sparse_##p##_csr__g_n_spmm_##w(                                           \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, I c_base, T** c_values, I** c_columns, I** c_starts, int32_t stage);        \
  DOD_EXPORT int32_t dod_sparse_##p##_bsr__g_n_spmm_##w(                                           \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, I c_base, T** c_values, I** c_columns, I** c_starts, int32_t stage,         \
      I a_by_columns, I b_by_columns, I block_size);                                               \
  DOD_EXPORT int32_t dod_sparse_##p##_csr_ng_n_spmmd_##w(                                          \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, T* c, int32_t layout, I ldc, T alpha, T beta);                              \
  DOD_EXPORT int32_t dod_sparse_##p##_bsr_ng_n_spmmd_##w(                                          \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, T* c, int32_t layout, I ldc, T alpha, T beta, I a_by_columns,               \
      I b_by_columns, I block_size);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* Symmetric products give the upper triangle of C with the diagonal; of blocks on the diagonal all
   elements. The columns of its rows are in no order, as from spmm. DOD_SPARSE_TRANSPOSED and
   DOD_SPARSE_CONJUGATED mean the same, and A^T is the conjugate transpose of a complex A, except
   for a symmetric B.

   syrk: C = A A^T or A^T A as a new handle, for CSR and BSR.

   sypr: C = A B A^T or A^T B A as a new handle, for two CSR matrices or two BSR matrices with
   blocks of one size. b_descr names the triangle that B is read from, and sypr fails for
   DOD_SPARSE_ALL; all types but DOD_SPARSE_SYMMETRIC stand for a Hermitian B. */
#define DOD_DECLARE(w, I)                                                              \
  DOD_EXPORT int32_t dod_sparse_syrk_##w(int32_t operation, const sparse_handle* a,    \
                                         sparse_handle** c);                           \
  DOD_EXPORT int32_t dod_sparse_sypr_##w(int32_t operation, const sparse_handle* a,    \
                                         const sparse_handle* b, sparse_descr b_descr, \
                                         sparse_handle** c);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* syrkd: C = alpha A A^T + beta C or alpha A^T A + beta C. syprd: C = alpha A B A^T + beta C or
   alpha A^T B A + beta C for a dense B, of which it reads the upper triangle. A is a CSR matrix, C
   a dense one of which nothing below the diagonal is read or changed. B and C must lie alike.

   The others take arrays and make them in stages, like spmm above. They get the transpose from the
   caller, in at_*, and take its values as they are. sypr takes a_base for the transpose too, and
   the layout of the blocks of B from its handle. syrk has no stages without values:
   DOD_SPARSE_PATTERN does the same as DOD_SPARSE_WHOLE. It fills whatever arrays it is given. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_syrkd_##w(int32_t operation, const sparse_handle* a,         \
                                                T alpha, T beta, T* c, int32_t layout, I ldc);     \
  DOD_EXPORT int32_t dod_sparse_##p##_syprd_##w(int32_t operation, const sparse_handle* a,         \
                                                const T* b, int32_t b_layout, I ldb, T alpha,      \
                                                T beta, T* c, int32_t c_layout, I ldc);            \
  DOD_EXPORT int32_t dod_sparse_##p##_csr__g_n_syrk_##w(                                           \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t at_base, const T* at_values, \
      const I* at_columns, const I* at_starts, const I* at_ends, int32_t c_base, T** c_values,     \
      I** c_columns, I** c_starts);                                                                \
  DOD_EXPORT int32_t dod_sparse_##p##_bsr__g_n_syrk_##w(                                           \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t at_base, const T* at_values, \
      const I* at_columns, const I* at_starts, const I* at_ends, int32_t c_base, T** c_values,     \
      I** c_columns, I** c_starts, I by_columns, I block_size);                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_csr__g_n_sypr_##w(                                           \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t at_base, const T* at_values, \
      const I* at_columns, const I* at_starts, const I* at_ends, const sparse_descr* b_descr,      \
      const sparse_handle* b, int32_t c_base, T** c_values, I** c_columns, I** c_starts);          \
  DOD_EXPORT int32_t dod_sparse_##p##_bsr__g_n_sypr_##w(                                           \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t at_base, const T* at_values, \
      const I* at_columns, const I* at_starts, const I* at_ends, const sparse_descr* b_descr,      \
      const sparse_handle* b, int32_t c_base, T** c_values, I** c_columns, I** c_starts,           \
      I a_by_columns, I b_by_columns, I block_size);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
