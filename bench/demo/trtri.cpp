/*
 * Inverts a lower triangular matrix with dtrtri and checks the inverse by applying it and then A
 * to a vector, which is compared with the result.
 */
#include <dod/lapack.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Trtri : demo::Problem {
  const int64_t n = 4000;
  std::vector<double> a = test::random_vector<double>(n * n), inverse;

  Trtri() {
    for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = double(n);
    // This gives inverse its size, which the copy in run relies on.
    inverse = a;
  }

  void run() override {
    int64_t info;
    std::copy(a.begin(), a.end(), inverse.begin());
    dod_lapack_dtrtri("L", "N", &n, inverse.data(), &n, &info);
  }

  // A (A^-1 x) against x.
  double difference() override {
    run();
    const std::vector<double> x = test::random_vector<double>(n, 2);
    std::vector<double> middle(n), product(n);
    for (int64_t j = 0; j < n; ++j) {
      // i starts at j because the strict upper triangle still holds random numbers, which dtrtri
      // doesn't touch.
      for (int64_t i = j; i < n; ++i) middle[i] += inverse[i + j * n] * x[j];
    }
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = j; i < n; ++i) product[i] += a[i + j * n] * middle[j];
    }
    return test::max_difference(product, x);
  }
};

const demo::Row<Trtri> row("dtrtri", "4000 x 4000");

}  // namespace
