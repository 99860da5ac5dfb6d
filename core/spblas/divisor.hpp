// Division by an element of the diagonal, for solves.
#pragma once

#include <cmath>
#include <limits>

#include "core/service/arithmetic.hpp"

namespace dod {

// A product with the inverse is ready sooner than a quotient, for which the next row of a solve
// would wait. Only where the inverse is no normal number it may overflow when the quotient doesn't.
template <class T>
struct Divisor {
  T by, inverse;
  bool inverts;

  explicit Divisor(T by) : by(by), inverse(1 / by), inverts(std::isnormal(inverse)) {}
  T operator()(T x) const {
    // As an equal choice the compiler would always wait for the quotient as well.
    if (!inverts) [[unlikely]] {
      return x / by;
    }
    return x * inverse;
  }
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

// The quotient itself, for rows that don't wait for each other.
template <class R>
R divided(R x, R by) {
  return x / by;
}
template <class R>
std::complex<R> divided(std::complex<R> x, std::complex<R> by) {
  return Divisor<std::complex<R>>(by)(x);
}

}  // namespace dod
