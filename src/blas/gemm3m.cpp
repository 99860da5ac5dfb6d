// The complex product by three real ones: fewer multiplications than gemm's four, at some cost in
// accuracy.
#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "src/blas/product.hpp"

namespace dod {
namespace {

// Below this in any dimension the sums of parts cost more than the fourth product.
constexpr int64_t kLeast = 96;

template <class T, class Kernel>
void gemm3m(const Product<T>& product, Kernel gemm, Kernel kernel3m) {
  if (product.m <= 0 || product.n <= 0) return;
  if (std::min({product.m, product.n, product.k}) < kLeast || product.alpha == T{}) {
    return product.run(gemm);
  }
  run_blocks(product, [&](const Product<T>& block) { block.run(kernel3m); });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                           \
  void dod_blas_##p##gemm3m(const char* transa, const char* transb, const int64_t* m,          \
                            const int64_t* n, const int64_t* k, const T* alpha, const T* a,    \
                            const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, \
                            T* c, const int64_t* ldc) {                                        \
    dod::gemm3m(dod::product_of(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc), \
                dod_blas_##p##gemm, dod_blas_x##p##gemm3m);                                    \
  }
DOD_FOR_EACH_COMPLEX(EXPORT)
