// The sequential LAPACK kernels that OpenBLAS has already.
#include <dod/core/lapack.h>

#include <cstddef>

// Fortran takes the length of each text after the last argument.
#define LENGTHS_0
#define LENGTHS_1 , size_t
#define LENGTHS_2 , size_t, size_t
#define ONES_0
#define ONES_1 , 1
#define ONES_2 , 1, 1
#define BARE(...) __VA_ARGS__

#define FORWARD(result, prefix, p, routine, parameters, arguments, texts) \
  extern "C" result p##routine##_(BARE parameters LENGTHS_##texts);       \
  result dod_lapack_##prefix##p##routine parameters {                     \
    return p##routine##_(BARE arguments ONES_##texts);                    \
  }
DOD_LAPACK_KERNELS(FORWARD)
