/*
 * Solves with the lower triangle of a sparse matrix for 64 right sides at once, then multiplies
 * back to recover them.
 */
#include <dod/spblas.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Csrsm : demo::Problem {
  const bench::Matrix a = bench::poisson(10'000'000);
  const int64_t m = a.rows(), vectors = 64;
  const std::vector<double> b = test::random_vector<double>(m * vectors);
  std::vector<double> x = std::vector<double>(m * vectors);

  void run() override {
    const double one = 1;
    // Vectors lie by rows: element j of row i is at i * 64 + j, hence vectors as both leading
    // dimensions.
    dod_spblas_dod_dcsrsm("N", &m, &vectors, &one, "TLNC", a.val.data(), a.indx.data(),
                          a.pntr.data(), a.pntr.data() + 1, b.data(), &vectors, x.data(), &vectors);
  }

  // The lower triangle times x against b.
  double difference() override {
    run();
    std::vector<double> product(m * vectors);
    for (int64_t i = 0; i < m; ++i) {
      // Stops at the first column past the diagonal, which relies on ascending columns within a
      // row.
      for (int64_t k = a.pntr[i]; k < a.pntr[i + 1] && a.indx[k] <= i; ++k) {
        for (int64_t j = 0; j < vectors; ++j) {
          product[i * vectors + j] += a.val[k] * x[a.indx[k] * vectors + j];
        }
      }
    }
    return test::max_difference(product, b);
  }
};

const demo::Row<Csrsm> row("dcsrsm", "5,000,000 x 64");

}  // namespace
