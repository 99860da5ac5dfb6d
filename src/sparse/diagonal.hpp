// The diagonal of a CSR matrix, kept with it for solves.
#pragma once

#include "src/sparse/handle.hpp"

namespace dod::sparse {

// Entries for one place add up.
template <class T>
struct StoredDiagonal {
  Buffer<T> values;
  int64_t missing = 0, zeros = 0;  // rows without an entry, and with one of zero

  bool is_regular() const { return missing == 0 && zeros == 0; }
};

// Made once; null without memory.
template <class T, class I>
const StoredDiagonal<T>* diagonal_of(const Matrix<T, I>& a) {
  return a.derived.template get<StoredDiagonal<T>>({}, [&]() -> std::optional<StoredDiagonal<T>> {
    const Csr<T, I> rows = a.csr();
    StoredDiagonal<T> made{allocate<T>(rows.rows)};
    if (!made.values) return std::nullopt;
    for (int64_t row = 0; row < rows.rows; ++row) {
      T sum{};
      bool is_stored = false;
      for (int64_t entry = rows.begin(row); entry < rows.end(row); ++entry) {
        if (rows.column(entry) != row) continue;
        sum += rows.val[entry];
        is_stored = true;
      }
      made.values[row] = sum;
      made.missing += !is_stored;
      made.zeros += is_stored && sum == T{};
    }
    return made;
  });
}

}  // namespace dod::sparse
