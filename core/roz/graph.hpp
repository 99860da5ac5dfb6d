// A caller's matrix, and the graph of its pattern.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>

#include "core/roz/array.hpp"
#include "core/roz/lists.hpp"

namespace dod::roz {

// Rows of a matrix as the caller gave them. A triangle holds the upper one of a symmetric matrix.
template <class I>
struct Pattern {
  int64_t n;
  const I *ia, *ja;
  int64_t base;  // what rows, columns and positions count from, 0 or 1
  bool triangle;
  const I* moved = nullptr;  // the place to which each row has moved, if any has

  int64_t place(int64_t row) const { return moved ? moved[row] : row; }
  int64_t begin(int64_t row) const { return ia[row] - base; }
  int64_t end(int64_t row) const { return ia[row + 1] - base; }
  int64_t column(int64_t position) const { return ja[position] - base; }

  // Whether rows and columns are where they should be.
  bool sound() const {
    // Where all rows ascend, none of them ends behind the last one.
    if (n < 0 || ia[0] != base || !std::is_sorted(ia, ia + n + 1)) return false;
    for (int64_t row = 0; row < n; ++row) {
      for (int64_t k = begin(row); k < end(row); ++k) {
        if (column(k) < (triangle ? row : 0) || column(k) >= n) return false;
      }
    }
    return true;
  }
  bool ascends() const {
    for (int64_t row = 0; row < n; ++row) {
      const I *const first = ja + begin(row), *const last = ja + end(row);
      if (std::adjacent_find(first, last, std::greater_equal<I>()) != last) return false;
    }
    return true;
  }
};

// The neighbours of each row: those of row i are neighbour[start[i]] to neighbour[start[i + 1] -
// 1].
template <class I>
struct Graph {
  Array<int64_t> start;
  Array<I> neighbour;

  int64_t size() const { return int64_t(start.size()) - 1; }
};

// Lists the neighbours of each row: an entry beside the diagonal makes two. Those of a triangle's
// rows ascend.
template <class I>
auto neighbours_of(const Pattern<I>& a) {
  return [&a](auto&& neighbour) {
    for (int64_t row = 0; row < a.n; ++row) {
      const int64_t i = a.place(row), end = a.end(row);
      for (int64_t k = a.begin(row); k < end; ++k) {
        const int64_t j = a.column(k);
        if (i == j) continue;
        neighbour(i, j);
        neighbour(j, i);
      }
    }
  };
}

// The graph of A + A^T without its diagonal.
template <class I>
Graph<I> graph_of(const Pattern<I>& a) {
  Graph<I> g{Array<int64_t>(a.n + 1), {}};
  find_lists(a.n, int64_t(0), g.start.data(), neighbours_of(a));
  g.neighbour.resize(g.start[a.n]);
  fill_lists(a.n, g.start.data(), neighbours_of(a),
             [&](int64_t place, int64_t j) { g.neighbour[place] = I(j); });
  if (a.triangle) return g;

  // Entries on both sides of the diagonal gave their edge twice.
  Array<I> seen(a.n, I(-1));
  int64_t end = 0;
  for (int64_t i = 0; i < a.n; ++i) {
    const int64_t from = g.start[i];
    g.start[i] = end;
    for (int64_t k = from; k < g.start[i + 1]; ++k) {
      const I j = g.neighbour[k];
      if (seen[j] != i) g.neighbour[end++] = j;
      seen[j] = I(i);
    }
  }
  g.start[a.n] = end;
  g.neighbour.resize(end);
  return g;
}

}  // namespace dod::roz
