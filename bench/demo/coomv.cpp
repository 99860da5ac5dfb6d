/*
 * Multiplies a matrix by a vector from a row, a column and a value for each entry; the rows are
 * unrolled from row pointers at construction.
 */
#include <dod/spblas.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Coomv : demo::Problem {
  const bench::Matrix a = bench::poisson(10'000'000);
  const int64_t m = a.rows(), nnz = a.val.size();
  std::vector<int64_t> rowind;
  const std::vector<double> x = test::random_vector<double>(m);
  std::vector<double> y = std::vector<double>(m);

  Coomv() {
    // Appends row until its last entry is covered: pointers 0, 2, 3 give 0, 0, 1, and an empty row
    // adds nothing.
    for (int64_t row = 0; row < m; ++row) rowind.resize(a.pntr[row + 1], row);
  }

  void run() override {
    const double one = 1, zero = 0;
    dod_spblas_dod_dcoomv("N", &m, &m, &one, "GLNC", a.val.data(), rowind.data(), a.indx.data(),
                          &nnz, x.data(), &zero, y.data());
  }

  double difference() override {
    run();
    std::vector<double> expected(m);
    for (int64_t i = 0; i < nnz; ++i) expected[rowind[i]] += a.val[i] * x[a.indx[i]];
    return test::max_difference(y, expected);
  }
};

const demo::Row<Coomv> row("dcoomv", "10,000,000 entries");

}  // namespace
