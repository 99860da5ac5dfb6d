// Division by an element of the diagonal, for solves.
#pragma once

#include <cmath>
#include <limits>

#include "core/service/arithmetic.hpp"

namespace dod {

// A product with the inverse would be ready sooner, and the next row of a solve often waits for it.
// But then 49 / 49 wouldn't be 1.
template <class T>
struct Divisor {
  T by;

  explicit Divisor(T by) : by(by) {}
  T operator()(T x) const { return x / by; }
};

// x / d is x times a power of two, times the inverse of d scaled by that power.
template <class R>
struct Divisor<std::complex<R>> {
  R scale = 1;
  std::complex<R> inverse;

  explicit Divisor(std::complex<R> by) {
    // Between these the squares neither overflow nor lose digits.
    constexpr R kLeast = sizeof(R) == 4 ? R(1e-30) : R(1e-280), kMost = 1 / kLeast;
    R square = std::norm(by);
    if (!(square > kLeast && square < kMost)) {
      const R largest = std::max(std::abs(by.real()), std::abs(by.imag()));
      if (largest > 0 && largest <= std::numeric_limits<R>::max()) {
        constexpr int kHighest = std::numeric_limits<R>::max_exponent - 2;
        scale = std::scalbn(R(1), std::min(-std::ilogb(largest) - 2, kHighest));
        by *= scale;
        square = std::norm(by);
      }
    }
    inverse = {by.real() / square, -by.imag() / square};
  }
  std::complex<R> operator()(std::complex<R> x) const { return times(scale * x, inverse); }
};

}  // namespace dod
