/* Derivatives for solvers of nonlinear systems. */
#ifndef DOD_TRS_H
#define DOD_TRS_H

#include <dod/types.h>

DOD_BEGIN_C

enum {
  DOD_TRS_SUCCESS = 1501,
  DOD_TRS_INVALID_OPTION = 1502, /* a null pointer, or a size or an eps that is not positive */
  DOD_TRS_OUT_OF_MEMORY = 1503
};

/* The Jacobian matrix of fcn at x by central differences. fcn computes m values f of n variables x,
   and several threads call it at a time. fjac has m rows and n columns, one after the other. eps is
   the step for variables no larger than itself, and relative to the variable for others. The x
   forms hand user_data, which may not be null, to fcn. */
#define DOD_DECLARE(p, R)                                                                  \
  DOD_EXPORT int64_t dod_trs_##p##jacobi(                                                  \
      void (*fcn)(const int64_t* m, const int64_t* n, const R* x, R* f), const int64_t* n, \
      const int64_t* m, R* fjac, const R* x, const R* eps);                                \
  DOD_EXPORT int64_t dod_trs_##p##jacobix(                                                 \
      void (*fcn)(const int64_t* m, const int64_t* n, const R* x, R* f, void* user_data),  \
      const int64_t* n, const int64_t* m, R* fjac, const R* x, const R* eps, void* user_data);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
