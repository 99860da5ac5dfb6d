/*
 * Multiplies a symmetric matrix in skyline storage by a vector; the reference comes from the bands
 * it was built from.
 */
#include <dod/spblas.h>

#include "bench/kit/demo.hpp"
#include "bench/spblas/bands.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Skymv : demo::Problem {
  const bench::Bands bands{10'000'000};
  // Built from bands, so it must stay declared after it: members are initialized in that order.
  const bench::Skyline a{bands};
  const std::vector<double> x = test::random_vector<double>(bands.rows);
  std::vector<double> y = std::vector<double>(bands.rows);

  void run() override {
    const double one = 1, zero = 0;
    dod_spblas_dod_dskymv("N", &bands.rows, &bands.rows, &one, "SLNF", a.val.data(), a.pntr.data(),
                          x.data(), &zero, y.data());
  }

  double difference() override {
    run();
    return test::max_difference(y, bands.times(x));
  }
};

const demo::Row<Skymv> row("dskymv", "5,200,000 entries");

}  // namespace
