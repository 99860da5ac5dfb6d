// One triangle of a square C updated by one product or by two: what the triangle product, the
// rank-k and the rank-2k updates have in common, and the ways to share it among threads.
#pragma once

#include "core/blas/triangle.hpp"
#include "src/blas/gemm.hpp"

namespace dod {

template <class T>
struct RankUpdate {
  bool upper;
  Product<T> first;        // with the beta of the whole update; m = n is the order of C
  Product<T> second{};     // m is 0 where there is none; its beta is 1
  bool hermitian = false;  // the diagonal's imaginary parts are not read, and 0 afterwards

  int64_t order() const { return first.n; }
  StoredTriangle triangle() const { return {upper, order()}; }
  bool twofold() const { return second.m > 0; }

  // Hands each product of a block of C to multiply.
  template <class Multiply>
  void each_product(Range rows, Range columns, Multiply multiply) const {
    if (rows.length <= 0 || columns.length <= 0) return;
    multiply(first.block(rows, columns));
    if (twofold()) multiply(second.block(rows, columns));
  }

  // What the triangle has in the rows and columns of the range, on the calling thread.
  void diagonal_block(Range range) const {
    each_product(range, range, [this](const Product<T>& p) {
      core::gemmt(upper ? 'U' : 'L', p.transa, p.transb, p.n, p.k, p.alpha, p.a, p.lda, p.b, p.ldb,
                  p.beta, p.c, p.ldc);
    });
  }

  // All that the triangle has in these columns, on the calling thread.
  void run(Range columns) const {
    diagonal_block(columns);
    each_product(triangle().beside(columns), columns, run_kernel<T>);
  }

  void make_diagonal_real() const {
    if constexpr (!std::is_floating_point_v<T>) {
      for (int64_t j = 0; j < order(); ++j) first.c[j * (first.ldc + 1)].imag(0);
    }
  }
};

// Runs the update on as many threads as it deserves.
template <class T>
void update_triangle(RankUpdate<T> update);

}  // namespace dod
