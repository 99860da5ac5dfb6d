// How a team shares a matrix product: a grid of blocks of C and, where C is small, parts of the
// inner dimension.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/blas/gemm.hpp"
#include "core/blas/operations.hpp"
#include "core/service/arithmetic.hpp"
#include "src/service/team.hpp"

namespace dod {

// The whole product on the calling thread.
template <class T>
void run_kernel(const Product<T>& p) {
  OneThread::gemm(p.alpha, p.a, p.b, p.beta, p.c);
}

// ---- How many threads

// What the multiplication of an A by a T costs, in multiplications of doubles.
template <class T, class A = T>
constexpr double kWeight = sizeof(A) / 8.0 * kParts<T>;

// The threads that so many multiplications deserve.
template <class T, class A = T>
int threads_for_products(double multiplications) {
  return threads_for({.multiplications = kWeight<T, A> * multiplications}, DOD_DOMAIN_BLAS);
}
template <class T, class A>
int threads_for(const Product<T, A>& p) {
  // Without an inner dimension C is scaled.
  const double elements = double(p.c.rows) * double(p.c.columns);
  return threads_for_products<T, A>(std::max(p.multiplications(), elements));
}

// ---- Grids

// Rows and columns of threads.
struct Grid {
  int rows, columns;
  int threads() const { return rows * columns; }
};

struct Shape {
  int64_t m, n, k;
};

// Threads take whole cache lines of rows, and columns as the kernels take them together.
constexpr Tile kTile{8, 4};

// One thread's part of C; the first ones are the largest.
struct Block {
  Range rows, columns;
  bool empty() const { return rows.length <= 0 || columns.length <= 0; }
};
inline Block grid_block(int64_t m, int64_t n, Grid grid, int place, Tile tile = kTile) {
  return {balanced_range(m, place % grid.rows, grid.rows, tile.rows),
          balanced_range(n, place / grid.rows, grid.columns, tile.columns)};
}

// The multiplications that one thread does for a block, with those that fit into the time in which
// it reads its parts of A and B.
inline double work_of_block(Shape s, Grid grid, Tile tile) {
  constexpr double kRead = 16;  // multiplications that take as long as reading an element
  const Block block = grid_block(s.m, s.n, grid, 0, tile);
  const double rows = double(block.rows.length), columns = double(block.columns.length);
  return double(s.k) * (rows * columns + kRead * (rows + columns));
}

// The grid of all threads in which the largest block is done first: a small block and, so that it
// reads little of A and B, a nearly square one. A shallow product, though, is hardly more than
// writing C, and whole columns are written fastest.
inline Grid square_grid(Shape s, int threads, Tile tile = kTile) {
  constexpr int64_t kShallow = 64, kColumns = 32;
  Grid best{1, threads};
  if (s.k <= kShallow && s.n >= kColumns * threads) return best;
  double least = INFINITY;
  for (int rows = 1; rows <= threads; ++rows) {
    if (threads % rows) continue;
    const Grid grid{rows, threads / rows};
    const double work = work_of_block({s.m, s.n, 1}, grid, tile);
    if (work < least) best = grid, least = work;
  }
  return best;
}

// As many stripes of rows as a setting asks for, cut where threads are left.
inline Grid striped_grid(int stripes) {
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
  return {std::min(stripes, threads), std::max(1, threads / stripes)};
}

template <class... Types>
Shape shape_of(const Product<Types...>& p) {
  return {p.c.rows, p.c.columns, p.depth()};
}

// Runs work(block) for every block of an m x n matrix.
template <class Work>
void run_grid(int64_t m, int64_t n, Grid grid, const Work& work, Tile tile = kTile) {
  run_team(grid.threads(), [&](Member me) {
    for (int place = me.index; place < grid.threads(); place += me.size) {
      const Block block = grid_block(m, n, grid, place, tile);
      if (!block.empty()) work(block);
    }
  });
}

// Runs work(product of a block of C) for every block of the grid.
template <class P, class Work>
void run_grid(const P& p, Grid grid, const Work& work, Tile tile = kTile) {
  run_grid(
      p.c.rows, p.c.columns, grid,
      [&](const Block& block) { work(p.block(block.rows, block.columns)); }, tile);
}

// The same with as many blocks of C as the product deserves threads.
template <class T, class A, class Work>
void run_blocks(const Product<T, A>& product, const Work& work) {
  run_grid(product, square_grid(shape_of(product), threads_for(product)), work);
}

}  // namespace dod
