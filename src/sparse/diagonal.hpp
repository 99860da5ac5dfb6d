// The diagonal of a CSR or BSR matrix, kept with it for solves.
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
    const int64_t size = a.block_size;
    StoredDiagonal<T> made{allocate<T>(rows.rows * size)};
    if (!made.values) return std::nullopt;
    for (int64_t row = 0; row < rows.rows; ++row) {
      T* const sums = &made.values[row * size];
      std::fill_n(sums, size, T{});
      bool is_stored = false;
      for (int64_t entry = rows.begin(row); entry < rows.end(row); ++entry) {
        if (rows.column(entry) != row) continue;
        for (int64_t i = 0; i < size; ++i) sums[i] += rows.val[(entry * size + i) * size + i];
        is_stored = true;
      }
      made.missing += !is_stored;
      if (is_stored) made.zeros += std::count(sums, sums + size, T{});
    }
    return made;
  });
}

}  // namespace dod::sparse
