// Real vectors that a routine returns in a complex matrix: they are computed at the start of their
// columns, as if these were real, and spread at the end.
#pragma once

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"

namespace dod {

template <class T>
Matrix<Real<T>> real_columns(const Matrix<T>& z) {
  return {reinterpret_cast<Real<T>*>(z.data), z.rows, z.columns, kParts<T> * z.ld};
}

template <class T>
void spread_column(int64_t n, T* column) {
  if constexpr (kParts<T> == 2) {
    const Real<T>* const values = reinterpret_cast<const Real<T>*>(column);
    for (int64_t i = n - 1; i >= 0; --i) column[i] = values[i];
  }
}

}  // namespace dod
