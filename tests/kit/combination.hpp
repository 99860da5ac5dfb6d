// Checks on large matrices at the price of a matrix-vector product: a random combination of the
// vectors of a result shows a fault in any of its elements.
#pragma once

#include "tests/kit/data.hpp"

namespace test {

// Random values that repeat after a while: drawing each element of a large matrix would take most
// of a test.
template <class T>
Vector<T> repeating_vector(int64_t count, uint64_t seed = 1) {
  const auto pool = random_vector<T>(9973, seed);
  Vector<T> values(count);
  for (int64_t i = 0; i < count; ++i) values[i] = pool[i % 9973];
  return values;
}

// The rows or the columns of a matrix: element i of vector v is x[i * step + v * jump].
struct Vectors {
  int64_t length, count, step, jump;

  // What stands beside a square matrix of order `length` on the left (columns) or on the right
  // (rows).
  static Vectors beside(char side, int64_t length, int64_t count, int64_t ld) {
    return side == 'L' ? Vectors{length, count, 1, ld} : Vectors{length, count, ld, 1};
  }

  template <class T>
  std::vector<Wide<T>> combine(const Vector<T>& x) const {
    const auto weights = random_vector<Real<T>>(count, 11);
    std::vector<Wide<T>> sum(length);
    for (int64_t v = 0; v < count; ++v) {
      for (int64_t i = 0; i < length; ++i) {
        sum[i] += Wide<T>(x[i * step + v * jump]) * Wide<Real<T>>(weights[v]);
      }
    }
    return sum;
  }
};

// The rounding error to expect of a combination of sums of `length` products.
template <class T>
double tolerance(const Vectors& vectors) {
  return tolerance<T>(vectors.length) * std::sqrt(double(vectors.count));
}

}  // namespace test
