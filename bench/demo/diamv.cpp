/*
 * Multiplies a matrix stored by diagonals by a vector and compares with the product its own type
 * computes.
 */
#include <dod/spblas.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/bands.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Diamv : demo::Problem {
  const bench::Bands a{10'000'000};
  const std::vector<double> x = test::random_vector<double>(a.rows);
  std::vector<double> y = std::vector<double>(a.rows);

  void run() override {
    const double one = 1, zero = 0;
    // Each diagonal takes a full column of a.rows values in val, so a.rows is also the leading
    // dimension.
    dod_spblas_dod_ddiamv("N", &a.rows, &a.rows, &one, "GLNF", a.val.data(), &a.rows,
                          a.idiag.data(), &a.ndiag, x.data(), &zero, y.data());
  }

  double difference() override {
    run();
    return test::max_difference(y, a.times(x));
  }
};

const demo::Row<Diamv> row("ddiamv", "10,000,000 entries");

}  // namespace
