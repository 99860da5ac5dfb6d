// Division by a pivot, for every LU factorization that looks for one.
#pragma once

#include <limits>

#include "core/blas/kernels.hpp"
#include "core/blas/magnitude.hpp"

namespace dod::core {

// A smaller one has a reciprocal that overflows.
template <class T>
bool has_reciprocal(T pivot) {
  return magnitude(pivot) >= std::numeric_limits<decltype(magnitude(pivot))>::min();
}

// Divides the n elements below a pivot by it, unless it is zero.
template <class T>
void divide_by_pivot(int64_t n, T* x, T pivot) {
  if (has_reciprocal(pivot)) return scal(n, T(1) / pivot, x, 1);
  if (pivot == T{}) return;
  for (int64_t i = 0; i < n; ++i) x[i] /= pivot;
}

}  // namespace dod::core
