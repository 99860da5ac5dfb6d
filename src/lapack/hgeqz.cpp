// The QZ iteration for a pair in Hessenberg and triangular form.
#include <dod/lapack.h>

#include "src/lapack/rotations.hpp"

#define EXPORT(p, T, R)                                                                           \
  void dod_lapack_##p##hgeqz(const char* job, const char* compq, const char* compz,               \
                             const int64_t* n, const int64_t* ilo, const int64_t* ihi, T* h,      \
                             const int64_t* ldh, T* t, const int64_t* ldt, T* alpha, T* beta,     \
                             T* q, const int64_t* ldq, T* z, const int64_t* ldz, T* work,         \
                             const int64_t* lwork, R* rwork, int64_t* info) {                     \
    dod_lapack_x##p##hgeqz(job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha, beta, q, ldq,   \
                           z, ldz, work, lwork, rwork, info);                                     \
  }                                                                                               \
  void dod_lapack_##p##hgeqz_applycr(                                                             \
      int64_t* count, const int64_t* n, const int64_t* ilq, T* q, const int64_t* ldq,             \
      const int64_t* ilz, T* z, const int64_t* ldz, const int64_t* first, const int64_t* last,    \
      const R* left_c, const R* right_c, const T* left_s, const T* right_s, T* z_scale) {         \
    const dod::StoredRotations<T> stored{*n,      first,  last,    left_c, right_c,               \
                                         left_s,  right_s, z_scale, true};                        \
    dod::apply_stored(*count, stored, *ilq, {q, *n, *n, *ldq}, *ilz, {z, *n, *n, *ldz}, z_scale); \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
