// C = alpha A B + beta C and C = alpha B A + beta C with a symmetric or Hermitian A, on all cores.
#include <dod/blas.h>

#include "core/blas/symmetric.hpp"
#include "core/service/profile.hpp"
#include "src/blas/product.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

// From this many vectors for each thread on, the kernel works as well on a thread's share of them
// as on all.
constexpr int64_t kManyVectors = 320;

// The sizes from which the many-core road pays.
constexpr int64_t kPanelRows = 1000, kPanelColumns = 1001;

// What the elements `block` of B give to the same elements of C, by the sequential kernel.
template <class T, bool kHermitian>
void run_diagonal(const SymmetricProduct<T, kHermitian>& p, Range block, T beta) {
  if (block.length <= 0 || p.vectors() <= 0) return;
  OneThread::symm<kHermitian>(p.side, p.triangle, p.alpha, p.a.block(block, block),
                              elements_of(p.side, p.b, block), beta,
                              elements_of(p.side, p.c, block));
}

// Every thread takes some of the vectors and all of A.
template <class T, bool kHermitian>
void divide_vectors(const SymmetricProduct<T, kHermitian>& p, Range block, T beta, int threads) {
  run_team(threads, [&](Member me) {
    run_diagonal(p.share(me.share(p.vectors(), 64 / sizeof(T))), block, beta);
  });
}

// Every thread takes all vectors and some of their elements, for which it needs a whole row of
// blocks of A.
template <class T, bool kHermitian>
void divide_order(const SymmetricProduct<T, kHermitian>& p, T beta, int threads) {
  run_team(threads, [&](Member me) {
    const Range own = me.share(p.order(), 64 / sizeof(T));
    run_diagonal(p, own, beta);
    p.template multiply_beside<OneThread>(own, {0, own.start}, T(1));
    p.template multiply_beside<OneThread>(own, {own.end(), p.order() - own.end()}, T(1));
  });
}

// One block column of A after the other, as wide as the threaded product packs at once; it does all
// but the diagonal.
template <class T, bool kHermitian>
void by_panels(const SymmetricProduct<T, kHermitian>& p, T beta, int threads) {
  const int64_t width = gemm_kernel<T>().depth, order = p.order();
  for (int64_t start = 0; start < order; start += width) {
    const Range block{start, std::min(width, order - start)};
    p.template multiply_beside<AllThreads>({0, start}, block, T(1));
    divide_vectors(p, block, beta, threads);
    p.template multiply_beside<AllThreads>({block.end(), order - block.end()}, block, beta);
    beta = T(1);  // the first block has applied it everywhere
  }
}

template <bool kHermitian, class T>
void symmetric_product(const char* side, const char* uplo, const int64_t* m, const int64_t* n,
                       const T* alpha, const T* a, const int64_t* lda, const T* b,
                       const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {
  if (*m <= 0 || *n <= 0 || (*alpha == T{} && *beta == T(1))) return;
  const auto p = symmetric_product_of<kHermitian>(side, uplo, m, n, alpha, a, lda, b, ldb, c, ldc);
  if (*alpha == T{}) {  // only scales C
    const Operand<T> none(p.c.columns_of({0, 0}));
    return OneThread::gemm(0, none, none, *beta, p.c);
  }
  const double order = double(p.order());
  const int threads = threads_for_products<T>(order * order * double(p.vectors()));
  // A strict sum must not depend on how many threads share it.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  if (threads == 1) {
    run_diagonal(p, {0, p.order()}, *beta);
  } else if (!strict && dod_serv_cpu_detect() == kManyCore &&
             dod_blas_get_kernel_api_version() == 2 && *m >= kPanelRows && *n >= kPanelColumns) {
    by_panels(p, *beta, threads);
  } else if (strict || p.vectors() >= p.order() || p.vectors() / threads >= kManyVectors) {
    divide_vectors(p, {0, p.order()}, *beta, threads);
  } else {
    divide_order(p, *beta, threads);
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, name, hermitian)                                                             \
  void dod_blas_##p##name(const char* side, const char* uplo, const int64_t* m, const int64_t* n, \
                          const T* alpha, const T* a, const int64_t* lda, const T* b,             \
                          const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {          \
    dod::symmetric_product<hermitian>(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);     \
  }
#define SYMM(p, T) EXPORT(p, T, symm, false)
#define HEMM(p, T) EXPORT(p, T, hemm, true)
DOD_FOR_EACH_TYPE(SYMM)
DOD_FOR_EACH_COMPLEX(HEMM)
