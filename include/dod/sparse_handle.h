/* Sparse matrix handles. A handle stands for a matrix in the caller's arrays: make it, say which
   calls will repeat, let optimize prepare for them, and call.

     const sparse_descr lower = {DOD_SPARSE_SYMMETRIC, DOD_SPARSE_LOWER, DOD_SPARSE_STORED};
     sparse_handle* a;
     dod_sparse_d_create_csr_i4(&a, 0, n, n, starts, starts + 1, indices, values);
     dod_sparse_set_mv_hint_i4(a, DOD_SPARSE_PLAIN, lower, 1000);
     dod_sparse_optimize_i4(a);
     dod_sparse_d_mv_i4(DOD_SPARSE_PLAIN, 1.0, a, lower, x, 0.0, y);
     dod_sparse_destroy_i4(a);

   Names end in i4 for 32-bit integers and in i8 for 64-bit ones; a handle serves the calls of its
   own element type and width. Scalars and descriptors go by value.

   The arrays are referred to, not copied. Their values may change, but not the places of the
   entries: without optimize, every call follows the arrays, and optimize takes the values as they
   are, each time it is called. So call it again after a change; until then a call takes either the
   values of before or those of now, never some of each, and may overlook new zeros on the diagonal.
   Only the sweeps of symgs for symmetric matrices go on with the values that they were first
   prepared with; a new handle gives them others. Calls that only use a handle may run at the same
   time; those that change it, announce calls or destroy it may not. */
#ifndef DOD_SPARSE_HANDLE_H
#define DOD_SPARSE_HANDLE_H

#include <dod/types.h>

/* What the routines return. */
enum {
  DOD_SPARSE_OK = 0,
  DOD_SPARSE_NULL_DATA = 1, /* a null handle or array */
  DOD_SPARSE_NO_MEMORY = 2,
  DOD_SPARSE_INVALID = 3,
  DOD_SPARSE_FAILED = 5,
  DOD_SPARSE_UNSUPPORTED = 6
};

/* op(A): the matrix itself, its transpose, its conjugate transpose. */
enum { DOD_SPARSE_PLAIN = 10, DOD_SPARSE_TRANSPOSED = 11, DOD_SPARSE_CONJUGATED = 12 };

/* How the elements of dense matrices and of blocks lie. */
enum { DOD_SPARSE_BY_ROWS = 101, DOD_SPARSE_BY_COLUMNS = 102 };

/* What a call takes the stored entries for: a matrix of this type, */
enum {
  DOD_SPARSE_GENERAL = 20,
  DOD_SPARSE_SYMMETRIC = 21,
  DOD_SPARSE_HERMITIAN = 22,
  DOD_SPARSE_TRIANGULAR = 23,
  DOD_SPARSE_DIAGONAL = 24,
  DOD_SPARSE_BLOCK_TRIANGULAR = 25, /* this and the next by whole blocks */
  DOD_SPARSE_BLOCK_DIAGONAL = 26
};
/* of which, unless it is general, this part counts, */
enum {
  DOD_SPARSE_LOWER = 40,
  DOD_SPARSE_UPPER = 41,
  DOD_SPARSE_ALL = 42 /* the upper triangle, or all entries of a symmetric matrix, except in
                         products with dense matrices */
};
/* and whose diagonal is stored or consists of ones. */
enum { DOD_SPARSE_STORED = 50, DOD_SPARSE_UNIT = 51 };

typedef struct sparse_descr {
  uint32_t type, fill, diag;
} sparse_descr;

/* A call that will be repeated. */
typedef struct sparse_hint {
  int32_t operation;
  sparse_descr descr;
  int64_t hint_count; /* how often */
  int32_t layout;     /* of the dense matrices */
  int64_t columns;    /* that they have */
} sparse_hint;

typedef struct sparse_handle sparse_handle;

DOD_BEGIN_C

/* base is what positions and indices count from, 0 or 1. Row i of a CSR matrix consists of the
   entries row_starts[i] to row_ends[i] - 1; row_ends may be row_starts + 1. A CSC matrix is the
   same by columns. The entries of a COO matrix come in any order, and those for one place add up;
   one outside the matrix is invalid. In a BSR matrix rows, columns and entries count square blocks;
   block_layout tells how their elements lie. */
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

/* Whether optimize may keep a second copy of the matrix; it may unless set_memory_hint forbids. */
enum { DOD_SPARSE_ONE_COPY = 80, DOD_SPARSE_MORE_COPIES = 81 };

/* destroy takes a null handle too. The hints announce calls as sparse_hint describes them, and
   optimize prepares for these. One that is given again replaces the earlier one. A hint that
   nothing speeds up is no error. When optimize fails, calls work all the same.

   optimize chooses how a matrix is stored for products with a vector. Three values of hint_count in
   set_mv_hint and set_dotmv_hint choose instead, see dod/sparse_mv.h. */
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
