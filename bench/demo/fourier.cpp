/*
 * Transforms a cube of complex numbers out of place and checks a single wave, since summing for
 * all of them would take far too long. One descriptor, committed at construction, serves every
 * run.
 */
#include <dod/dft.h>

#include <numbers>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Fourier : demo::Problem {
  static constexpr int64_t n = 256;
  using Values = std::vector<std::complex<double>>;
  const Values x = test::random_vector<std::complex<double>, Values>(n * n * n);
  Values y = x;
  dod_dft_descriptor* d = nullptr;

  Fourier() {
    const int64_t lengths[] = {n, n, n};
    const dod_dft_settings settings = {.placement = DOD_DFT_OUT_OF_PLACE};
    dod_dft_dfticreatedescriptor_d_md(&d, DOD_DFT_COMPLEX, 3, lengths);
    dod_dft_configure(d, &settings);
    dod_dft_dfticommitdescriptor(d);
  }
  ~Fourier() override { dod_dft_dftifreedescriptor(&d); }

  void run() override { dod_dft_dfticomputeforward_out(d, x.data(), y.data()); }

  // One element by its sum.
  double difference() override {
    run();
    const int64_t k[] = {3, 100, 255};
    std::complex<double> roots[n], sum;
    // The powers repeat after n, so one table of n roots serves all exponents modulo n.
    for (int64_t j = 0; j < n; ++j) roots[j] = std::polar(1.0, -2 * std::numbers::pi * j / n);
    for (int64_t line = 0; line < n * n; ++line) {
      std::complex<double> line_sum;
      for (int64_t i = 0; i < n; ++i) line_sum += x[line * n + i] * roots[i * k[0] % n];
      sum += line_sum * roots[(line % n * k[1] + line / n * k[2]) % n];
    }
    return std::abs(y[k[0] + n * (k[1] + n * k[2])] - sum);
  }
};

const demo::Row<Fourier> row("fourier", "256 x 256 x 256");

}  // namespace
