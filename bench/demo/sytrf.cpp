/*
 * Solves a symmetric system with dsytrf and dsytrs and multiplies the solution by the original
 * matrix to check it.
 */
#include <dod/lapack.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

// Factors an indefinite matrix and solves with it.
struct Sytrf : demo::Problem {
  const int64_t n = 3000, one = 1;
  const std::vector<double> a = test::random_vector<double>(n * n),
                            b = test::random_vector<double>(n, 2);
  std::vector<double> factor = a, x = b;
  std::vector<int64_t> pivots = std::vector<int64_t>(n);

  void run() override {
    int64_t info;
    double work;
    // Both calls work in place, so each run needs fresh copies of a and b.
    std::copy(a.begin(), a.end(), factor.begin());
    std::copy(b.begin(), b.end(), x.begin());
    // Here one is lwork, the least LAPACK accepts, so work can be a single number; in dsytrs it
    // counts the right-hand sides.
    dod_lapack_dsytrf("L", &n, factor.data(), &n, pivots.data(), &work, &one, &info);
    dod_lapack_dsytrs("L", &n, &one, factor.data(), &n, pivots.data(), x.data(), &n, &info);
  }

  // A x against b.
  double difference() override {
    run();
    std::vector<double> product(n);
    for (int64_t j = 0; j < n; ++j) {
      product[j] += a[j * (n + 1)] * x[j];
      for (int64_t i = j + 1; i < n; ++i) {
        product[i] += a[i + j * n] * x[j];
        product[j] += a[i + j * n] * x[i];
      }
    }
    return test::max_difference(product, b);
  }
};

const demo::Row<Sytrf> row("dsytrf", "3000 x 3000");

}  // namespace
