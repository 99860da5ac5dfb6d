// What the dissection of a graph cuts up: parts of it, as METIS takes them.
#pragma once

#include <metis.h>

#include <limits>

#include "core/roz/graph.hpp"

namespace dod::roz {

struct Part {
  Array<idx_t> start, neighbour, weight;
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
  part.start.push_back(0);
  for (const int64_t i : part.vertex) {
    for (int64_t e = whole.start[i]; e < whole.start[i + 1]; ++e) {
      if (keep(whole.neighbour[e])) part.neighbour.push_back(number[whole.neighbour[e]]);
    }
    part.start.push_back(idx_t(part.neighbour.size()));
  }
  return part;
}

// A smaller graph, in which a vertex stands for one or two neighbours; `place` takes where each one
// has gone.
inline Part join_neighbours(const Part& part, Array<idx_t>& place) {
  const idx_t n = idx_t(part.size());
  Array<idx_t> mate(n, idx_t(-1));
  place.resize(n);
  Part joined;
  joined.vertex.reserve(n);
  for (idx_t v = 0; v < n; ++v) {
    if (mate[v] >= 0) continue;
    idx_t lightest = v;
    for (idx_t e = part.start[v]; e < part.start[v + 1]; ++e) {
      const idx_t w = part.neighbour[e];
      if (mate[w] < 0 && (lightest == v || part.weight[w] < part.weight[lightest])) lightest = w;
    }
    mate[v] = lightest;
    mate[lightest] = v;
    place[v] = place[lightest] = idx_t(joined.size());
    joined.vertex.push_back(v);
  }

  joined.start.push_back(0);
  joined.neighbour.reserve(part.neighbour.size());
  Array<idx_t> seen(joined.size(), idx_t(-1));
  for (const idx_t v : joined.vertex) {
    const idx_t own = seen[place[v]] = place[v];
    idx_t weight = 0;
    const auto take = [&](idx_t of) {
      weight += part.weight[of];
      for (idx_t e = part.start[of]; e < part.start[of + 1]; ++e) {
        const idx_t other = place[part.neighbour[e]];
        if (seen[other] != own) joined.neighbour.push_back(other);
        seen[other] = own;
      }
    };
    take(v);
    if (mate[v] != v) take(mate[v]);
    joined.weight.push_back(weight);
    joined.start.push_back(idx_t(joined.neighbour.size()));
  }
  return joined;
}

// A number of which every bit depends on the given one.
inline uint64_t scatter(uint64_t i) {
  i = (i + 1) * 0x9e3779b97f4a7c15;
  return (i ^ (i >> 32)) * 0xd6e8feb86659fd93;
}

// For each row, the first one that has the same neighbours, both included: such rows are best
// eliminated together. The neighbours are compared by a sum, whose rare errors cost a few entries
// of the factor.
template <class I>
Array<I> find_twins(const Graph<I>& graph) {
  const int64_t n = graph.size();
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

// A graph for METIS: without rows that have more than so many times the average neighbours, 0 for
// any number, and with one vertex for all rows that have the same neighbours. A row may stand for
// `rows` ones of a matrix.
template <class I>
class Condensed {
 public:
  Condensed(const Graph<I>& graph, double dense, const Array<I>& rows)
      : first_(find_twins(graph)), next_(graph.size(), I(-1)), dense_(graph.size(), 0) {
    const int64_t n = graph.size();
    const double most = dense > 0 ? dense * double(graph.start[n]) / double(n) : double(n);
    for (int64_t row = 0; row < n; ++row) {
      dense_[row] = double(graph.start[first_[row] + 1] - graph.start[first_[row]]) > most;
    }
    const auto keep = [&](int64_t row) { return first_[row] == row && !dense_[row]; };
    int64_t edges = 0;
    for (int64_t row = 0; row < n; ++row) {
      if (keep(row)) edges += graph.start[row + 1] - graph.start[row];
    }
    possible_ = edges <= std::numeric_limits<idx_t>::max();
    if (!possible_) return;
    // Each vertex leads a list of its rows.
    Array<I> last(first_);
    part = part_of(graph, keep);
    Array<idx_t> weight(n, 1);
    std::copy(rows.begin(), rows.end(), weight.begin());
    for (int64_t row = 0; row < n; ++row) {
      if (first_[row] == row) continue;
      next_[last[first_[row]]] = I(row);
      last[first_[row]] = I(row);
      weight[first_[row]] += weight[row];
    }
    for (const idx_t v : part.vertex) part.weight.push_back(weight[v]);
  }

  bool possible() const { return possible_; }  // or too large

  // Adds the rows of a vertex to an order, and in the end those that it has been spared.
  void expand(int64_t vertex, Array<I>& perm) const {
    for (int64_t row = vertex; row >= 0; row = next_[row]) perm.push_back(I(row));
  }
  void finish(Array<I>& perm) const {
    for (size_t row = 0; row < dense_.size(); ++row) {
      if (dense_[row]) perm.push_back(I(row));
    }
  }

  Part part;

 private:
  Array<I> first_, next_;
  Array<char> dense_;
  bool possible_ = true;
};

}  // namespace dod::roz
