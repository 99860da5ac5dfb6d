/* Reductions of band matrices to tridiagonal and bidiagonal form, and products with the reflectors
 * that they leave. */
#ifndef DOD_LAPACK_BAND_REDUCTIONS_H
#define DOD_LAPACK_BAND_REDUCTIONS_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* A symmetric or Hermitian band matrix of order n with kd off-diagonals to real tridiagonal form,
   T = Q^H A Q, with the diagonal in d and the off-diagonal in e.

   ab is overwritten; it has room for kd - 1 more off-diagonals, so that ldab >= max(1, 2 kd). Its
   first row holds the diagonal of a lower triangle, with the off-diagonals below; row 2 kd (for
   kd = 0 the first) that of an upper triangle, with the off-diagonals above.

   brdbm also sets q to Q (vect 'V') or multiplies it by Q from the right ('U'); for 'N' q is not
   touched. It takes lwork >= n, or >= kd for 'N'; brdbn one of kd for every thread. lwork -1 asks
   for the length that serves best, which work[0] returns in any case. brdbn doesn't report wrong
   arguments, only returns them in info. */
#define DOD_DECLARE(p, T, R, sy)                                                                  \
  DOD_EXPORT void dod_lapack_##p##sy##rdbm(const char* vect, const char* uplo, const int64_t* n,  \
                                           const int64_t* kd, T* ab, const int64_t* ldab, R* d,   \
                                           R* e, T* q, const int64_t* ldq, T* work,               \
                                           const int64_t* lwork, int64_t* info);                  \
  DOD_EXPORT void dod_lapack_##p##sy##rdbn(const char* uplo, const int64_t* n, const int64_t* kd, \
                                           T* ab, const int64_t* ldab, R* d, R* e, T* work,       \
                                           const int64_t* lwork, int64_t* info);
DOD_DECLARE(s, float, float, sb)
DOD_DECLARE(d, double, double, sb)
DOD_DECLARE(c, dod_complex_float, float, hb)
DOD_DECLARE(z, dod_complex_double, double, hb)
#undef DOD_DECLARE

/* The first nb sweeps of such a reduction on one thread, for a band of nb off-diagonals with lda >=
   2 nb + 1; the diagonal of an upper triangle is in row 2 nb + 1, and its sweeps begin at the last
   column. The nb rows beside the band must be zero. Step s of sweep j leaves its vector in column
   j + s nb of v and its factor in tau. work has nb elements; lwork -1 asks for its length. */
#define DOD_DECLARE(name, T)                                                                 \
  DOD_EXPORT void dod_lapack_##name##_block_rfg(                                             \
      const char* uplo, const int64_t* n, const int64_t* nb, T* a, const int64_t* lda, T* v, \
      const int64_t* ldv, T* tau, T* work, const int64_t* lwork);
DOD_DECLARE(dsytrd_sb2st, double)
DOD_DECLARE(zhetrd_hb2st, dod_complex_double)
#undef DOD_DECLARE

/* A general m x n matrix, of which only kl subdiagonals and ku superdiagonals are not zero, to real
   upper bidiagonal form, B = Q^H A P. a has full storage and is overwritten; what it holds outside
   the band doesn't count. work returns the diagonal of B in its first n elements and then the n - 1
   above it, with zeros where B has no more rows.

   vect 'Q', 'P' or 'B' asks for Q, P^H or both. With orient > 0, q becomes q Q and pt becomes
   P^H pt; otherwise q becomes Q^H q and pt becomes pt P. q is m x m, whatever ncc is, and pt n x n.
   c, an m x ncc matrix, becomes Q^H c where ldc >= m; otherwise it is not touched. lwork >= 2 (kl +
   ku + max(m, n)), for which -1 asks. */
#define DOD_DECLARE(p, T)                                                                       \
  DOD_EXPORT void dod_lapack_##p##gbbrdm(                                                       \
      const char* vect, const int64_t* orient, const int64_t* m, const int64_t* n,              \
      const int64_t* ncc, const int64_t* kl, const int64_t* ku, T* a, const int64_t* lda, T* q, \
      const int64_t* ldq, T* pt, const int64_t* ldpt, T* c, const int64_t* ldc, T* work,        \
      const int64_t* lwork, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* A = A Q, where A is m x n and Q the product of short reflectors H(g) = I - tau(g) v v^H. They
   come in groups of nb, of which only the last one can be shorter: that group first, then the one
   before it and so on, each in ascending order. H(g) begins at column g of A and has at most nb
   elements, which stand from row g on in column (g - 1) mod nb + 1 of v; in real types those of one
   element are left out. work has max(m, n) elements. */
#define DOD_DECLARE(p, T)                                                                      \
  DOD_EXPORT void dod_lapack_##p##laeh2(const int64_t* m, const int64_t* n, const int64_t* nb, \
                                        const T* tau, const T* v, const int64_t* ldv, T* a,    \
                                        const int64_t* lda, T* work);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* The same for k sweeps whose first reflectors have nb1 elements and the others nbk, from either
   side. The vectors of a sweep stand in a column of v (side 'C') or in a row; where they have their
   ones, v holds their factors, except for those of the first reflectors, which s holds.

            orient > 0    otherwise
   'C'      B = B Q       B = Q^T B
   others   B = Q^T B     B = B Q

   n is the size of B that Q meets, m the other one. f and w are work arrays of the caller. */
#define DOD_DECLARE(p, T)                                                                        \
  DOD_EXPORT void dod_lapack_##p##lasinc(                                                        \
      const char* side, const int64_t* orient, const int64_t* n, const int64_t* k,               \
      const int64_t* nb1, const int64_t* nbk, const T* v, const int64_t* ldv, const T* s,        \
      const int64_t* m, T* b, const int64_t* ldb, const int64_t* slot, T* f, const int64_t* ldf, \
      T* w, const int64_t* ldw);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_ROUTINES

#endif
