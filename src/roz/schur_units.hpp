// The units in which a Schur complement is factorized.
//
// The caller has it in his own, where a small pivot can be as good as a large one, and a large one
// as poor. So it takes those that bring the entries of the whole matrix near 1, and its factor goes
// back to the caller's, in which steps of a solve begin and end.
#pragma once

#include "core/blas/matrix.hpp"
#include "core/roz/pivots.hpp"
#include "src/roz/scaling.hpp"

namespace dod::roz {

// Values of a Schur complement or of its factor, with their first row and column. Where they belong
// to U beyond the diagonal blocks, they are transposed.
template <class T>
struct SchurBlock {
  Matrix<T> values;
  int64_t row, column;
  bool upper = false;

  bool on_diagonal() const { return row == column && !upper; }
};

class SchurUnits {
 public:
  SchurUnits() = default;
  // Those of a matrix's marked rows.
  template <class T, class I>
  SchurUnits(const Pattern<I>& a, const Columns<I>& columns_of_a, const T* values, int threads,
             const Array<char>& marked) {
    Scaling scaling = neutral_scaling(a);
    improve(a, columns_of_a, values, threads, scaling);
    for (size_t i = 0; i < marked.size(); ++i) {
      if (!marked[i]) continue;
      rows.push_back(scaling.of_rows()[i]);
      columns.push_back(scaling.of_columns()[i]);
    }
    pivot_rows.assign(rows.size(), 0);
    pivot_columns = pivot_rows;
  }

  // From the caller's.
  bool differ() const {
    const auto is_other = [](int32_t exponent) { return exponent != 0; };
    return std::any_of(rows.begin(), rows.end(), is_other) ||
           std::any_of(columns.begin(), columns.end(), is_other);
  }

  template <class T>
  void enter(const SchurBlock<T>& block) const {
    const int32_t* const down = (block.upper ? columns : rows).data() + block.row;
    const int32_t* const across = (block.upper ? rows : columns).data() + block.column;
    multiply(block, [=](int64_t i, int64_t j) { return down[i] + across[j]; });
  }

  // Follows the pivots of a diagonal block, as Panel tells them. Blocks below it, beside it and on
  // it can leave when it has been factorized.
  template <class I>
  void interchange(Kind kind, Range block, const I* ipiv) {
    const auto take = [&](const Array<int32_t>& from, Array<int32_t>& to, bool moves) {
      int32_t* const own = to.data() + block.start;
      std::copy_n(from.data() + block.start, block.length, own);
      if (!moves) return;
      each_interchange(ipiv, block.length,
                       [&](int64_t k, int64_t p) { std::swap(own[k], own[p]); });
    };
    take(rows, pivot_rows, true);
    take(columns, pivot_columns, !kind.lu());
  }
  template <class T>
  void leave(const SchurBlock<T>& block) const {
    const int32_t *const pivot = pivot_rows.data() + block.column,
                         *const column = pivot_columns.data() + block.column,
                         *const beyond = (block.upper ? columns : rows).data() + block.row;
    if (block.on_diagonal()) {
      multiply(block, [=](int64_t i, int64_t j) {
        return i > j ? pivot[j] - pivot[i] : -pivot[i] - column[j];
      });
    } else if (block.upper) {
      multiply(block, [=](int64_t i, int64_t j) { return -pivot[j] - beyond[i]; });
    } else {
      multiply(block, [=](int64_t i, int64_t j) { return pivot[j] - beyond[i]; });
    }
  }

  // Exponents; those of the pivots stand as interchanges have left them, and are zero before.
  Array<int32_t> rows, columns, pivot_rows, pivot_columns;

 private:
  template <class T, class Exponent>
  static void multiply(const SchurBlock<T>& block, const Exponent& exponent) {
    const Matrix<T>& x = block.values;
    for (int64_t j = 0; j < x.columns; ++j) {
      for (int64_t i = 0; i < x.rows; ++i) x(i, j) = times_power(x(i, j), exponent(i, j));
    }
  }
};

}  // namespace dod::roz
