// QR and LQ factorizations against OpenBLAS on its own threads, beside our matrix product of the
// same order. Every run includes the copy of a fresh matrix, whose time stands beside: two thirds
// of gemm_s / (ours_s - copy_s) is the share of the product's rate that a square factorization
// reaches.
#include <dod/blas.h>
#include <dod/lapack.h>

#include "bench/kit/compare.hpp"
#include "tests/kit/data.hpp"

namespace {

using Matrix = std::vector<double>;

// factor(m, n, a) on a fresh copy of the matrix.
template <class Factor>
std::function<void()> on_fresh_copies(int64_t m, int64_t n, Factor factor) {
  return [=, a = test::random_vector<double>(m * n), work = Matrix(m * n)]() mutable {
    std::copy(a.begin(), a.end(), work.begin());
    factor(m, n, work.data());
  };
}

// With columns given, the size says how many rows there are.
bench::Subject routine(const char* name, const char* library, const std::string& symbol,
                       int64_t columns = 0) {
  return {name, library, [=](int64_t size) {
            auto* const run = bench::function<decltype(dod_lapack_dgeqrf)>(symbol.c_str());
            const int64_t n = columns ? columns : size, lwork = 64 * std::max(size, n);
            return on_fresh_copies(size, n,
                                   [=, tau = Matrix(std::min(size, n)), work = Matrix(lwork)](
                                       int64_t m, int64_t n, double* a) mutable {
                                     int64_t info;
                                     run(&m, &n, a, &m, tau.data(), work.data(), &lwork, &info);
                                   });
          }};
}

const bench::Subject product{"gemm", "", [](int64_t n) {
                               return [=, a = test::random_vector<double>(n * n),
                                       c = Matrix(n * n)]() mutable {
                                 constexpr double kOne = 1, kZero = 0;
                                 dod_blas_dgemm("N", "N", &n, &n, &n, &kOne, a.data(), &n, a.data(),
                                                &n, &kZero, c.data(), &n);
                               };
                             }};
const bench::Subject copy{
    "copy", "", [](int64_t n) { return on_fresh_copies(n, n, [](int64_t, int64_t, double*) {}); }};

const bench::Comparison comparisons[] = {
    {"dgeqrf",
     {200, 500, 1000, 2000, 4000, 8000},
     {routine("ours", "", "dod_lapack_dgeqrf"), routine("openblas", bench::kOpenBlas, "dgeqrf_"),
      product, copy}},
    {"dgeqrf_200_columns",
     {1000, 20000, 200000},
     {routine("ours", "", "dod_lapack_dgeqrf", 200),
      routine("openblas", bench::kOpenBlas, "dgeqrf_", 200)}},
    {"dgelqf",
     {500, 2000, 4000},
     {routine("ours", "", "dod_lapack_dgelqf"), routine("openblas", bench::kOpenBlas, "dgelqf_"),
      product, copy}},
};

}  // namespace
