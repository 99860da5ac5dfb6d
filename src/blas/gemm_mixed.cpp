// C = alpha op(A) op(B) + beta C with a real A and complex B and C.
#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "src/blas/product.hpp"

#define EXPORT(name, parameters, arguments)                                           \
  void dod_blas_##name parameters {                                                   \
    const auto product = dod::product_of arguments;                                   \
    if (product.c.empty()) return;                                                    \
    dod::run_blocks(product, [](const auto& block) { block.run(dod_blas_x##name); }); \
  }
DOD_MIXED_KERNELS(EXPORT)
