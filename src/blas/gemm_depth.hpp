// A small result with a long inner dimension: threads share the inner dimension too, and their
// partial results are added up in a fixed order.
#pragma once

#include "core/service/buffer.hpp"
#include "src/blas/product.hpp"

namespace dod {

// Into how many parts of at least that length the inner dimension is best cut: one, unless C is so
// small, and the inner dimension so long, that blocks of C would be packed for little use. The more
// parts, the larger are the blocks, and the more partial results there are.
template <class T, class... Narrower>
int best_depth(const Product<T, Narrower...>& p, int threads, Tile tile, int64_t least) {
  constexpr double kAdd = 64;  // multiplications that take as long as storing and adding an element
  constexpr int64_t kSmallBlock = 64 * 64 * 8 / sizeof(T);
  const Shape s = shape_of(p);
  if (s.m * s.n > kSmallBlock * threads || s.k < 4 * std::max(s.m, s.n)) return 1;
  int best = 1;
  double least_work = INFINITY;
  for (int depth = 1; depth <= threads && s.k / depth >= least; ++depth) {
    if (threads % depth) continue;
    const Shape part{s.m, s.n, s.k / depth};
    const double work = work_of_block(part, square_grid(part, threads / depth, tile), tile) +
                        kAdd * double(s.m * s.n) * (depth - 1) / threads;
    if (work < least_work) best = depth, least_work = work;
  }
  return best;
}

// Runs multiply(part, place, inner) for each place of C with each part of the inner dimension, cut
// at multiples of unit. part is the product over that range, into C itself or into a partial
// result; stored(j) are the rows that column j of the result has. False, with nothing done, when
// there was no memory for partial results.
template <class T, class Multiply, class Stored>
bool split_depth(const Product<T>& p, int places, int depth, int64_t unit, const char* routine,
                 Multiply multiply, Stored stored) {
  const int64_t m = p.c.rows, n = p.c.columns;
  Buffer<T> partial;
  if (depth > 1) {
    partial = allocate<T>((depth - 1) * m * n);
    if (dod_serv_check_ptr_and_warn(partial.get(), routine)) return false;
  }
  const auto result = [&](int part) {
    return part == 0 ? p.c : Matrix<T>{partial.get() + (part - 1) * m * n, m, n, m};
  };
  run_team(places * depth, [&](Member me) {
    for (int i = me.index; i < places * depth; i += me.size) {
      const int part = i / places;
      const Range inner = balanced_range(p.depth(), part, depth, unit);
      Product<T> piece = p.inner(inner);
      piece.c = result(part);
      if (part > 0) piece.beta = T{};
      multiply(piece, i % places, inner);
    }
    if (depth == 1) return;
    me.meet();
    const Range columns = me.share(n);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      const Range rows = stored(j);
      for (int part = 1; part < depth; ++part) {
        const T* sums = result(part).at(0, j);
        T* const c = p.c.at(0, j);
        for (int64_t i = rows.start; i < rows.end(); ++i) c[i] += sums[i];
      }
    }
  });
  return true;
}

}  // namespace dod
