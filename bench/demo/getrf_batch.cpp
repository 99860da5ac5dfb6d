/*
 * Factors 10000 small matrices in one call, all in one array, and reports the largest deviation
 * among them.
 */
#include <dod/lapack_batch.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct GetrfBatch : demo::Problem {
  const int64_t n = 16, count = 10000, square = n * n;
  const std::vector<double> a = test::random_vector<double>(count * square);
  std::vector<double> factors = a;
  std::vector<int64_t> pivots = std::vector<int64_t>(count * n), info = pivots;

  void run() override {
    std::copy(a.begin(), a.end(), factors.begin());
    // The strides are 256 values from matrix to matrix and 16 from pivots to pivots; info gets one
    // result for each matrix.
    dod_lapack_dgetrf_batch_strided(&n, &n, factors.data(), &n, &square, pivots.data(), &n, &count,
                                    info.data(), 0);
  }

  // P A x against L U x for every matrix.
  double difference() override {
    run();
    const std::vector<double> x = test::random_vector<double>(n, 2);
    double largest = 0;
    for (int64_t matrix = 0; matrix < count; ++matrix) {
      // Matrix 2 begins at value 512, its pivots at 32.
      const double *const from = &a[matrix * square], *const lu = &factors[matrix * square];
      std::vector<double> left(n), right(n);
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < n; ++i) left[i] += from[i + j * n] * x[j];
        for (int64_t i = 0; i <= j; ++i) right[i] += lu[i + j * n] * x[j];
      }
      // Pivots count from 1 within their own matrix.
      for (int64_t i = 0; i < n; ++i) std::swap(left[i], left[pivots[matrix * n + i] - 1]);
      // Backwards, so that right[j] is still free of terms of L when it multiplies column j.
      for (int64_t j = n - 1; j >= 0; --j) {
        for (int64_t i = j + 1; i < n; ++i) right[i] += lu[i + j * n] * right[j];
      }
      largest = std::max(largest, test::max_difference(left, right));
    }
    return largest;
  }
};

const demo::Row<GetrfBatch> row("dgetrf_batch", "10000 of 16 x 16");

}  // namespace
