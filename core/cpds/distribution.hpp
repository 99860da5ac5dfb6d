// Who holds what of a distributed factor.
//
// The processes are halved again and again, and the subtrees of the elimination tree with them.
// What lies in one process's part, it factorizes by itself. The supernodes above, which the
// processes of a group share, are dense matrices: fronts, whose tiles are dealt out over a grid of
// the group. Rows, columns, tiles and processes count from 0.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/blas/matrix.hpp"
#include "core/cpds/communicator.hpp"
#include "core/roz/array.hpp"
#include "core/roz/lists.hpp"

namespace dod::cpds {

using roz::Array;

// ---- Processes

// Some that follow each other. They are numbered among all.
struct Group {
  int first, size;

  bool has(int process) const { return process >= first && process < first + size; }
  Group half(int which) const {
    const int left = size / 2;
    return which == 0 ? Group{first, left} : Group{first + left, size - left};
  }
  bool operator==(const Group&) const = default;
};

// A group as a grid, as nearly square as its number allows. Processes count within the group, row
// by row.
struct Grid {
  int rows = 1, columns = 1;

  explicit Grid(int processes) {
    for (int r = 1; r * r <= processes; ++r) {
      if (processes % r == 0) rows = r;
    }
    columns = processes / rows;
  }
  int row(int process) const { return process / columns; }
  int column(int process) const { return process % columns; }
};

// A group as one of its processes sees it.
struct Team {
  Group group;
  Grid grid;
  int row, column;
  // With in_row, it is number `column`; with in_column, number `row`.
  Communicator all, in_row, in_column;

  Team(Group group, Communicator everybody)
      : group(group),
        grid(group.size),
        row(grid.row(everybody.rank())),
        column(grid.column(everybody.rank())),
        all(std::move(everybody)),
        in_row(all.split(row)),
        in_column(all.split(column)) {}
};

// ---- Tiles

constexpr int64_t kTile = 128;

// The rows of a front, cut into tiles: first its own columns, which are eliminated, then the border
// that its Schur complement has. No tile holds some of both.
struct Tiling {
  int64_t own, rows;

  static int64_t tiles(int64_t rows) { return (rows + kTile - 1) / kTile; }
  int64_t own_count() const { return tiles(own); }
  int64_t count() const { return own_count() + tiles(rows - own); }
  int64_t border() const { return rows - own; }
  int64_t start(int64_t tile) const {
    const int64_t beyond = tile - own_count();
    return beyond < 0 ? tile * kTile : std::min(own + beyond * kTile, rows);
  }
  Range operator[](int64_t tile) const { return {start(tile), start(tile + 1) - start(tile)}; }
  int64_t tile_of(int64_t row) const {
    return row < own ? row / kTile : own_count() + (row - own) / kTile;
  }
};

// What a process holds of the lower triangle of a front: the tiles in its row and its column of the
// grid. Those of one tile column lie together as one matrix, and the matrices one after the other:
// the factor's in one place, the Schur complement's in another. A subtree's Schur complement lies
// behind its supernodes in the same way, on a grid of one process.
class Holding {
 public:
  Holding(const Tiling& tiling, const Grid& grid, int process)
      : tiling_(tiling), grid_(grid), row_(grid.row(process)), column_(grid.column(process)) {
    const int64_t count = tiling.count();
    first_row_.assign(count + 1, 0);
    for (int64_t t = 0; t < count; ++t) {
      first_row_[t + 1] = first_row_[t] + (has_row(t) ? tiling[t].length : 0);
    }
    for (int64_t t = 0; t < count; ++t) {
      int64_t& values = t < tiling.own_count() ? factor_values : schur_values;
      first_value_.push_back(values);
      if (has_column(t)) values += rows_from(t) * tiling[t].length;
    }
  }

  bool has_row(int64_t tile) const { return tile % grid_.rows == row_; }
  bool has_column(int64_t tile) const { return tile % grid_.columns == column_; }
  // Its rows from a tile on.
  int64_t rows_from(int64_t tile) const { return first_row_.back() - first_row_[tile]; }
  // A row of the front among those, or the first behind it that this process has.
  int64_t place(int64_t row, int64_t tile) const {
    const int64_t own = tiling_.tile_of(row);
    return first_row_[own] - first_row_[tile] + (has_row(own) ? row - tiling_.start(own) : 0);
  }

  // The tiles of a column, from the diagonal one on. `values` begins with the factor's or with the
  // Schur complement's, whichever the tile belongs to.
  template <class T>
  Matrix<T> column(T* values, int64_t tile) const {
    const int64_t rows = rows_from(tile);
    return {values + first_value_[tile], rows, tiling_[tile].length, std::max<int64_t>(rows, 1)};
  }
  // Where an element of them lies in `values`.
  int64_t position(int64_t row, int64_t column) const {
    const int64_t tile = tiling_.tile_of(column);
    return first_value_[tile] + place(row, tile) + (column - tiling_.start(tile)) * rows_from(tile);
  }

  int64_t factor_values = 0, schur_values = 0;  // how many there are

 private:
  Tiling tiling_;
  Grid grid_;
  int row_, column_;
  Array<int64_t> first_row_, first_value_;
};

// ---- From a Schur complement to the front that takes it

// Rows of a border that follow each other in the child and in the parent.
struct Run {
  int64_t from, to, length;
};

// The runs by the lines of the child's and of the parent's grid that hold them: rows of the grids,
// or columns.
class Crossings {
 public:
  Crossings() = default;
  // places: where the parent has each row of the border.
  template <class I>
  Crossings(const Tiling& child, int child_lines, const Tiling& parent, int parent_lines,
            const Array<I>& places)
      : parent_lines_(parent_lines) {
    const auto each = [&](auto&& run) {
      const int64_t count = int64_t(places.size());
      for (int64_t i = 0; i < count;) {
        const int64_t from = child.tile_of(child.own + i), to = parent.tile_of(places[i]);
        const int64_t start = i;
        do {
          ++i;
        } while (i < count && places[i] == places[i - 1] + 1 && parent.tile_of(places[i]) == to &&
                 child.tile_of(child.own + i) == from);
        run(from % child_lines * parent_lines + to % parent_lines,
            Run{child.own + start, places[start], i - start});
      }
    };
    start_.resize(child_lines * parent_lines + 1);
    roz::find_lists(child_lines * parent_lines, int64_t(0), start_.data(), each);
    runs_.resize(start_.back());
    roz::fill_lists(child_lines * parent_lines, start_.data(), each,
                    [&](int64_t place, const Run& run) { runs_[place] = run; });
  }

  const Array<Run>& all() const { return runs_; }
  const Run* begin(int from, int to) const { return &runs_[0] + start_[from * parent_lines_ + to]; }
  const Run* end(int from, int to) const { return begin(from, to) + count(from, to); }

 private:
  int64_t count(int from, int to) const {
    const int64_t line = from * parent_lines_ + to;
    return start_[line + 1] - start_[line];
  }

  int parent_lines_ = 1;
  Array<Run> runs_;
  Array<int64_t> start_;
};

// The Schur complement of a subtree or of a front, on its way to the front above. All processes of
// the latter know it.
struct Child {
  Group group;  // who has it
  Grid grid;
  Tiling tiling;
  int64_t number;  // among the fronts or, of one process, among its subtrees; -1
                   // if it has none
  Crossings rows, columns;

  // Calls run(row and column of the child, row and column of the parent, length) for the runs down
  // its columns that go from one process of its group to one of the parent's.
  template <class Stretch>
  void each_stretch(int from, const Grid& parent, int to, const Stretch& stretch) const {
    const int of_row = grid.row(from), to_row = parent.row(to);
    const int of_column = grid.column(from), to_column = parent.column(to);
    const Run *first = rows.begin(of_row, to_row), *const end = rows.end(of_row, to_row);
    for (const Run* c = columns.begin(of_column, to_column); c != columns.end(of_column, to_column);
         ++c) {
      for (int64_t j = 0; j < c->length; ++j) {
        const int64_t column = c->from + j;
        while (first != end && first->from + first->length <= column) ++first;
        for (const Run* r = first; r != end; ++r) {
          const int64_t above = std::max<int64_t>(column - r->from, 0);
          stretch(r->from + above, column, r->to + above, c->to + j, r->length - above);
        }
      }
    }
  }
};

// ---- The tree

// Gives every node of a tree, whose parents come later, to a group: subtrees to single processes,
// and to larger groups what is left above them. `work` counts multiplications. All processes share
// the last node if they are told to.
template <class I>
Array<Group> divide_tree(const Array<I>& parent, const Array<double>& work, int processes,
                         bool share_last = false) {
  // The busier half may have so much more than an even share. To share one more front, its group
  // sends as long as it takes one process to do the second of these.
  constexpr double kBalance = 1.1, kWorthSharing = 3e6;
  const int64_t n = int64_t(parent.size());
  Array<double> total = work;
  Array<int64_t> first_child(n + 1), child(n);
  const auto children = [&](auto&& item) {
    for (int64_t k = 0; k < n; ++k) {
      if (parent[k] >= 0) item(parent[k], k);
    }
  };
  for (int64_t k = 0; k < n; ++k) {
    if (parent[k] >= 0) total[parent[k]] += total[k];
  }
  roz::find_lists(n, int64_t(0), first_child.data(), children);
  roz::fill_lists(n, first_child.data(), children,
                  [&](int64_t place, int64_t k) { child[place] = k; });

  const auto lighter = [&](int64_t a, int64_t b) {
    return total[a] != total[b] ? total[a] < total[b] : a < b;
  };
  Array<Group> owner(n, Group{-1, 0});
  struct Part {
    Group group;
    Array<int64_t> roots;
  };
  Array<Part> parts{{{0, processes}, {}}};
  const int64_t shared = share_last ? n - 1 : -1;
  if (share_last) owner[shared] = parts[0].group;
  for (int64_t k = 0; k < n; ++k) {
    if (k != shared && (parent[k] < 0 || parent[k] == shared)) parts[0].roots.push_back(k);
  }
  while (!parts.empty()) {
    Part part = std::move(parts.back());
    parts.pop_back();
    if (part.group.size == 1) {
      for (const int64_t root : part.roots) owner[root] = part.group;
      continue;
    }
    Part halves[] = {{part.group.half(0), {}}, {part.group.half(1), {}}};
    double sum = 0;
    for (const int64_t root : part.roots) sum += total[root];
    Array<int64_t>& heap = part.roots;
    std::make_heap(heap.begin(), heap.end(), lighter);
    for (;;) {
      // The heaviest first, each to where there is less for a process.
      Array<int64_t> sorted = heap;
      std::sort_heap(sorted.begin(), sorted.end(), lighter);
      double load[2] = {0, 0};
      for (Part& half : halves) half.roots.clear();
      for (size_t i = sorted.size(); i-- > 0;) {
        const bool second = load[1] / halves[1].group.size < load[0] / halves[0].group.size;
        load[second] += total[sorted[i]];
        halves[second].roots.push_back(sorted[i]);
      }
      const double busier =
          std::max(load[0] / halves[0].group.size, load[1] / halves[1].group.size);
      const double even = sum / part.group.size;
      if (busier <= std::max(kBalance * even, even + kWorthSharing)) break;
      // Without its root, the heaviest subtree falls apart.
      std::pop_heap(heap.begin(), heap.end(), lighter);
      const int64_t root = heap.back();
      heap.pop_back();
      owner[root] = part.group;
      sum -= work[root];
      for (int64_t c = first_child[root]; c < first_child[root + 1]; ++c) {
        heap.push_back(child[c]);
        std::push_heap(heap.begin(), heap.end(), lighter);
      }
    }
    for (Part& half : halves) parts.push_back(std::move(half));
  }
  for (int64_t k = n; k-- > 0;) {
    if (owner[k].size == 0) owner[k] = owner[parent[k]];
  }
  return owner;
}

// ---- What process 0 has whole

// Elements of an array of which every process has some, such as the rows of a right-hand side.
template <class I>
struct Shares {
  int64_t own = 0;       // how many this process has
  Array<I> index;        // on process 0: which they are, one process after the other
  Array<int64_t> start;  // and where those of each begin
  mutable Array<Message> messages;

  // Gives each its elements of every column, which `part` takes one column after the other. On
  // process 0, `room` holds them all; `whole` is a matrix or something like it, and
  // split(n, work) runs work(range) for ranges that together are the first n.
  template <class T, class Whole, class Split>
  void deal(const Communicator& all, const Whole& whole, T* room, T* part,
            const Split& split) const {
    if (!all.first()) return all.exchange(received_from(0, part, own * whole.columns));
    for (int p = 0; p < all.size(); ++p) {
      const int64_t count = start[p + 1] - start[p];
      T* const to = p == 0 ? part : room + start[p] * whole.columns;
      split(count, [&](Range some) {
        for (int64_t j = 0; j < whole.columns; ++j) {
          for (int64_t i = some.start; i < some.end(); ++i) {
            to[i + j * count] = whole(index[start[p] + i], j);
          }
        }
      });
      if (p > 0) all.start(&(messages[p] = sent_to(p, to, count * whole.columns)), 1);
    }
    all.finish(messages.data() + 1, all.size() - 1);
  }

  // The way back.
  template <class T, class Whole, class Split>
  void collect(const Communicator& all, const T* part, T* room, const Whole& whole,
               const Split& split) const {
    if (!all.first()) return all.exchange(sent_to(0, part, own * whole.columns));
    for (int p = 1; p < all.size(); ++p) {
      messages[p] = received_from(p, room + start[p] * whole.columns,
                                  (start[p + 1] - start[p]) * whole.columns);
    }
    all.start(messages.data() + 1, all.size() - 1);
    for (int p = 0; p < all.size(); ++p) {
      if (p > 0) all.finish(&messages[p], 1);
      const int64_t count = start[p + 1] - start[p];
      const T* const from = p == 0 ? part : room + start[p] * whole.columns;
      split(count, [&](Range some) {
        for (int64_t j = 0; j < whole.columns; ++j) {
          for (int64_t i = some.start; i < some.end(); ++i) {
            whole(index[start[p] + i], j) = from[i + j * count];
          }
        }
      });
    }
  }
};

}  // namespace dod::cpds
