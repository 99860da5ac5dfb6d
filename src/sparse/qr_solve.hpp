// Solves with the factors of a sparse QR factorization. Vectors are changed in place.
#pragma once

#include "core/blas/matrix.hpp"
#include "src/sparse/qr_front.hpp"

namespace dod::sparse {

template <class T, class I>
struct QrSolver {
  const FrontTree<I>& tree;
  const QrFactor<T, I>& factor;

  // b = Q^T b, with an element for each row of the matrix. Each row of R has taken the place of the
  // one that `sources` names. False without memory.
  bool multiply_by_q(T* b) const;

  // x = R^-1 x, with an element for each column of the matrix. Those of dependent columns stay as
  // they are. False without memory.
  bool solve(T* x) const;

  // x = R^-T x for several vectors, one behind the other. Dependent columns keep what the others
  // don't give them. False without memory.
  bool solve_transposed(const dod::Matrix<T>& x) const;

  // Calls element(row, column) for each row of R and the column with its diagonal element.
  template <class Element>
  void each_row(const Element& element) const {
    for (const FactoredFront<T, I>& front : factor.fronts) {
      for (int64_t i = 0; i < front.rank; ++i) element(front.sources[i], front.columns[i]);
    }
  }
};

}  // namespace dod::sparse
