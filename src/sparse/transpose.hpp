// The transpose of a matrix.
#pragma once

#include "src/sparse/fingerprint.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

// The lines of the transpose, or of the conjugate transpose: of a CSR matrix by rows, of a CSC one
// by columns, of a BSR one by rows of blocks. As a matrix they are CSR or BSR. Their indices
// ascend. Not for COO. Nothing without memory, or when I can't count the entries.
template <class T, class I>
std::optional<Matrix<T, I>> transpose(const Matrix<T, I>& a, bool conjugated = false);

// What optimize and transposeMatrix keep it as.
template <class T>
constexpr Use turned(Operation operation) {
  return {
      {.transposed = true, .conjugated = kParts<T> == 2 && operation == Operation::kConjugated}};
}

// The lines of a matrix that stands for A in a call.
template <class T, class I>
struct LinesOf {
  Bsr<T, I> lines;
  // What has them, unless it is A or kept with it.
  std::optional<Matrix<T, I>> own = {};
  std::optional<ByRows<T, I>> own_rows = {};
};

// What is kept for a use, while the matrix has the values that it was made of: a product may also
// take the arrays as they are. Else null.
template <class T, class I>
const Matrix<T, I>* kept_lines(const Matrix<T, I>& a, const Use& use) {
  const auto* const kept = a.derived.template find<Matrix<T, I>>(use);
  return kept && a.derived.are_of(fingerprint(a)) ? kept : nullptr;
}

// Those of a new matrix. Nothing without memory.
template <class T, class I>
std::optional<LinesOf<T, I>> lines_of(std::optional<Matrix<T, I>>&& made) {
  if (!made) return std::nullopt;
  const Bsr<T, I> lines = made->bsr();
  return LinesOf<T, I>{lines, std::move(made)};
}

// Those of op(A).
template <class T, class I>
std::optional<LinesOf<T, I>> lines_of(const Matrix<T, I>& a, Operation operation) {
  const bool conjugated = operation == Operation::kConjugated;
  if (operation == Operation::kPlain) return LinesOf<T, I>{a.bsr()};
  if (const auto* const kept = kept_lines(a, turned<T>(operation))) {
    return LinesOf<T, I>{kept->bsr()};
  }
  if (a.format != Format::kBsr) {
    // In memory that stays at hand for the next call.
    auto rows = transpose_of(a.csr(), conjugated, threads_for_entries(double(a.entries())));
    if (!rows.made()) return std::nullopt;
    const Bsr<T, I> lines{rows.matrix(), 1, true, false};
    return LinesOf<T, I>{lines, std::nullopt, std::move(rows)};
  }
  return lines_of(transpose(a, conjugated));
}

}  // namespace dod::sparse
