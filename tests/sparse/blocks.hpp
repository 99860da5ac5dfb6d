// Handles of block matrices, and what block descriptors make of them.
#pragma once

#include "tests/sparse/handle.hpp"
#include "tests/spblas/blocks.hpp"

namespace test {

// Makes handles from blocks and works out, as triplets, which entries a descriptor leaves for the
// expected result. The handle works on the arrays of a, so a must outlive it.
template <class T, class I>
OwnedHandle<I> with_blocks(Blocks<T, I>& a, int32_t base, bool by_rows) {
  sparse_handle* made = nullptr;
  EXPECT_EQ(
      (Create<T, I>::bsr(&made, base, by_rows ? kByRows : kByColumns, a.rows, a.columns, a.size,
                         a.pntrb.data(), const_cast<I*>(a.ends()), a.indx.data(), a.val.data())),
      0);
  return OwnedHandle<I>(made);
}

// op(A) where block types mean whole blocks.
template <class T>
Triplets<Wide<T>> block_operand(const Triplets<T>& stored, int64_t size, int32_t operation,
                                const sparse_descr& descr) {
  if (descr.type < kBlockTriangular) return operand(stored, operation, descr);
  Triplets<T> counted{stored.rows, stored.columns, {}};
  for (const auto& e : stored.entries) {
    const int64_t row = e.row / size, column = e.column / size;
    const bool beside =
        descr.type == kBlockTriangular && (descr.fill == kLower ? column < row : column > row);
    // In a lower block triangle of size 3, entry (3, 4) lies in diagonal block 1 and stays if that
    // is stored; (3, 0) stays as well, and (0, 3) goes.
    if (row == column ? descr.diag == kStored : beside) counted.entries.push_back(e);
  }
  for (int64_t i = 0; descr.diag == kUnit && i < std::min(stored.rows, stored.columns); ++i) {
    counted.entries.push_back({i, i, T(1)});
  }
  return operand(counted, operation, {kGeneral, 0, 0});
}

}  // namespace test
