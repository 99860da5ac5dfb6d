// C = alpha A B + beta C and C = alpha B A + beta C with a symmetric or Hermitian A, on all cores.
#include <dod/blas.h>
#include <dod/core/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "core/service/profile.hpp"
#include "src/blas/panel_depth.hpp"
#include "src/blas/product.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

#define OVERLOAD(p, T, name)                                                                           \
  void name##_kernel(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,     \
                     const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {                             \
    dod_blas_x##p##name(&side, &uplo, &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);               \
  }
#define SYMM_OVERLOAD(p, T) OVERLOAD(p, T, symm)
#define HEMM_OVERLOAD(p, T) OVERLOAD(p, T, hemm)
DOD_FOR_EACH_TYPE(SYMM_OVERLOAD)
DOD_FOR_EACH_COMPLEX(HEMM_OVERLOAD)

// A of order `order` beside the vectors of B and C: their columns where A stands on the left, their rows where
// it stands on the right.
template <class T, bool kHermitian>
struct SymmetricProduct {
  bool left, upper;
  int64_t order, vectors;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T* c;
  int64_t ldc;

  // Element i of vector v.
  const T* b_at(int64_t i, int64_t v) const { return left ? b + i + v * ldb : b + v + i * ldb; }
  T* c_at(int64_t i, int64_t v) const { return left ? c + i + v * ldc : c + v + i * ldc; }

  SymmetricProduct share(Range range) const {
    SymmetricProduct some = *this;
    some.vectors = range.length;
    some.b = b_at(0, range.start);
    some.c = c_at(0, range.start);
    return some;
  }

  // What the elements `block` of B give to the same elements of C, on the calling thread.
  void run_diagonal(Range block, T beta) const {
    if (block.length <= 0 || vectors <= 0) return;
    const auto run = [&](auto kernel) {
      kernel(left ? 'L' : 'R', upper ? 'U' : 'L', left ? block.length : vectors,
             left ? vectors : block.length, alpha, a + block.start * (lda + 1), lda,
             b_at(block.start, 0), ldb, beta, c_at(block.start, 0), ldc);
    };
    if constexpr (kHermitian) {
      run([](auto... arguments) { hemm_kernel(arguments...); });
    } else {
      run([](auto... arguments) { symm_kernel(arguments...); });
    }
  }

  // What the elements `from` of B give to other elements of C. Their block of A is stored as it is or, on the
  // other side of the diagonal, transposed.
  template <class Gemm>
  void run_beside(Range to, Range from, T beta, Gemm gemm) const {
    if (to.length <= 0 || from.length <= 0) return;
    const Range rows = left ? to : from, columns = left ? from : to;
    const bool stored = upper == (rows.start < columns.start);
    const char trans = stored ? 'N' : kHermitian ? 'C' : 'T';
    const T* block = stored ? a + rows.start + columns.start * lda : a + columns.start + rows.start * lda;
    if (left) {
      gemm(trans, 'N', to.length, vectors, from.length, alpha, block, lda, b_at(from.start, 0), ldb,
           beta, c_at(to.start, 0), ldc);
    } else {
      gemm('N', trans, vectors, to.length, from.length, alpha, b_at(from.start, 0), ldb, block, lda,
           beta, c_at(to.start, 0), ldc);
    }
  }
};

// From this many vectors for each thread on, the kernel works as well on a thread's share of them as on all.
constexpr int64_t kManyVectors = 320;

// The sizes from which the many-core road pays.
constexpr int64_t kPanelRows = 1000, kPanelColumns = 1001;

// Every thread takes some of the vectors and all of A.
template <class Product, class T>
void divide_vectors(const Product& p, Range block, T beta, int threads) {
  run_team(threads, [&](Member member) {
    const Range share = balanced_range(p.vectors, member.index, member.size, 64 / sizeof(T));
    p.share(share).run_diagonal(block, beta);
  });
}

// Every thread takes all vectors and some of their elements, for which it needs a whole row of blocks of A.
template <class Product, class T>
void divide_order(const Product& p, T beta, int threads) {
  run_team(threads, [&](Member member) {
    const Range own = balanced_range(p.order, member.index, member.size, 64 / sizeof(T));
    const auto gemm = [](auto... arguments) { core::gemm(arguments...); };
    p.run_diagonal(own, beta);
    p.run_beside(own, {0, own.start}, T(1), gemm);
    p.run_beside(own, {own.end(), p.order - own.end()}, T(1), gemm);
  });
}

// One block column of A after the other, of which the threaded product does all but the diagonal.
template <class Product, class T>
void by_panels(const Product& p, T beta, int64_t width, int threads) {
  const auto gemm = [](auto... arguments) { threaded::gemm(arguments...); };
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
  if (alpha == T{}) {  // A and B are not read, and a zero beta also clears NaN
    for (int64_t j = 0; j < n; ++j, c += ldc) {
      for (int64_t i = 0; i < m; ++i) c[i] = beta == T{} ? T{} : beta * c[i];
    }
    return;
  }
  const bool left = is_letter(side, 'L');
  const int64_t order = left ? m : n, vectors = left ? n : m;
  const SymmetricProduct<T, kHermitian> p{left, is_letter(uplo, 'U'), order, vectors, alpha, a, lda,
                                          b, ldb, c, ldc};
  const int threads = threads_for_blocks(order, order, vectors);
  const int32_t code_path = dod_serv_cpu_detect();
  // A strict sum must not depend on how many threads share it.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  if (threads == 1) {
    p.run_diagonal({0, order}, beta);
  } else if (!strict && code_path == kManyCore && dod_blas_get_kernel_api_version() == 2 &&
             m >= kPanelRows && n >= kPanelColumns) {
    by_panels(p, beta, panel_depth<T>(code_path), threads);
  } else if (strict || vectors >= order || vectors / threads >= kManyVectors) {
    divide_vectors(p, {0, order}, beta, threads);
  } else {
    divide_order(p, beta, threads);
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, name, hermitian)                                                                 \
  void dod_blas_##p##name(const char* side, const char* uplo, const int64_t* m, const int64_t* n,     \
                          const T* alpha, const T* a, const int64_t* lda, const T* b,                 \
                          const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {              \
    dod::symmetric_product<hermitian>(*side, *uplo, *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc); \
  }
#define SYMM(p, T) EXPORT(p, T, symm, false)
#define HEMM(p, T) EXPORT(p, T, hemm, true)
DOD_FOR_EACH_TYPE(SYMM)
DOD_FOR_EACH_COMPLEX(HEMM)
