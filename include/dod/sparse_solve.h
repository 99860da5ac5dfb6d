/* Solves with a triangle or the diagonal of a sparse matrix. */
#ifndef DOD_SPARSE_SOLVE_H
#define DOD_SPARSE_SOLVE_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* y = alpha op(A)^-1 x for a square matrix, of which the descriptor names a triangle (types 23 and 25) or
   the diagonal (24 and 26). x and y may be the same vector. Returns 3, and leaves y alone, when a stored
   diagonal of a CSR matrix has zeros or gaps. General and symmetric types, and BSR matrices, return 6. */
#define DOD_DECLARE(w, I, p, T)                                                                       \
  DOD_EXPORT int32_t dod_sparse_##p##_trsv_##w(int32_t operation, T alpha, const sparse_handle* a,    \
                                               sparse_descr descr, const T* x, T* y);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
