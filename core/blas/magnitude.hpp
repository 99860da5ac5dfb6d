// The magnitude by which the BLAS searches for the largest and smallest elements.
#pragma once

#include <cmath>
#include <complex>

namespace dod {

template <class R>
inline R magnitude(R x) {
  return std::abs(x);
}
// Cheaper than the modulus, and never far from it.
template <class R>
inline R magnitude(std::complex<R> x) {
  return std::abs(x.real()) + std::abs(x.imag());
}

// What a search is for. Equal magnitudes leave the earlier element in place.
struct Largest {
  template <class R>
  static bool wins(R value, R best) {
    return value > best;
  }
};
struct Smallest {
  template <class R>
  static bool wins(R value, R best) {
    return value < best;
  }
};

}  // namespace dod
