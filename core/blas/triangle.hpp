// The partition of a stored triangle that the symmetric and triangular level-2 routines share.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "core/blas/matrix.hpp"
#include "core/service/share.hpp"

namespace dod {

// A triangle of order n by its columns; a triangle's rows are the columns of its mirror image.
struct StoredTriangle {
  bool upper;
  int64_t n;

  constexpr StoredTriangle(Triangle triangle, int64_t n)
      : upper(triangle == Triangle::kUpper), n(n) {}

  // The rows that column j stores.
  Range stored(int64_t j) const { return upper ? Range{0, j + 1} : Range{j, n - j}; }

  // The rows that these columns store beside the block on the diagonal.
  Range beside(Range columns) const {
    return upper ? Range{0, columns.start} : Range{columns.end(), n - columns.end()};
  }

  // The same for column c inside the block on the diagonal, which has `order` columns.
  Range inside(int64_t c, int64_t order) const {
    return upper ? Range{0, c} : Range{c + 1, order - c - 1};
  }

  // The index-th of `parts` ranges of columns that store about equally much. Ranges meet at
  // multiples of `unit`, and can be empty.
  Range part(int64_t index, int64_t parts, int64_t unit) const {
    const int64_t start = boundary(index, parts, unit);
    return {start, boundary(index + 1, parts, unit) - start};
  }

 private:
  int64_t boundary(int64_t index, int64_t parts, int64_t unit) const {
    if (index == 0 || index == parts) return index == 0 ? 0 : n;
    // The first k columns of an upper triangle store k (k + 1) / 2 elements.
    const int64_t count = upper ? index : parts - index;
    const double elements = 0.5 * double(n) * double(n + 1) / double(parts) * double(count);
    const int64_t columns = int64_t(std::sqrt(2 * elements + 0.25) - 0.5);
    return (upper ? columns : n - columns) / unit * unit;
  }
};

// How a routine whose vectors have increments goes through a triangle without memory: by blocks on
// the diagonal, whose elements it copies. Calls work(own, beside, first, second) for each block:
// its part of a vector of n, that of the rows stored beside it, and room for two copies of its
// part.
template <class T, class Work>
void each_diagonal_block(const StoredTriangle& triangle, bool ascending, Work work) {
  constexpr int64_t kOrder = (8 << 10) / sizeof(T);
  alignas(64) char memory[2][kOrder * sizeof(T)];
  const int64_t n = triangle.n, blocks = (n + kOrder - 1) / kOrder;
  for (int64_t i = 0; i < blocks; ++i) {
    const int64_t start = (ascending ? i : blocks - 1 - i) * kOrder;
    const Range own{start, std::min(kOrder, n - start)}, beside = triangle.beside(own);
    work(Slice{own.start, own.length, n}, Slice{beside.start, beside.length, n},
         reinterpret_cast<T*>(memory[0]), reinterpret_cast<T*>(memory[1]));
  }
}

}  // namespace dod
