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
  Vector<T> a;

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

// A matrix with unit(i) for row and column i, so that x(i) / unit(i) solves for b(i) * unit(i).
template <class T, class I, class Unit>
SparseMatrix<T, I> in_units(SparseMatrix<T, I> m, const Unit& unit) {
  for (int64_t i = 0; i < m.n; ++i) {
    for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) m.a[k] *= unit(i) * unit(m.ja[k] - 1);
  }
  return m;
}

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

// A slow flow through a square: velocities on the sides of cells, and in the cells the pressure,
// whose diagonal is zero but for one cell. As many eigenvalues are negative as there are cells.
template <class T, class I = int64_t>
SparseMatrix<T, I> stokes(int64_t cells) {
  SparseMatrix<T, I> m;
  m.shape = is_complex<T> ? SparseMatrix<T, I>::kHermitian : SparseMatrix<T, I>::kSymmetric;
  m.n = 3 * cells * cells;
  const auto add = [&](int64_t column, T value) {
    m.ja.push_back(I(column + 1));
    m.a.push_back(value);
  };
  T unit = 1;
  if constexpr (is_complex<T>) unit = {Real<T>(0.6), Real<T>(0.8)};
  for (int64_t cell = 0; cell < cells * cells; ++cell) {
    const bool has_next[] = {cell % cells < cells - 1, cell / cells < cells - 1};
    const int64_t next[] = {cell + 1, cell + cells};
    for (int direction = 0; direction < 2; ++direction) {
      m.ia.push_back(I(m.a.size()) + 1);
      add(3 * cell + direction, 4);
      add(3 * cell + 2, unit);
      for (int d = 0; d < 2; ++d) {
        if (!has_next[d]) continue;
        add(3 * next[d] + direction, -1);
        if (d == direction) add(3 * next[d] + 2, -unit);
      }
    }
    m.ia.push_back(I(m.a.size()) + 1);
    add(3 * cell + 2, cell + 1 == cells * cells ? -1 : 0);
  }
  m.ia.push_back(I(m.a.size()) + 1);
  return m;
}

// A random matrix with about five entries beside each diagonal one, which exceeds their sum. Every
// `negative`-th diagonal value is negative, as are so many eigenvalues of a Hermitian matrix.
template <class T, class I = int64_t>
SparseMatrix<T, I> dominant(int64_t n, decltype(SparseMatrix<T, I>::shape) shape,
                            int64_t negative = 0) {
  SparseMatrix<T, I> m;
  m.n = n;
  m.shape = shape;
  const bool whole = shape == SparseMatrix<T, I>::kWhole;
  std::mt19937_64 random(n);
  std::vector<double> sum(n);
  std::vector<int64_t> diagonal;
  for (int64_t i = 0; i < n; ++i) {
    m.ia.push_back(I(m.a.size()) + 1);
    std::vector<int64_t> columns{i};
    for (int k = 0; k < (whole ? 5 : 3); ++k) {
      // Mostly near, so that the factor is not full.
      const int64_t reach = k == 0 && i % 16 == 0 ? n : 9,
                    j = i + int64_t(random() % (2 * reach + 1)) - reach;
      if (j >= (whole ? 0 : i) && j < n) columns.push_back(j);
    }
    std::sort(columns.begin(), columns.end());
    columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
    for (const int64_t j : columns) {
      if (j == i) diagonal.push_back(int64_t(m.a.size()));
      m.ja.push_back(I(j + 1));
      m.a.push_back(random_value<T>(random));
      sum[i] += std::abs(m.a.back());
      sum[j] += std::abs(m.a.back());
    }
  }
  m.ia.push_back(I(m.a.size()) + 1);
  for (int64_t i = 0; i < n; ++i) {
    const double sign = negative > 0 && i % negative == 0 ? -1 : 1;
    T& value = m.a[diagonal[i]];
    value = T(Real<T>(sign * (1 + sum[i])));
    if constexpr (is_complex<T>) {
      if (shape != SparseMatrix<T, I>::kHermitian) value *= T(Real<T>(0.6), Real<T>(0.8));
    }
  }
  return m;
}

// A^H for 1, A^T for 2, A for 0.
template <class T, class I>
SparseMatrix<T, I> operated(const SparseMatrix<T, I>& m, int operation) {
  SparseMatrix<T, I> result = m;
  if (operation == 0) return m;
  if (m.shape != SparseMatrix<T, I>::kWhole) {
    const bool same = (m.shape == SparseMatrix<T, I>::kHermitian) == (operation == 1);
    for (T& value : result.a) value = conj_if(!same, value);
    return result;
  }
  std::vector<std::vector<std::pair<I, T>>> rows(m.n);
  for (int64_t i = 0; i < m.n; ++i) {
    for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
      rows[m.ja[k] - 1].push_back({I(i + 1), conj_if(operation == 1, m.a[k])});
    }
  }
  int64_t k = 0;
  for (int64_t i = 0; i < m.n; ++i) {
    result.ia[i] = I(k + 1);
    for (const auto& [column, value] : rows[i]) {
      result.ja[k] = column;
      result.a[k++] = value;
    }
  }
  return result;
}

}  // namespace test
