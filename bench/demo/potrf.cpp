/*
 * Factors a symmetric positive definite matrix into L and its transpose and checks them through a
 * random vector.
 */
#include <dod/lapack.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Potrf : demo::Problem {
  const int64_t n = 4000;
  std::vector<double> a = test::random_vector<double>(n * n), factor;

  Potrf() {
    // Random values alone do not make a matrix positive definite; the large diagonal is there for
    // that.
    for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = double(n);
    factor = a;
  }

  void run() override {
    int64_t info;
    std::copy(a.begin(), a.end(), factor.begin());
    dod_lapack_dpotrf("L", &n, factor.data(), &n, &info);
  }

  // A x against L (L^T x).
  double difference() override {
    run();
    const std::vector<double> x = test::random_vector<double>(n, 2);
    std::vector<double> left(n), middle(n), right(n);
    for (int64_t j = 0; j < n; ++j) {
      left[j] += a[j * (n + 1)] * x[j];
      // Only the lower triangle counts, so each element below the diagonal also stands for its
      // mirror image above.
      for (int64_t i = j + 1; i < n; ++i) {
        left[i] += a[i + j * n] * x[j];
        left[j] += a[i + j * n] * x[i];
      }
      for (int64_t i = j; i < n; ++i) middle[j] += factor[i + j * n] * x[i];
    }
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = j; i < n; ++i) right[i] += factor[i + j * n] * middle[j];
    }
    return test::max_difference(left, right);
  }
};

const demo::Row<Potrf> row("dpotrf", "4000 x 4000");

}  // namespace
