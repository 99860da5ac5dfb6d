/* Factorizations, solutions and decompositions of many matrices in one call. In a group layout the
   matrices are numbered through the groups: arrays of addresses and info have an entry for each
   matrix, all other arrays one for each group. In a strided layout matrix i lies i strides, counted
   in elements, after the first one. All integers, pivots and info among them, have 64 bits or,
   where ints_are_32 is not 0, 32 bits. An invalid argument is reported once, its position with a
   minus goes to the info of the matrices that it describes, and nothing is computed. */
#ifndef DOD_LAPACK_BATCH_H
#define DOD_LAPACK_BATCH_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES

/* A = P L U with partial pivoting, or A = L U without interchanges (getrfnp). info is the first
   column whose pivot is zero. ipiv is an array of addresses in the group layout. */
#define DOD_DECLARE(p, T)                                                                    \
  DOD_EXPORT void dod_lapack_##p##getrf_batch(                                               \
      const void* m, const void* n, T* const* a, const void* lda, const void* ipiv,          \
      const void* group_count, const void* group_size, void* info, int32_t ints_are_32);     \
  DOD_EXPORT void dod_lapack_##p##getrf_batch_strided(                                       \
      const void* m, const void* n, T* a, const void* lda, const void* stride_a, void* ipiv, \
      const void* stride_ipiv, const void* batch_size, void* info, int32_t ints_are_32);     \
  DOD_EXPORT void dod_lapack_##p##getrfnp_batch(                                             \
      const void* m, const void* n, T* const* a, const void* lda, const void* group_count,   \
      const void* group_size, void* info, int32_t ints_are_32);                              \
  DOD_EXPORT void dod_lapack_##p##getrfnp_batch_strided(                                     \
      const void* m, const void* n, T* a, const void* lda, const void* stride_a,             \
      const void* batch_size, void* info, int32_t ints_are_32);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* op(A) X = B with the factors from getrf or getrfnp, where X replaces B; and the inverses, apart
   from the factors. A zero pivot gives infinite results, and info 0. */
#define DOD_DECLARE(p, T)                                                                        \
  DOD_EXPORT void dod_lapack_##p##getrs_batch_strided(                                           \
      const char* trans, const void* n, const void* nrhs, const T* a, const void* lda,           \
      const void* stride_a, const void* ipiv, const void* stride_ipiv, T* b, const void* ldb,    \
      const void* stride_b, const void* batch_size, void* info, int32_t ints_are_32);            \
  DOD_EXPORT void dod_lapack_##p##getrsnp_batch_strided(                                         \
      const char* trans, const void* n, const void* nrhs, const T* a, const void* lda,           \
      const void* stride_a, T* b, const void* ldb, const void* stride_b, const void* batch_size, \
      void* info, int32_t ints_are_32);                                                          \
  DOD_EXPORT void dod_lapack_##p##getri_oop_batch(                                               \
      const void* n, const T* const* a, const void* lda, const void* ipiv, T* const* ainv,       \
      const void* ldainv, const void* group_count, const void* group_size, void* info,           \
      int32_t ints_are_32);                                                                      \
  DOD_EXPORT void dod_lapack_##p##getri_oop_batch_strided(                                       \
      const void* n, const T* a, const void* lda, const void* stride_a, const void* ipiv,        \
      const void* stride_ipiv, T* ainv, const void* ldainv, const void* stride_ainv,             \
      const void* batch_size, void* info, int32_t ints_are_32);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Least squares and solutions of least norm, as gels gives them for each matrix. Without memory
   every info is 1000, and -8 where ldb is enough for n rows, but not for m. */
#define DOD_DECLARE(p, T)                                                                        \
  DOD_EXPORT void dod_lapack_##p##gels_batch_strided(                                            \
      const char* trans, const void* m, const void* n, const void* nrhs, T* a, const void* lda,  \
      const void* stride_a, T* b, const void* ldb, const void* stride_b, const void* batch_size, \
      void* info, int32_t ints_are_32);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* A = U S V^H with an m x m matrix U and an n x n matrix V^H, of which the largest singular values
   are kept and the others become 0. options[0]
   says which: as many as rank tells (0), those above tol (1), or those above tol times the largest
   (2); rank returns their number. options[1] is 0 where U and V^H are wanted, options[2] is not
   used, and with options[3] 1 aux takes the Frobenius norm of A - U S V^H. Any other options mean
   0, 0, 0, 1. A null tol means 1e-8. A stays as it is.

   lwork -1 asks for the length of work; with a shorter one the routine takes memory of its own.
   What prevents the whole call stands in info[0] alone: 1 for missing memory, 4 for a null address,
   and minus the position of an invalid argument. The info of a matrix with a NaN or an infinity is
   -4. */
#define DOD_DECLARE(p, T, R)                                                                      \
  DOD_EXPORT void dod_lapack_##p##gesvda_batch_strided(                                           \
      const void* options, void* rank, const void* m, const void* n, const T* a, const void* lda, \
      const void* stride_a, R* s, const void* stride_s, T* u, const void* ldu,                    \
      const void* stride_u, T* vt, const void* ldvt, const void* stride_vt, const R* tol, R* aux, \
      T* work, const void* lwork, const void* batch_size, void* info, int32_t ints_are_32);
DOD_FOR_EACH_TYPE_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_ROUTINES

#endif
