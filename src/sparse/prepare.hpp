// What optimize does for each kind of call. It makes records, and nothing fails for want of them.
#pragma once

#include "src/sparse/handle.hpp"

namespace dod::sparse {

// For products with a vector, also those with a dot product. kNoMemory when a record could not be
// made.
template <class T, class I>
Status prepare_mv(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies);

// The same for products with a dense matrix, and for every product with a BSR matrix.
template <class T, class I>
Status prepare_mm(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies);

// The same for solves. kInvalid when a stored diagonal that is needed can't be divided by.
template <class T, class I>
Status prepare_solve(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies);

// The same for smoothers.
template <class T, class I>
Status prepare_gauss_seidel(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies);
template <class T, class I>
Status prepare_sor(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies);
template <class T, class I>
Status prepare_lu_smoother(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies);

}  // namespace dod::sparse
