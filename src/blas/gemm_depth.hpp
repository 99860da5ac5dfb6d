// A small result with a long inner dimension: each thread multiplies a part of the inner dimension,
// and the partial results are added up in a fixed order.
#pragma once

#include "core/service/buffer.hpp"
#include "src/blas/product.hpp"

namespace dod {

// multiply(part, depth) does the product over a range of the inner dimension; stored(j) are the
// rows that column j of the result has. False, with nothing done, when there was no memory for the
// partial results.
template <class T, class Multiply, class Stored>
bool split_depth(const Product<T>& p, int threads, const char* routine, Multiply multiply,
                 Stored stored) {
  const int64_t parts = threads, size = p.m * p.n;
  const Buffer<T> partial = allocate<T>((parts - 1) * size);
  if (dod_serv_check_ptr_and_warn(partial.get(), routine)) return false;
  run_team(threads, [&](Member member) {
    for (int64_t part = member.index; part < parts; part += member.size) {
      const Range depth = balanced_range(p.k, part, parts);
      Product<T> piece = p.depth_part(depth);
      if (part > 0) {
        piece.beta = T{};
        piece.c = partial.get() + (part - 1) * size;
        piece.ldc = p.m;
      }
      multiply(piece, depth);
    }
  });
  run_team(threads, [&](Member member) {
    const Range columns = balanced_range(p.n, member.index, member.size);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      T* c = p.c + j * p.ldc;
      const Range rows = stored(j);
      for (int64_t part = 1; part < parts; ++part) {
        const T* added = partial.get() + (part - 1) * size + j * p.m;
        for (int64_t i = rows.start; i < rows.end(); ++i) c[i] += added[i];
      }
    }
  });
  return true;
}

}  // namespace dod
