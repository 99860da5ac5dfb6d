/*
 * Multiplies two dense matrices and checks the product through a random vector, which takes on the
 * order of n * n steps where a second full product would take n * n * n.
 */
#include <dod/blas.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Gemm : demo::Problem {
  const int64_t n = 2000;
  const double one = 1, zero = 0;
  const std::vector<double> a = test::random_vector<double>(n * n),
                            b = test::random_vector<double>(n * n, 2);
  std::vector<double> c = std::vector<double>(n * n);

  void run() override {
    dod_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n);
  }

  // C x against A (B x).
  double difference() override {
    run();
    const std::vector<double> x = test::random_vector<double>(n, 3);
    std::vector<double> inner(n), expected(n), found(n);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i)
        inner[i] += b[i + j * n] * x[j], found[i] += c[i + j * n] * x[j];
    }
    // inner must be complete before this loop, as each of its elements stands for a whole row of
    // B.
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) expected[i] += a[i + j * n] * inner[j];
    }
    return test::max_difference(found, expected);
  }
};

const demo::Row<Gemm> row("dgemm", "2000 x 2000 x 2000");

}  // namespace
