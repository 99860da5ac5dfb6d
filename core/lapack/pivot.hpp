// What the LU factorizations that take a few columns one at a time share.
#pragma once

#include <limits>

#include "core/blas/kernels.hpp"
#include "core/blas/magnitude.hpp"
#include "core/service/arithmetic.hpp"

namespace dod::core {

// Up to this width a column at a time is quicker than splitting on.
constexpr int64_t kNarrow = 8;

// The rows that a column x shares with the n columns before it, brought up to date.
template <class T>
void solve_beside(int64_t n, const T* l, int64_t lda, T* x) {
  for (int64_t k = 0; k < n; ++k) {
    for (int64_t i = k + 1; i < n; ++i) x[i] -= times(l[i + k * lda], x[k]);
  }
}

// A smaller one has a reciprocal that overflows.
template <class T>
bool has_reciprocal(T pivot) {
  return magnitude(pivot) >= std::numeric_limits<decltype(magnitude(pivot))>::min();
}

// Divides the n elements below a pivot by it, unless it is zero.
template <class T>
void divide_by_pivot(int64_t n, T* x, T pivot) {
  if (has_reciprocal(pivot)) return void(Kernels<T>::scal(n, T(1) / pivot, x, 1));
  if (pivot == T{}) return;
  for (int64_t i = 0; i < n; ++i) x[i] /= pivot;
}

}  // namespace dod::core
