// C = alpha op(A) op(B) + beta C with a real A and complex B and C.
#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "src/blas/product.hpp"

namespace dod {
namespace {

template <class T, class A, class Kernel>
void mixed_gemm(const Product<T, A>& product, Kernel kernel) {
  if (product.m <= 0 || product.n <= 0) return;
  run_blocks(product, [&](const Product<T, A>& block) { block.run(kernel); });
}

}  // namespace
}  // namespace dod

#define EXPORT(name, parameters, arguments) \
  void dod_blas_##name parameters { dod::mixed_gemm(dod::product_of arguments, dod_blas_x##name); }
DOD_MIXED_KERNELS(EXPORT)
