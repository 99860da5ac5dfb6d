// The sequential LAPACK kernels that OpenBLAS has already, and its messages.
#include <dod/core/lapack.h>
#include <dod/core/serv.h>

#include <cstddef>
#include <string_view>

// Fortran takes the length of each text after the last argument.
#define LENGTHS_0
#define LENGTHS_1 , size_t
#define LENGTHS_2 LENGTHS_1, size_t
#define LENGTHS_3 LENGTHS_2, size_t
#define LENGTHS_4 LENGTHS_3, size_t
#define ONES_0
#define ONES_1 , 1
#define ONES_2 ONES_1, 1
#define ONES_3 ONES_2, 1
#define ONES_4 ONES_3, 1
#define BARE(...) __VA_ARGS__

#define FORWARD(prefix, p, routine, parameters, arguments, texts) \
  extern "C" void p##routine##_(BARE parameters LENGTHS_##texts); \
  void dod_lapack_##prefix##p##routine parameters { p##routine##_(BARE arguments ONES_##texts); }
DOD_LAPACK_KERNELS(FORWARD)

// What BLAS and LAPACK call for a bad argument. The name comes with blanks or a zero at its end.
extern "C" void xerbla_(const char* routine, const int64_t* position, size_t length) {
  const std::string_view name(routine, length);
  const size_t last = name.find_last_not_of(std::string_view(" \0", 2));
  dod_serv_xerbla(routine, position, int32_t(last + 1));
}
