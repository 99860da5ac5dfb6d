// Dense work on one supernode in the solve. The right-hand sides are the columns of x or its rows,
// whose elements for one row of the matrix lie together.
//
// Conjugated matrices are solved with conjugated right-hand sides. So there are two systems: that
// of the matrix and, for LU only, that of its transpose, where U^T comes first.
#pragma once

#include "core/roz/pivots.hpp"

namespace dod::roz {

struct System {
  Kind kind;
  bool transposed;  // LU only
  Side side;        // kLeft: the right-hand sides are columns; kRight: they are rows

  System(Kind kind, Operation operation, Side side = Side::kLeft)
      : kind(kind), transposed(kind.lu() && operation != Operation::kPlain), side(side) {}

  // Whether the system is that of a conjugated matrix.
  static bool conjugated(Kind kind, Operation operation) {
    return kind.hermitian && !kind.lu() ? operation == Operation::kTransposed
                                        : operation == Operation::kConjugated;
  }

  // Rows can't be multiplied with a matrix that is conjugated and not transposed. So they come
  // conjugated to the backward step of a Hermitian one.
  bool conjugates_backward() const {
    return side == Side::kRight && kind.mirror() == Operation::kConjugated;
  }
  Operation mirror() const { return side == Side::kRight ? Operation::kTransposed : kind.mirror(); }
};

// ---- Kernels, which are faster for a single vector if they are told

// The operand beside rows that stands for A beside columns; not for a conjugated one.
template <class T>
Operand<T> beside_rows(const Operand<T>& a) {
  return {a.stored, a.plain() ? Operation::kTransposed : Operation::kPlain};
}

// Right-hand sides that are solved at a time: enough for fast products. With more rows, kernels
// take these as portions, so that a solution has the same bits however many go through the factor
// together.
constexpr int64_t kTogether = 64;
template <class Work>
void each_portion(int64_t rows, const Work& work) {
  const int64_t portions = (rows + kTogether - 1) / kTogether;
  for (int64_t i = 0; i < portions; ++i) work(balanced_range(rows, i, portions));
}

// y = alpha A x + beta y.
template <class T>
void multiply(Plain<T> alpha, const Operand<Plain<T>>& a, const Matrix<T>& x, Plain<T> beta,
              const Matrix<T>& y, Side side = Side::kLeft) {
  if (y.empty()) return;
  if (count_vectors(side, x) > 1) {
    if (side == Side::kLeft) return OneThread::gemm(alpha, a, x, beta, y);
    return each_portion(x.rows, [&](Range some) {
      OneThread::gemm(alpha, x.rows_of(some), beside_rows(a), beta, y.rows_of(some));
    });
  }
  const auto step = [=](const Matrix<T>& vector) { return side == Side::kLeft ? 1 : vector.ld; };
  Kernels<T>::gemv(a.operation, a.stored.rows, a.stored.columns, alpha, a.stored.data, a.stored.ld,
                   x.data, step(x), beta, y.data, step(y));
}

// x = A^-1 x with one triangle of A.
template <class T>
void divide(Triangle triangle, Diagonal diagonal, const Operand<Plain<T>>& a, const Matrix<T>& x,
            Side side) {
  if (a.rows() == 1) {  // for which a kernel takes longer than the division
    const T d = Conjugation<T>(a.operation == Operation::kConjugated)(a.stored(0, 0));
    const int64_t count = diagonal == Diagonal::kUnit ? 0 : count_vectors(side, x);
    for (int64_t i = 0; i < count; ++i) (side == Side::kLeft ? x(0, i) : x(i, 0)) /= d;
    return;
  }
  if (count_vectors(side, x) > 1) {
    if (side == Side::kLeft) return OneThread::trsm(side, triangle, diagonal, T(1), a, x);
    return each_portion(x.rows, [&](Range some) {
      OneThread::trsm(side, triangle, diagonal, T(1), beside_rows(a), x.rows_of(some));
    });
  }
  Kernels<T>::trsv(triangle, a.operation, diagonal, a.rows(), a.stored.data, a.stored.ld, x.data,
                   side == Side::kLeft ? 1 : x.ld);
}

// ---- Interchanges of a panel's rows, as its pivots tell them; none without pivots

template <class T>
void interchange_elements(Side side, const Matrix<T>& x, int64_t i, int64_t j) {
  if (side == Side::kLeft) return interchange_rows(x, i, j);
  std::swap_ranges(x.at(0, i), x.at(x.rows, i), x.at(0, j));
}

template <class T, class I>
void interchange(const I* pivots, const Matrix<T>& x, Side side = Side::kLeft) {
  if (!pivots) return;
  each_interchange(pivots, count_vectors(other(side), x),
                   [&](int64_t k, int64_t p) { interchange_elements(side, x, k, p); });
}
template <class T, class I>
void undo_interchange(const I* pivots, const Matrix<T>& x, Side side = Side::kLeft) {
  if (!pivots) return;
  each_interchange_backward(pivots, count_vectors(other(side), x),
                            [&](int64_t k, int64_t p) { interchange_elements(side, x, k, p); });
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
  return {system.kind.lu() && !system.transposed ? panel.u : panel.below(), system.mirror()};
}

// What a step does with a supernode's own part of x: an interchange and a solve with a triangle, or
// both the other way round when it goes backward.
template <class T, class I>
struct DiagonalStep {
  const I* pivots;  // null where all rows keep their places
  Triangle triangle;
  Diagonal diagonal;
  Operand<T> a;
};

template <class T, class I>
DiagonalStep<T, I> forward_step(const System& system, const Panel<T, I>& panel) {
  if (system.transposed) {
    return {panel.jpiv, Triangle::kUpper, Diagonal::kStored, transposed(panel.diagonal())};
  }
  const bool cholesky = system.kind.factorization == Factorization::kCholesky;
  return {cholesky ? nullptr : panel.ipiv, Triangle::kLower,
          cholesky ? Diagonal::kStored : Diagonal::kUnit, Operand<T>(panel.diagonal())};
}
template <class T, class I>
DiagonalStep<T, I> backward_step(const System& system, const Panel<T, I>& panel) {
  if (system.kind.lu() && !system.transposed) {
    return {panel.jpiv, Triangle::kUpper, Diagonal::kStored, Operand<T>(panel.diagonal())};
  }
  const bool cholesky = system.kind.factorization == Factorization::kCholesky;
  return {cholesky ? nullptr : panel.ipiv, Triangle::kLower,
          cholesky ? Diagonal::kStored : Diagonal::kUnit,
          Operand<T>(panel.diagonal(), system.mirror())};
}

template <class T, class I>
void solve_diagonal_forward(const System& system, const Panel<T, I>& panel, const Matrix<T>& x) {
  const DiagonalStep<T, I> step = forward_step(system, panel);
  interchange(step.pivots, x, system.side);
  divide(step.triangle, step.diagonal, step.a, x, system.side);
}
template <class T, class I>
void solve_diagonal_backward(const System& system, const Panel<T, I>& panel, const Matrix<T>& x) {
  const DiagonalStep<T, I> step = backward_step(system, panel);
  divide(step.triangle, step.diagonal, step.a, x, system.side);
  undo_interchange(step.pivots, x, system.side);
}

// x = D^-1 x, for rows that have been interchanged.
template <class T, class I>
void solve_with_d(Kind kind, const Panel<T, I>& panel, const Matrix<T>& x,
                  Side side = Side::kLeft) {
  const auto element = [&](int64_t j, int64_t k) -> T& {
    return side == Side::kLeft ? x(k, j) : x(j, k);
  };
  const Matrix<T> d = panel.diagonal();
  const int64_t count = count_vectors(side, x);
  if (!moves_nothing(panel.ipiv, d.columns)) {
    return divide_by_d(kind, d, panel.ipiv, count, element, true);
  }
  for (int64_t k = 0; k < d.columns; ++k) {  // there are no blocks of 2
    const T inverse = T(1) / d(k, k);
    for (int64_t i = 0; i < count; ++i) element(i, k) = times(element(i, k), inverse);
  }
}

}  // namespace dod::roz
