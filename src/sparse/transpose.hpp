// The transpose of a matrix and the conjugates of its values.
#pragma once

#include "src/sparse/handle.hpp"

namespace dod::sparse {

// The lines of the transpose: of a CSR matrix by rows, of a CSC one by columns, of a BSR one by
// rows of blocks. As a matrix they are CSR or BSR. Their indices ascend. Not for COO. Nothing
// without memory, or when I can't count the entries.
template <class T, class I>
std::optional<Matrix<T, I>> transpose(const Matrix<T, I>& a);

// The same, made once and kept with the matrix; null without memory.
template <class T, class I>
const Matrix<T, I>* transposed(const Matrix<T, I>& a);

// The conjugates of the values, kept with the matrix. Those of real values are themselves. Null
// without memory.
template <class T, class I>
const T* conjugates(const Matrix<T, I>& a);

// Conjugates the values of a matrix with arrays of its own.
template <class T, class I>
void conjugate(Matrix<T, I>& a);

// The lines of A, of its transpose (operation 11) or of its conjugate transpose (12), from what is
// kept with the matrix. Nothing without memory.
template <class T, class I>
std::optional<Bsr<T, I>> lines_of(const Matrix<T, I>& a, int32_t operation) {
  const Matrix<T, I>* const matrix = operation == 10 ? &a : transposed(a);
  if (!matrix) return std::nullopt;
  Bsr<T, I> lines = matrix->bsr();
  if (operation == 12) lines.blocks.val = conjugates(*matrix);
  if (matrix->values && !lines.blocks.val) return std::nullopt;
  return lines;
}

}  // namespace dod::sparse
