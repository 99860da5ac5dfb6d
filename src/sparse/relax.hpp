// Rows that threads relax in natural order: sweeps of Gauss-Seidel, over-relaxation and triangular
// solves with a matrix in slices by diagonals.
#pragma once

#include "core/sparse/relaxation.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

// How many threads the rows of a CSR matrix are prepared for; 0 for none.
template <class T, class I>
int relaxing_threads(const Matrix<T, I>& rows);

// Does in all of them what the task says.
template <class T, class I>
void relax(const Matrix<T, I>& rows, const Relaxation<T>& task);

// y = A x with the values that they have there.
template <class T, class I>
void multiply_relaxable(const Matrix<T, I>& rows, const T* x, T* y);

// Keeps with a CSR matrix what that needs, where it serves. kNoMemory when it could not be made.
template <class T, class I>
Status prepare_relaxation(Matrix<T, I>& rows);

// Relaxes all rows of any CSR matrix on one thread; the task can't be a solve. False where the
// diagonal has a zero.
template <class T, class I>
bool relax_plain_rows(const Csr<T, I>& a, const Relaxation<T>& task);

}  // namespace dod::sparse
