// Eigenvalues and vectors of tridiagonal matrices against OpenBLAS on its own threads, beside a
// matrix product of the same order. The matrices come from dense random ones: others would need
// hardly any merging.
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

using Vector = std::vector<double>;

// The diagonals of the tridiagonal form, one after the other.
Vector tridiagonal_form(int64_t n) {
  Vector a = test::random_vector<double>(n * n), diagonals(2 * n), tau(n), work(64 * n);
  const int64_t lwork = 64 * n;
  int64_t info;
  dod_lapack_dsytrd("L", &n, a.data(), &n, &diagonals[0], &diagonals[n], tau.data(), work.data(),
                    &lwork, &info);
  return diagonals;
}

bench::Subject solver(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t n) {
            auto* const run = bench::function<decltype(dod_lapack_dstedc)>(symbol);
            return [=, diagonals = tridiagonal_form(n), copy = Vector(2 * n), z = Vector(n * n),
                    work = Vector(1 + 4 * n + n * n),
                    iwork = std::vector<int64_t>(3 + 5 * n)]() mutable {
              const int64_t lwork = work.size(), liwork = iwork.size();
              int64_t info;
              copy = diagonals;
              run("I", &n, &copy[0], &copy[n], z.data(), &n, work.data(), &lwork, iwork.data(),
                  &liwork, &info);
            };
          }};
}

const bench::Comparison comparison{
    "dstedc",
    {1000, 2000, 4000},
    {solver("ours", "", "dod_lapack_dstedc"), solver("openblas", bench::kOpenBlas, "dstedc_"),
     bench::matrix_product()}};

}  // namespace
