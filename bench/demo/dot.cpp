/*
 * Takes the dot product of two random vectors and measures its distance from a sum in long double.
 */
#include <dod/blas.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Dot : demo::Problem {
  const int64_t n = 10'000'000, one = 1;
  std::vector<double> x = test::random_vector<double>(n), y = test::random_vector<double>(n, 2);
  double result = 0;

  void run() override { result = dod_blas_ddot(&n, x.data(), &one, y.data(), &one); }

  double difference() override {
    long double expected = 0;
    // The cast comes before the product, so neither product nor sum is rounded to double.
    for (int64_t i = 0; i < n; ++i) expected += static_cast<long double>(x[i]) * y[i];
    run();
    return std::abs(static_cast<double>(result - expected));
  }
};

const demo::Row<Dot> row("ddot", "n = 10,000,000");

}  // namespace
