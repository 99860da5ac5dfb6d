// QR and LQ factorizations against OpenBLAS on its own threads, beside our matrix product of the
// same order: two thirds of vs_gemm is the share of the product's rate that a square factorization
// reaches.
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

// With columns given, the size says how many rows there are.
bench::Subject routine(const char* name, const char* library, const std::string& symbol,
                       int64_t columns = 0) {
  return {name, library, [=](int64_t size) {
            auto* const run = bench::function<decltype(dod_lapack_dgeqrf)>(symbol.c_str());
            const int64_t n = columns ? columns : size, lwork = 64 * std::max(size, n);
            return bench::on_fresh_copies(test::random_vector<double>(size * n),
                                          [=, tau = std::vector<double>(std::min(size, n)),
                                           work = std::vector<double>(lwork)](double* a) mutable {
                                            int64_t info;
                                            run(&size, &n, a, &size, tau.data(), work.data(),
                                                &lwork, &info);
                                          });
          }};
}

const bench::Subject product = bench::matrix_product();

const bench::Comparison comparisons[] = {
    {"dgeqrf",
     {200, 500, 1000, 2000, 4000, 8000},
     {routine("ours", "", "dod_lapack_dgeqrf"), routine("openblas", bench::kOpenBlas, "dgeqrf_"),
      product}},
    {"dgeqrf_200_columns",
     {1000, 20000, 200000},
     {routine("ours", "", "dod_lapack_dgeqrf", 200),
      routine("openblas", bench::kOpenBlas, "dgeqrf_", 200)}},
    {"dgelqf",
     {500, 2000, 4000},
     {routine("ours", "", "dod_lapack_dgelqf"), routine("openblas", bench::kOpenBlas, "dgelqf_"),
      product}},
};

}  // namespace
