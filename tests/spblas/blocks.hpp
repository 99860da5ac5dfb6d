// Test matrices in square blocks, stored by block rows.
#pragma once

#include <map>

#include "tests/spblas/matrix.hpp"

namespace test {

template <class T, class I>
struct Blocks {
  int64_t rows, columns, size;  // the first two count blocks
  Vector<T> val;
  std::vector<I> indx, pntrb, pntre;

  // The blocks of a row stand in no order, and gap unused ones follow each row. Positions count as
  // if so many more stood before the first row.
  Blocks(const Triplets<T>& a, int64_t size, int64_t base, bool by_rows, int64_t gap = 0,
         int64_t before = 0)
      : rows(a.rows / size), columns(a.columns / size), size(size) {
    std::vector<std::map<int64_t, Vector<T>>> lines(rows);
    for (const auto& e : a.entries) {
      auto& block = lines[e.row / size][e.column / size];
      block.resize(size * size);
      const int64_t i = e.row % size, j = e.column % size;
      block[by_rows ? i * size + j : i + j * size] += e.value;
    }
    for (const auto& line : lines) {
      pntrb.push_back(I(before + indx.size() + base));
      std::vector<int64_t> order;
      for (const auto& [column, block] : line) order.push_back(column);
      std::shuffle(order.begin(), order.end(), std::mt19937_64(7));
      for (const int64_t column : order) {
        indx.push_back(I(column + base));
        const auto& block = line.at(column);
        val.insert(val.end(), block.begin(), block.end());
      }
      pntre.push_back(I(before + indx.size() + base));
      indx.resize(indx.size() + gap, I(base));
      val.resize(indx.size() * size * size, T(1e30));
    }
    if (gap == 0) pntrb.push_back(pntre.back());
  }
  // One array of pointers serves as both where no gaps were asked for.
  const I* ends() const { return pntrb.size() > pntre.size() ? pntrb.data() + 1 : pntre.data(); }
};

// The blocks on the diagonal as a whole.
template <class T>
Triplets<T> diagonal_blocks(const Triplets<T>& a, int64_t size) {
  Triplets<T> made{a.rows, a.columns, {}};
  for (const auto& e : a.entries) {
    if (e.row / size == e.column / size) made.entries.push_back(e);
  }
  return made;
}

}  // namespace test
