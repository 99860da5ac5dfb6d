// What the routines on compact arrays have in common: how a team shares blocks.
#pragma once

#include <algorithm>

#include "core/blas/compact.hpp"
#include "src/blas/product_batch.hpp"

namespace dod {

// The matrices of a compact array in the caller's layout.
template <class T>
Compact<T> compact(int32_t layout, int32_t format, T* data, int64_t rows, int64_t columns,
                   int64_t ld) {
  const int64_t lanes = compact_lanes<std::remove_const_t<T>>(format);
  return layout == DOD_COMPACT_BY_COLUMNS ? Compact<T>(lanes, data, rows, columns, ld)
                                          : Compact<T>(lanes, data, columns, rows, ld).transposed();
}

// Calls run(blocks) for each thread's share of the blocks that so many matrices take. cost is that
// of one matrix.
template <class T, class Run>
void share_blocks(const Compact<T>& all, int64_t matrices, Cost cost, int32_t domain,
                  const Run& run) {
  const int64_t blocks = all.blocks(matrices);
  if (blocks <= 0) return;
  const double portions = cost.portions() * double(blocks * all.lanes);
  run_team(int(std::min<int64_t>(blocks, threads_for_portions(portions, domain))), [&](Member me) {
    const Range share = me.share(blocks);
    if (share.length > 0) run(share);
  });
}

}  // namespace dod
