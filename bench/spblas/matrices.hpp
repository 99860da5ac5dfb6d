// The sparse matrices that the benchmarks share, with about the given number of entries.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <random>
#include <vector>

#include "bench/kit/compare.hpp"

namespace bench {

// Stored by rows, counted from 0.
struct Matrix {
  std::vector<double> val;
  std::vector<int64_t> indx, pntr{0};

  int64_t rows() const { return pntr.size() - 1; }
  void add(int64_t column, double value) {
    indx.push_back(column);
    val.push_back(value);
  }
  void end_row() { pntr.push_back(indx.size()); }
};
using Make = Matrix (*)(int64_t entries);

// The seven-point stencil on a cube.
inline Matrix poisson(int64_t entries) {
  Matrix a;
  const int64_t n = std::cbrt(double(entries) / 7);
  for (int64_t x = 0; x < n; ++x) {
    for (int64_t y = 0; y < n; ++y) {
      for (int64_t z = 0; z < n; ++z) {
        const int64_t row = (x * n + y) * n + z;
        if (x > 0) a.add(row - n * n, -1);
        if (y > 0) a.add(row - n, -1);
        if (z > 0) a.add(row - 1, -1);
        a.add(row, 6);
        if (z < n - 1) a.add(row + 1, -1);
        if (y < n - 1) a.add(row + n, -1);
        if (x < n - 1) a.add(row + n * n, -1);
        a.end_row();
      }
    }
  }
  return a;
}

inline Matrix banded(int64_t entries) {
  Matrix a;
  constexpr int64_t kHalf = 12;
  const int64_t rows = entries / (2 * kHalf + 1);
  for (int64_t row = 0; row < rows; ++row) {
    for (int64_t column = std::max<int64_t>(row - kHalf, 0);
         column < std::min(row + kHalf + 1, rows); ++column) {
      a.add(column, 1.0 / (1 + std::abs(row - column)));
    }
    a.end_row();
  }
  return a;
}

// Row i has about 1 / i of the longest row's entries, most of them in the first columns.
inline Matrix power_law(int64_t entries) {
  Matrix a;
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> fraction(0, 1);
  const int64_t rows = entries / 10, longest = entries / std::log(double(rows));
  for (int64_t row = 0; row < rows; ++row) {
    for (int64_t left = std::clamp<int64_t>(longest / (row + 1), 1, rows); left > 0; --left) {
      const double place = fraction(random);
      a.add(place * place * rows, 1);
    }
    std::sort(a.indx.begin() + a.pntr.back(), a.indx.end());
    a.end_row();
  }
  return a;
}

// A threaded copy that moves as many bytes as the product must: where it is x times as fast, the
// product has 1 / x of the memory's speed.
inline Subject copy_of(std::function<int64_t(const Matrix&)> bytes, Matrix (*make)(int64_t)) {
  return {"copy", "", [=](int64_t entries) -> std::function<void()> {
            const int64_t n = bytes(make(entries)) / 16;
            return [n, from = std::vector<double>(n, 1), to = std::vector<double>(n, 1)]() mutable {
#pragma omp parallel for
              for (int64_t i = 0; i < n; ++i) to[i] = from[i];
            };
          }};
}

}  // namespace bench
