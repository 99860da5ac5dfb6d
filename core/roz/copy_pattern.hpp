// The solvers' own copy of a caller's pattern.
#pragma once

#include <algorithm>

#include "core/roz/graph.hpp"

namespace dod::roz {

// Copies the rows, counting from 0. False if they aren't where they should be or not sorted, or if
// nothing stands in a row or a column of the whole matrix.
template <class I>
bool copy_pattern(const Pattern<I>& a, Array<I>& ia, Array<I>& ja) {
  if (!a.sound()) return false;
  ia.resize(a.n + 1);
  ja.resize(a.end(a.n - 1));
  constexpr I kRow = 1, kColumn = 2, kBoth = kRow | kColumn;
  Array<I> found(a.n, I(0));
  ia[0] = 0;
  for (int64_t row = 0; row < a.n; ++row) {
    int64_t last = -1;
    for (int64_t k = a.begin(row), end = a.end(row); k < end; ++k) {
      const int64_t column = a.column(k);
      if (column <= last) return false;
      last = column;
      ja[k] = I(column);
      found[row] |= a.triangle ? kBoth : kRow;
      found[column] |= a.triangle ? kBoth : kColumn;
    }
    ia[row + 1] = I(a.end(row));
  }
  return std::count(found.begin(), found.end(), kBoth) == a.n;
}

}  // namespace dod::roz
