// Rows that a caller has marked with 1, at the end of an order.
#pragma once

#include <algorithm>

#include "core/roz/graph.hpp"

namespace dod::roz {

// Moves them there, as they come in the matrix, and returns how many there are.
template <class I>
int64_t move_to_end(const I* marks, Array<I>& perm) {
  const int64_t n = int64_t(perm.size());
  int64_t place = 0;
  for (const I row : perm) {
    if (marks[row] != 1) perm[place++] = row;
  }
  const int64_t others = place;
  for (int64_t i = 0; i < n; ++i) {
    if (marks[i] == 1) perm[place++] = I(i);
  }
  return n - others;
}

// Adds edges to a graph: each(edge) calls edge(i, j) for all of them, twice.
template <class I, class Each>
Graph<I> add_edges(const Graph<I>& graph, const Each& each) {
  const auto both = [&](auto&& neighbour) {
    for (int64_t i = 0; i < graph.size(); ++i) {
      for (int64_t e = graph.start[i]; e < graph.start[i + 1]; ++e) {
        neighbour(i, int64_t(graph.neighbour[e]));
      }
    }
    each([&](int64_t i, int64_t j) {
      neighbour(i, j);
      neighbour(j, i);
    });
  };
  Graph<I> joined{Array<int64_t>(graph.size() + 1), {}};
  find_lists(graph.size(), int64_t(0), joined.start.data(), both);
  joined.neighbour.resize(joined.start.back());
  fill_lists(graph.size(), joined.start.data(), both,
             [&](int64_t place, int64_t j) { joined.neighbour[place] = I(j); });
  return joined;
}

}  // namespace dod::roz
