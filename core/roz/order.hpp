// The order in which rows are eliminated, by nested dissection, so that the factor has few entries.
#pragma once

#include <metis.h>

#include <limits>
#include <numeric>

#include "core/roz/graph.hpp"

namespace dod::roz {

// perm[k] is the row that is eliminated k-th. False when the graph is too large.
template <class I>
bool dissect(const Graph<I>& graph, Array<I>& perm) {
  const int64_t n = graph.size(), edges = graph.start[n];
  perm.resize(n);
  std::iota(perm.begin(), perm.end(), I(0));
  if (n < 2 || edges == 0) return true;
  if (std::max(n, edges) > std::numeric_limits<idx_t>::max()) return false;

  Array<idx_t> start(graph.start.begin(), graph.start.end());
  Array<idx_t> neighbour(graph.neighbour.begin(), graph.neighbour.end());
  Array<idx_t> order(n), place(n);
  idx_t vertices = idx_t(n), options[METIS_NOPTIONS];
  METIS_SetDefaultOptions(options);
  options[METIS_OPTION_SEED] = 1;
  if (METIS_NodeND(&vertices, start.data(), neighbour.data(), nullptr, options, order.data(),
                   place.data()) != METIS_OK) {
    throw std::bad_alloc();
  }
  std::copy(order.begin(), order.end(), perm.begin());
  return true;
}

}  // namespace dod::roz
