/* Smoothers: one step of an iteration that takes x closer to A^-1 b, for a sparse matrix. */
#ifndef DOD_SPARSE_SMOOTH_H
#define DOD_SPARSE_SMOOTH_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* Kinds of successive over-relaxation. */
enum {
  DOD_SPARSE_FORWARD = 110,
  DOD_SPARSE_BACKWARD = 111,
  DOD_SPARSE_BOTH_WAYS = 112
};

/* In what follows L, D and U are the part of A below the diagonal, the diagonal and the part above
   it.

   symgs: a sweep of symmetric Gauss-Seidel. From x0 = alpha x it solves (D + L) x1 = b - U x0 and
   then (D + U) x = b - L x1. symgs_mv also sets y = A x for the new x. A is what the descriptor
   makes of a square CSR matrix; operation is DOD_SPARSE_PLAIN.

   sorv: a sweep of successive over-relaxation. From x0 = alpha x it sets, row by row,
     x[i] = (1 - omega) x[i] + omega (b[i] - sum of a[i][j] x[j] for j != i) / a[i][i].
   Only forward sweeps are supported. They serve CSR matrices that are described as general, with
   the stored diagonal, or as symmetric with DOD_SPARSE_ALL and DOD_SPARSE_UNIT. With more columns
   than rows, x has an element for each column.

   lu_smoother: with r = b - (L + D + U) x it solves t = E (r - L t) and d = t - E U d, and adds d
   to x. L and U come from the handle, a general matrix, and D from diagonal; what the handle
   stores on the diagonal doesn't count. For a CSR matrix diagonal has an element for each row, and
   E is the inverse of D; inverses is not read. For a BSR matrix that counts from 0 and has its
   blocks by rows, both have such a block for each row of blocks, and E is inverses; with blocks of
   one element it is the inverse of D. Columns beyond the square part, with elements of x that stay
   as they are, count in r only.

   A diagonal with zeros or gaps returns DOD_SPARSE_INVALID. x and y are left alone whenever the
   status is not DOD_SPARSE_OK. */
#define DOD_DECLARE(w, I, p, T)                                                                   \
  DOD_EXPORT int32_t dod_sparse_##p##_symgs_##w(int32_t operation, const sparse_handle* a,        \
                                                sparse_descr descr, T alpha, const T* b, T* x);   \
  DOD_EXPORT int32_t dod_sparse_##p##_symgs_mv_##w(int32_t operation, const sparse_handle* a,     \
                                                   sparse_descr descr, T alpha, const T* b, T* x, \
                                                   T* y);                                         \
  DOD_EXPORT int32_t dod_sparse_##p##_sorv_##w(int32_t kind, sparse_descr descr,                  \
                                               const sparse_handle* a, T omega, T alpha, T* x,    \
                                               const T* b);                                       \
  DOD_EXPORT int32_t dod_sparse_##p##_lu_smoother_##w(int32_t operation, const sparse_handle* a,  \
                                                      sparse_descr descr, const T* diagonal,      \
                                                      const T* inverses, T* x, const T* b);
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

/* The hints announce hint_count such calls, for optimize; set_sorv_hint takes the kind of a sweep
   in the operation's place. The others do for one hint, that the handle need not have, what
   optimize does.

   Sweeps of symgs are prepared for symmetric matrices with a stored diagonal; others are not
   supported. They then run on all threads, and trsv and trsm solve with the triangle that the
   descriptor names; with DOD_SPARSE_ALL both can be named. For matrices of other types announce
   products and solves with both triangles, which speeds up the sweeps too. Sweeps of sorv are
   prepared for real matrices; complex ones are not supported. */
#define DOD_DECLARE(w, I)                                                                          \
  DOD_EXPORT int32_t dod_sparse_set_symgs_hint_##w(sparse_handle* a, int32_t operation,            \
                                                   sparse_descr descr, I hint_count);              \
  DOD_EXPORT int32_t dod_sparse_set_sorv_hint_##w(sparse_handle* a, int32_t kind,                  \
                                                  sparse_descr descr, I hint_count);               \
  DOD_EXPORT int32_t dod_sparse_set_lu_smoother_hint_##w(sparse_handle* a, int32_t operation,      \
                                                         sparse_descr descr, I hint_count);        \
  DOD_EXPORT int32_t dod_sparse_optimize_csr_symgs_##w(sparse_handle* a, const sparse_hint* hint); \
  DOD_EXPORT int32_t dod_sparse_optimize_csr_sorv_##w(sparse_handle* a, const sparse_hint* hint);  \
  DOD_EXPORT int32_t dod_sparse_optimize_csr_lu_smoother_##w(sparse_handle* a,                     \
                                                             const sparse_hint* hint);             \
  DOD_EXPORT int32_t dod_sparse_optimize_bsr_lu_smoother_##w(sparse_handle* a,                     \
                                                             const sparse_hint* hint);
DOD_FOR_EACH_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
