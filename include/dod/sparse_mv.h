/* Products of a sparse matrix with a vector. */
#ifndef DOD_SPARSE_MV_H
#define DOD_SPARSE_MV_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* mv: y = alpha op(A) x + beta y. With beta 0 the old y is not read.
   dotmv also sets d to the dot product of x and the new y, over the length of y; x must be as long.
   For complex numbers x is conjugated, and so it is in dot, which does that for two vectors of n.
 */
#define DOD_DECLARE(w, I, p, T)                                                                  \
  DOD_EXPORT int32_t dod_sparse_##p##_mv_##w(int32_t operation, T alpha, const sparse_handle* a, \
                                             sparse_descr descr, const T* x, T beta, T* y);      \
  DOD_EXPORT int32_t dod_sparse_##p##_dotmv_##w(int32_t operation, T alpha,                      \
                                                const sparse_handle* a, sparse_descr descr,      \
                                                const T* x, T beta, T* y, T* d);                 \
  DOD_EXPORT void dod_sparse_##p##_dot_##w(I n, const T* x, const T* y, T* d);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* Values of hint_count that choose how the matrix is stored once more. With any other number it is
   what lets a product read the least. */
enum {
  DOD_SPARSE_IN_SLICES = 199, /* of eight rows */
  DOD_SPARSE_IN_DIAGONAL_SLICES = 299,
  DOD_SPARSE_AS_IT_IS = 399 /* not at all */
};

/* What optimize does for one hint that the handle need not have, for a CSR matrix. */
#define DOD_DECLARE(w, I)                                                                       \
  DOD_EXPORT int32_t dod_sparse_optimize_csr_mv_##w(sparse_handle* a, const sparse_hint* hint); \
  DOD_EXPORT int32_t dod_sparse_optimize_csr_dotmv_##w(sparse_handle* a, const sparse_hint* hint);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
