// What a product of sparse matrices has to do.
#pragma once

#include "src/spblas/result.hpp"

namespace dod::sparse {

// Elements that A B multiplies, were all rows like some of them. The number of rows of B need not be
// known.
template <class T, class I>
double sampled_work(const Bsr<T, I>& a, const Bsr<T, I>& b) {
  constexpr int64_t kSamples = 16;
  const int64_t rows = a.blocks.rows, samples = std::min(rows, kSamples);
  const auto products = product_bound(a.blocks, b.blocks);
  double sum = 0;
  for (int64_t i = 0; i < samples; ++i) {
    const int64_t row = i * rows / samples;
    sum += double(a.blocks.end(row) - a.blocks.begin(row) + products(row));
  }
  return samples ? sum * double(rows) / double(samples) * double(a.size * a.size * a.size) : 0;
}

}  // namespace dod::sparse
