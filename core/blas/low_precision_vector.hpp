// Products of narrow elements of which C has one row or one column. Packing would cost more than
// the product: the matrix is read once, where it lies.
#pragma once

#include "core/blas/low_precision.hpp"

namespace dod::core {

// What NarrowKernel calls multiply, for operands that are not packed. Needs no memory.
template <class E>
void multiply_column(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& sums);
template <class E>
void multiply_row(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& sums);

}  // namespace dod::core
