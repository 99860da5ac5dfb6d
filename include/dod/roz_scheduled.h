/* The factorization and the solve with a factor's arrays as dod/roz.h has them, for callers who
   have divided the supernodes among threads. The library finds a division of its own, so that any
   number of threads will do, and factor and solution have the same bits as those of blkl_ll and
   blkslv_ll. */
#ifndef DOD_ROZ_SCHEDULED_H
#define DOD_ROZ_SCHEDULED_H

#include <dod/roz.h>

DOD_BEGIN_C

#define DOD_ROZ_SCHEDULED_FACTORIZE_PARAMETERS(I, T, R)                                          \
  const void *reserved1, const I *val_col, const T *a, const I *nthreads, const I *n,            \
      const I *nsuper, const int64_t *work_total, const void *reserved8, const int64_t *xlindx,  \
      const I *lindx, const int64_t *xlnz, T *lnz, int64_t *indmap, int64_t *relind,             \
      const I *tmp_len, T *tmp, const I *nupd, const int64_t *xupd, const I *dist_aux_1,         \
      const I *xsuper, I *ipiv, const I *ia, const int64_t *apos, const I *avpos, const I *perm, \
      const void *reserved26, const I *subtree_ranges, const I *num_subtrees, const I *msglvl,   \
      I *error, const void *reserved31, const int64_t *xunz, T *unz, const I *iau,               \
      const int64_t *aposu, I *piv2, I *count_a, const R *pivot_eps, const R *scale,             \
      const I *fct_mode, const I *scaling, I *count_c, I *count_b, const I *arow, I *done,       \
      const void *dist_aux_2, const void *dist_aux_3, const I *updsn, const I *updlen,           \
      const I *unsym, const I *fact_type, const I *fct_sign, I *snode_order,                     \
      const I *snode_parent, const I *bs
/* For one right-hand side. snode_status has a word for each supernode, which becomes -1. */
#define DOD_ROZ_SCHEDULED_SOLVE_PARAMETERS(I, T)                                            \
  const I *bs, const I *n, const void *reserved3, const I *level_ranges, const I *max_rows, \
      const I *nsuper, const I *xsuper, const int64_t *xlindx, const I *lindx,              \
      const int64_t *xlnz, const T *lnz, const int64_t *xunz, const T *unz, const I *ipiv,  \
      const I *jpiv, T *rhs, const I *diagpiv, const I *nthreads, const I *distribution,    \
      I *snode_status, const I *ftype, const I *unsym, const I *symm, const I *phase,       \
      const I *trans, I *status

#define DOD_DECLARE(p, I, Context, kind, T, R)                                                    \
  DOD_EXPORT I dod_roz_##p##blkl_omp_zel_##kind(DOD_ROZ_SCHEDULED_FACTORIZE_PARAMETERS(I, T, R)); \
  DOD_EXPORT I dod_roz_##p##blkl_omp_zel_vbsr_##kind(                                             \
      DOD_ROZ_SCHEDULED_FACTORIZE_PARAMETERS(I, T, R), const int64_t *xlnzb,                      \
      const int64_t *lindx_off, const int64_t *avoff, const int64_t *xblk);                       \
  DOD_EXPORT void dod_roz_##p##blkslv_omp_zel_##kind(DOD_ROZ_SCHEDULED_SOLVE_PARAMETERS(I, T));   \
  DOD_EXPORT void dod_roz_##p##blkslv_omp_zel_vbsr_##kind(                                        \
      DOD_ROZ_SCHEDULED_SOLVE_PARAMETERS(I, T), const int64_t *xlnzv, const int64_t *lindx_off,   \
      const int64_t *xblk);
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
