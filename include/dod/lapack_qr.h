/* Factorizations by Householder reflectors: QR and LQ. */
#ifndef DOD_LAPACK_QR_H
#define DOD_LAPACK_QR_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES

/* A = Q R and A = L Q. What work[0] asks for is what LAPACK demands at least: the routines bring
   their own memory. geqrf reports its progress and stores info -1002 when it is asked to stop. */
#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_lapack_##p##geqrf(const int64_t* m, const int64_t* n, T* a,                  \
                                        const int64_t* lda, T* tau, T* work, const int64_t* lwork, \
                                        int64_t* info);                                            \
  DOD_EXPORT void dod_lapack_##p##gelqf(const int64_t* m, const int64_t* n, T* a,                  \
                                        const int64_t* lda, T* tau, T* work, const int64_t* lwork, \
                                        int64_t* info);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* Panels of QR, LQ and QL factorizations, with the triangular factor T of their reflectors in
   LAPACK's storage; what lies in t on the other side of its diagonal is undefined. pfnr leaves T
   out. smlnum is not needed, and work only by gelqf_pf when memory is short: with fewer than m
   elements its info then is -1002. */
#define DOD_DECLARE(p, T, R)                                                                     \
  DOD_EXPORT void dod_lapack_##p##geqrf_pf(const int64_t* m, const int64_t* n, T* a,             \
                                           const int64_t* lda, T* tau, T* t, const int64_t* ldt, \
                                           T* work, const R* smlnum, int64_t* info);             \
  DOD_EXPORT void dod_lapack_##p##geqrf_pfnr(const int64_t* m, const int64_t* n, T* a,           \
                                             const int64_t* lda, T* tau, T* work,                \
                                             const int64_t* lwork);                              \
  DOD_EXPORT void dod_lapack_##p##gelqf_pf(const int64_t* m, const int64_t* n, T* a,             \
                                           const int64_t* lda, T* tau, T* t, const int64_t* ldt, \
                                           T* work, const int64_t* lwork, int64_t* info);        \
  DOD_EXPORT void dod_lapack_##p##geqlf_pf(const int64_t* m, const int64_t* n, T* a,             \
                                           const int64_t* lda, T* tau, T* t, const int64_t* ldt, \
                                           T* work, const int64_t* lwork, int64_t* info);
DOD_FOR_EACH_TYPE_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_ROUTINES

#endif
