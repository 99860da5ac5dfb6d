// Test data and what to compare results with: random vectors and matrices, and sums in a wider
// type.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>
#include <random>
#include <type_traits>
#include <vector>

#include "tests/kit/vector.hpp"

namespace test {

template <class T>
struct Precision {
  using Real = T;
  using Wide = std::conditional_t<std::is_same_v<T, float>, double, long double>;
};
template <class R>
struct Precision<std::complex<R>> {
  using Real = R;
  using Wide = std::complex<typename Precision<R>::Wide>;
};

template <class T>
using Real = typename Precision<T>::Real;
// What a plain reference computes in, so that its own rounding does not count.
template <class T>
using Wide = typename Precision<T>::Wide;

template <class T>
constexpr bool is_complex = !std::is_same_v<T, Real<T>>;

template <class T>
Wide<T> widen(T x) {
  return Wide<T>(x);
}

template <class T>
T conj_if(bool yes, T x) {
  if constexpr (is_complex<T>) {
    return yes ? std::conj(x) : x;
  } else {
    return x;
  }
}

// Between -1 and 1. The standard distribution takes a logarithm for each value, and would take most
// of the tests' time.
template <class T>
T random_value(std::mt19937_64& random) {
  const auto next = [&] { return Real<T>(double(random()) * 0x1p-63 - 1); };
  if constexpr (is_complex<T>) {
    const auto re = next();
    return {re, next()};
  } else {
    return next();
  }
}

// Values between -1 and 1, the same for the same seed.
template <class T, class Values = Vector<T>>
Values random_vector(int64_t count, uint64_t seed = 1) {
  std::mt19937_64 random(seed);
  Values values(count);
  for (T& value : values) value = random_value<T>(random);
  return values;
}

// Where element i of a vector of n with increment inc lies.
inline int64_t position(int64_t i, int64_t n, int64_t inc) {
  return inc >= 0 ? i * inc : (i - n + 1) * inc;
}

// Elements that a vector of n with increment inc spans.
inline int64_t span(int64_t n, int64_t inc) { return n == 0 ? 1 : 1 + (n - 1) * std::abs(inc); }

// The largest |a - b| over the elements, NaN counting as infinite unless both are NaN.
template <class A, class OfA, class B, class OfB>
double max_difference(const std::vector<A, OfA>& a, const std::vector<B, OfB>& b) {
  if (a.size() != b.size()) return std::numeric_limits<double>::infinity();
  double largest = 0;
  for (size_t i = 0; i < a.size(); ++i) {
    const double difference = double(std::abs(Wide<A>(a[i]) - Wide<A>(b[i])));
    if (std::isnan(difference)) {
      if (a[i] != a[i] && b[i] != b[i]) continue;
      return std::numeric_limits<double>::infinity();
    }
    largest = std::max(largest, difference);
  }
  return largest;
}

// The rounding error to expect of a sum of terms products of numbers around 1.
template <class T>
double tolerance(int64_t terms = 1) {
  return 8.0 * std::numeric_limits<Real<T>>::epsilon() * (std::sqrt(double(terms)) + 4);
}

}  // namespace test
