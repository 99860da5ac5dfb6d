/* The x for which A x comes closest to b, for a sparse matrix with at least as many rows as
   columns: least squares or, with a square matrix, a system of equations. */
#ifndef DOD_SPARSE_QR_H
#define DOD_SPARSE_QR_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* The factorization is done in phases, and the handle keeps what they find:

     const sparse_descr general = {DOD_SPARSE_GENERAL, DOD_SPARSE_ALL, DOD_SPARSE_STORED};
     dod_sparse_qr_reorder_i4(a, &general);      once for a matrix
     dod_sparse_d_qr_factorize_i4(a, values);    for new values, and for each b:
     dod_sparse_d_qr_solve_i4(DOD_SPARSE_PLAIN, a, NULL, DOD_SPARSE_BY_COLUMNS, 1, x, n, b, m);

   Reorder looks at the places of the entries. Their values are the handle's own, or others in the
   same places if values isn't null.

   A phase without the one before it returns DOD_SPARSE_NULL_DATA. The handle has a real CSR matrix;
   its arrays have to stay until the last factorization. It is described as general.

   qr does all of that in one call. qr_solve doesn't read its values. qmult and rsolve are the
   halves of a solve: qmult makes the part of Q^T b that A x can reach, of which each element stands
   in the place of a row of A, and 0 for the rest; rsolve takes such a vector to x.

   operation is DOD_SPARSE_PLAIN. b is one vector, x another: columns is 1. By rows ldx can't be
   above 1, and by columns there can't be more of them; nothing else depends on them. x and b have
   an element for each column and row of A; the x of qmult has one for each row. x keeps its
   elements for columns without entries.

   Where columns depend on others, the x found has zeros for enough of them, and A x is as close to
   b as with any. A few full rows of a large matrix are kept apart, or they would fill the factor;
   factorize fails when the other rows say too little without them and the factor would be too
   large with them.

   With fewer equations than unknowns, as in tomography, rows without entries make up the number. x
   can then have elements of 1e7 and more that cancel each other out in A x. This misses b by up to
   some percents in single precision; double precision mostly meets it to nine digits. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_qr_##w(int32_t operation, sparse_handle* a,                  \
                                             const sparse_descr* descr, int32_t layout, I columns, \
                                             T* x, I ldx, const T* b, I ldb);                      \
  DOD_EXPORT int32_t dod_sparse_##p##_qr_factorize_##w(sparse_handle* a, const T* values);         \
  DOD_EXPORT int32_t dod_sparse_##p##_qr_solve_##w(int32_t operation, const sparse_handle* a,      \
                                                   const T* values, int32_t layout, I columns,     \
                                                   T* x, I ldx, const T* b, I ldb);                \
  DOD_EXPORT int32_t dod_sparse_##p##_qr_qmult_##w(int32_t operation, const sparse_handle* a,      \
                                                   int32_t layout, I columns, T* x, I ldx,         \
                                                   const T* b, I ldb);                             \
  DOD_EXPORT int32_t dod_sparse_##p##_qr_rsolve_##w(int32_t operation, const sparse_handle* a,     \
                                                    int32_t layout, I columns, T* x, I ldx,        \
                                                    const T* b, I ldb);
#define DOD_DECLARE_REAL(w, I) DOD_DECLARE(w, I, s, float) DOD_DECLARE(w, I, d, double)
DOD_FOR_EACH_INDEX(DOD_DECLARE_REAL)
#undef DOD_DECLARE_REAL
#undef DOD_DECLARE

/* set_qr_hint comes between reorder and factorize. With reveals_rank 1, columns also count as
   dependent when what is left of them is small beside the largest column; with 0, each is held
   against itself. */
#define DOD_DECLARE(w, I)                                                                    \
  DOD_EXPORT int32_t dod_sparse_qr_reorder_##w(sparse_handle* a, const sparse_descr* descr); \
  DOD_EXPORT int32_t dod_sparse_set_qr_hint_##w(sparse_handle* a, int32_t reveals_rank);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
