/*
 * Computes C = A A^T with dsyrk on a random square matrix and checks the first column against
 * plain loops.
 */
#include <dod/blas.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Syrk : demo::Problem {
  const int64_t n = 3000, k = 3000;
  const double alpha = 1, beta = 0;
  const std::vector<double> a = test::random_vector<double>(n * k);
  std::vector<double> c = std::vector<double>(n * n);

  void run() override {
    dod_blas_dsyrk("L", "N", &n, &k, &alpha, a.data(), &n, &beta, c.data(), &n);
  }

  // A column of C, summed up plainly.
  double difference() override {
    run();
    std::vector<double> column(n), got(c.begin(), c.begin() + n);
    // Row 0 of A gives the factors a[l * n]. Column 0 is the one column that lies wholly in the
    // triangle "L" fills.
    for (int64_t l = 0; l < k; ++l) {
      for (int64_t i = 0; i < n; ++i) column[i] += a[i + l * n] * a[l * n];
    }
    return test::max_difference(got, column);
  }
};

const demo::Row<Syrk> row("dsyrk", "3000 x 3000");

}  // namespace
