// A product with a small C and a long inner dimension: each thread multiplies a part of the inner
// dimension, and the partial products are added up in a fixed order.
#pragma once

#include "core/service/buffer.hpp"
#include "src/blas/gemm.hpp"

namespace dod {

// False, with nothing done, when there was no memory for the partial products.
template <class T>
bool split_depth(const Product<T>& p, int threads) {
  const int64_t parts = threads, size = p.m * p.n;
  const Buffer<T> partial = allocate<T>((parts - 1) * size);
  if (dod_serv_check_ptr_and_warn(partial.get(), kGemmName<T>)) return false;
  run_team(threads, [&](Member member) {
    for (int64_t part = member.index; part < parts; part += member.size) {
      Product<T> piece = p.depth_part(balanced_range(p.k, part, parts));
      if (part > 0) {
        piece.beta = T{};
        piece.c = partial.get() + (part - 1) * size;
        piece.ldc = p.m;
      }
      run_kernel(piece);
    }
  });
  run_team(threads, [&](Member member) {
    const Range columns = balanced_range(p.n, member.index, member.size);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      T* c = p.c + j * p.ldc;
      for (int64_t part = 1; part < parts; ++part) {
        const T* added = partial.get() + (part - 1) * size + j * p.m;
        for (int64_t i = 0; i < p.m; ++i) c[i] += added[i];
      }
    }
  });
  return true;
}

}  // namespace dod
