// A matrix product as one value, and its cut into blocks of C that a team computes side by side.
#pragma once

#include <cmath>

#include "core/blas/level3.hpp"
#include "src/service/team.hpp"

namespace dod {

// The letter of a transposition; any that no routine knows means the plain one.
inline char transposition(char letter) {
  return is_letter(letter, 'N') ? 'N' : is_letter(letter, 'C') ? 'C' : 'T';
}

// C = alpha op(A) op(B) + beta C, where op(A) is m x k and op(B) is k x n.
template <class T, class A = T>
struct Product {
  char transa, transb;
  int64_t m, n, k;
  T alpha;
  const A* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  const A* a_at(int64_t i, int64_t l) const {
    return a + (is_letter(transa, 'N') ? i + l * lda : l + i * lda);
  }
  const T* b_at(int64_t l, int64_t j) const {
    return b + (is_letter(transb, 'N') ? l + j * ldb : j + l * ldb);
  }

  // The same for a block of C alone.
  Product block(Range rows, Range columns) const {
    Product part = *this;
    part.m = rows.length;
    part.n = columns.length;
    part.a = a_at(rows.start, 0);
    part.b = b_at(0, columns.start);
    part.c = c + rows.start + columns.start * ldc;
    return part;
  }

  // The same with a part of the inner dimension alone.
  Product depth_part(Range depth) const {
    Product part = *this;
    part.k = depth.length;
    part.a = a_at(0, depth.start);
    part.b = b_at(depth.start, 0);
    return part;
  }

  // Hands the product to a sequential kernel.
  template <class Kernel>
  void run(Kernel kernel) const {
    kernel(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  }
};

// The product that the arguments of a BLAS call name.
template <class T, class A>
Product<T, A> product_of(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                         const int64_t* k, const T* alpha, const A* a, const int64_t* lda,
                         const T* b, const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {
  return {transposition(*transa),
          transposition(*transb),
          *m,
          *n,
          *k,
          *alpha,
          a,
          *lda,
          b,
          *ldb,
          *beta,
          c,
          *ldc};
}

// Rows and columns of threads.
struct Grid {
  int rows, columns;
  int threads() const { return rows * columns; }
};

// The tiles that threads take undivided: whole cache lines of rows, and columns as the kernels take
// them together.
struct Tile {
  int64_t rows = 8, columns = 4;
};

// The grid of all threads in which the largest block of an m x n matrix is done first: a small
// block and, so that it reads little of A and B, a nearly square one.
inline Grid square_grid(int64_t m, int64_t n, int threads, Tile tile = {}) {
  constexpr double kRead = 16;  // multiplications that take as long as reading an element
  Grid best{1, threads};
  double least = INFINITY;
  for (int rows = 1; rows <= threads; ++rows) {
    if (threads % rows) continue;
    const int columns = threads / rows;
    const double m_block = balanced_range(m, 0, rows, tile.rows).length;
    const double n_block = balanced_range(n, 0, columns, tile.columns).length;
    const double time = m_block * n_block + kRead * (m_block + n_block);
    if (time < least) best = {rows, columns}, least = time;
  }
  return best;
}

// One thread's share of C.
template <class P>
P grid_block(const P& product, Grid grid, int thread) {
  constexpr Tile kTile;
  return product.block(balanced_range(product.m, thread % grid.rows, grid.rows, kTile.rows),
                       balanced_range(product.n, thread / grid.rows, grid.columns, kTile.columns));
}

// Runs work(block) in every thread of the grid. A smaller team than the grid's takes another grid.
template <class P, class Work>
void run_grid(const P& product, Grid grid, Work work) {
  run_team(grid.threads(), [&](Member member) {
    const bool whole = member.size == grid.threads();
    const P block = grid_block(
        product, whole ? grid : square_grid(product.m, product.n, member.size), member.index);
    if (block.m > 0 && block.n > 0) work(block);
  });
}

// What the multiplication of an A by a T costs, in multiplications of doubles.
template <class T, class A = T>
constexpr double kWeight = sizeof(A) / 8.0 * (std::is_floating_point_v<T> ? 1 : 2);

template <class T, class A>
double work_of(const Product<T, A>& p) {
  return kWeight<T, A> * p.m * p.n * std::max<int64_t>(p.k, 1);
}

// The threads that so much work deserves when each computes a block of the result.
inline int threads_for_work(double work) {
  constexpr double kForkWorth = 45 * 45 * 45;  // what one thread does while a team starts and ends
  constexpr double kThreadWorth = 40 * 40 * 40;  // the least share that occupies a thread
  if (work < kForkWorth) return 1;
  return std::min<double>(work / kThreadWorth, dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS));
}

// Runs work(block) on blocks of C, in as many threads as the product deserves.
template <class P, class Work>
void run_blocks(const P& product, Work work) {
  const int threads = threads_for_work(work_of(product));
  run_grid(product, square_grid(product.m, product.n, threads), work);
}

}  // namespace dod
