// The transpose of a matrix.
#pragma once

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

// Those of what is kept for a use, or of what make() returns. Nothing without memory.
template <class T, class I, class Make>
std::optional<LinesOf<T, I>> lines_for(const Matrix<T, I>& a, const Use& use, const Make& make) {
  std::optional<Matrix<T, I>> own;
  const Matrix<T, I>* const matrix = a.derived.find(use, own, make);
  if (!matrix) return std::nullopt;
  const Bsr<T, I> lines = matrix->bsr();
  return LinesOf<T, I>{lines, std::move(own)};
}

// Those of op(A).
template <class T, class I>
std::optional<LinesOf<T, I>> lines_of(const Matrix<T, I>& a, Operation operation) {
  const bool conjugated = operation == Operation::kConjugated;
  if (operation == Operation::kPlain) return LinesOf<T, I>{a.bsr()};
  if (a.format != Format::kBsr && !a.derived.template find<Matrix<T, I>>(turned<T>(operation))) {
    // In memory that stays at hand for the next call.
    auto rows = transpose_of(a.csr(), conjugated, threads_for_entries(double(a.entries())));
    if (!rows.made()) return std::nullopt;
    const Bsr<T, I> lines{rows.matrix(), 1, true, false};
    return LinesOf<T, I>{lines, std::nullopt, std::move(rows)};
  }
  return lines_for(a, turned<T>(operation), [&] { return transpose(a, conjugated); });
}

}  // namespace dod::sparse
