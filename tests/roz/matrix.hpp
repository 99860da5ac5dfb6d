// Sparse matrices for the solver's tests, with what they are made of at hand for residuals.
#pragma once

#include "tests/kit/data.hpp"

namespace test {

// A matrix by rows, as callers pass it. A triangle holds the upper one of a symmetric or Hermitian
// matrix.
template <class T, class I = int64_t>
struct SparseMatrix {
  int64_t n = 0;
  enum { kWhole, kSymmetric, kHermitian } shape = kWhole;
  std::vector<I> ia, ja;
  std::vector<T> a;

  // b = A x, in a wider type, for one column.
  std::vector<Wide<T>> times(const T* x) const {
    std::vector<Wide<T>> b(n);
    each([&](int64_t i, int64_t j, Wide<T> value) { b[i] += value * Wide<T>(x[j]); });
    return b;
  }

  // Calls entry(row, column, value) for both triangles.
  template <class Entry>
  void each(const Entry& entry) const {
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t k = ia[i] - 1; k < ia[i + 1] - 1; ++k) {
        const int64_t j = ja[k] - 1;
        entry(i, j, Wide<T>(a[k]));
        if (shape != kWhole && i != j) {
          entry(j, i, conj_if(shape == kHermitian, Wide<T>(a[k])));
        }
      }
    }
  }

  // The largest |A x - b| over the sizes of the numbers that it comes from.
  double residual(const T* x, const T* b) const {
    std::vector<double> size(n);
    each([&](int64_t i, int64_t j, Wide<T> value) {
      size[i] += double(std::abs(value)) * double(std::abs(x[j]));
    });
    const auto product = times(x);
    double worst = 0, largest = 0;
    for (int64_t i = 0; i < n; ++i) {
      const double difference = double(std::abs(product[i] - Wide<T>(b[i])));
      if (difference != difference) return difference;
      worst = std::max(worst, difference);
      largest = std::max(largest, size[i] + double(std::abs(b[i])));
    }
    return worst / (largest * std::numeric_limits<Real<T>>::epsilon());
  }
};

// The Laplacian of a grid with `nodes` unknowns in each direction, as its upper triangle.
template <class T, class I = int64_t>
SparseMatrix<T, I> laplacian(int64_t nodes, int dimensions) {
  SparseMatrix<T, I> m;
  m.shape = SparseMatrix<T, I>::kSymmetric;
  m.n = 1;
  for (int d = 0; d < dimensions; ++d) m.n *= nodes;
  for (int64_t i = 0; i < m.n; ++i) {
    m.ia.push_back(I(m.a.size()) + 1);
    m.ja.push_back(I(i + 1));
    m.a.push_back(T(2 * dimensions));
    for (int64_t d = 0, step = 1; d < dimensions; ++d, step *= nodes) {
      if (i / step % nodes == nodes - 1) continue;
      m.ja.push_back(I(i + step + 1));
      m.a.push_back(T(-1));
    }
  }
  m.ia.push_back(I(m.a.size()) + 1);
  return m;
}

}  // namespace test
