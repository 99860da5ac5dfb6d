/*
 * Squares a sparse matrix and checks the square through a vector, which spares the check a second
 * product of matrices.
 */
#include <dod/sparse.h>

#include <algorithm>
#include <cmath>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"

namespace {

struct SparseSquare : demo::Problem {
  bench::Matrix a = bench::poisson(5'000'000);
  const int64_t n = a.rows();
  sparse_handle *handle = nullptr, *square = nullptr;

  SparseSquare() {
    dod_sparse_d_create_csr_i8(&handle, 0, n, n, a.pntr.data(), a.pntr.data() + 1, a.indx.data(),
                               a.val.data());
  }
  ~SparseSquare() override {
    dod_sparse_destroy_i8(square);
    dod_sparse_destroy_i8(handle);
  }

  void run() override {
    // Each product creates a new matrix; without this release the last one would be lost.
    dod_sparse_destroy_i8(square);
    square = nullptr;
    dod_sparse_spmm_i8(DOD_SPARSE_PLAIN, handle, handle, &square);
  }

  // Between A (A x) in plain loops and (A A) x.
  double difference() override {
    run();
    std::vector<double> x(n), y(n);
    for (int64_t i = 0; i < n; ++i) x[i] = 1 + i % 7;
    // Comes before the loops below, which overwrite x.
    dod_sparse_d_mv_i8(DOD_SPARSE_PLAIN, 1, square,
                       {DOD_SPARSE_GENERAL, DOD_SPARSE_ALL, DOD_SPARSE_STORED}, x.data(), 0,
                       y.data());
    // The first pass gives A x, the second A (A x). product is new and zero each time, as x must
    // stay whole while rows are summed.
    for (int time = 0; time < 2; ++time) {
      std::vector<double> product(n);
      for (int64_t i = 0; i < n; ++i) {
        for (int64_t k = a.pntr[i]; k < a.pntr[i + 1]; ++k) product[i] += a.val[k] * x[a.indx[k]];
      }
      x = std::move(product);
    }
    double largest = 0;
    for (int64_t i = 0; i < n; ++i) largest = std::max(largest, std::abs(x[i] - y[i]));
    return largest;
  }
};

const demo::Row<SparseSquare> row("sparse spmm", "5,000,000 in a stencil");

}  // namespace
