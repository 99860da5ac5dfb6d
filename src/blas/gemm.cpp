// C = alpha op(A) op(B) + beta C on all cores: the driver, which chooses how a team shares the
// product.
#include "src/blas/gemm.hpp"

#include <dod/blas.h>

#include "core/service/profile.hpp"
#include "src/blas/gemm_depth.hpp"
#include "src/blas/threaded.hpp"
#include "src/blas/tiny.hpp"

namespace dod {
namespace {

// Shares the inner dimension too, where that pays. Says whether it did.
template <class T>
bool share_depth(const Product<T>& p, int threads) {
  constexpr int64_t kLeastDepth = 96;
  const int depth = best_depth(p, threads, kTile, kLeastDepth);
  if (depth == 1) return false;
  const Shape s = shape_of(p);
  const Grid grid = square_grid({s.m, s.n, s.k / depth}, threads / depth);
  const auto multiply = [&](const Product<T>& part, int place, Range) {
    const Block block = grid_block(s.m, s.n, grid, place);
    if (!block.empty()) run_kernel(part.block(block.rows, block.columns));
  };
  const auto all_rows = [&](int64_t) { return Range{0, s.m}; };
  return split_depth(p, grid.threads(), depth, 1, kGemmName<T>, multiply, all_rows);
}

template <class T>
void multiply(Product<T> p) {
  if (p.c.empty()) return;
  if (p.alpha == T{}) p = p.inner({0, 0});  // nothing of A and B may reach C, not even NaN
  // Strictly reproducible sums are added up in the same order for any number of threads.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  const bool kernel_records = dod_blas_get_kernel_api_version() == 2;
  if (!strict || !kernel_records) {
    if (has_vector(p)) return multiply_vector<Threaded>(p);
    if (const int stripes = dod_serv_get_num_stripes(); stripes > 0) {
      return run_grid(p, striped_grid(stripes), run_kernel<T>);
    }
    if (!kernel_records) return strategy_gemm(p);
  }
  const int threads = threads_for(p);
  if (threads == 1) return run_kernel(p);
  if (!strict && share_depth(p, threads)) return;
  run_grid(p, square_grid(shape_of(p), threads), run_kernel<T>);
}

template <class T>
void gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
          const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,
          const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {
  multiply(product_of(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc));
}

// Whether the sequential kernel is done with a tiny row of C before a matrix-vector product is:
// with a plain A up to so many multiplications, with a transposed one where it takes dot products
// of columns. Otherwise it has to turn A first.
template <class T>
bool is_short_row(char transa, char transb, int64_t n, int64_t k) {
  constexpr int64_t kMost = 128 / kParts<T>;
  return is_letter(transa, 'N') ? n * k <= kMost : is_letter(transb, 'N');
}

}  // namespace
}  // namespace dod

// With the same arguments, either routine takes over the call as it is.
#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m,                \
                          const int64_t* n, const int64_t* k, const T* alpha, const T* a,          \
                          const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                          const int64_t* ldc) {                                                    \
    const bool tiny =                                                                              \
        dod::is_tiny(*m, *n, *k) && (*m > 1 || dod::is_short_row<T>(*transa, *transb, *n, *k));    \
    auto* const gemm = tiny ? dod_blas_x##p##gemm : dod::gemm<T>;                                  \
    gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                            \
  }
DOD_FOR_EACH_TYPE(EXPORT)
