// Inverses of triangles and solves with many right-hand sides in packed and band storage, against
// OpenBLAS on its own threads, with our matrix product beside the inverse: a sixth of vs_gemm is
// the share of its rate that the inverse reaches.
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

using Vector = std::vector<double>;

// Runs work(matrix, sides) on fresh copies of both; what keeps solutions moderate is large at the
// places diagonal(j) of the matrix.
template <class Diagonal, class Work>
auto on_fresh_copies(int64_t n, int64_t elements, int64_t sides, Diagonal diagonal, Work work) {
  Vector a = test::random_vector<double>(elements);
  for (int64_t j = 0; j < n; ++j) a[diagonal(j)] = double(n);
  return [=, b = test::random_vector<double>(sides), x = a, y = Vector(sides)]() mutable {
    bench::untimed([&] {
      std::copy(a.begin(), a.end(), x.begin());
      std::copy(b.begin(), b.end(), y.begin());
    });
    work(x.data(), y.data());
  };
}

// Inverted again, an inverse is the matrix that it came from, so that no run needs a fresh copy.
bench::Subject inverse_of(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t n) {
            auto* const run = bench::function<decltype(dod_lapack_dtrtri)>(symbol);
            Vector a = test::random_vector<double>(n * n);
            for (int64_t j = 0; j < n; ++j) a[j * (n + 1)] = double(n);
            return [=]() mutable {
              int64_t info;
              run("L", "N", &n, a.data(), &n, &info);
            };
          }};
}

const bench::Comparison inverses{
    "dtrtri",
    {200, 500, 1000, 2000, 4000, 8000},
    {inverse_of("ours", "", "dod_lapack_dtrtri"),
     inverse_of("openblas", bench::kOpenBlas, "dtrtri_"), bench::matrix_product()}};

constexpr int64_t kSides = 100;

bench::Subject packed_solve(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t n) {
            auto* const run = bench::function<decltype(dod_lapack_dpptrs)>(symbol);
            return on_fresh_copies(
                n, n * (n + 1) / 2, n * kSides, [=](int64_t j) { return j * (2 * n - j + 1) / 2; },
                [=](double* ap, double* b) {
                  int64_t info;
                  run("L", &n, &kSides, ap, b, &n, &info);
                });
          }};
}
const bench::Comparison packed{"dpptrs, 100 right-hand sides",
                               {200, 1000, 4000},
                               {packed_solve("ours", "", "dod_lapack_dpptrs"),
                                packed_solve("openblas", bench::kOpenBlas, "dpptrs_")}};

// The size is the number of diagonals beside the main one.
bench::Subject band_solve(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t kd) {
            auto* const run = bench::function<decltype(dod_lapack_dpbtrs)>(symbol);
            constexpr int64_t kOrder = 20000;
            const int64_t ldab = kd + 1;
            return on_fresh_copies(
                kOrder, kOrder * ldab, kOrder * kSides, [=](int64_t j) { return j * ldab; },
                [=](double* ab, double* b) {
                  int64_t info;
                  run("L", &kOrder, &kd, &kSides, ab, &ldab, b, &kOrder, &info);
                });
          }};
}
const bench::Comparison band{"dpbtrs, order 20000, 100 right-hand sides",
                             {1, 4, 16, 64, 256},
                             {band_solve("ours", "", "dod_lapack_dpbtrs"),
                              band_solve("openblas", bench::kOpenBlas, "dpbtrs_")}};

}  // namespace
