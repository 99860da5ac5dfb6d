// The complex product by three real ones comes from OpenBLAS.
#include <dod/core/blas.h>
#include <dod/core/gemm.h>

#include "core/blas/gemm.hpp"

namespace {

// Without products to add up, only C is scaled, as by gemm.
template <class T, class Routine>
void gemm3m(const dod::Product<T>& p, Routine* gemm, Routine* openblas) {
  p.run(p.c.empty() || p.depth() <= 0 ? gemm : openblas);
}

}  // namespace

#define EXPORT(p, routine, parameters, arguments)                       \
  extern "C" void p##routine##3m_ parameters;                           \
  void dod_blas_x##p##routine##3m parameters {                          \
    gemm3m(dod::product_of arguments, dod_blas_x##p##gemm, p##gemm3m_); \
  }
DOD_GEMM_KERNEL(EXPORT, c, dod_complex_float)
DOD_GEMM_KERNEL(EXPORT, z, dod_complex_double)
