/*
 * Adds 0.7 x to y with daxpy and compares the result with a plain loop.
 */
#include <dod/blas.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Axpy : demo::Problem {
  const int64_t n = 10'000'000, one = 1;
  const double alpha = 0.7;
  std::vector<double> x = test::random_vector<double>(n), y = test::random_vector<double>(n, 2);

  void run() override { dod_blas_daxpy(&n, &alpha, x.data(), &one, y.data(), &one); }

  double difference() override {
    // Runs accumulate in y, so y restarts from x here; each element then ends near 1.7 x[i].
    std::vector<double> expected = y = x;
    for (int64_t i = 0; i < n; ++i) expected[i] += alpha * x[i];
    run();
    return test::max_difference(y, expected);
  }
};

const demo::Row<Axpy> row("daxpy", "n = 10,000,000");

}  // namespace
