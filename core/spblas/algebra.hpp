// Rows of sums and products of sparse matrices.
#pragma once

#include "core/spblas/csr.hpp"

namespace dod {

// A sparse matrix under construction, stored by rows and counted from 1: row i takes the positions
// pntr[i] to pntr[i + 1] - 1.
template <class T, class I>
struct CsrResult {
  T* val;
  I *indx, *pntr;
  bool sorted;  // whether the columns of each row are to ascend
};

enum class Pass {
  kCount,  // stores the number of entries of row i in pntr[i + 1]
  kFill    // stores the entries where the complete pntr places them
};

// The kernels make the rows of the range. add: C = A + beta B. multiply: C = A B. Both take slot,
// an element for each column of C, which is 0 throughout at the first of several calls for
// ascending rows. multiply_dense: C = A B into a dense matrix. sort: each row's entries by their
// columns. multiply_dense_transposed makes all of C = op(A) B, op being the transpose or its
// conjugate.
#define DOD_DECLARE(w, I, p, T)                                                                 \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_add(                                        \
      const Csr<T, I>& a, const T& beta, const Csr<T, I>& b, const Range& rows, Pass pass,      \
      const CsrResult<T, I>& c, I* slot);                                                       \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_multiply(                                   \
      const Csr<T, I>& a, const Csr<T, I>& b, const Range& rows, Pass pass,                     \
      const CsrResult<T, I>& c, I* slot);                                                       \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_multiply_dense(                             \
      const Csr<T, I>& a, const Csr<T, I>& b, const Range& rows, const Dense<T>& c);            \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_multiply_dense_transposed(                  \
      const Csr<T, I>& a, bool conjugate, const Csr<T, I>& b, const Dense<T>& c);               \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_sort(const Csr<T, I>& a, const Range& rows, \
                                                         I* indx, T* val);                      \
  DOD_CSR_KERNEL(w, I, p, T, add)                                                               \
  DOD_CSR_KERNEL(w, I, p, T, multiply)                                                          \
  DOD_CSR_KERNEL(w, I, p, T, multiply_dense)                                                    \
  DOD_CSR_KERNEL(w, I, p, T, multiply_dense_transposed)                                         \
  DOD_CSR_KERNEL(w, I, p, T, sort)
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

}  // namespace dod
