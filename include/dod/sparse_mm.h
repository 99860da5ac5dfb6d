/* Products of sparse matrices with dense ones. */
#ifndef DOD_SPARSE_MM_H
#define DOD_SPARSE_MM_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* C = alpha op(A) B + beta C. B and C have that many columns, the same layout, and leading
   dimensions ldb and ldc. With beta 0 the old C is not read. */
#define DOD_DECLARE(w, I, p, T)                                                                  \
  DOD_EXPORT int32_t dod_sparse_##p##_mm_##w(int32_t operation, T alpha, const sparse_handle* a, \
                                             sparse_descr descr, int32_t layout, const T* b,     \
                                             I columns, I ldb, T beta, T* c, I ldc);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* What optimize does for one hint that the handle need not have, for a CSR or a BSR matrix. */
#define DOD_DECLARE(w, I)                                                                       \
  DOD_EXPORT int32_t dod_sparse_optimize_csr_mm_##w(sparse_handle* a, const sparse_hint* hint); \
  DOD_EXPORT int32_t dod_sparse_optimize_bsr_mm_##w(sparse_handle* a, const sparse_hint* hint); \
  DOD_EXPORT int32_t dod_sparse_optimize_bsr_mv_##w(sparse_handle* a, const sparse_hint* hint);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
