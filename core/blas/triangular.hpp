// A triangle beside the matrix that it is solved for or multiplied into. One description serves
// both sides, triangles, letters and diagonals, and every walk over the order of the triangle.
#pragma once

#include <algorithm>

#include "core/blas/operations.hpp"

namespace dod {

// A, of which one triangle is stored and counts, beside B: its vectors are the columns of B where A
// stands on the left, the rows where it stands on the right.
template <class T>
struct Triangular {
  Side side;
  Triangle triangle;  // as it is stored
  Diagonal diagonal;
  Operand<T> a;
  Matrix<T> b;

  int64_t order() const { return a.rows(); }
  int64_t vectors() const { return count_vectors(side, b); }

  // A solve runs through the order upwards, a product downwards; or the other way round.
  bool solved_upwards() const {
    return ((triangle == Triangle::kUpper) == a.plain()) == (side == Side::kRight);
  }

  // The same for a part of the order, and for some of the vectors.
  Triangular part(Range some) const {
    return {side, triangle, diagonal, a.block(some, some), elements_of(side, b, some)};
  }
  Triangular share(Range some) const {
    return {side, triangle, diagonal, a, vectors_of(side, b, some)};
  }

  // B = 0, which is what a zero alpha gives whatever B holds.
  void clear() const {
    for (int64_t j = 0; j < b.columns; ++j) std::fill_n(b.at(0, j), b.rows, T{});
  }
};

// What the arguments of a BLAS call name.
template <class T>
Triangular<T> triangular_of(const char* side, const char* uplo, const char* transa,
                            const char* diag, const int64_t* m, const int64_t* n, const T* a,
                            const int64_t* lda, T* b, const int64_t* ldb) {
  const int64_t order = side_of(*side) == Side::kLeft ? *m : *n;
  return {side_of(*side),
          triangle_of(*uplo),
          diagonal_of(*diag),
          {operation_of(*transa), a, order, order, *lda},
          {b, *m, *n, *ldb}};
}

// A single vector beside the triangle is a matter for the matrix-vector routines. The row beside a
// triangle on the right meets its transpose; they have no plain conjugate.
template <bool kSolve, template <class> class Routines, class T>
bool run_single_vector(const Triangular<T>& t, T alpha) {
  const bool left = t.side == Side::kLeft;
  if (t.vectors() != 1 || alpha != T(1) || (!left && t.a.operation == Operation::kConjugated)) {
    return false;
  }
  const Operation operation = left          ? t.a.operation
                              : t.a.plain() ? Operation::kTransposed
                                            : Operation::kPlain;
  constexpr auto run = kSolve ? Routines<T>::trsv : Routines<T>::trmv;
  run(t.triangle, operation, t.diagonal, t.order(), t.a.stored.data, t.a.stored.ld, t.b.data,
      left ? 1 : t.b.ld);
  return true;
}

// Applies what the elements `from` of the vectors contribute to the elements `to`:
// B(to) = alpha A(to, from) B(from) + beta B(to), or its mirror image for a triangle on the right.
template <class Blas, class T>
void apply_block(const Triangular<T>& t, Range to, Range from, T alpha, T beta) {
  const bool left = t.side == Side::kLeft;
  Blas::gemm(t.side, alpha, t.a.block(left ? to : from, left ? from : to),
             elements_of(t.side, t.b, from), beta, elements_of(t.side, t.b, to));
}

// A solve or a product with the triangle cut into two ranges, of which `first` is the one that a
// solve must know before the other. step(range, alpha) does the same for a range alone.
template <bool kSolve, class Blas, class T, class Step>
void in_two_steps(const Triangular<T>& t, Range first, Range second, T alpha, Step step) {
  if constexpr (kSolve) {
    step(first, alpha);
    apply_block<Blas>(t, second, first, T(-1), alpha);
    step(second, T(1));
  } else {
    // The second range takes its share of the first while that still holds its input.
    step(second, alpha);
    apply_block<Blas>(t, second, first, alpha, T(1));
    step(first, alpha);
  }
}

// Solves or multiplies by halves until splits(order) says no; leaf(part, alpha) does the rest. The
// upper left half is a multiple of granule.
template <bool kSolve, class Blas, class T, class Splits, class Leaf>
void by_halves(const Triangular<T>& t, T alpha, int64_t granule, Splits splits, Leaf leaf) {
  const int64_t order = t.order();
  if (order <= granule || !splits(order)) return leaf(t, alpha);
  const int64_t half = (order / 2 + granule - 1) / granule * granule;
  const Range low{0, half}, high{half, order - half};
  const bool up = t.solved_upwards();
  in_two_steps<kSolve, Blas>(t, up ? low : high, up ? high : low, alpha, [&](Range range, T scale) {
    by_halves<kSolve, Blas>(t.part(range), scale, granule, splits, leaf);
  });
}

// The same block by block, from one end of the order to the other. The first block of the order, or
// the last one in an upward walk, holds what is left beyond whole blocks.
template <bool kSolve, class Blas, class T, class Leaf>
void by_panels(const Triangular<T>& t, T alpha, int64_t width, Leaf leaf) {
  const int64_t order = t.order();
  const bool upwards = t.solved_upwards() == kSolve;
  int64_t done = 0;
  while (done < order) {
    const int64_t length = std::min(width, order - done);
    const Range block{upwards ? done : order - done - length, length};
    if constexpr (kSolve) {
      leaf(t.part(block), alpha);
      done += length;
      const Range rest{upwards ? done : 0, order - done};
      if (rest.length > 0) apply_block<Blas>(t, rest, block, T(-1), alpha);
      alpha = T(1);  // the update has scaled the rest
    } else {
      const Range finished{upwards ? 0 : order - done, done};
      if (done > 0) apply_block<Blas>(t, finished, block, alpha, T(1));
      leaf(t.part(block), alpha);
      done += length;
    }
  }
}

}  // namespace dod
