/* Sequences of plane rotations, and what they reduce pairs of matrices to. */
#ifndef DOD_LAPACK_ROTATIONS_H
#define DOD_LAPACK_ROTATIONS_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
/* Applies k sequences of rotations to the m x n matrix a, one after the other, each as LAPACK's
   lasr does it. Columns 2 i - 1 and 2 i of cs have the cosines and the sines of sequence i. work,
   lwork and extra are not used. Both names do the same. */
#define DOD_DECLARE_NAMED(routine, T)                                                              \
  DOD_EXPORT void dod_lapack_##routine(const char* side, const char* pivot, const char* direct,    \
                                       const int64_t* m, const int64_t* n, const int64_t* k,       \
                                       const T* cs, const int64_t* ldcs, T* a, const int64_t* lda, \
                                       T* work, const int64_t* lwork, int64_t* extra);
#define DOD_DECLARE(p, T)        \
  DOD_DECLARE_NAMED(p##lasr3, T) \
  DOD_DECLARE_NAMED(p##lasr3_csd, T)
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_NAMED

/* The reduction of a pair to Hessenberg and triangular form, and the QZ iteration. Arguments and
   results are those of LAPACK's routines.

   Each has its applycr, which applies count steps of rotations to the columns of Q where ilq isn't
   0, and of Z where ilz isn't 0. Step k turns the columns from first[k] to last[k], counted from 1,
   with what stands in column k of arrays with leading dimension n: left_c and left_s for Q, right_c
   and right_s for Z, of which z_scale[k] multiplies column last[k] before. Those of gghrd go from
   the last column to the first, and row j has the rotation of columns j - 1 and j; those of hgeqz
   go from the first to the last, and row j has the one of columns j and j + 1. Afterwards count is
   0 and the factors are 1. */
#define DOD_DECLARE_APPLYCR(p, T, R, routine)                                                  \
  DOD_EXPORT void dod_lapack_##p##routine##_applycr(                                           \
      int64_t* count, const int64_t* n, const int64_t* ilq, T* q, const int64_t* ldq,          \
      const int64_t* ilz, T* z, const int64_t* ldz, const int64_t* first, const int64_t* last, \
      const R* left_c, const R* right_c, const T* left_s, const T* right_s, T* z_scale);
#define DOD_DECLARE(p, T, R)                                                                       \
  DOD_EXPORT void dod_lapack_##p##gghrd(                                                           \
      const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,                  \
      const int64_t* ihi, T* a, const int64_t* lda, T* b, const int64_t* ldb, T* q,                \
      const int64_t* ldq, T* z, const int64_t* ldz, int64_t* info);                                \
  DOD_EXPORT void dod_lapack_##p##hgeqz(                                                           \
      const char* job, const char* compq, const char* compz, const int64_t* n, const int64_t* ilo, \
      const int64_t* ihi, T* h, const int64_t* ldh, T* t, const int64_t* ldt, T* alpha, T* beta,   \
      T* q, const int64_t* ldq, T* z, const int64_t* ldz, T* work, const int64_t* lwork, R* rwork, \
      int64_t* info);                                                                              \
  DOD_DECLARE_APPLYCR(p, T, R, gghrd)                                                              \
  DOD_DECLARE_APPLYCR(p, T, R, hgeqz)
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE
#undef DOD_DECLARE_APPLYCR
DOD_END_ROUTINES

#endif
