/*
 * Multiplies a sparse matrix by 64 dense columns through a handle made once, and checks with plain
 * loops.
 */
#include <dod/sparse.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"
#include "tests/kit/data.hpp"

namespace {

struct SparseMm : demo::Problem {
  static constexpr int64_t kColumns = 64;
  bench::Matrix a = bench::poisson(5'000'000);
  const int64_t m = a.rows();
  const std::vector<double> b = test::random_vector<double>(m * kColumns);
  std::vector<double> c = std::vector<double>(m * kColumns);
  sparse_handle* handle = nullptr;

  SparseMm() {
    // The handle is made from the arrays of a, which live until after the destructor has released
    // it.
    dod_sparse_d_create_csr_i8(&handle, 0, m, m, a.pntr.data(), a.pntr.data() + 1, a.indx.data(),
                               a.val.data());
  }
  ~SparseMm() override { dod_sparse_destroy_i8(handle); }

  void run() override {
    // Dense values lie by rows, so the 64 values of a row are the leading dimension of b and c;
    // the 0 drops what c held.
    dod_sparse_d_mm_i8(DOD_SPARSE_PLAIN, 1, handle,
                       {DOD_SPARSE_GENERAL, DOD_SPARSE_ALL, DOD_SPARSE_STORED}, DOD_SPARSE_BY_ROWS,
                       b.data(), kColumns, kColumns, 0, c.data(), kColumns);
  }

  double difference() override {
    run();
    std::vector<double> expected(m * kColumns);
    for (int64_t i = 0; i < m; ++i) {
      for (int64_t k = a.pntr[i]; k < a.pntr[i + 1]; ++k) {
        for (int64_t j = 0; j < kColumns; ++j) {
          // An entry in column 2 takes its values from b[128] on.
          expected[i * kColumns + j] += a.val[k] * b[a.indx[k] * kColumns + j];
        }
      }
    }
    return test::max_difference(c, expected);
  }
};

const demo::Row<SparseMm> row("sparse d_mm", "5,000,000 x 64");

}  // namespace
