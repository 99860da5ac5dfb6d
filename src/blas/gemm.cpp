// C = alpha op(A) op(B) + beta C on all cores: the driver, which chooses how a team shares the
// product.
#include "src/blas/gemm.hpp"

#include <dod/blas.h>

#include "core/service/profile.hpp"
#include "src/blas/gemm_depth.hpp"
#include "src/blas/gemm_strategy.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

// So small a C, and so long an inner dimension, that blocks of C would be packed for little use.
template <class T>
bool is_deep(const Product<T>& p, int threads) {
  constexpr int64_t kSmallBlock = 64 * 64 * 8 / sizeof(T), kLeastDepth = 96;
  return p.m * p.n <= kSmallBlock * threads && p.k >= kLeastDepth * threads &&
         p.k >= 4 * std::max(p.m, p.n);
}

// Each thread computes all of C from a part of the inner dimension.
template <class T>
bool share_depth(const Product<T>& p, int threads) {
  const auto multiply = [](const Product<T>& part, Range) { run_kernel(part); };
  const auto all_rows = [&](int64_t) { return Range{0, p.m}; };
  return split_depth(p, threads, kGemmName<T>, multiply, all_rows);
}

// A single row or column of C is a matrix-vector product with the other operand.
template <class T>
void single_row_or_column(const Product<T>& p) {
  const bool plain_a = p.transa == 'N', plain_b = p.transb == 'N';
  if (p.m == 1) {
    const int64_t step = plain_a ? p.lda : 1;
    Threaded<T>::gemv(plain_b ? 'T' : 'N', plain_b ? p.k : p.n, plain_b ? p.n : p.k, p.alpha, p.b,
                   p.ldb, p.a, step, p.beta, p.c, p.ldc);
  } else {
    const int64_t step = plain_b ? 1 : p.ldb;
    Threaded<T>::gemv(plain_a ? 'N' : 'T', plain_a ? p.m : p.k, plain_a ? p.k : p.m, p.alpha, p.a,
                   p.lda, p.b, step, p.beta, p.c, 1);
  }
}

// The blocks that a stripe setting asks for: so many stripes of rows, cut where threads are left.
template <class T>
void run_stripes(const Product<T>& p, int stripes) {
  run_team(dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS), [&](Member member) {
    const Grid grid{std::min(stripes, member.size), std::max(1, member.size / stripes)};
    if (member.index >= grid.threads()) return;
    const Product<T> block = grid_block(p, grid, member.index);
    if (block.m > 0 && block.n > 0) run_kernel(block);
  });
}

template <class T>
void gemm(Product<T> p) {
  if (p.m <= 0 || p.n <= 0) return;
  if (p.alpha == T{}) p.k = 0;  // nothing of A and B may reach C, not even NaN
  // Strictly reproducible sums are added up in the same order for any number of threads.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  const bool kernel_records = dod_blas_get_kernel_api_version() == 2;
  if (!strict || !kernel_records) {
    const bool conjugates = !std::is_floating_point_v<T> && (p.transa == 'C' || p.transb == 'C');
    if (p.k > 0 && (p.m == 1 || p.n == 1) && !conjugates) return single_row_or_column(p);
    if (const int stripes = dod_serv_get_num_stripes(); stripes > 0) return run_stripes(p, stripes);
    if (!kernel_records) return strategy_gemm(p);
  }
  const int threads = threads_for_work(work_of(p));
  if (threads > 1 && !strict && is_deep(p, threads) && share_depth(p, threads)) return;
  run_grid(p, square_grid(p.m, p.n, threads), run_kernel<T>);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m,                \
                          const int64_t* n, const int64_t* k, const T* alpha, const T* a,          \
                          const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                          const int64_t* ldc) {                                                    \
    dod::gemm(dod::product_of(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc));      \
  }
DOD_FOR_EACH_TYPE(EXPORT)
