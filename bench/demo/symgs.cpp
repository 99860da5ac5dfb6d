/*
 * Takes one symmetric Gauss-Seidel step, forward and back over all rows, and checks it with the
 * same step in plain loops.
 */
#include <dod/sparse.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Symgs : demo::Problem {
  bench::Matrix a = bench::poisson(10'000'000);
  const int64_t m = a.rows();
  const std::vector<double> b = test::random_vector<double>(m);
  std::vector<double> x = std::vector<double>(m);
  const sparse_descr symmetric{DOD_SPARSE_SYMMETRIC, DOD_SPARSE_ALL, DOD_SPARSE_STORED};
  sparse_handle* handle = nullptr;

  Symgs() {
    dod_sparse_d_create_csr_i8(&handle, 0, m, m, a.pntr.data(), a.pntr.data() + 1, a.indx.data(),
                               a.val.data());
    // Announced before the optimization, which can then prepare for 1000 such steps.
    dod_sparse_set_symgs_hint_i8(handle, DOD_SPARSE_PLAIN, symmetric, 1000);
    dod_sparse_optimize_i8(handle);
  }
  ~Symgs() override { dod_sparse_destroy_i8(handle); }

  void run() override {
    dod_sparse_d_symgs_i8(DOD_SPARSE_PLAIN, handle, symmetric, 1, b.data(), x.data());
  }

  double difference() override {
    // Copied before the run, which starts from x and overwrites it.
    std::vector<double> expected(x);
    run();
    // Solves row i for its own unknown. It reads expected as it stands, so rows relaxed earlier in
    // the sweep already count. Each row needs a nonzero diagonal entry to divide by.
    const auto relax = [&](int64_t i) {
      double left = b[i], diagonal = 0;
      for (int64_t k = a.pntr[i]; k < a.pntr[i + 1]; ++k) {
        if (a.indx[k] == i) {
          diagonal = a.val[k];
        } else {
          left -= a.val[k] * expected[a.indx[k]];
        }
      }
      expected[i] = left / diagonal;
    };
    for (int64_t i = 0; i < m; ++i) relax(i);
    // The decrement follows the test, so i runs from m - 1 down to 0.
    for (int64_t i = m; i-- > 0;) relax(i);
    return test::max_difference(x, expected);
  }
};

const demo::Row<Symgs> row("sparse d_symgs", "10,000,000 on a cube");

}  // namespace
