/*
 * Multiplies a dense matrix by a vector, scaled by 0.7, and compares with a plain version from the
 * test kit.
 */
#include "tests/kit/gemv.hpp"

#include <dod/blas.h>

#include "bench/kit/demo.hpp"

namespace {

struct Gemv : demo::Problem {
  const int64_t n = 6000, one = 1;
  const double alpha = 0.7, beta = 0;
  // y starts as x only for its length; beta is 0, so its values do not enter.
  std::vector<double> a = test::random_vector<double>(n * n), x = test::random_vector<double>(n, 2),
                      y = x;

  void run() override {
    dod_blas_dgemv("N", &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(), &one);
  }

  double difference() override {
    std::vector<double> expected(n);
    test::plain_gemv('N', n, n, alpha, a, n, x, 1, beta, expected, 1);
    run();
    return test::max_difference(y, expected);
  }
};

const demo::Row<Gemv> row("dgemv", "n = 6000");

}  // namespace
