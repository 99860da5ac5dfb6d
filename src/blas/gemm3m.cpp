// The complex product by three real ones: fewer multiplications than gemm's four, at some cost in
// accuracy.
#include "src/blas/gemm3m.hpp"

#include <dod/blas.h>
#include <dod/core/gemm.h>

namespace dod {
namespace {

// Decides once, on the whole problem, how a complex product is done. An empty C returns before
// anything is asked or run. Where three real products do not pay, as with 95 rows when 96 is the
// least, the ordinary gemm routine takes the whole problem. Otherwise run_blocks cuts it, and
// kernel3m runs on each block, however small.
template <class T, class Routine>
void gemm3m(const Product<T>& p, Routine* gemm, Routine* kernel3m) {
  if (p.c.empty()) return;
  if (!pays_from_three(p)) return p.run(gemm);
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
