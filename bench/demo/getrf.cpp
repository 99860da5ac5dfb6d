/*
 * Factors a dense matrix into L and U with row exchanges and checks them through a random vector.
 */
#include <dod/lapack.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Getrf : demo::Problem {
  const int64_t n = 4000;
  const std::vector<double> a = test::random_vector<double>(n * n);
  std::vector<double> factors = a;
  std::vector<int64_t> pivots = std::vector<int64_t>(n);

  void run() override {
    int64_t info;
    std::copy(a.begin(), a.end(), factors.begin());
    dod_lapack_dgetrf(&n, &n, factors.data(), &n, pivots.data(), &info);
  }

  // P A x against L U x.
  double difference() override {
    run();
    std::vector<double> left(n), x = test::random_vector<double>(n, 2), right(n);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) left[i] += a[i + j * n] * x[j];
    }
    // The exchanges apply in this order, since a row may move more than once; pivots count from 1.
    for (int64_t i = 0; i < n; ++i) std::swap(left[i], left[pivots[i] - 1]);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i <= j; ++i) right[i] += factors[i + j * n] * x[j];
    }
    // The ones on the diagonal of L are not stored. Going backwards, right[j] still holds its
    // element of U x when it is used.
    for (int64_t j = n - 1; j >= 0; --j) {
      for (int64_t i = j + 1; i < n; ++i) right[i] += factors[i + j * n] * right[j];
    }
    return test::max_difference(left, right);
  }
};

const demo::Row<Getrf> row("dgetrf", "4000 x 4000");

}  // namespace
