// The diagonal of a CSR or BSR matrix, kept with it for solves.
#pragma once

#include "src/sparse/use.hpp"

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

// The LU factors of the blocks on the diagonal of a BSR matrix, by columns.
template <class T>
struct FactoredDiagonal {
  Buffer<T> lu;
  Buffer<int64_t> pivots;
  int64_t missing = 0, singular = 0;  // rows without a block, and with one that has no inverse

  bool is_regular() const { return missing == 0 && singular == 0; }
  BlockFactors<T> factors() const { return {lu.get(), pivots.get()}; }
};

// Those of whole blocks, made once; null without memory.
template <class T, class I>
const FactoredDiagonal<T>* factored_diagonal_of(const Matrix<T, I>& a);

// For a use with a stored diagonal: kInvalid where it has zeros, gaps or blocks without an inverse.
template <class T, class I>
Status check_diagonal(const Matrix<T, I>& a, const Use& use) {
  const auto status = [](const auto* diagonal) {
    return !diagonal ? kNoMemory : diagonal->is_regular() ? kDone : kInvalid;
  };
  return use.whole_diagonal ? status(factored_diagonal_of(a)) : status(diagonal_of(a));
}

// The inverses of what a solve takes for the blocks on the diagonal of M, by rows; for CSR and CSC
// those of its elements. Null without memory.
template <class T, class I>
Buffer<T> inverse_diagonal(const Matrix<T, I>& a, const Use& use);

}  // namespace dod::sparse
