// Fourier transforms by their defining sums, in a wider type.
#pragma once

#include <numbers>

#include "tests/kit/data.hpp"

namespace test {

struct Dimension {
  int64_t length, stride;
};

// Every line of an array that runs along one of its dimensions, as long as the others lead to it.
template <class Work>
void each_line(const std::vector<Dimension>& across, Work work, size_t from = 0,
               int64_t place = 0) {
  if (from == across.size()) return work(place);
  for (int64_t i = 0; i < across[from].length; ++i) {
    each_line(across, work, from + 1, place + i * across[from].stride);
  }
}

// Transforms a line in place; sign is that of the exponent, -1 for forward.
template <class R>
void transform_line(std::complex<R>* x, Dimension line, int sign) {
  using Wide = test::Wide<std::complex<R>>;
  using Real = typename Wide::value_type;
  const int64_t n = line.length;
  std::vector<Wide> roots(n), sums(n);
  for (int64_t j = 0; j < n; ++j) {
    roots[j] = std::polar<Real>(1, sign * 2 * std::numbers::pi_v<Real> * j / n);
  }
  for (int64_t k = 0; k < n; ++k) {
    for (int64_t j = 0; j < n; ++j) sums[k] += Wide(x[j * line.stride]) * roots[j * k % n];
  }
  for (int64_t k = 0; k < n; ++k) x[k * line.stride] = std::complex<R>(sums[k]);
}

// Transforms a batch of arrays in place.
template <class R>
void transform_by_sums(Vector<std::complex<R>>& x, const std::vector<Dimension>& dimensions,
                       Dimension batch, int sign) {
  for (size_t d = 0; d < dimensions.size(); ++d) {
    std::vector<Dimension> across = {batch};
    for (size_t other = 0; other < dimensions.size(); ++other) {
      if (other != d) across.push_back(dimensions[other]);
    }
    each_line(across,
              [&](int64_t place) { transform_line(x.data() + place, dimensions[d], sign); });
  }
}

}  // namespace test
