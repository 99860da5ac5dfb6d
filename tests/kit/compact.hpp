// Compact arrays as a plain reference writes and reads them, element by element.
#pragma once

#include <string>

#include "tests/kit/data.hpp"

namespace test {

// The lanes of a block; 7 stands for any format that nobody knows.
constexpr int32_t kFormats[] = {181, 182, 183, 7};
template <class T>
int64_t lanes_of(int32_t format) {
  return format == 7 ? 1 : (16 << (format - 181)) / sizeof(Real<T>);
}

constexpr int32_t kByColumns = 102, kByRows = 101;

template <class T>
using Matrices = std::vector<Vector<T>>;

// How many m x n matrices lie in a compact array.
struct CompactShape {
  int32_t layout, format;
  int64_t m, n, count, gap = 0;

  int64_t ld() const { return (layout == kByColumns ? m : n) + gap; }
  int64_t extent() const { return ld() * (layout == kByColumns ? n : m); }
  std::string name() const {
    return " layout " + std::to_string(layout) + " format " + std::to_string(format) + " " +
           std::to_string(m) + "x" + std::to_string(n) + " count " + std::to_string(count);
  }
};

template <class T>
struct CompactArray {
  CompactShape shape;
  Vector<T> data;

  // Of matrices by columns without gaps, which are repeated if there are too few of them. Gaps are
  // NaN, and lanes after the last matrix copies of it.
  CompactArray(const CompactShape& shape, const Matrices<T>& matrices)
      : shape(shape),
        data((shape.count + lanes() - 1) / lanes() * lanes() * shape.extent(),
             T(std::numeric_limits<Real<T>>::quiet_NaN())) {
    if (shape.count == 0) return;
    for (int64_t i = 0; i * shape.extent() < int64_t(data.size()); ++i) {
      const auto& matrix = matrices[std::min(i, shape.count - 1) % matrices.size()];
      each([&](int64_t element, int64_t place) { set(i, place, matrix[element]); });
    }
  }

  Vector<T> matrix(int64_t i) const {
    Vector<T> result(shape.m * shape.n);
    each([&](int64_t element, int64_t place) { result[element] = get(i, place); });
    return result;
  }

  // The largest distance of a matrix from what it should be, which is repeated like the matrices.
  double distance(const Matrices<T>& expected) const {
    double largest = 0;
    for (int64_t i = 0; i < shape.count; ++i) {
      largest = std::max(largest, max_difference(matrix(i), expected[i % expected.size()]));
    }
    return largest;
  }

 private:
  static constexpr int64_t kParts = is_complex<T> ? 2 : 1;
  int64_t lanes() const { return lanes_of<T>(shape.format); }

  template <class Step>
  void each(Step step) const {
    const bool by_columns = shape.layout == kByColumns;
    for (int64_t j = 0; j < shape.n; ++j) {
      for (int64_t i = 0; i < shape.m; ++i) {
        step(i + j * shape.m, by_columns ? i + j * shape.ld() : i * shape.ld() + j);
      }
    }
  }
  // Where the real part of an element lies, counted in reals.
  int64_t position(int64_t matrix, int64_t place) const {
    const int64_t block = matrix / lanes(), lane = matrix % lanes();
    return (block * shape.extent() + place) * kParts * lanes() + lane;
  }
  void set(int64_t matrix, int64_t place, T value) {
    Real<T>* const to = reinterpret_cast<Real<T>*>(data.data()) + position(matrix, place);
    to[0] = std::real(value);
    if constexpr (is_complex<T>) to[lanes()] = std::imag(value);
  }
  T get(int64_t matrix, int64_t place) const {
    const Real<T>* const from =
        reinterpret_cast<const Real<T>*>(data.data()) + position(matrix, place);
    if constexpr (is_complex<T>) return {from[0], from[lanes()]};
    return *from;
  }
};

template <class T>
Matrices<T> random_matrices(int64_t count, int64_t elements, uint64_t seed) {
  Matrices<T> all;
  for (int64_t i = 0; i < count; ++i) all.push_back(random_vector<T>(elements, seed + i));
  return all;
}

}  // namespace test
