// The sequential kernels that OpenBLAS has already.
#include <dod/core/blas.h>

#define FORWARD(p, routine, parameters, arguments) \
  extern "C" void p##routine##_ parameters;        \
  void dod_blas_x##p##routine parameters { p##routine##_ arguments; }
DOD_OPENBLAS_KERNELS(FORWARD)
