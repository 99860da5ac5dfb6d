// What optimize does for each kind of call. It makes records, and nothing fails for want of them.
#pragma once

#include "src/sparse/handle.hpp"

namespace dod::sparse {

// Whoever prepares calls begins with this: it drops what was made of other values than the arrays
// have now.
template <class T, class I>
void follow_values(Matrix<T, I>& a);

// How many threads an analysis serves: made on one thread, it may be used on more.
int threads_to_serve();

// For products with a vector, also those with a dot product. kNoMemory when a record could not be
// made.
template <class T, class I>
Status prepare_mv(Matrix<T, I>& a, const Hint& hint, bool keeps_copies);

// The same for products with a dense matrix.
template <class T, class I>
Status prepare_mm(Matrix<T, I>& a, const Hint& hint, bool keeps_copies);

// The same for every product with a BSR matrix.
template <class T, class I>
Status prepare_product(Matrix<T, I>& a, const Hint& hint, bool keeps_copies);

// The same for solves. kInvalid when a stored diagonal that is needed can't be divided by.
template <class T, class I>
Status prepare_solve(Matrix<T, I>& a, const Hint& hint, bool keeps_copies);

// The same for smoothers.
template <class T, class I>
Status prepare_gauss_seidel(Matrix<T, I>& a, const Hint& hint, bool keeps_copies);
template <class T, class I>
Status prepare_sor(Matrix<T, I>& a, const Hint& hint, bool keeps_copies);
template <class T, class I>
Status prepare_lu_smoother(Matrix<T, I>& a, const Hint& hint, bool keeps_copies);

}  // namespace dod::sparse
