/* Solves with a triangle or the diagonal of a sparse matrix. */
#ifndef DOD_SPARSE_SOLVE_H
#define DOD_SPARSE_SOLVE_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* trsv: y = alpha op(A)^-1 x for a square matrix that the descriptor calls triangular or diagonal,
   by elements or by blocks. trsm: the same for that many columns; X and Y have the same layout, and
   leading dimensions ldx and ldy. x and y may be the same. Returns DOD_SPARSE_INVALID, and leaves y
   alone, for DOD_SPARSE_ALL, and when a stored diagonal of a CSR or BSR matrix has zeros, gaps or,
   for block types, singular blocks. General matrices are not supported, nor are symmetric and
   Hermitian ones unless a solve with the same operation and descriptor was announced and analysed:
   then the named triangle is solved with. Announced sweeps of symgs do the same, see
   dod/sparse_smooth.h. When memory is short, y may have changed. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_trsv_##w(int32_t operation, T alpha, const sparse_handle* a, \
                                               sparse_descr descr, const T* x, T* y);              \
  DOD_EXPORT int32_t dod_sparse_##p##_trsm_##w(int32_t operation, T alpha, const sparse_handle* a, \
                                               sparse_descr descr, int32_t layout, const T* x,     \
                                               I columns, I ldx, T* y, I ldy);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* set_sv_hint announces hint_count solves, for optimize, and set_sm_hint solves with many columns.
   With more than thirty, several threads, and where a second copy of the matrix is allowed, later
   solves run on all threads, which many columns do without. The others do for one hint, that the
   handle need not have, what optimize does, for a CSR or a BSR matrix; request is not read. They
   and optimize return DOD_SPARSE_INVALID when a stored diagonal that is needed has zeros, gaps or
   singular blocks, and DOD_SPARSE_UNSUPPORTED for DOD_SPARSE_ALL, which the hints take. */
#define DOD_DECLARE(w, I)                                                                        \
  DOD_EXPORT int32_t dod_sparse_set_sv_hint_##w(sparse_handle* a, int32_t operation,             \
                                                sparse_descr descr, I hint_count);               \
  DOD_EXPORT int32_t dod_sparse_set_sm_hint_##w(sparse_handle* a, int32_t operation,             \
                                                sparse_descr descr, int32_t layout, I columns,   \
                                                I hint_count);                                   \
  DOD_EXPORT int32_t dod_sparse_optimize_csr_trsv_##w(sparse_handle* a, const sparse_hint* hint, \
                                                      void* request);                            \
  DOD_EXPORT int32_t dod_sparse_optimize_bsr_trsv_##w(sparse_handle* a, const sparse_hint* hint, \
                                                      void* request);                            \
  DOD_EXPORT int32_t dod_sparse_optimize_bsr_trsm_##w(sparse_handle* a, const sparse_hint* hint);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
