// One triangle of a square C updated by one product or by two: what the triangle product, the
// rank-k and the rank-2k updates have in common, and the ways to share it among threads.
#pragma once

#include <optional>

#include "core/blas/triangle.hpp"
#include "src/blas/product.hpp"

namespace dod {

// C = alpha A B^T + beta C for the letter N, alpha A^T B + beta C for any other. mirrored is T for
// the symmetric routines, C, which also conjugates, for the Hermitian ones.
template <class T>
Product<T> outer_product(Operation mirrored, char trans, T alpha, const T* a, int64_t lda,
                         const T* b, int64_t ldb, int64_t k, T beta, const Matrix<T>& c) {
  const bool plain = is_letter(trans, 'N');
  return {alpha,
          {plain ? Operation::kPlain : mirrored, a, c.rows, k, lda},
          {plain ? mirrored : Operation::kPlain, b, k, c.columns, ldb},
          beta,
          c};
}

template <class T>
struct RankUpdate {
  Triangle triangle;
  Product<T> first;                    // with the beta of the whole update
  std::optional<Product<T>> second{};  // added to the same C, with a beta of 1
  bool hermitian = false;  // the diagonal's imaginary parts are not read, and 0 afterwards

  int64_t order() const { return first.c.columns; }
  StoredTriangle stored() const { return {triangle, order()}; }

  // On the calling thread: the whole triangle, or all that it has in these columns.
  void run() const {
    add(first);
    if (second) add(*second);
  }
  void run(Range columns) const {
    run(first, columns);
    if (second) run(*second, columns);
  }

  void make_diagonal_real() const {
    if constexpr (kParts<T> == 2) {
      for (int64_t j = 0; j < order(); ++j) first.c(j, j).imag(0);
    }
  }

 private:
  void run(const Product<T>& p, Range columns) const {
    const Range beside = stored().beside(columns);
    add(p.block(columns, columns));
    run_kernel(p.block(beside, columns));
  }
  void add(const Product<T>& p) const {
    OneThread::gemmt(triangle, p.alpha, p.a, p.b, p.beta, p.c);
  }
};

// Runs the update on as many threads as it deserves.
template <class T>
void update_triangle(const RankUpdate<T>& update);

}  // namespace dod
