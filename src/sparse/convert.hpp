// Matrices in another format.
#pragma once

#include "src/sparse/handle.hpp"

namespace dod::sparse {

// op(A) as a new CSR matrix, for every format. Entries of a COO matrix for one place are added up.
// Nothing without memory, or when I can't count the entries.
template <class T, class I>
std::optional<Matrix<T, I>> to_csr(const Matrix<T, I>& a, Operation operation);

// The same in blocks of `size` rows; the last ones are filled up with zeros.
template <class T, class I>
std::optional<Matrix<T, I>> to_bsr(const Matrix<T, I>& a, Operation operation, int64_t size,
                                   bool blocks_by_columns);

// The lines of a matrix as the rows of a new CSR or BSR matrix. Not for COO. Nothing without
// memory.
template <class T, class I>
std::optional<Matrix<T, I>> copy_of_lines(const Matrix<T, I>& a);

// Copies of a matrix's arrays, each line right after the one before it. Nothing without memory.
template <class T, class I>
std::optional<Arrays<T, I>> closed_up(const Matrix<T, I>& a);

// Gives a matrix with gaps between its lines arrays without them.
template <class T, class I>
Status close_up(Matrix<T, I>& a);

}  // namespace dod::sparse
