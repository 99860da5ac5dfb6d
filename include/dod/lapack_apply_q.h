/* What is done with the reflectors of a factorization: products with Q, Q itself, and the pair of
 * routines for matrices with many more rows than columns. Arguments and results are those of
 * LAPACK's routines; a work array that is shorter than the answer to a query costs nothing but
 * memory of the library's own. */
#ifndef DOD_LAPACK_APPLY_Q_H
#define DOD_LAPACK_APPLY_Q_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* C = op(Q) C or C op(Q) with the Q of a QR, LQ, QL or RQ factorization, whose reflectors are only
   read; and the first or last columns or rows of Q, in place of the reflectors. */
#define DOD_DECLARE_MULTIPLY(p, T, routine)                                                      \
  DOD_EXPORT void dod_lapack_##p##routine(                                                       \
      const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k, \
      const T* a, const int64_t* lda, const T* tau, T* c, const int64_t* ldc, T* work,           \
      const int64_t* lwork, int64_t* info);
#define DOD_DECLARE_GENERATE(p, T, routine)                                                     \
  DOD_EXPORT void dod_lapack_##p##routine(const int64_t* m, const int64_t* n, const int64_t* k, \
                                          T* a, const int64_t* lda, const T* tau, T* work,      \
                                          const int64_t* lwork, int64_t* info);
#define DOD_DECLARE(p, T, org, orm)   \
  DOD_DECLARE_MULTIPLY(p, T, orm##qr) \
  DOD_DECLARE_MULTIPLY(p, T, orm##lq) \
  DOD_DECLARE_MULTIPLY(p, T, orm##ql) \
  DOD_DECLARE_MULTIPLY(p, T, orm##rq) \
  DOD_DECLARE_GENERATE(p, T, org##qr) \
  DOD_DECLARE_GENERATE(p, T, org##lq) \
  DOD_DECLARE_GENERATE(p, T, org##ql) \
  DOD_DECLARE_GENERATE(p, T, org##rq)
DOD_DECLARE(s, float, org, orm)
DOD_DECLARE(d, double, org, orm)
DOD_DECLARE(c, dod_complex_float, ung, unm)
DOD_DECLARE(z, dod_complex_double, ung, unm)
#undef DOD_DECLARE
#undef DOD_DECLARE_GENERATE
#undef DOD_DECLARE_MULTIPLY

/* QR of a matrix with m >= n, made for many more rows than columns: blocks of rows are factored on
   their own, and then their triangles together. getsqr keeps what describes Q in a and t; the first
   five elements of t are its length, 2, n, and the blocks' step height and number. gemtsqr
   multiplies C by that Q, as the products above do; a and t are those of one call of getsqr for as
   many rows as Q has. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT void dod_lapack_##p##getsqr(const int64_t* m, const int64_t* n, T* a,                \
                                         const int64_t* lda, T* t, const int64_t* tsize, T* work, \
                                         const int64_t* lwork, int64_t* info);                    \
  DOD_EXPORT void dod_lapack_##p##gemtsqr(                                                        \
      const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,  \
      const T* a, const int64_t* lda, const T* t, const int64_t* tsize, T* c, const int64_t* ldc, \
      T* work, const int64_t* lwork, int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_ROUTINES

#endif
