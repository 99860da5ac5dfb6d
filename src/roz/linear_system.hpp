// A linear system as everything that looks at its solutions sees it: views in the caller's order of
// rows, and what solves it.
#pragma once

#include <functional>

#include "core/blas/matrix.hpp"
#include "core/roz/columns.hpp"
#include "src/roz/quality.hpp"

namespace dod::roz {

// op(A) for a sparse matrix, whose products are summed up row by row.
template <class T, class I>
struct SparseOperand {
  Pattern<I> pattern;
  const T* values;
  bool hermitian = false;  // of a triangle: what it leaves out is conjugated
  Operation operation = Operation::kPlain;
  const Columns<I>* columns = nullptr;  // of the pattern; a whole matrix as it is needs none

  int64_t size() const { return pattern.n; }
};

// op(A) x = b, and what solves it more or less well.
template <class T, class I>
struct LinearSystem {
  SparseOperand<T, I> a;
  // x = op(A)^-1 b, as well as a factor does it. Returns 0 or an error, with which all ends.
  std::function<int32_t(const Matrix<const T>& b, const Matrix<T>& x)> solve;
  Trust trust = Trust::kUsual;  // in that factor
  int threads = 1;              // for a product with A
  int most_threads = 1;         // for many right-hand sides
  // Where A has been scaled by powers of two: the exponents of the rows of op(A) and its columns,
  // for right-hand sides, solutions and norms in the caller's units.
  const int32_t *row_exponents = nullptr, *column_exponents = nullptr;
};

}  // namespace dod::roz
