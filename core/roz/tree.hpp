// The elimination tree: the parent of a column is the first row below the diagonal in its column of
// the factor. What happens in one subtree does not concern another.
#pragma once

#include <algorithm>

#include "core/roz/graph.hpp"

namespace dod::roz {

// A row's place in the order of elimination, for perm[place] = row.
template <class I>
Array<I> inverse(const Array<I>& perm) {
  Array<I> places(perm.size());
  for (size_t k = 0; k < perm.size(); ++k) places[perm[k]] = I(k);
  return places;
}

// Parents of the columns in the order of perm; -1 for a root.
template <class I>
Array<I> elimination_tree(const Graph<I>& graph, const Array<I>& perm, const Array<I>& iperm) {
  const int64_t n = graph.size();
  Array<I> parent(n, I(-1)), ancestor(n, I(-1));
  for (int64_t k = 0; k < n; ++k) {
    const int64_t row = perm[k];
    for (int64_t e = graph.start[row]; e < graph.start[row + 1]; ++e) {
      // The roots of the subtrees that the row's earlier neighbours lie in become its children.
      for (I j = iperm[graph.neighbour[e]]; j >= 0 && j < k;) {
        const I next = ancestor[j];
        ancestor[j] = I(k);
        if (next < 0) parent[j] = I(k);
        j = next;
      }
    }
  }
  return parent;
}

// The nodes of a forest with each one's descendants right before it.
template <class I>
Array<I> postorder(const Array<I>& parent) {
  const int64_t n = int64_t(parent.size());
  Array<I> child(n + 1, I(-1)), sibling(n), order(n), path(n);
  for (int64_t j = n; j-- > 0;) {
    const I up = parent[j] < 0 ? I(n) : parent[j];
    sibling[j] = child[up];
    child[up] = I(j);
  }
  int64_t placed = 0, depth = 0;
  for (I root = child[n]; root >= 0; root = sibling[root]) {
    path[depth++] = root;
    while (depth > 0) {
      const I node = path[depth - 1], next = child[node];
      if (next >= 0) {
        child[node] = sibling[next];
        path[depth++] = next;
      } else {
        order[placed++] = node;
        --depth;
      }
    }
  }
  return order;
}

// Puts the nodes of a tree into an order, and the lists that go with them.
template <class I>
void reorder(const Array<I>& order, Array<I>& perm, Array<I>& iperm, Array<I>& parent) {
  const Array<I> place = inverse(order), old_perm = perm, old_parent = parent;
  for (size_t k = 0; k < order.size(); ++k) {
    perm[k] = old_perm[order[k]];
    iperm[perm[k]] = I(k);
    const I up = old_parent[order[k]];
    parent[k] = up < 0 ? up : place[up];
  }
}

// The entries in each column of the factor, its diagonal included, for a tree in postorder.
//
// Row i has entries in those columns that lie on the way from its earlier neighbours up to i. Every
// neighbour that is a leaf of this part of the tree starts a way, which ends where it meets that of
// the leaf before it. So a column's count is the sum, over its subtree, of ways begun less ways
// met. If `row_count` is given, it takes the entries in each row, without the diagonal: the lengths
// of its ways.
template <class I>
Array<I> column_counts(const Graph<I>& graph, const Array<I>& perm, const Array<I>& iperm,
                       const Array<I>& parent, Array<I>* row_count = nullptr) {
  const int64_t n = graph.size();
  Array<I> depth;
  if (row_count) {
    row_count->assign(n, I(0));
    depth.assign(n, I(0));
    for (int64_t j = n; j-- > 0;) depth[j] = parent[j] < 0 ? I(0) : depth[parent[j]] + 1;
  }
  Array<I> count(n, I(0)), first(n), last_leaf(n, I(-1)), set(n);
  for (int64_t j = 0; j < n; ++j) first[j] = set[j] = I(j);
  for (int64_t j = 0; j < n; ++j) {
    if (parent[j] >= 0) first[parent[j]] = std::min(first[parent[j]], first[j]);
  }
  for (int64_t j = 0; j < n; ++j) {
    if (first[j] == j) ++count[j];
    if (parent[j] >= 0) --count[parent[j]];  // j itself is no row of its parent
    const int64_t row = perm[j];
    for (int64_t e = graph.start[row]; e < graph.start[row + 1]; ++e) {
      const I i = iperm[graph.neighbour[e]];
      if (i <= j || last_leaf[i] >= first[j]) continue;
      ++count[j];
      I meeting = i;
      if (last_leaf[i] >= 0) {
        meeting = last_leaf[i];
        while (set[meeting] != meeting) meeting = set[meeting] = set[set[meeting]];
        --count[meeting];
      }
      if (row_count) (*row_count)[i] += depth[j] - depth[meeting];
      last_leaf[i] = I(j);
    }
    if (parent[j] >= 0) set[j] = parent[j];
  }
  for (int64_t j = 0; j < n; ++j) {
    if (parent[j] >= 0) count[parent[j]] += count[j];
  }
  return count;
}

// The same for a caller's arrays, which count from base, and a tree in any order. Adds the entries
// in each column to in_column and returns how many there are in all.
template <class I>
int64_t count_entries(const Graph<I>& graph, int64_t base, const I* perm, const I* iperm,
                      const I* parent, I* in_row, I* in_column) {
  const int64_t n = graph.size();
  Array<I> rows(perm, perm + n), places(iperm, iperm + n), up(parent, parent + n), row_count;
  for (int64_t j = 0; j < n; ++j) {
    rows[j] -= I(base);
    places[j] -= I(base);
    up[j] = up[j] > j + base && up[j] < n + base ? up[j] - I(base) : I(-1);
  }
  const Array<I> order = postorder(up);
  reorder(order, rows, places, up);
  const Array<I> column_count = column_counts(graph, rows, places, up, &row_count);
  int64_t entries = 0;
  for (int64_t k = 0; k < n; ++k) {
    in_row[order[k]] = row_count[k];
    in_column[order[k]] += column_count[k];
    entries += column_count[k];
  }
  return entries;
}

}  // namespace dod::roz
