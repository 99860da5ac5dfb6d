/*
 * Factors a dense matrix into Q and R and checks both through a random vector, without ever
 * forming Q.
 */
#include <dod/lapack.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Geqrf : demo::Problem {
  const int64_t n = 4000;
  const std::vector<double> a = test::random_vector<double>(n * n);
  std::vector<double> factors = a, tau = std::vector<double>(n), work = tau;

  void run() override {
    int64_t info;
    // The factorization overwrites its input, so each run starts from a fresh copy.
    std::copy(a.begin(), a.end(), factors.begin());
    dod_lapack_dgeqrf(&n, &n, factors.data(), &n, tau.data(), work.data(), &n, &info);
  }

  // A x against Q (R x), one reflector of Q after the other.
  double difference() override {
    run();
    const std::vector<double> x = test::random_vector<double>(n, 2);
    std::vector<double> left(n), right(n);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) left[i] += a[i + j * n] * x[j];
      for (int64_t i = 0; i <= j; ++i) right[i] += factors[i + j * n] * x[j];
    }
    // Q is the product of the reflectors in ascending order, so the last one is applied first.
    for (int64_t j = n - 1; j >= 0; --j) {
      const double* const v = &factors[j * n];
      // The first element of v, a one, is not stored: its place holds the diagonal of R.
      double product = right[j];
      for (int64_t i = j + 1; i < n; ++i) product += v[i] * right[i];
      right[j] -= tau[j] * product;
      for (int64_t i = j + 1; i < n; ++i) right[i] -= tau[j] * product * v[i];
    }
    return test::max_difference(left, right);
  }
};

const demo::Row<Geqrf> row("dgeqrf", "4000 x 4000");

}  // namespace
