// What one process does for a factor: it analyses its own subtrees, and from what all of them
// change above, the fronts that it shares.
#pragma once

#include <numeric>

#include "src/cpds/solver.hpp"

namespace dod::cpds {

// What stands in a column of the reordered matrix: an entry from below its diagonal, the diagonal
// included, one from its row to the right of that, or only an edge of the graph.
enum Source : char { kBelow, kRight, kEdge };

// Some columns of the factor that follow each other. Arrays with a beginning also have the end.
template <class I>
struct Portion {
  Array<I> supernode;    // where each one begins
  Array<I> mate;         // of each column, or itself; empty without any
  Array<int64_t> start;  // where each column's entries begin
  Array<I> row;          // of the entries, at or below the diagonal
  Array<char> source;
};

// Where the columns of each process begin, their supernodes and their entries, then the shared
// ones, and the end.
struct Bounds {
  Array<int64_t> column, supernode, entry;
};

template <class I>
class Planner {
 public:
  // Takes this process's columns, and the shared ones with the groups that have their supernodes:
  // the first process of each, and their number. All count from the first one of the factor.
  Planner(const Solver<I>& solver, const Bounds& bounds, Portion<I> own, Portion<I> shared,
          const Array<I>& groups, Plan<I>& plan)
      : solver_(solver),
        bounds_(bounds),
        me_(solver.everybody().rank()),
        own_(std::move(own)),
        shared_(std::move(shared)),
        groups_(groups),
        plan_(plan) {
    plan.columns = int64_t(own_.start.size()) - 1;
    count_from(me_, own_);
    count_from(solver.everybody().size(), shared_);
  }

  // Appends for each subtree that changes shared columns: this process, the subtree's number, how
  // many rows it has there, and which.
  void take_subtrees(Array<I>& borders) {
    roz::Structure<I> f;
    f.n = plan_.columns + int64_t(shared_.start.size()) - 1;
    f.perm.resize(f.n);
    std::iota(f.perm.begin(), f.perm.end(), I(0));
    f.iperm = f.perm;
    roz::Graph<I> graph{std::move(own_.start), std::move(own_.row)};
    find_rows(graph, own_.supernode, own_.mate, f);
    copy_subtrees(f, graph, borders);
    finish_subtrees();
    map_subtrees(graph);
  }

  // Does the rest, with the borders of all processes. `has_schur` says that the last front is for
  // marked rows, which may have only one process.
  void take_fronts(const Array<I>& borders, bool has_schur) {
    find_tree(borders);
    add_fronts();
    for (int64_t node = 0; node < size(); ++node) {
      if (parent_[node] >= 0 && owner_[parent_[node]].has(me_)) add_child(node, parent_[node]);
    }
    for (Front<I>& front : plan_.fronts) count_exchanged(front);
    if (has_schur) plan_.schur = number_.back();
    place_schur_complements();
    map_fronts();
  }

  // The rows and the values of the matrix that this process gets, by their numbers among the
  // columns and the entries of the factor.
  Array<I> rows, values;

 private:
  // Lets columns count from the first of their range; shared rows follow this process's own ones.
  void count_from(int range, Portion<I>& columns) const {
    const int64_t first = bounds_.column[range], end = bounds_.column[range + 1];
    const int64_t shared = bounds_.column[solver_.everybody().size()];
    for (Array<I>* const places : {&columns.supernode, &columns.mate}) {
      for (I& column : *places) column -= I(first);
    }
    for (int64_t& entry : columns.start) entry -= bounds_.entry[range];
    for (I& row : columns.row) row -= I(row < end ? first : shared - (end - first));
  }

  // ---- Subtrees

  void copy_subtrees(const roz::Structure<I>& f, roz::Graph<I>& graph, Array<I>& borders) {
    roz::Structure<I>& own = plan_.own;
    own.xsuper = {1};
    own.xlindx = own.xlnz = own.xunz = {1};
    Array<I> copy(shared_.start.size()), below;  // where the subtree has a row from above
    const auto place = [&](int64_t row) {
      return row < plan_.columns ? I(row) : copy[row - plan_.columns];
    };
    int64_t copies = plan_.columns;
    for (int64_t s = 0, first = 0; s < f.nsuper; ++s) {
      const I* const border = rows_below(f, s);
      const int64_t count = &f.lindx[0] + f.xlindx[s + 1] - 1 - border;
      if (count > 0 && *border <= plan_.columns) continue;  // more of the subtree follows
      for (int64_t i = 0; i < count; ++i) copy[border[i] - 1 - plan_.columns] = I(copies + i);
      for (; first <= s; ++first) {
        below.clear();
        const I* const end = &f.lindx[0] + f.xlindx[first + 1] - 1;
        for (const I* row = rows_below(f, first); row < end; ++row)
          below.push_back(place(*row - 1));
        own.add_supernode(f.xsuper[first + 1] - f.xsuper[first], 0, below);
        for (int64_t j = f.xsuper[first] - 1; j < f.xsuper[first + 1] - 1; ++j) {
          for (int64_t e = graph.start[j]; e < graph.start[j + 1]; ++e) {
            graph.neighbour[e] = place(graph.neighbour[e]);
          }
        }
      }
      if (count > 0) {
        borders.insert(borders.end(), {I(me_), I(plan_.borders.size()), I(count)});
        for (int64_t i = 0; i < count; ++i) borders.push_back(border[i] - 1 - I(plan_.columns));
      }
      plan_.borders.push_back({copies, count, Holding({0, count}, Grid(1), 0)});
      copies += count;
    }
    own.n = copies;
  }
  static const I* rows_below(const roz::Structure<I>& f, int64_t s) {
    return &f.lindx[f.xlindx[s] - 1 + f.xsuper[s + 1] - f.xsuper[s]];
  }

  void finish_subtrees() {
    roz::Structure<I>& own = plan_.own;
    plan_.supernodes = own.nsuper;
    for (const Border& border : plan_.borders) {
      const Tiling tiles{0, border.rows};
      for (int64_t t = 0; t < tiles.count(); ++t) {
        own.add_supernode(tiles[t].length, border.rows - tiles[t].end(), {});
      }
    }
    own.perm.resize(own.n);
    std::iota(own.perm.begin(), own.perm.end(), I(0));
    own.iperm = own.perm;
    find_updates(own);
    find_runs(own, plan_.supernodes);
    if (own.n > 0) {
      plan_.division.emplace(own.template supernodes<char>(nullptr, nullptr, nullptr),
                             thread_count());
    }
    for (int64_t j = 0; j < plan_.columns; ++j) rows.push_back(I(bounds_.column[me_] + j));
  }

  // The values of the subtrees are a matrix of their own.
  void map_subtrees(const roz::Graph<I>& graph) {
    const auto each = [&](auto&& entry) {
      for (int64_t j = 0; j < plan_.columns; ++j) {
        for (int64_t e = graph.start[j]; e < graph.start[j + 1]; ++e) {
          if (own_.source[e] == kBelow) entry(graph.neighbour[e], j, e);
          if (own_.source[e] == kRight) entry(j, graph.neighbour[e], e);
        }
      }
    };
    const int64_t n = plan_.own.n;
    if (n == 0) return;
    Array<I> ia(n + 1), ja;
    roz::find_lists(n, I(0), ia.data(), each);
    ja.resize(ia[n]);
    values.resize(ia[n]);
    roz::fill_lists(n, ia.data(), each, [&](int64_t place, int64_t column, int64_t e) {
      ja[place] = I(column);
      values[place] = I(bounds_.entry[me_] + e);
    });
    const bool triangle = solver_.type->triangle;
    plan_.entries =
        roz::map_entries(roz::Pattern<I>{n, ia.data(), ja.data(), 0, triangle}, plan_.own);
  }

  // ---- Fronts

  // The tree above the subtrees: each of them is a node with one column, then come the fronts.
  void find_tree(const Array<I>& borders) {
    roz::Graph<I> graph{{0}, {}};
    Array<I> begin;
    for (size_t k = 0; k < borders.size(); k += 3 + borders[k + 2]) ++subtrees_;
    for (size_t k = 0; k < borders.size(); k += 3 + borders[k + 2]) {
      begin.push_back(I(begin.size()));
      owner_.push_back({int(borders[k]), 1});
      number_.push_back(borders[k] == me_ ? borders[k + 1] : -1);
      for (I i = 0; i < borders[k + 2]; ++i) {
        graph.neighbour.push_back(I(subtrees_) + borders[k + 3 + i]);
      }
      graph.start.push_back(int64_t(graph.neighbour.size()));
    }
    for (const I row : shared_.row) graph.neighbour.push_back(I(subtrees_) + row);
    for (size_t j = 1; j < shared_.start.size(); ++j) {
      graph.start.push_back(graph.start[subtrees_] + shared_.start[j]);
    }
    for (const I column : shared_.supernode) begin.push_back(I(subtrees_) + column);
    for (size_t k = 0; k < groups_.size(); k += 2) {
      owner_.push_back({int(groups_[k]), int(groups_[k + 1])});
      number_.push_back(-1);
    }
    f_.n = graph.size();
    f_.perm.resize(f_.n);
    std::iota(f_.perm.begin(), f_.perm.end(), I(0));
    f_.iperm = f_.perm;
    find_rows(graph, begin, {}, f_);

    // Wide fronts have been cut, but their first part has all rows.
    Array<I> of_column(f_.n);
    for (int64_t node = 0, s = 0; node < size(); ++node) {
      while (f_.xsuper[s] - 1 < begin[node]) ++s;
      first_.push_back(s);
      std::fill(of_column.begin() + begin[node], of_column.begin() + begin[node + 1], I(node));
    }
    begin_ = std::move(begin);
    for (int64_t node = 0; node < size(); ++node) {
      const Tiling tiles = tiling(node);
      parent_.push_back(tiles.border() > 0 ? of_column[rows_of(node)[tiles.own] - 1] : I(-1));
    }
  }
  int64_t size() const { return int64_t(owner_.size()); }
  bool is_front(int64_t node) const { return node >= subtrees_; }
  // The rows of a node, from 1, its own first.
  const I* rows_of(int64_t node) const { return &f_.lindx[f_.xlindx[first_[node]] - 1]; }
  Tiling tiling(int64_t node) const {
    const int64_t s = first_[node];
    return {begin_[node + 1] - begin_[node], f_.xlindx[s + 1] - f_.xlindx[s]};
  }

  void add_fronts() {
    for (int64_t node = subtrees_; node < size(); ++node) {
      const Group& group = owner_[node];
      if (!group.has(me_)) continue;
      const auto team = std::find_if(solver_.teams.begin(), solver_.teams.end(),
                                     [&](const Team& team) { return team.group == group; });
      const Tiling tiles = tiling(node);
      Front<I> front{.team = int(team - solver_.teams.begin()),
                     .tiling = tiles,
                     .holding = {tiles, team->grid, me_ - group.first}};
      front.factor = plan_.factor_values;
      front.rows = plan_.front_rows;
      plan_.factor_values += front.holding.factor_values;
      plan_.front_rows += tiles.rows;
      plan_.highest = std::max(plan_.highest, tiles.rows);
      number_[node] = int64_t(plan_.fronts.size());
      plan_.fronts.push_back(std::move(front));
      if (group.first != me_) continue;
      const int64_t first = bounds_.column[solver_.everybody().size()] - subtrees_;
      for (I j = begin_[node]; j < begin_[node + 1]; ++j) rows.push_back(I(first + j));
    }
  }

  void add_child(int64_t node, int64_t parent) {
    Front<I>& front = plan_.fronts[number_[parent]];
    const Grid& to = solver_.teams[front.team].grid;
    const Group group = owner_[node];
    // A subtree's copies of the rows above have no columns of its own before them.
    const Tiling size = tiling(node), tiles = is_front(node) ? size : Tiling{0, size.border()};
    const I *const above = rows_of(node) + size.own, *const list = rows_of(parent);
    Array<int64_t> places(size.border());
    for (int64_t i = 0, k = 0; i < size.border(); ++i) {
      while (list[k] < above[i]) ++k;
      places[i] = k;
    }
    const Grid grid(group.size);
    front.children.push_back({group, grid, tiles, number_[node],
                              Crossings(tiles, grid.rows, front.tiling, to.rows, places),
                              Crossings(tiles, grid.columns, front.tiling, to.columns, places)});
    if (is_front(node) && number_[node] >= 0) plan_.fronts[number_[node]].parent = number_[parent];
  }

  void count_exchanged(Front<I>& front) {
    const Team& team = solver_.teams[front.team];
    const int me = me_ - team.group.first;
    front.sent.assign(team.group.size, 0);
    front.received.assign(team.group.size, 0);
    for (const Child& child : front.children) {
      const auto count = [&](int from, int to, int64_t& values) {
        child.each_stretch(
            from - child.group.first, team.grid, to,
            [&](int64_t, int64_t, int64_t, int64_t, int64_t length) { values += length; });
      };
      for (int p = 0; p < team.group.size; ++p) {
        const int other = team.group.first + p;
        if (p == me) continue;
        if (child.group.has(me_)) count(me_, p, front.sent[p]);
        if (child.group.has(other)) count(other, me, front.received[p]);
      }
    }
    int64_t all = 0;
    for (int p = 0; p < team.group.size; ++p) all += front.sent[p] + front.received[p];
    plan_.exchanged = std::max(plan_.exchanged, all);
  }

  // A Schur complement is needed until the next front above has it. Each takes the first gap that
  // is large enough.
  void place_schur_complements() {
    Array<Front<I>>& fronts = plan_.fronts;
    Array<int64_t> needed;  // the fronts with those that lie there, in that order
    for (int64_t k = 0; k < int64_t(fronts.size()); ++k) {
      std::erase_if(needed, [&](int64_t earlier) { return fronts[earlier].parent < k; });
      const int64_t size = fronts[k].holding.schur_values;
      int64_t& start = fronts[k].schur = 0;
      auto next = needed.begin();
      for (; next != needed.end() && fronts[*next].schur < start + size; ++next) {
        start = fronts[*next].schur + fronts[*next].holding.schur_values;
      }
      needed.insert(next, k);
      plan_.schur_values = std::max(plan_.schur_values, start + size);
    }
  }

  void map_fronts() {
    const int64_t first = bounds_.entry[solver_.everybody().size()];
    for (int64_t node = subtrees_; node < size(); ++node) {
      if (!owner_[node].has(me_)) continue;
      Front<I>& front = plan_.fronts[number_[node]];
      const Holding& held = front.holding;
      const I* const list = rows_of(node);
      for (int64_t column = 0; column < front.tiling.own; ++column) {
        if (!held.has_column(front.tiling.tile_of(column))) continue;
        const int64_t j = begin_[node] - subtrees_ + column;
        for (int64_t e = shared_.start[j]; e < shared_.start[j + 1]; ++e) {
          const int64_t row =
              std::lower_bound(list, list + front.tiling.rows, I(subtrees_) + shared_.row[e] + 1) -
              list;
          if (shared_.source[e] == kEdge || !held.has_row(front.tiling.tile_of(row))) continue;
          const int64_t position = front.factor + held.position(row, column) + 1;
          front.entry.push_back(I(values.size()));
          front.position.push_back(shared_.source[e] == kBelow ? position : -position);
          values.push_back(I(first + e));
        }
      }
    }
  }

  const Solver<I>& solver_;
  const Bounds& bounds_;
  const int me_;
  Portion<I> own_, shared_;
  const Array<I>& groups_;
  Plan<I>& plan_;

  roz::Structure<I> f_;   // of the tree's nodes
  int64_t subtrees_ = 0;  // those that are no fronts
  Array<I> begin_;        // each node's first column, and the end
  Array<int64_t> first_;  // and its first supernode
  Array<I> parent_;
  Array<Group> owner_;
  Array<int64_t> number_;  // among this process's fronts or borders, -1 for none
};

}  // namespace dod::cpds
