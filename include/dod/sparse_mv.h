/* Products of a sparse matrix with a vector. */
#ifndef DOD_SPARSE_MV_H
#define DOD_SPARSE_MV_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* y = alpha op(A) x + beta y. With beta 0 the old y is not read. */
#define DOD_DECLARE(w, I, p, T)                                                                       \
  DOD_EXPORT int32_t dod_sparse_##p##_mv_##w(int32_t operation, T alpha, const sparse_handle* a,      \
                                             sparse_descr descr, const T* x, T beta, T* y);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
