// Dense work on one supernode in the solve. x holds the right-hand sides, one in each column.
//
// Conjugated matrices are solved with conjugated right-hand sides. So there are two systems: that
// of the matrix and, for LU only, that of its transpose, where U^T comes first.
#pragma once

#include "core/roz/pivots.hpp"

namespace dod::roz {

struct System {
  Kind kind;
  bool transposed;  // LU only

  System(Kind kind, Operation operation)
      : kind(kind), transposed(kind.lu() && operation != Operation::kPlain) {}

  // Whether the system is that of a conjugated matrix.
  static bool conjugated(Kind kind, Operation operation) {
    return kind.hermitian && !kind.lu() ? operation == Operation::kTransposed
                                        : operation == Operation::kConjugated;
  }
};

// ---- Kernels, which are faster for a single vector if they are told

// y = alpha A x + beta y.
template <class T>
void multiply(Plain<T> alpha, const Operand<Plain<T>>& a, const Matrix<T>& x, Plain<T> beta,
              const Matrix<T>& y) {
  if (y.empty()) return;
  if (x.columns > 1) return OneThread::gemm(alpha, a, x, beta, y);
  Kernels<T>::gemv(a.operation, a.stored.rows, a.stored.columns, alpha, a.stored.data, a.stored.ld,
                   x.data, 1, beta, y.data, 1);
}

// x = A^-1 x with one triangle of A.
template <class T>
void divide(Triangle triangle, Diagonal diagonal, const Operand<Plain<T>>& a, const Matrix<T>& x) {
  if (x.columns > 1) return OneThread::trsm(Side::kLeft, triangle, diagonal, T(1), a, x);
  Kernels<T>::trsv(triangle, a.operation, diagonal, x.rows, a.stored.data, a.stored.ld, x.data, 1);
}

// ---- Interchanges of a panel's rows, as its pivots tell them; none without pivots

template <class T, class I>
void interchange(const I* pivots, const Matrix<T>& x) {
  if (!pivots) return;
  each_interchange(pivots, x.rows, [&](int64_t k, int64_t p) { interchange_rows(x, k, p); });
}
template <class T, class I>
void undo_interchange(const I* pivots, const Matrix<T>& x) {
  if (!pivots) return;
  each_interchange_backward(pivots, x.rows,
                            [&](int64_t k, int64_t p) { interchange_rows(x, k, p); });
}

// ---- The steps

// The rows that the forward step multiplies with a supernode's part of x.
template <class T, class I>
Matrix<T> forward_rows(const System& system, const Panel<T, I>& panel) {
  return system.transposed ? panel.u : panel.below();
}
// What the backward step multiplies with the part of x below.
template <class T, class I>
Operand<T> backward_rows(const System& system, const Panel<T, I>& panel) {
  return {system.kind.lu() && !system.transposed ? panel.u : panel.below(), system.kind.mirror()};
}

template <class T, class I>
void solve_diagonal_forward(const System& system, const Panel<T, I>& panel, const Matrix<T>& x) {
  if (system.transposed) {
    interchange(panel.jpiv, x);
    return divide(Triangle::kUpper, Diagonal::kStored, transposed(panel.diagonal()), x);
  }
  const bool cholesky = system.kind.factorization == Factorization::kCholesky;
  if (!cholesky) interchange(panel.ipiv, x);
  divide(Triangle::kLower, cholesky ? Diagonal::kStored : Diagonal::kUnit, panel.diagonal(), x);
}

template <class T, class I>
void solve_diagonal_backward(const System& system, const Panel<T, I>& panel, const Matrix<T>& x) {
  if (system.kind.lu() && !system.transposed) {
    divide(Triangle::kUpper, Diagonal::kStored, panel.diagonal(), x);
    return undo_interchange(panel.jpiv, x);
  }
  const bool cholesky = system.kind.factorization == Factorization::kCholesky;
  divide(Triangle::kLower, cholesky ? Diagonal::kStored : Diagonal::kUnit,
         Operand<T>(panel.diagonal(), system.kind.mirror()), x);
  if (!cholesky) undo_interchange(panel.ipiv, x);
}

// x = D^-1 x, for rows that have been interchanged.
template <class T, class I>
void solve_with_d(Kind kind, const Panel<T, I>& panel, const Matrix<T>& x) {
  const auto element = [&](int64_t j, int64_t k) -> T& { return x(k, j); };
  divide_by_d(kind, panel.diagonal(), panel.ipiv, x.columns, element, true);
}

}  // namespace dod::roz
