// What the dissection of a graph cuts up: parts of it, as METIS takes them.
#pragma once

#include <metis.h>

#include "core/roz/graph.hpp"

namespace dod::roz {

struct Part {
  Array<idx_t> start{0}, neighbour, weight;
  Array<idx_t> vertex;  // each one's number in the whole graph

  int64_t size() const { return int64_t(vertex.size()); }
};

// The vertices that are kept, and the edges between them.
template <class Whole, class Keep>
Part part_of(const Whole& whole, const Keep& keep) {
  const int64_t n = int64_t(whole.start.size()) - 1;
  Part part;
  Array<idx_t> number(n);
  for (int64_t i = 0; i < n; ++i) {
    number[i] = idx_t(part.size());
    if (keep(i)) part.vertex.push_back(idx_t(i));
  }
  for (const int64_t i : part.vertex) {
    for (int64_t e = whole.start[i]; e < whole.start[i + 1]; ++e) {
      if (keep(whole.neighbour[e])) part.neighbour.push_back(number[whole.neighbour[e]]);
    }
    part.start.push_back(idx_t(part.neighbour.size()));
  }
  return part;
}

// For each row, the first one that has the same neighbours, both included: such rows are best
// eliminated together. The neighbours are compared by a sum, whose rare errors cost a few entries
// of the factor.
template <class I>
Array<I> find_twins(const Graph<I>& graph) {
  const int64_t n = graph.size();
  const auto scatter = [](uint64_t i) {
    i = (i + 1) * 0x9e3779b97f4a7c15;
    return (i ^ (i >> 32)) * 0xd6e8feb86659fd93;
  };
  Array<uint64_t> sum(n);
  Array<I> first(n, I(-1));
  for (int64_t i = 0; i < n; ++i) {
    sum[i] = scatter(i);
    for (int64_t e = graph.start[i]; e < graph.start[i + 1]; ++e) {
      sum[i] += scatter(graph.neighbour[e]);
    }
  }
  for (int64_t i = 0; i < n; ++i) {
    if (first[i] >= 0) continue;
    first[i] = I(i);
    for (int64_t e = graph.start[i]; e < graph.start[i + 1]; ++e) {
      const int64_t j = graph.neighbour[e];
      if (first[j] < 0 && sum[j] == sum[i]) first[j] = I(i);
    }
  }
  return first;
}

}  // namespace dod::roz
