/*
 * Multiplies a banded sparse matrix by a vector through a handle prepared at construction, so runs
 * leave out the cost of preparing it.
 */
#include <dod/sparse.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"
#include "tests/kit/data.hpp"

namespace {

struct SparseMv : demo::Problem {
  bench::Matrix a = bench::banded(10'000'000);
  const int64_t m = a.rows();
  const std::vector<double> x = test::random_vector<double>(m);
  std::vector<double> y = std::vector<double>(m);
  const sparse_descr general{DOD_SPARSE_GENERAL, DOD_SPARSE_ALL, DOD_SPARSE_STORED};
  sparse_handle* handle = nullptr;

  SparseMv() {
    dod_sparse_d_create_csr_i8(&handle, 0, m, m, a.pntr.data(), a.pntr.data() + 1, a.indx.data(),
                               a.val.data());
    // The hint announces 1000 products of this kind and has to come before the optimization that
    // uses it.
    dod_sparse_set_mv_hint_i8(handle, DOD_SPARSE_PLAIN, general, 1000);
    dod_sparse_optimize_i8(handle);
  }
  ~SparseMv() override { dod_sparse_destroy_i8(handle); }

  void run() override {
    // Takes the same operation and descriptor as the hint, so that the preparation fits this call.
    dod_sparse_d_mv_i8(DOD_SPARSE_PLAIN, 1, handle, general, x.data(), 0, y.data());
  }

  double difference() override {
    run();
    std::vector<double> expected(m);
    for (int64_t i = 0; i < m; ++i) {
      for (int64_t k = a.pntr[i]; k < a.pntr[i + 1]; ++k) expected[i] += a.val[k] * x[a.indx[k]];
    }
    return test::max_difference(y, expected);
  }
};

const demo::Row<SparseMv> row("sparse d_mv", "10,000,000 in a band");

}  // namespace
