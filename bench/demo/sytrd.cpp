/*
 * Reduces a symmetric matrix to a tridiagonal T = Q^T A Q with dsytrd, and checks it by applying
 * both sides to one vector, which avoids ever forming Q.
 */
#include <dod/lapack.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Sytrd : demo::Problem {
  const int64_t n = 2000, lwork = 32 * n;
  const std::vector<double> a = test::random_vector<double>(n * n);
  std::vector<double> form = a, d = std::vector<double>(n), e = d, tau = d;
  std::vector<double> work = std::vector<double>(lwork);

  void run() override {
    int64_t info;
    // dsytrd overwrites its matrix with T and the reflectors, so a stays untouched for the check.
    std::copy(a.begin(), a.end(), form.begin());
    dod_lapack_dsytrd("L", &n, form.data(), &n, d.data(), e.data(), tau.data(), work.data(), &lwork,
                      &info);
  }

  // A x against Q (T (Q^T x)).
  double difference() override {
    run();
    const std::vector<double> x = test::random_vector<double>(n, 2);
    std::vector<double> left(n), middle = x, right(n);
    for (int64_t j = 0; j < n; ++j) {
      left[j] += a[j * (n + 1)] * x[j];
      // Only the lower triangle counts, so each element below the diagonal also stands in for its
      // mirror image.
      for (int64_t i = j + 1; i < n; ++i) {
        left[i] += a[i + j * n] * x[j];
        left[j] += a[i + j * n] * x[i];
      }
    }
    // Q is H(0) H(1) ... H(n - 2), so Q^T applies reflector 0 first and Q, below, applies it last.
    for (int64_t j = 0; j < n - 1; ++j) reflect(j, middle);
    for (int64_t i = 0; i < n; ++i) {
      right[i] = d[i] * middle[i];
      if (i > 0) right[i] += e[i - 1] * middle[i - 1];
      if (i < n - 1) right[i] += e[i] * middle[i + 1];
    }
    for (int64_t j = n - 2; j >= 0; --j) reflect(j, right);
    return test::max_difference(left, right);
  }

  // x = (I - tau v v^T) x with the reflector of column j.
  void reflect(int64_t j, std::vector<double>& x) const {
    const double* const v = &form[j * n];
    // v[j + 1] is taken as 1 and not read: dsytrd keeps e[j] in that place.
    double sum = x[j + 1];
    for (int64_t i = j + 2; i < n; ++i) sum += v[i] * x[i];
    x[j + 1] -= tau[j] * sum;
    for (int64_t i = j + 2; i < n; ++i) x[i] -= tau[j] * sum * v[i];
  }
};

const demo::Row<Sytrd> row("dsytrd", "2000 x 2000");

}  // namespace
