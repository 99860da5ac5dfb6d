// The parts of a matrix that nothing connects. Each solves a system of its own, whose right-hand
// side can have any size.
#pragma once

#include <cmath>
#include <numeric>

#include "src/roz/linear_system.hpp"
#include "src/roz/scaling.hpp"

namespace dod::roz {

template <class T, class I>
class SeparateParts {
 public:
  explicit SeparateParts(const SparseOperand<T, I>& a) : n_(a.size()), root_(2 * n_) {
    const bool by_rows = a.pattern.triangle || a.operation == Operation::kPlain;
    std::iota(root_.begin(), root_.end(), I(0));
    const auto join = [&](int64_t row, int64_t column) {
      if (!by_rows) std::swap(row, column);
      root_[find(row)] = find(n_ + column);
    };
    for (int64_t i = 0; i < n_; ++i) {
      for (int64_t k = a.pattern.begin(i); k < a.pattern.end(i); ++k) {
        if (a.values[k] == T(0)) continue;
        join(i, a.pattern.column(k));
        if (a.pattern.triangle) join(a.pattern.column(k), i);
      }
    }
    for (size_t i = 0; i < root_.size(); ++i) root_[i] = find(i);
  }

  // The part that a row belongs to, as a number below count().
  int64_t of_row(int64_t row) const { return root_[row]; }
  int64_t count() const { return int64_t(root_.size()); }

  // The exponents that give all parts of a right-hand side the same size: those of its rows, and
  // then those of the solution's.
  Array<int32_t> find_exponents(const T* b) const {
    Array<Real<T>> largest(root_.size(), 0);
    for (int64_t i = 0; i < n_; ++i) take_larger(largest[root_[i]], size_of(b[i]));
    Array<int32_t> exponents(root_.size(), 0);
    for (size_t i = 0; i < root_.size(); ++i) {
      const Real<T> size = largest[root_[i]];
      if (size > 0 && std::isfinite(size)) exponents[i] = -std::ilogb(size);
    }
    return exponents;
  }

 private:
  I find(int64_t i) {
    while (root_[i] != i) i = root_[i] = root_[root_[i]];
    return I(i);
  }

  int64_t n_;
  Array<I> root_;  // of each row, and then of each column
};

}  // namespace dod::roz
