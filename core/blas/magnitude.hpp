// The magnitude by which the BLAS searches for the largest and smallest elements.
#pragma once

#include <cmath>
#include <complex>
#include <cstdint>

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

// What a search is for; R may be a vector of numbers. Equal magnitudes leave the earlier element in
// place.
struct Largest {
  template <class R>
  [[gnu::always_inline]] static auto wins(R value, R best) {
    return value > best;
  }
};
struct Smallest {
  template <class R>
  [[gnu::always_inline]] static auto wins(R value, R best) {
    return value < best;
  }
};

// The first of n candidates that none of the others beats; value(i) is the magnitude of one. A NaN
// beats all.
template <class Extreme, class Value>
int64_t choose(int64_t n, Value value) {
  int64_t chosen = 0;
  auto best = value(0);
  for (int64_t i = 1; i < n && best == best; ++i) {
    const auto next = value(i);
    if (Extreme::wins(next, best) || next != next) {
      best = next;
      chosen = i;
    }
  }
  return chosen;
}

}  // namespace dod
