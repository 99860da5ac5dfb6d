// Columns are ordered by nested dissection or minimum degree of the graph in which those that share
// a row are neighbours, and joined as in a Cholesky factorization of A^T A, whose factor is R.
#include "src/sparse/qr_order.hpp"

#include <cmath>

#include "core/roz/degree.hpp"
#include "core/roz/symbolic.hpp"
#include "src/roz/context.hpp"
#include "src/roz/dissect.hpp"
#include "src/sparse/handle.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

using roz::Graph;

// Long rows make neighbours of nearly all columns, so that the order is better made without them.
template <class I>
struct Rows {
  const Csr<char, I>& a;
  int64_t longest = std::max(int64_t(10 * std::sqrt(double(a.columns))), int64_t{300});

  int64_t length(int64_t row) const { return a.end(row) - a.begin(row); }
  bool is_long(int64_t row) const { return length(row) > longest; }

  template <class Entry>
  void each_entry(int64_t row, const Entry& entry) const {
    for (int64_t k = a.begin(row); k < a.end(row); ++k) entry(a.column(k));
  }
};

// The rows that make columns neighbours. Columns that the row before has, too, are neighbours
// already: in a regression on groups, nearly all. A row that has no others is left out.
template <class I>
struct LinkingRows {
  const Rows<I>& rows;
  Array<I> number;  // of each row in the matrix
  Array<int64_t> start{0};
  Array<I> new_columns;  // those of each row that the one before doesn't have

  explicit LinkingRows(const Rows<I>& all) : rows(all) {
    Array<I> last(all.a.columns, I(-2));  // of the rows taken so far, the last with each column
    for (int64_t row = 0; row < all.a.rows; ++row) {
      if (all.is_long(row) || all.length(row) == 1) continue;  // one entry makes no neighbours
      const int64_t place = size();
      all.each_entry(row, [&](int64_t column) {
        if (last[column] < place - 1) new_columns.push_back(I(column));
      });
      if (int64_t(new_columns.size()) == start[place]) continue;
      all.each_entry(row, [&](int64_t column) { last[column] = I(place); });
      number.push_back(I(row));
      start.push_back(int64_t(new_columns.size()));
    }
  }

  int64_t size() const { return int64_t(number.size()); }
  int64_t length(int64_t i) const { return rows.length(number[i]); }

  template <class Entry>
  void each_entry(int64_t i, const Entry& entry) const {
    rows.each_entry(number[i], entry);
  }
  template <class Entry>
  void each_new_entry(int64_t i, const Entry& entry) const {
    for (int64_t k = start[i]; k < start[i + 1]; ++k) entry(new_columns[k]);
  }
};

// The columns that share a row with each one.
template <class I>
Graph<I> neighbours_of(const Rows<I>& all) {
  const int64_t n = all.a.columns;
  const LinkingRows<I> rows(all);
  const auto entries = [&](auto&& item) {
    for (int64_t row = 0; row < rows.size(); ++row) {
      rows.each_entry(row, [&](int64_t column) { item(column, row); });
    }
  };
  Array<int64_t> start(n + 1);
  roz::find_lists(n, int64_t(0), start.data(), entries);
  Array<I> in_column(start[n]);
  roz::fill_lists(n, start.data(), entries,
                  [&](int64_t place, int64_t row) { in_column[place] = I(row); });

  double work = 0;
  for (const I row : in_column) work += double(rows.length(row));
  const int threads = threads_for_entries(work);
  Array<I> seen(threads * n, I(-1));
  Graph<I> graph{Array<int64_t>(n + 1, 0), {}};
  int64_t linked = 0;  // columns that have any neighbours
  for (int64_t j = 0; j < n; ++j) linked += start[j + 1] > start[j];
  // Calls neighbour(column, other) for each neighbour once. The marks of a second turn differ. In a
  // regression, a column's first rows have all neighbours that it can have, and the rest is spared.
  const auto each_neighbour = [&](int turn, const auto& neighbour) {
    constexpr int64_t kTogether = 256;
    run_team(threads, [&](Member me) {
      I* const mine = seen.data() + me.index * n;
      for (int64_t j; (j = me.next_part() * kTogether) < n;) {
        for (const int64_t end = std::min(j + kTogether, n); j < end; ++j) {
          const I mark = turn == 0 ? I(j) : I(-2 - j);
          mine[j] = mark;
          int64_t left = turn == 0 ? linked - 1 : graph.start[j + 1] - graph.start[j];
          for (int64_t k = start[j]; k < start[j + 1] && left > 0; ++k) {
            const auto look_at = [&](int64_t other) {
              if (mine[other] == mark) return;
              mine[other] = mark;
              --left;
              neighbour(j, other);
            };
            const int64_t row = in_column[k];
            if (k > start[j] && in_column[k - 1] == row - 1) {
              rows.each_new_entry(row, look_at);
            } else {
              rows.each_entry(row, look_at);
            }
          }
        }
      }
    });
  };
  each_neighbour(0, [&](int64_t j, int64_t) { ++graph.start[j + 1]; });
  std::partial_sum(graph.start.begin(), graph.start.end(), graph.start.begin());
  graph.neighbour.resize(graph.start[n]);
  Array<int64_t> next(graph.start.begin(), graph.start.end() - 1);
  each_neighbour(1, [&](int64_t j, int64_t other) { graph.neighbour[next[j]++] = I(other); });
  return graph;
}

template <class I>
int32_t dissect_columns(const Graph<I>& graph, Array<I>& perm) {
  const int64_t n = graph.size();
  int64_t most = 1;
  for (int64_t j = 0; j < n; ++j) most = std::max(most, graph.start[j + 1] - graph.start[j]);
  roz::DissectionOptions options;
  if (most >= n / 8) options.dense = 20;
  if (n > roz::kMostRows) return kFailed;
  roz::Dissection<I> order;
  const int32_t error = roz::dissect(graph, options, dod_serv_get_max_threads(), order);
  perm = std::move(order.perm);
  return error == roz::kDone ? kDone : error == roz::kNoMemory ? kNoMemory : kFailed;
}

// The place where each row begins in an order of the columns, or -1.
template <class I>
Array<I> first_places(const Rows<I>& rows, const Array<I>& place, const Array<I>& left_out) {
  Array<I> first(rows.a.rows, I(-1));
  for (int64_t row = 0; row < rows.a.rows; ++row) {
    rows.each_entry(row, [&](int64_t column) {
      if (first[row] < 0 || place[column] < first[row]) first[row] = place[column];
    });
  }
  for (const I row : left_out) first[row] = -1;
  return first;
}

// A graph that fills up like that of all columns that share a row: once its first column is
// eliminated, all others in the row are neighbours.
template <class I>
Graph<I> stars(const Rows<I>& rows, const Array<I>& first, const Array<I>& perm) {
  const auto edges = [&](auto&& edge) {
    for (int64_t row = 0; row < rows.a.rows; ++row) {
      if (first[row] < 0) continue;
      const int64_t centre = perm[first[row]];
      rows.each_entry(row, [&](int64_t column) {
        if (column == centre) return;
        edge(centre, column);
        edge(column, centre);
      });
    }
  };
  const int64_t n = rows.a.columns;
  Graph<I> graph{Array<int64_t>(n + 1), {}};
  roz::find_lists(n, int64_t(0), graph.start.data(), edges);
  graph.neighbour.resize(graph.start[n]);
  roz::fill_lists(n, graph.start.data(), edges,
                  [&](int64_t place, int64_t column) { graph.neighbour[place] = I(column); });
  return graph;
}

// Adds a front to the tree, above those that are known to be below it. Returns its number.
template <class I>
int64_t add_front(const Front& front, FrontTree<I>& tree) {
  const int64_t number = int64_t(tree.fronts.size());
  for (int64_t c = front.child; c >= 0; c = tree.fronts[c].sibling) tree.fronts[c].up = number;
  tree.fronts.push_back(front);
  return number;
}

// Gives a front its rows of the matrix. If they are many, fronts below it that have the same
// columns and eliminate none take parts of them: so threads can share the rows, caches hold them,
// and the rounding errors of long sums don't add up.
template <class I>
void give_rows(Front& front, Range rows, FrontTree<I>& tree) {
  // A part leaves a row for each column, and has to be much higher for that to be little.
  constexpr int64_t kLeast = 1024, kParts = 16;
  const int64_t most = std::max(kLeast, kParts * front.width);
  if (rows.length <= most) {
    front.given = rows;
    front.rows += rows.length;
    return;
  }
  int64_t list = front.list;
  if (front.own.length > 0) {
    list = int64_t(tree.columns.size());
    for (int64_t k = 0; k < front.width; ++k) {
      tree.columns.push_back(I(tree.columns[front.list + k]));
      tree.places.push_back(I(k));
    }
  }
  int64_t size = most;
  while (kParts * size < rows.length) size *= kParts;
  const int64_t parts = (rows.length + size - 1) / size;
  for (int64_t i = 0; i < parts; ++i) {
    const Range some = balanced_range(rows.length, i, parts);
    Front part{{front.own.start, 0}, list, front.width, {}};
    give_rows(part, {rows.start + some.start, some.length}, tree);
    part.sibling = front.child;
    front.rows += part.left_rows();
    front.child = add_front(part, tree);
  }
}

// Finds the columns of each front, from where the own ones begin in the order, and joins the fronts
// into trees.
template <class I>
void list_columns(const Rows<I>& rows, const Array<I>& begin, const Array<I>& perm,
                  const Array<I>& place, FrontTree<I>& tree) {
  const int64_t n = rows.a.columns;
  Array<char> used(n, 0);  // columns without entries belong to no front
  for (int64_t row = 0; row < rows.a.rows; ++row) {
    rows.each_entry(row, [&](int64_t column) { used[column] = 1; });
  }
  const int64_t size = int64_t(begin.size()) - 1;
  Array<I> seen(n, I(-1)), others, place_above(n), run_of(n);
  Array<int64_t> below(size, -1);  // the last front that goes up to each run of columns
  for (int64_t s = 0; s < size; ++s) std::fill(&run_of[begin[s]], &run_of[0] + begin[s + 1], I(s));

  for (int64_t s = 0; s < size; ++s) {
    const Range own{begin[s], begin[s + 1] - begin[s]};
    if (!used[perm[own.start]]) continue;
    const auto take = [&](int64_t other) {
      if (other < own.end() || seen[other] == s) return;
      seen[other] = I(s);
      others.push_back(I(other));
    };
    others.clear();
    const int64_t list = int64_t(tree.columns.size());
    const int64_t first = tree.first_row[own.start], end = tree.first_row[own.end()];
    for (int64_t k = first; k < end; ++k) {
      rows.each_entry(tree.rows[k], [&](int64_t column) { take(place[column]); });
    }
    Front front{own, list, 0, {}, 0, -1, below[s]};
    for (int64_t c = front.child; c >= 0; c = tree.fronts[c].sibling) {
      const Front& child = tree.fronts[c];
      front.rows += child.left_rows();
      for (int64_t k = child.own.length; k < child.width; ++k) take(tree.columns[child.list + k]);
    }
    std::sort(others.begin(), others.end());
    for (int64_t j = own.start; j < own.end(); ++j) tree.columns.push_back(I(j));
    tree.columns.insert(tree.columns.end(), others.begin(), others.end());
    tree.places.resize(tree.columns.size());
    front.width = int64_t(tree.columns.size()) - list;

    for (int64_t k = 0; k < front.width; ++k) place_above[tree.columns[list + k]] = I(k);
    for (int64_t c = front.child; c >= 0; c = tree.fronts[c].sibling) {
      const Front& child = tree.fronts[c];
      for (int64_t k = child.list + child.own.length; k < child.list + child.width; ++k) {
        tree.places[k] = place_above[tree.columns[k]];
      }
    }
    give_rows(front, {first, end - first}, tree);
    if (!others.empty()) front.sibling = below[run_of[others[0]]];
    const int64_t number = add_front(front, tree);
    if (!others.empty()) below[run_of[others[0]]] = number;
  }
  for (I& column : tree.columns) column = perm[column];
}

// Cuts the trees into parts for the threads.
template <class I>
void divide(FrontTree<I>& tree) {
  constexpr double kParts = 64, kLeast = 1e6;  // less isn't worth another thread
  const int64_t size = int64_t(tree.fronts.size());
  Array<int64_t> first(size);  // front of each one's tree
  for (int64_t f = 0; f < size; ++f) {
    Front& front = tree.fronts[f];
    constexpr double kBegin = 300;  // what a front takes at least
    tree.most_rows = std::max(tree.most_rows, front.rows);
    tree.most_columns = std::max(tree.most_columns, front.width);
    front.whole = front.work =
        kBegin + double(front.rows * front.width) * double(std::min(front.rows, front.width));
    first[f] = f;
    for (int64_t c = front.child; c >= 0; c = tree.fronts[c].sibling) {
      first[f] = std::min(first[f], first[c]);
      front.whole += tree.fronts[c].whole;
    }
    if (front.up < 0) tree.work += front.whole;
  }
  const double most = std::max(tree.work / kParts, kLeast);
  for (int64_t f = size - 1; f >= 0; --f) {
    if (tree.fronts[f].whole > most) {
      tree.top.push_back(f);
    } else {
      tree.subtrees.push_back({first[f], f + 1 - first[f]});
      f = first[f];
    }
  }
  std::reverse(tree.top.begin(), tree.top.end());
  const auto work_of = [&](const Range& subtree) { return tree.fronts[subtree.end() - 1].whole; };
  std::sort(tree.subtrees.begin(), tree.subtrees.end(), [&](const Range& a, const Range& b) {
    return work_of(a) != work_of(b) ? work_of(a) > work_of(b) : a.start < b.start;
  });
}

template <class I>
FrontTree<I> plan_in_order(const Rows<I>& rows, bool leaves_out, Array<I> perm) {
  const Csr<char, I>& a = rows.a;
  FrontTree<I> tree;
  double squares = 0;
  for (int64_t row = 0; row < a.rows; ++row) {
    if (!leaves_out || !rows.is_long(row)) continue;
    tree.full_rows.push_back(I(row));
    squares += double(rows.length(row)) * double(rows.length(row));
  }
  // In the factor each of them takes at least the square of its length in steps, outside it some
  // for every column and every other one: too many where there are a lot, or where they are short.
  constexpr double kFew = 64, kSteps = 4;
  const double full = double(tree.full_rows.size());
  if (full > kFew && squares < kSteps * double(a.columns) * full * full) tree.full_rows.clear();

  Array<I> place = roz::inverse(perm);
  const Graph<I> graph = stars(rows, first_places(rows, place, tree.full_rows), perm);
  Array<I> parent = roz::elimination_tree(graph, perm, place);
  roz::reorder(roz::postorder(parent), perm, place, parent);
  const Array<I> count = roz::column_counts(graph, perm, place, parent);
  const Array<I> begin = roz::find_supernodes(perm, place, parent, count, 0);

  const Array<I> first = first_places(rows, place, tree.full_rows);
  const auto in_order = [&](auto&& item) {
    for (int64_t row = 0; row < a.rows; ++row) {
      if (first[row] >= 0) item(first[row], row);
    }
  };
  tree.first_row.resize(a.columns + 1);
  roz::find_lists(a.columns, I(0), tree.first_row.data(), in_order);
  tree.rows.resize(tree.first_row[a.columns]);
  roz::fill_lists(a.columns, tree.first_row.data(), in_order,
                  [&](int64_t place, int64_t row) { tree.rows[place] = I(row); });
  list_columns(rows, begin, perm, place, tree);
  divide(tree);
  return tree;
}

}  // namespace

template <class I>
int32_t plan_fronts(const Csr<char, I>& a, bool leaves_out, FrontTree<I>& tree) {
  const Rows<I> rows{a};
  const Graph<I> graph = neighbours_of(rows);
  Array<I> perm;
  if (const int32_t status = dissect_columns(graph, perm)) return status;
  tree = plan_in_order(rows, leaves_out, std::move(perm));

  // Many networks have no small separators. The other order takes no time beside so much work,
  // which doesn't count what many rows take in any order.
  constexpr double kMuch = 2e7;  // for each column
  double work = 0;
  for (const Front& front : tree.fronts) work += front.own.length > 0 ? front.work : 0;
  if (work > kMuch * double(a.columns)) {
    FrontTree<I> other = plan_in_order(rows, leaves_out, roz::MinimumDegree<I>(graph).order());
    if (other.work < tree.work) tree = std::move(other);
  }
  return kDone;
}

template int32_t plan_fronts(const Csr<char, int32_t>&, bool, FrontTree<int32_t>&);
template int32_t plan_fronts(const Csr<char, int64_t>&, bool, FrontTree<int64_t>&);

}  // namespace dod::sparse
