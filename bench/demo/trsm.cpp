/*
 * Solves A X = B with dtrsm for a lower triangular A and checks one column by multiplying back.
 */
#include <dod/blas.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Trsm : demo::Problem {
  const int64_t n = 4000, vectors = 2000;
  const double one = 1;
  std::vector<double> a = test::random_vector<double>(n * n);
  const std::vector<double> b = test::random_vector<double>(n * vectors, 2);
  std::vector<double> x = b;

  Trsm() {
    // A plain random triangle is typically so ill-conditioned that its solutions grow out of hand.
    // Elements scaled by 1 / n below a diagonal of 2 counter that.
    for (double& element : a) element /= n;
    for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = 2;
  }

  void run() override {
    // dtrsm replaces B by X in place.
    std::copy(b.begin(), b.end(), x.begin());
    dod_blas_dtrsm("L", "L", "N", "N", &n, &vectors, &one, a.data(), &n, x.data(), &n);
  }

  // A x against b for the last vector.
  double difference() override {
    run();
    const double* const solution = x.data() + (vectors - 1) * n;
    std::vector<double> product(n);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = j; i < n; ++i) product[i] += a[i + j * n] * solution[j];
    }
    return test::max_difference(product, std::vector<double>(b.end() - n, b.end()));
  }
};

const demo::Row<Trsm> row("dtrsm", "4000 x 2000");

}  // namespace
