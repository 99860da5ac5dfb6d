// Blocks of rows that follow each other and have alike patterns, as with several unknowns in each
// node of a mesh. The analysis can take a block as one row, and so has less to do.
#pragma once

#include "core/roz/symbolic.hpp"

namespace dod::roz {

template <class I>
struct RowBlocks {
  Array<I> start;   // the first row of each block, and the number of rows
  Array<I> of_row;  // the block of each row

  int64_t size() const { return int64_t(start.size()) - 1; }
  int64_t rows(int64_t block) const { return start[block + 1] - start[block]; }
};

// What two lists of neighbours say about their rows, which may count as their own neighbours.
struct Overlap {
  int64_t a, b, common;  // the lengths of the lists, and what they share
};

// The neighbours of each row ascend; has_diagonal(row) is 0 or 1.
template <class Start, class I, class HasDiagonal>
Overlap overlap(const Start* start, const I* neighbour, int64_t a, int64_t b,
                const HasDiagonal& has_diagonal) {
  const I *x = neighbour + start[a], *y = neighbour + start[b];
  const I *const x_end = neighbour + start[a + 1], *const y_end = neighbour + start[b + 1];
  const int64_t own_a = has_diagonal(a), own_b = has_diagonal(b);
  Overlap found{x_end - x + own_a, y_end - y + own_b, 0};
  if (std::binary_search(x, x_end, I(b))) found.common = own_a + own_b;
  while (x < x_end && y < y_end) {
    const I first = std::min(*x, *y);
    const bool in_x = *x == first, in_y = *y == first;
    x += in_x;
    y += in_y;
    found.common += in_x && in_y;
  }
  return found;
}

// The blocks in which each block's rows have entries, ascending. Those of a row are
// column[start[row]] and so on; both count from `base`.
template <class I, class Start>
Graph<I> list_blocks(const RowBlocks<I>& blocks, const Start* start, const I* column, int64_t base,
                     bool with_itself) {
  Graph<I> lists{Array<int64_t>{0}, {}};
  lists.start.reserve(blocks.size() + 1);
  Array<I> seen(blocks.size(), I(-1));
  for (int64_t b = 0; b < blocks.size(); ++b) {
    if (!with_itself) seen[b] = I(b);
    const int64_t end = start[blocks.start[b + 1]] - base;
    for (int64_t k = start[blocks.start[b]] - base; k < end; ++k) {
      const I other = blocks.of_row[column[k] - base];
      if (std::exchange(seen[other], I(b)) != b) lists.neighbour.push_back(other);
    }
    std::sort(lists.neighbour.begin() + lists.start[b], lists.neighbour.end());
    lists.start.push_back(int64_t(lists.neighbour.size()));
  }
  return lists;
}

// The structure of the rows for a structure of blocks of them.
template <class I>
Structure<I> structure_of_rows(const Structure<I>& of_blocks, const RowBlocks<I>& blocks,
                               const Array<I>& mate) {
  Structure<I> f;
  f.n = blocks.start.back();
  f.perm.reserve(f.n);
  Array<I> place{0};  // where the rows of each block now begin
  place.reserve(of_blocks.n + 1);
  for (const I block : of_blocks.perm) {
    for (I row = blocks.start[block]; row < blocks.start[block + 1]; ++row) f.perm.push_back(row);
    place.push_back(I(f.perm.size()));
  }
  f.iperm = inverse(f.perm);
  Array<I> rows;
  for (int64_t s = 0; s < of_blocks.nsuper; ++s) {
    const int64_t first = of_blocks.xsuper[s] - 1, end = of_blocks.xsuper[s + 1] - 1;
    rows.clear();
    for (int64_t k = of_blocks.xlindx[s] - 1 + end - first; k < of_blocks.xlindx[s + 1] - 1; ++k) {
      const I block = of_blocks.lindx[k];
      for (I row = place[block - 1]; row < place[block]; ++row) rows.push_back(row);
    }
    add_supernodes({place[first], place[end] - place[first]}, rows, mate, f);
  }
  find_updates(f);
  find_runs(f);
  return f;
}

}  // namespace dod::roz
