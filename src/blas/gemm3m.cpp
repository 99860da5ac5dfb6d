// The complex product by three real ones: fewer multiplications than gemm's four, at some cost in
// accuracy.
#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "core/service/profile.hpp"
#include "src/blas/product.hpp"

namespace dod {
namespace {

// Below this in any dimension the sums of parts cost more than the fourth product.
constexpr int64_t kLeast = 96;

template <class T, class Routine>
void gemm3m(const Product<T>& p, Routine* gemm, Routine* kernel3m) {
  if (p.c.empty()) return;
  // With AVX-512 the ordinary product is always the faster one.
  if (dod_serv_cpu_detect() > kAvx2 || std::min({p.c.rows, p.c.columns, p.depth()}) < kLeast ||
      p.alpha == T{}) {
    return p.run(gemm);
  }
  run_blocks(p, [=](const Product<T>& block) { block.run(kernel3m); });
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
