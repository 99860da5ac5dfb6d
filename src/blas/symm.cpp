// C = alpha A B + beta C and C = alpha B A + beta C with a symmetric or Hermitian A, on all cores.
#include <dod/blas.h>
#include <dod/core/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/symmetric.hpp"
#include "core/service/profile.hpp"
#include "src/blas/gemm_pack.hpp"
#include "src/blas/product.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

// What the elements `block` of B give to the same elements of C, by the sequential kernel.
#define OVERLOAD(p, T, routine, hermitian)                                                  \
  void run_diagonal(const SymmetricProduct<T, hermitian>& product, Range block, T beta) {   \
    if (block.length <= 0 || product.vectors <= 0) return;                                  \
    const int64_t m = product.left ? block.length : product.vectors;                        \
    const int64_t n = product.left ? product.vectors : block.length;                        \
    dod_blas_x##p##routine(product.left ? "L" : "R", product.upper ? "U" : "L", &m, &n,     \
                           &product.alpha, product.a + block.start * (product.lda + 1),     \
                           &product.lda, product.b_at(block.start, 0), &product.ldb, &beta, \
                           product.c_at(block.start, 0), &product.ldc);                     \
  }
#define SYMM_OVERLOAD(p, T) OVERLOAD(p, T, symm, false)
#define HEMM_OVERLOAD(p, T) OVERLOAD(p, T, hemm, true)
DOD_FOR_EACH_TYPE(SYMM_OVERLOAD)
DOD_FOR_EACH_COMPLEX(HEMM_OVERLOAD)

// From this many vectors for each thread on, the kernel works as well on a thread's share of them
// as on all.
constexpr int64_t kManyVectors = 320;

// The sizes from which the many-core road pays.
constexpr int64_t kPanelRows = 1000, kPanelColumns = 1001;

// Every thread takes some of the vectors and all of A.
template <class Product, class T>
void divide_vectors(const Product& p, Range block, T beta, int threads) {
  run_team(threads, [&](Member member) {
    const Range share = balanced_range(p.vectors, member.index, member.size, 64 / sizeof(T));
    run_diagonal(p.share(share), block, beta);
  });
}

// Every thread takes all vectors and some of their elements, for which it needs a whole row of
// blocks of A.
template <class Product, class T>
void divide_order(const Product& p, T beta, int threads) {
  run_team(threads, [&](Member member) {
    const Range own = balanced_range(p.order, member.index, member.size, 64 / sizeof(T));
    const auto gemm = [](auto... arguments) { core::gemm(arguments...); };
    run_diagonal(p, own, beta);
    p.run_beside(own, {0, own.start}, T(1), gemm);
    p.run_beside(own, {own.end(), p.order - own.end()}, T(1), gemm);
  });
}

// One block column of A after the other, as wide as the threaded product packs at once; it does all
// but the diagonal.
template <class Product, class T>
void by_panels(const Product& p, T beta, int64_t width, int threads) {
  const auto gemm = [](auto... arguments) { Threaded<T>::gemm(arguments...); };
  for (int64_t start = 0; start < p.order; start += width) {
    const Range block{start, std::min(width, p.order - start)};
    p.run_beside({0, start}, block, T(1), gemm);
    divide_vectors(p, block, beta, threads);
    p.run_beside({block.end(), p.order - block.end()}, block, beta, gemm);
    beta = T(1);  // the first block has applied it everywhere
  }
}

template <bool kHermitian, class T>
void symmetric_product(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                       const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m <= 0 || n <= 0 || (alpha == T{} && beta == T(1))) return;
  if (alpha == T{}) {  // only scales C
    return core::gemm('N', 'N', m, n, 0, alpha, a, lda, b, ldb, beta, c, ldc);
  }
  const SymmetricProduct<T, kHermitian> p(side, uplo, m, n, alpha, a, lda, b, ldb, c, ldc);
  const int threads = threads_for_work(kWeight<T> * p.order * p.order * p.vectors);
  // A strict sum must not depend on how many threads share it.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  if (threads == 1) {
    run_diagonal(p, {0, p.order}, beta);
  } else if (!strict && dod_serv_cpu_detect() == kManyCore &&
             dod_blas_get_kernel_api_version() == 2 && m >= kPanelRows && n >= kPanelColumns) {
    by_panels(p, beta, PanelKernel<T>().buffers.block_k, threads);
  } else if (strict || p.vectors >= p.order || p.vectors / threads >= kManyVectors) {
    divide_vectors(p, {0, p.order}, beta, threads);
  } else {
    divide_order(p, beta, threads);
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, name, hermitian)                                                             \
  void dod_blas_##p##name(const char* side, const char* uplo, const int64_t* m, const int64_t* n, \
                          const T* alpha, const T* a, const int64_t* lda, const T* b,             \
                          const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {          \
    dod::symmetric_product<hermitian>(*side, *uplo, *m, *n, *alpha, a, *lda, b, *ldb, *beta, c,   \
                                      *ldc);                                                      \
  }
#define SYMM(p, T) EXPORT(p, T, symm, false)
#define HEMM(p, T) EXPORT(p, T, hemm, true)
DOD_FOR_EACH_TYPE(SYMM)
DOD_FOR_EACH_COMPLEX(HEMM)
