/*
 * Multiplies a matrix stored in square blocks by a vector and checks the product against its
 * single elements, row by row.
 */
#include <dod/spblas.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/blocks.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Bsrmv : demo::Problem {
  const bench::Blocks a{bench::poisson(1'000'000)};
  const std::vector<double> x = test::random_vector<double>(a.rows());
  std::vector<double> y = std::vector<double>(a.rows());

  void run() override {
    const double one = 1, zero = 0;
    // pntr has one element more than there are block rows; from its second element on it also
    // serves as the row ends. m counts blocks, not elements.
    const int32_t m = a.pntr.size() - 1, lb = a.kSize;
    dod_spblas_lp64_dod_dbsrmv("N", &m, &m, &lb, &one, "GLNC", a.val.data(), a.indx.data(),
                               a.pntr.data(), a.pntr.data() + 1, x.data(), &zero, y.data());
  }

  double difference() override {
    run();
    const auto elements = a.by_elements();
    std::vector<double> expected(y.size());
    for (size_t i = 0; i < y.size(); ++i) {
      for (int64_t k = elements.pntr[i]; k < elements.pntr[i + 1]; ++k) {
        expected[i] += elements.val[k] * x[elements.indx[k]];
      }
    }
    return test::max_difference(y, expected);
  }
};

const demo::Row<Bsrmv> row("dbsrmv", "9,000,000 entries");

}  // namespace
