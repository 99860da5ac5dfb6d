/*
 * Transforms 16 real images into waves; the check transforms them back and compares with the
 * input.
 */
#include <dod/dft.h>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

// Images of real numbers, and back.
struct RealFourier : demo::Problem {
  static constexpr int64_t n = 1024, images = 16;
  const std::vector<double> x = test::random_vector<double>(n * n * images);
  // The input is real, so n / 2 + 1 = 513 waves of each row suffice; the others are conjugates of
  // these.
  std::vector<std::complex<double>> waves =
      std::vector<std::complex<double>>((n / 2 + 1) * n * images);
  dod_dft_descriptor* d = nullptr;

  RealFourier() {
    const int64_t lengths[] = {n, n};
    // Forward and backward together multiply by n * n = 1,048,576, which the backward scale takes
    // out again.
    const dod_dft_settings settings = {
        .transforms = images, .placement = DOD_DFT_OUT_OF_PLACE, .backward_scale = 1.0 / (n * n)};
    dod_dft_dfticreatedescriptor_d_md(&d, DOD_DFT_REAL, 2, lengths);
    dod_dft_configure(d, &settings);
    dod_dft_dfticommitdescriptor(d);
  }
  ~RealFourier() override { dod_dft_dftifreedescriptor(&d); }

  void run() override { dod_dft_dfticomputeforward_out(d, x.data(), waves.data()); }

  double difference() override {
    run();
    std::vector<double> back(x.size());
    dod_dft_dfticomputebackward_out(d, waves.data(), back.data());
    return test::max_difference(back, x);
  }
};

const demo::Row<RealFourier> row("fourier, real", "16 x 1024 x 1024");

}  // namespace
