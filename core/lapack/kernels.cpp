// The sequential LAPACK kernels that OpenBLAS has already.
#include <dod/core/lapack.h>

#include <cstddef>

// Fortran takes the length of each text after the last argument.
#define LENGTHS_0
#define LENGTHS_1 , size_t
#define ONES_0
#define ONES_1 , 1
#define BARE(...) __VA_ARGS__

#define FORWARD(prefix, p, routine, parameters, arguments, texts) \
  extern "C" void p##routine##_(BARE parameters LENGTHS_##texts); \
  void dod_lapack_##prefix##p##routine parameters { p##routine##_(BARE arguments ONES_##texts); }
DOD_LAPACK_KERNELS(FORWARD)
