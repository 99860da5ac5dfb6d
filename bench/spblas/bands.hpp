// A symmetric banded matrix by diagonals, and its lower triangle as a skyline.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

namespace bench {

struct Bands {
  static constexpr int64_t kHalf = 12;
  const int64_t ndiag = 2 * kHalf + 1, rows;
  std::vector<int64_t> idiag;
  std::vector<double> val;

  explicit Bands(int64_t entries) : rows(entries / ndiag) {
    for (int64_t distance = -kHalf; distance <= kHalf; ++distance) {
      idiag.push_back(distance);
      val.insert(val.end(), rows, value(distance));
    }
  }
  // The diagonal outweighs the others, so that solutions stay small.
  static double value(int64_t distance) {
    return distance ? 1.0 / double(1 + std::abs(distance)) : 8;
  }
  std::vector<double> times(const std::vector<double>& x) const {
    std::vector<double> y(rows);
    for (int64_t i = 0; i < rows; ++i) {
      for (int64_t j = std::max<int64_t>(i - kHalf, 0); j < std::min(i + kHalf + 1, rows); ++j) {
        y[i] += value(j - i) * x[j];
      }
    }
    return y;
  }
};

struct Skyline {
  std::vector<double> val;
  std::vector<int64_t> pntr{0};

  explicit Skyline(const Bands& a) {
    for (int64_t i = 0; i < a.rows; ++i) {
      for (int64_t j = std::max<int64_t>(i - a.kHalf, 0); j <= i; ++j)
        val.push_back(a.value(j - i));
      pntr.push_back(val.size());
    }
  }
};

}  // namespace bench
