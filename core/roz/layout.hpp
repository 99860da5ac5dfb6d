// Where a factor has the rows and columns of a matrix, and what follows from that.
#pragma once

#include "core/roz/entry_map.hpp"

namespace dod::roz {

template <class I>
struct Layout {
  Structure<I> structure;
  // Of a whole matrix: the column on whose diagonal each row stands, and the row in each place of
  // the factor. Empty where every row stands on its own.
  Array<I> moved_to, row_perm;
  EntryMap<I> entries;
  Array<I> supernode_of;  // of each column, from 1

  // The row in each place, as structure.perm is the column.
  const I* rows() const { return row_perm.empty() ? structure.perm.data() : row_perm.data(); }
};

// The pattern is that of the matrix as the caller gave it.
template <class I>
Layout<I> lay_out(Pattern<I> pattern, Structure<I> structure, Array<I> moved_to) {
  Layout<I> layout{std::move(structure), std::move(moved_to), {}, {}, {}};
  const Structure<I>& f = layout.structure;
  if (!layout.moved_to.empty()) {
    pattern.moved = layout.moved_to.data();
    layout.row_perm.resize(f.n);
    for (int64_t i = 0; i < f.n; ++i) layout.row_perm[f.iperm[pattern.moved[i]]] = I(i);
  }
  layout.entries = map_entries(pattern, f);
  layout.supernode_of.resize(f.n);
  for (int64_t s = 0; s < f.nsuper; ++s) {
    std::fill(layout.supernode_of.begin() + f.xsuper[s] - 1,
              layout.supernode_of.begin() + f.xsuper[s + 1] - 1, I(s + 1));
  }
  return layout;
}

}  // namespace dod::roz
