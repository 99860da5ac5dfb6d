// C = alpha op(A) B + beta C for the matrix of a handle and dense matrices; a vector is a matrix of
// one column. The plain road of mv and mm.
#pragma once

#include "core/spblas/dense.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

template <class T, class I>
Status multiply(const Matrix<T, I>& a, const Use& use, T alpha, const Dense<const T>& b, T beta,
                const Dense<T>& c);

// The same with vectors, from the best storage that was prepared. Also sets *dot, unless it is
// null, to the dot product of x and the new y.
template <class T, class I>
Status mv(Operation operation, T alpha, const Matrix<T, I>& a, const Meaning& meaning, const T* x,
          T beta, T* y, T* dot = nullptr);

}  // namespace dod::sparse
