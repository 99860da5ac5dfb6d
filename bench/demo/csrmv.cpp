/*
 * Multiplies a matrix in compressed rows by a vector and checks it with a plain double loop over
 * rows and entries.
 */
#include <dod/spblas.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Csrmv : demo::Problem {
  const bench::Matrix a = bench::poisson(10'000'000);
  const int64_t m = a.rows();
  const std::vector<double> x = test::random_vector<double>(m);
  std::vector<double> y = std::vector<double>(m);

  void run() override {
    const double one = 1, zero = 0;
    // Row i ends where row i + 1 begins, so the pointers shifted by one serve as the ends. With
    // zero for beta, y from earlier runs does not count.
    dod_spblas_dod_dcsrmv("N", &m, &m, &one, "GLNC", a.val.data(), a.indx.data(), a.pntr.data(),
                          a.pntr.data() + 1, x.data(), &zero, y.data());
  }

  double difference() override {
    run();
    std::vector<double> expected(m);
    for (int64_t i = 0; i < m; ++i) {
      for (int64_t k = a.pntr[i]; k < a.pntr[i + 1]; ++k) expected[i] += a.val[k] * x[a.indx[k]];
    }
    return test::max_difference(y, expected);
  }
};

const demo::Row<Csrmv> row("dcsrmv", "10,000,000 entries");

}  // namespace
