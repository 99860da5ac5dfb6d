// Rows that threads relax in natural order: sweeps of Gauss-Seidel, over-relaxation and triangular
// solves with a matrix in slices by diagonals.
#pragma once

#include "core/sparse/relaxation.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

enum class Passes { kForwards, kBackwards, kBoth };

// How many threads the rows of a CSR matrix were prepared for; 0 for none.
template <class T, class I>
int relaxing_threads(const Matrix<T, I>& rows);

// Does in such rows what the task says, whose direction doesn't count.
template <class T, class I>
void relax(const Matrix<T, I>& rows, Passes passes, const Relaxation<T>& task);

// Keeps with a CSR matrix what that needs, where it serves. kNoMemory when it could not be made.
template <class T, class I>
Status prepare_relaxation(const Matrix<T, I>& rows);

}  // namespace dod::sparse
