// Roots of unity, as exact as the type allows.
#pragma once

#include <complex>
#include <cstdint>
#include <numbers>
#include <utility>

namespace dod {

// Sine and cosine of an angle from 0 to pi / 4, by their series. The C library computes them with
// the instructions that the processor has, whatever the reproducibility mode, and some last digits
// differ then.
inline double sine_of(double angle) {
  const double square = angle * angle;
  double sum = 0;
  for (const double factorial :
       {355687428096000., -1307674368000., 6227020800., -39916800., 362880., -5040., 120., -6.}) {
    sum = 1 / factorial + square * sum;
  }
  return angle + angle * square * sum;
}
inline double cosine_of(double angle) {
  const double square = angle * angle, half = 0.5 * square, most = 1 - half;
  double sum = 0;
  for (const double factorial : {-6402373705728000., 20922789888000., -87178291200., 479001600.,
                                 -3628800., 40320., -720., 24.}) {
    sum = 1 / factorial + square * sum;
  }
  return most + (1 - most - half + square * square * sum);  // with what `most` lost to rounding
}

// e^(-2 pi i m / n) for m from 0 to n - 1. Angles beyond an eighth of a turn would lose digits, so
// sines and cosines change places there.
inline std::complex<double> root(int64_t m, int64_t n) {
  const bool below = 2 * m > n;
  if (below) m = n - m;
  const bool left = 4 * m > n;
  if (left) m = n - 2 * m;  // twice the angle up to half a turn
  // From here on the angle is `halves` / n of half a turn.
  int64_t halves = left ? m : 2 * m;
  const bool steep = 4 * halves > n;
  if (steep) halves = n - 2 * halves;
  const double angle = std::numbers::pi * double(halves) / (steep ? 2.0 * n : double(n));
  double cosine = cosine_of(angle), sine = sine_of(angle);
  if (steep) std::swap(cosine, sine);
  if (left) cosine = -cosine;
  return {cosine, below ? sine : -sine};
}

// Element j of the chirp of length n, e^(-i pi j^2 / n).
inline std::complex<double> chirp_element(int64_t j, int64_t n) {
  return root(int64_t(__int128(j) * j % (2 * n)), 2 * n);
}

// Cosine and sine of m / n turns while compiling.
constexpr double cosine_of_turn(int m, int n) {
  if (4 * m > n) return 2 * m > n ? cosine_of_turn(n - m, n) : -cosine_of_turn(n - 2 * m, 2 * n);
  const long double angle = 2 * std::numbers::pi_v<long double> * m / n;
  long double sum = 0, term = 1;
  for (int i = 1; i < 40; i += 2) {
    sum += term;
    term *= -angle * angle / (i * (i + 1));
  }
  return double(sum);
}
constexpr double sine_of_turn(int m, int n) {
  const int quarters = 4 * m - n;  // a quarter turn less, in quarters of the unit
  return cosine_of_turn(quarters < 0 ? -quarters : quarters, 4 * n);
}

template <int n>
struct Turns {
  double cosine[n], sine[n];
  constexpr Turns() {
    for (int m = 0; m < n; ++m) {
      cosine[m] = cosine_of_turn(m, n);
      sine[m] = sine_of_turn(m, n);
    }
  }
};
template <int n>
constexpr Turns<n> kTurns;

}  // namespace dod
