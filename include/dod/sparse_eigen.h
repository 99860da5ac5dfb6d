/* Some eigenvalues of sparse symmetric matrices, and singular values of sparse matrices, from one
   end of the spectrum. */
#ifndef DOD_SPARSE_EIGEN_H
#define DOD_SPARSE_EIGEN_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

/* params are ten integers:
     [1] how exact: an eigenvalue is found when the largest element of A x - e x is below
         10^(1 - params[1])
     [2] 1 looks for eigenvalues from the end on; any other value but 0 also makes sure that none
         is missing, by a factorization, which takes much time and memory for graphs without small
         separators; 0 chooses the second for 1000 and more of them, if they are one in 200 at
         least, but leaves out a factorization that would take longer than the search
     [3] how many vectors to work with, or 0; at least 12 more than are wanted are taken
     [4] how often to restart; 0 becomes 10000, or 60 with the second way
     [6] other than 0: eigenvectors are wanted, too
     [7] 0: [1] is relative to the eigenvalue's size or, if it is 0 up to rounding errors, to that
         of the largest
     [8] 1: ends with -4 rather than 0 where rounding errors are above what [1] asks for; so does 1
         in [6]. Where they leave no digit right, it always does
     [9] out, with the first way: 0 found, -1 some of them haven't been found in so many restarts,
         -2 their residuals are too large, -4 these have stopped to shrink
   The second way always finds eigenvectors, and returns 5 where the first one tells -1 or -2, or
   where no digit is right. */

/* ev: A x = e x for the `wanted` smallest (which is S) or largest (L) eigenvalues, where A is
   symmetric. They come in ascending order, `found` of them, each as often as it occurs. x has the
   eigenvectors one after the other, of length 1, and may be null; residuals has the largest
   elements of A x - e x as [7] says.

   gv: the same for A x = e B x with a positive definite B, and x^T B x = 1. What is left over
   counts times the length of x, which makes it the same in all units. B is of A's format and base,
   and described alike. A B that isn't positive definite is not supported.

   Matrices are in CSR, or in BSR with blocks by rows if base is 0 and by columns if it is 1. Only
   the upper triangle of a general matrix counts. */
#define DOD_DECLARE(w, I, p, T)                                                                    \
  DOD_EXPORT int32_t dod_sparse_##p##_ev_##w(const char* which, I* params, const sparse_handle* a, \
                                             sparse_descr descr, I wanted, I* found, T* e, T* x,   \
                                             T* residuals);                                        \
  DOD_EXPORT int32_t dod_sparse_##p##_gv_##w(                                                      \
      const char* which, I* params, const sparse_handle* a, sparse_descr descr_a,                  \
      const sparse_handle* b, sparse_descr descr_b, I wanted, I* found, T* e, T* x, T* residuals); \
  /* The singular values of A, and its left (side is L) or right singular vectors (R) in xl or xr. \
     These are the eigenvectors of A A^T and of A^T A, and residuals are those of the eigenvalues. \
     So a singular value needs to be 1e-8 of the largest one, or 1e-3 in single precision, to be   \
     right; smaller ones end with -4 or 5, but for zeros. */                                       \
  DOD_EXPORT int32_t dod_sparse_##p##_svd_##w(                                                     \
      const char* which, const char* side, I* params, const sparse_handle* a, sparse_descr descr,  \
      I wanted, I* found, T* e, T* xl, T* xr, T* residuals);
#define DOD_DECLARE_REAL(w, I) DOD_DECLARE(w, I, s, float) DOD_DECLARE(w, I, d, double)
DOD_FOR_EACH_INDEX(DOD_DECLARE_REAL)
#undef DOD_DECLARE_REAL
#undef DOD_DECLARE

DOD_END_C

#endif
