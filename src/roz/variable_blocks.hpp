// Rows with alike patterns, which the analysis takes as one where the caller asks for it.
#pragma once

#include "core/roz/row_blocks.hpp"
#include "src/service/team.hpp"

namespace dod::roz {

// For work on so many neighbours or values.
inline int threads_for_entries(int64_t count) {
  return threads_for({.bytes = 16 * double(count)}, DOD_DOMAIN_ZAZIVE);
}

// alike(a, b) compares two rows. A row joins the block of the one before it if these are alike.
// Where each row differs a little from the next, as in a band, such a block has no end; `strict`
// asks that its rows are also like its first one.
template <class I, class Alike>
RowBlocks<I> find_blocks(int64_t n, int threads, bool strict, const Alike& alike) {
  RowBlocks<I> blocks{{}, Array<I>(n)};
  split(n, threads, [&](Slice some) {
    for (int64_t i = some.start; i < some.start + some.length; ++i) {
      blocks.of_row[i] = i > 0 && alike(i - 1, i);
    }
  });
  for (int64_t i = 0; i < n; ++i) {
    const bool joins = blocks.of_row[i] &&
                       (!strict || blocks.start.back() == i - 1 || alike(blocks.start.back(), i));
    if (!joins) blocks.start.push_back(I(i));
    blocks.of_row[i] = I(blocks.start.size() - 1);
  }
  blocks.start.push_back(I(n));
  return blocks;
}

// Whether two rows of a graph, with themselves, share at least a part of their neighbours, which
// ascend. The setting is that part in per cent, negative.
template <class Start, class I>
struct Likeness {
  const Start* start;
  const I* neighbour;
  double least;

  Likeness(const Start* start, const I* neighbour, int64_t setting)
      : start(start), neighbour(neighbour), least(double(-setting) * 0.01) {}

  bool operator()(int64_t a, int64_t b) const {
    const Overlap found = overlap(start, neighbour, a, b, [](int64_t) { return 1; });
    const int64_t most = std::max(found.a, found.b), fewest = std::min(found.a, found.b);
    if (fewest == 1) return most == 1;
    return double(fewest - 1) / double(most - 1) >= least &&
           double(found.common) / double(most) >= least;
  }
};

template <class I>
void sort_neighbours(Graph<I>& graph, int threads) {
  split(graph.size(), threads, [&](Slice some) {
    for (int64_t i = some.start; i < some.start + some.length; ++i) {
      std::sort(graph.neighbour.begin() + graph.start[i],
                graph.neighbour.begin() + graph.start[i + 1]);
    }
  });
}

// What is put into an order: rows, or blocks of them.
template <class I>
struct Nodes {
  Graph<I> graph;
  Array<I> mate;    // the one with which each is eliminated, or itself; empty without any
  Array<I> marked;  // 1 for those that come last; empty without any
  Array<I> rows;    // how many each stands for; empty for one

  // Rows with mates or marks stay by themselves, as do those that have no neighbours to share.
  RowBlocks<I> find_blocks(int64_t setting) {
    const int threads = threads_for_entries(int64_t(graph.neighbour.size()));
    sort_neighbours(graph, threads);
    const Likeness alike(graph.start.data(), graph.neighbour.data(), setting);
    const auto alone = [&](int64_t i) {
      return (!mate.empty() && mate[i] != i) || (!marked.empty() && marked[i] == 1) ||
             graph.start[i] == graph.start[i + 1];
    };
    return roz::find_blocks<I>(graph.size(), threads, true, [&](int64_t a, int64_t b) {
      return !alone(a) && !alone(b) && alike(a, b);
    });
  }

  Nodes in(const RowBlocks<I>& blocks) const {
    Nodes nodes{
        list_blocks(blocks, graph.start.data(), graph.neighbour.data(), 0, false), {}, {}, {}};
    for (int64_t b = 0; b < blocks.size(); ++b) {
      const I first = blocks.start[b];
      if (!mate.empty()) nodes.mate.push_back(blocks.of_row[mate[first]]);
      if (!marked.empty()) nodes.marked.push_back(marked[first]);
      nodes.rows.push_back(I(blocks.rows(b)));
    }
    return nodes;
  }
};

}  // namespace dod::roz
