// Cholesky factorizations by tiles, against OpenBLAS on its own threads, beside our matrix product
// of the same order and a plain recursion over our threaded solves and updates. A sixth of vs_gemm
// is the share of the product's rate that the factorization reaches.
#include <dod/core/lapack.h>
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

// factor(n, a) for a positive definite matrix.
template <class Factor>
auto on_fresh_copies(int64_t n, Factor factor) {
  auto a = test::random_vector<double>(n * n);
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = double(n);
  return bench::on_fresh_copies(std::move(a), [=](double* copy) { factor(n, copy); });
}

bench::Subject routine(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t n) {
            auto* const run = bench::function<decltype(dod_lapack_dpotrf)>(symbol);
            return on_fresh_copies(n, [=](int64_t order, double* a) {
              int64_t info;
              run("L", &order, a, &order, &info);
            });
          }};
}

// Halves the matrix down to blocks for one thread.
void recurse(int64_t n, double* a, int64_t lda) {
  constexpr int64_t kBlock = 256;
  constexpr double kOne = 1, kMinusOne = -1;
  int64_t info;
  if (n <= kBlock) return dod_lapack_xdpotrf("L", &n, a, &lda, &info);
  const int64_t left = (n / 2 + kBlock - 1) / kBlock * kBlock, right = n - left;
  double* const corner = a + left * (lda + 1);
  recurse(left, a, lda);
  dod_blas_dtrsm("R", "L", "T", "N", &right, &left, &kOne, a, &lda, a + left, &lda);
  dod_blas_dsyrk("L", "N", &right, &left, &kMinusOne, a + left, &lda, &kOne, corner, &lda);
  recurse(right, corner, lda);
}

const bench::Comparison square{
    "dpotrf",
    {200, 500, 1000, 2000, 4000, 8000},
    {routine("ours", "", "dod_lapack_dpotrf"),
     routine("openblas", bench::kOpenBlas, "dpotrf_"),
     {"recursion", "",
      [](int64_t n) {
        return on_fresh_copies(n, [](int64_t order, double* a) { recurse(order, a, order); });
      }},
     bench::matrix_product()}};

}  // namespace
