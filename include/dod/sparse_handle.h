/* Sparse matrix handles. A handle stands for a matrix in the caller's arrays: make it, say which
   calls will repeat, let optimize prepare for them, and call.

     sparse_handle* a;
     dod_sparse_d_create_csr_i4(&a, 0, rows, columns, starts, starts + 1, indices, values);
     dod_sparse_set_mv_hint_i4(a, 10, (sparse_descr){20, 40, 50}, 1000);
     dod_sparse_optimize_i4(a);
     dod_sparse_d_mv_i4(10, 1.0, a, (sparse_descr){20, 40, 50}, x, 0.0, y);
     dod_sparse_destroy_i4(a);

   Names end in i4 for 32-bit integers and in i8 for 64-bit ones; a handle serves the calls of its
   own element type and width. Scalars and descriptors go by value.

   Each function returns a status: 0 done, 1 a null handle or array, 2 out of memory, 3 an invalid
   value, 5 failed, 6 not supported.

   The arrays are referred to, not copied. Their values may change, but not the places of the
   entries: without optimize, every call follows the arrays, and optimize takes the values as they
   are, each time it is called. So call it again after a change. Only the sweeps of symgs go on with
   the values that they were first prepared with; a new handle gives them others. Calls that only
   use a handle may run at the same time; those that change it, announce calls or destroy it may
   not. */
#ifndef DOD_SPARSE_HANDLE_H
#define DOD_SPARSE_HANDLE_H

#include <dod/types.h>

typedef struct sparse_handle sparse_handle;

/* What a call takes the stored entries for.
   type: 20 general, 21 symmetric, 22 Hermitian, 23 triangular, 24 diagonal, and by whole blocks 25
   triangular, 26 diagonal.
   fill: what counts of a matrix that is not general: 40 the lower triangle, 41 the upper one; 42
   the upper one, or all entries of a symmetric matrix, except in products with dense matrices.
   diag: 50 the diagonal is stored, 51 it consists of ones. */
typedef struct sparse_descr {
  uint32_t type, fill, diag;
} sparse_descr;

/* A call that will be repeated. operation: 10 the matrix itself, 11 its transpose, 12 its conjugate
   transpose. hint_count: how often. layout: 101 the dense matrices lie by rows, 102 by columns;
   columns: how many they have. */
typedef struct sparse_hint {
  int32_t operation;
  sparse_descr descr;
  int64_t hint_count;
  int32_t layout;
  int64_t columns;
} sparse_hint;

DOD_BEGIN_C

/* base is what positions and indices count from, 0 or 1. Row i of a CSR matrix consists of the
   entries row_starts[i] to row_ends[i] - 1; row_ends may be row_starts + 1. A CSC matrix is the
   same by columns. The entries of a COO matrix come in any order, and those for one place add up;
   one outside the matrix is invalid. In a BSR matrix rows, columns and entries count square blocks;
   block_layout tells how their elements lie: 101 by rows, 102 by columns. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_create_csr_##w(sparse_handle** handle, int32_t base, I rows, \
                                                     I columns, I* row_starts, I* row_ends,        \
                                                     I* column_indices, T* values);                \
  DOD_EXPORT int32_t dod_sparse_##p##_create_csc_##w(sparse_handle** handle, int32_t base, I rows, \
                                                     I columns, I* column_starts, I* column_ends,  \
                                                     I* row_indices, T* values);                   \
  DOD_EXPORT int32_t dod_sparse_##p##_create_coo_##w(sparse_handle** handle, int32_t base, I rows, \
                                                     I columns, I entries, I* row_indices,         \
                                                     I* column_indices, T* values);                \
  DOD_EXPORT int32_t dod_sparse_##p##_create_bsr_##w(                                              \
      sparse_handle** handle, int32_t base, int32_t block_layout, I rows, I columns, I block_size, \
      I* row_starts, I* row_ends, I* column_indices, T* values);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* destroy takes a null handle too. policy: 80 optimize keeps no second copy of the matrix, 81 it
   may. The hints announce calls as sparse_hint describes them, and optimize prepares for these. One
   that is given again replaces the earlier one. A hint that nothing speeds up is no error. When
   optimize fails, calls work all the same.

   optimize chooses how a matrix is stored for products with a vector. Three values of hint_count in
   set_mv_hint and set_dotmv_hint choose instead: 199 slices of eight rows, 299 slices by diagonals,
   399 only the arrays that are there. */
#define DOD_DECLARE(w, I)                                                                      \
  DOD_EXPORT int32_t dod_sparse_destroy_##w(sparse_handle* handle);                            \
  DOD_EXPORT int32_t dod_sparse_set_memory_hint_##w(sparse_handle* handle, int32_t policy);    \
  DOD_EXPORT int32_t dod_sparse_set_mv_hint_##w(sparse_handle* handle, int32_t operation,      \
                                                sparse_descr descr, I hint_count);             \
  DOD_EXPORT int32_t dod_sparse_set_dotmv_hint_##w(sparse_handle* handle, int32_t operation,   \
                                                   sparse_descr descr, I hint_count);          \
  DOD_EXPORT int32_t dod_sparse_set_mm_hint_##w(sparse_handle* handle, int32_t operation,      \
                                                sparse_descr descr, int32_t layout, I columns, \
                                                I hint_count);                                 \
  DOD_EXPORT int32_t dod_sparse_optimize_##w(sparse_handle* handle);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
