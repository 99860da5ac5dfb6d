// A triangle beside the matrix that it is solved for or multiplied into. One description serves
// both sides, triangles, letters and diagonals, and every walk over the order of the triangle.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/blas/level3.hpp"
#include "core/service/share.hpp"

namespace dod {

// op(A) of order `order`, beside `vectors` right-hand sides in B: its columns where A stands on the
// left, its rows where it stands on the right.
template <class T>
struct Triangular {
  bool left, upper, unit;  // upper: op(A) is
  char trans;              // as gemm takes it
  int64_t order, vectors;
  const T* a;
  int64_t lda;
  T* b;
  int64_t ldb;

  // Any letter but L, U, N and U counts as right, lower, transposed and a diagonal that is read.
  Triangular(const char* side, const char* uplo, const char* transa, const char* diag, int64_t m,
             int64_t n, const T* a, int64_t lda, T* b, int64_t ldb)
      : left(is_letter(*side, 'L')),
        upper(is_letter(*uplo, 'U') == is_letter(*transa, 'N')),
        unit(is_letter(*diag, 'U')),
        trans(is_letter(*transa, 'N')   ? 'N'
              : is_letter(*transa, 'C') ? 'C'
                                        : 'T'),
        order(left ? m : n),
        vectors(left ? n : m),
        a(a),
        lda(lda),
        b(b),
        ldb(ldb) {}

  // Element (i, j) of op(A), before conjugation.
  const T* a_at(int64_t i, int64_t j) const {
    return trans == 'N' ? a + i + j * lda : a + j + i * lda;
  }
  // Element i of vector v.
  T* b_at(int64_t i, int64_t v) const { return left ? b + i + v * ldb : b + v + i * ldb; }

  // The letters of the triangle as it is stored.
  char uplo() const { return upper == (trans == 'N') ? 'U' : 'L'; }
  char diag() const { return unit ? 'U' : 'N'; }

  // A solve runs through the order upwards, a product downwards; or the other way round.
  bool solved_upwards() const { return left != upper; }

  // The same for a part of the order, and for some of the vectors.
  Triangular part(Range range) const {
    Triangular piece = *this;
    piece.order = range.length;
    piece.a = a_at(range.start, range.start);
    piece.b = b_at(range.start, 0);
    return piece;
  }
  Triangular share(Range range) const {
    Triangular piece = *this;
    piece.vectors = range.length;
    piece.b = b_at(0, range.start);
    return piece;
  }
};

// B = 0, which is what a zero alpha gives whatever B holds.
template <class T>
void clear(const Triangular<T>& t) {
  const int64_t rows = t.left ? t.order : t.vectors, columns = t.left ? t.vectors : t.order;
  for (int64_t j = 0; j < columns; ++j) std::fill_n(t.b + j * t.ldb, rows, T{});
}

// Applies what the elements `from` of the vectors contribute to the elements `to`:
// B(to) = alpha op(A)(to, from) B(from) + beta B(to), or its mirror image for a triangle on the
// right.
template <class T, class Gemm>
void apply_block(const Triangular<T>& t, Range to, Range from, T alpha, T beta, Gemm gemm) {
  if (t.left) {
    gemm(t.trans, 'N', to.length, t.vectors, from.length, alpha, t.a_at(to.start, from.start),
         t.lda, t.b_at(from.start, 0), t.ldb, beta, t.b_at(to.start, 0), t.ldb);
  } else {
    gemm('N', t.trans, t.vectors, to.length, from.length, alpha, t.b_at(from.start, 0), t.ldb,
         t.a_at(from.start, to.start), t.lda, beta, t.b_at(to.start, 0), t.ldb);
  }
}

// A solve or a product with the triangle cut into two ranges, of which `first` is the one that a
// solve must know before the other. step(range, alpha) does the same for a range alone.
template <bool kSolve, class T, class Gemm, class Step>
void in_two_steps(const Triangular<T>& t, Range first, Range second, T alpha, Gemm gemm,
                  Step step) {
  if constexpr (kSolve) {
    step(first, alpha);
    apply_block(t, second, first, T(-1), alpha, gemm);
    step(second, T(1));
  } else {
    // The second range takes its share of the first while that still holds its input.
    step(second, alpha);
    apply_block(t, second, first, alpha, T(1), gemm);
    step(first, alpha);
  }
}

// Solves or multiplies by halves until splits(order) says no; leaf(part, alpha) does the rest. The
// upper left half is a multiple of granule.
template <bool kSolve, class T, class Splits, class Gemm, class Leaf>
void by_halves(const Triangular<T>& t, T alpha, int64_t granule, Splits splits, Gemm gemm,
               Leaf leaf) {
  if (t.order <= granule || !splits(t.order)) return leaf(t, alpha);
  const int64_t half = (t.order / 2 + granule - 1) / granule * granule;
  const Range low{0, half}, high{half, t.order - half};
  const auto step = [&](Range range, T scale) {
    by_halves<kSolve>(t.part(range), scale, granule, splits, gemm, leaf);
  };
  if (t.solved_upwards()) {
    in_two_steps<kSolve>(t, low, high, alpha, gemm, step);
  } else {
    in_two_steps<kSolve>(t, high, low, alpha, gemm, step);
  }
}

// The same block by block, from one end of the order to the other. The first block of the order, or
// the last one in an upward walk, holds what is left beyond whole blocks.
template <bool kSolve, class T, class Gemm, class Leaf>
void by_panels(const Triangular<T>& t, T alpha, int64_t width, Gemm gemm, Leaf leaf) {
  const bool upwards = t.solved_upwards() == kSolve;
  int64_t done = 0;
  while (done < t.order) {
    const int64_t length = std::min(width, t.order - done);
    const Range block{upwards ? done : t.order - done - length, length};
    if constexpr (kSolve) {
      leaf(t.part(block), alpha);
      done += length;
      const Range rest{upwards ? done : 0, t.order - done};
      if (rest.length > 0) apply_block(t, rest, block, T(-1), alpha, gemm);
      alpha = T(1);  // the update has scaled the rest
    } else {
      const Range finished{upwards ? 0 : t.order - done, done};
      if (done > 0) apply_block(t, finished, block, alpha, T(1), gemm);
      leaf(t.part(block), alpha);
      done += length;
    }
  }
}

}  // namespace dod
