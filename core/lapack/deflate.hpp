// Eigenvalues that a QZ iteration is close to, found early.
#pragma once

#include <dod/types.h>

#include <cstdint>

#include "core/blas/matrix.hpp"

namespace dod {

// The end of a pair in Hessenberg and triangular form: a window, and before it the row and column
// that tie it to the rest. q and z have the window's order.
template <class T>
struct PairWindow {
  Matrix<T> h, t, q, z;
  T *alpha, *beta;  // of the window
};

}  // namespace dod

// Turns the window, with q from the left and z from the right, until its last rows are triangles on
// their own. Returns their number, and before their eigenvalues leaves those that make good shifts;
// -1 when memory is short or the window doesn't converge, with nothing of use.
DOD_BEGIN_C
DOD_EXPORT int64_t dod_lapack_xcdeflate(const dod::PairWindow<dod_complex_float>* window);
DOD_EXPORT int64_t dod_lapack_xzdeflate(const dod::PairWindow<dod_complex_double>* window);
DOD_END_C
