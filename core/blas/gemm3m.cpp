// The complex product by three real ones comes from OpenBLAS.
#include <dod/core/gemm.h>

#define FORWARD(name, parameters, arguments) \
  extern "C" void name##_ parameters;        \
  void dod_blas_x##name parameters { name##_ arguments; }
DOD_GEMM3M_KERNELS(FORWARD)
