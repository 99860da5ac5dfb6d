// What the pivots of a factored diagonal block say: the blocks of D, and the interchanges.
#pragma once

#include <utility>

#include "core/blas/operations.hpp"
#include "core/roz/factor.hpp"

namespace dod::roz {

// D's blocks, as they stand in a factored diagonal block. Calls one(k, d) for blocks of 1 and
// two(k, d11, d21, d22) for blocks of 2, where D12 is the mirror image of D21.
template <class T, class I, class One, class Two>
void each_block_of_d(const Matrix<T>& diagonal, const I* ipiv, const One& one, const Two& two) {
  for (int64_t k = 0; k < diagonal.columns; ++k) {
    if (ipiv && ipiv[k] < 0) {
      two(k, diagonal(k, k), diagonal(k, k + 1), diagonal(k + 1, k + 1));
      ++k;
    } else {
      one(k, diagonal(k, k));
    }
  }
}

// Keeps D alone: `to` has its columns one element apart, so that an element on the diagonal and the
// one beside it are two words for each row. The second one is zero but for blocks of 2.
template <class T, class I>
void pack_d(const Matrix<T>& diagonal, const I* ipiv, const Matrix<T>& to) {
  std::fill_n(to.data, 2 * to.columns, T(0));
  each_block_of_d(
      diagonal, ipiv, [&](int64_t k, T d) { to(k, k) = d; },
      [&](int64_t k, T d11, T d21, T d22) {
        to(k, k) = d11;
        to(k, k + 1) = d21;
        to(k + 1, k + 1) = d22;
      });
}

// Divides vectors by D from the right: x(i, k) is element k of vector i. Columns are divided from
// the left as rows are by the transposed D.
template <class T, class I, class Element>
void divide_by_d(Kind kind, const Matrix<T>& diagonal, const I* ipiv, int64_t count,
                 const Element& x, bool from_left = false) {
  const Conjugation<T> mirror(kind.hermitian);
  each_block_of_d(
      diagonal, ipiv,
      [&](int64_t k, T d) {
        const T inverse = T(1) / d;
        for (int64_t i = 0; i < count; ++i) x(i, k) = times(x(i, k), inverse);
      },
      [&](int64_t k, T d11, T d21, T d22) {
        T d12 = mirror(d21);
        if (from_left) std::swap(d21, d12);
        // Scaled by D21, which is the largest: its square could leave the range of numbers.
        const T off1 = T(1) / d21, off2 = T(1) / d12;
        const T a = times(d11, off1), b = times(d22, off2), scale = T(1) / (times(a, b) - T(1));
        for (int64_t i = 0; i < count; ++i) {
          const T x1 = times(x(i, k), off1), x2 = times(x(i, k + 1), off2);
          x(i, k) = times(times(b, x1) - x2, scale);
          x(i, k + 1) = times(times(a, x2) - x1, scale);
        }
      });
}

// Whether all rows stay in their places, as most do, and all without a list.
template <class I>
bool moves_nothing(const I* ipiv, int64_t n) {
  bool moves = false;
  for (int64_t k = 0; ipiv && k < n; ++k) moves |= ipiv[k] != k + 1;
  return !moves;
}

// Calls swap(k, p) for the interchanges that a list of pivots tells, one after the other.
template <class I, class Swap>
void each_interchange(const I* ipiv, int64_t n, const Swap& swap) {
  if (moves_nothing(ipiv, n)) return;
  for (int64_t k = 0; k < n; ++k) {
    if (ipiv[k] < 0) ++k;  // the second row of a block of 2 is the one that moved
    const int64_t p = std::abs(int64_t(ipiv[k])) - 1;
    if (p != k) swap(k, p);
  }
}

// The same backward, which undoes them.
template <class I, class Swap>
void each_interchange_backward(const I* ipiv, int64_t n, const Swap& swap) {
  if (moves_nothing(ipiv, n)) return;
  for (int64_t k = n - 1; k >= 0; --k) {
    const int64_t p = std::abs(int64_t(ipiv[k])) - 1;
    if (p != k) swap(k, p);
    if (ipiv[k] < 0) --k;
  }
}

template <class T>
void interchange_rows(const Matrix<T>& x, int64_t i, int64_t j) {
  for (int64_t k = 0; k < x.columns; ++k) std::swap(x(i, k), x(j, k));
}

}  // namespace dod::roz
