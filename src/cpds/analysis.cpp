// The analysis: which process factorizes what, and what it needs for that.
#include <functional>
#include <numeric>

#include "core/roz/marked_rows.hpp"
#include "src/cpds/solver.hpp"
#include "src/roz/match.hpp"

namespace dod::cpds {
namespace {

// Copies the pattern, counting from 0. An error if a row isn't sorted, or if nothing stands in a
// row or a column.
template <class I>
int32_t take_pattern(const roz::Call<I>& call, bool triangle, Solver<I>& solver) {
  const int64_t base = call.vazav[roz::kFromZero] == 1 ? 0 : 1;
  if (!call.ia || !call.ja) return roz::kBadInput;
  const roz::Pattern<I> a{call.n, call.ia, call.ja, base, triangle};
  if (!a.sound()) return roz::kBadInput;
  solver.ia.resize(a.n + 1);
  solver.ja.resize(a.end(a.n - 1));
  for (int64_t i = 0; i <= a.n; ++i) solver.ia[i] = call.ia[i] - I(base);
  for (size_t k = 0; k < solver.ja.size(); ++k) solver.ja[k] = call.ja[k] - I(base);
  constexpr char kRow = 1, kColumn = 2;
  Array<char> found(a.n, 0);
  for (int64_t i = 0; i < a.n; ++i) {
    const I *const begin = &solver.ja[0] + a.begin(i), *const end = &solver.ja[0] + a.end(i);
    if (std::adjacent_find(begin, end, std::greater_equal<I>()) != end) return roz::kBadInput;
    for (const I* j = begin; j < end; ++j) {
      found[i] |= triangle ? kRow | kColumn : kRow;
      found[*j] |= triangle ? kRow | kColumn : kColumn;
    }
  }
  const bool all = std::count(found.begin(), found.end(), char(kRow | kColumn)) == a.n;
  return all ? roz::kDone : roz::kBadInput;
}

// The supernodes of a structure before wide ones were cut. Marked rows are one by themselves.
template <class I>
struct Tree {
  Array<int64_t> first;  // the first supernode of each, and how many there are
  Array<I> parent;
  Array<double> work;
  Array<I> of_column;

  Tree(const roz::Structure<I>& f, int64_t marked) : of_column(f.n) {
    const auto width = [&](int64_t s) { return int64_t(f.xsuper[s + 1] - f.xsuper[s]); };
    const auto height = [&](int64_t s) { return f.xlindx[s + 1] - f.xlindx[s]; };
    const auto above = [&](int64_t s) { return f.lindx[f.xlindx[s] - 1 + width(s)]; };
    for (int64_t s = 0; s < f.nsuper; ++s) {
      const bool goes_on = s > 0 && f.xsuper[s] - 1 != f.n - marked && height(s) > 0 &&
                           height(s - 1) == width(s - 1) + height(s) && above(s - 1) == f.xsuper[s];
      if (!goes_on) {
        first.push_back(s);
        work.push_back(0);
      }
      work.back() += double(width(s)) * double(height(s)) * double(height(s)) / 2;
      std::fill_n(of_column.begin() + f.xsuper[s] - 1, width(s), I(first.size() - 1));
    }
    first.push_back(f.nsuper);
    for (int64_t k = 0; k < size(); ++k) {
      const int64_t last = first[k + 1] - 1;
      parent.push_back(height(last) == width(last) ? I(-1) : of_column[above(last) - 1]);
    }
  }

  int64_t size() const { return int64_t(first.size()) - 1; }
};

// What one process does, from the structure of the whole factor.
template <class I>
class Planner {
 public:
  Planner(const Solver<I>& solver, const roz::Structure<I>& f, int64_t marked, Plan<I>& plan)
      : solver_(solver),
        f_(f),
        plan_(plan),
        me_(solver.everybody().rank()),
        tree_(f, marked),
        schur_(marked > 0 ? tree_.size() - 1 : -1),
        owner_(divide_tree(tree_.parent, tree_.work, solver.everybody().size(), marked > 0)),
        number_(tree_.size(), -1),
        place_(f.n) {}

  // Leaves the numbers of the matrix's rows and values that this process gets in the last two.
  void run(const roz::Pattern<I>& a, Array<I>& rows, Array<I>& values) {
    take_subtrees(rows);
    take_fronts(rows);
    place_schur_complements();
    take_entries(a, values);
  }

  Order<I> order() const {
    const int processes = solver_.everybody().size();
    const auto each = [&](auto&& row) {
      for (int64_t j = 0; j < f_.n; ++j) {
        const int64_t node = tree_.of_column[j];
        row(shared(node) ? processes : owner_[node].first, f_.perm[j]);
      }
    };
    Order<I> order{Array<I>(f_.n), Array<int64_t>(processes + 2)};
    roz::find_lists(processes + 1, int64_t(0), order.first.data(), each);
    roz::fill_lists(processes + 1, order.first.data(), each,
                    [&](int64_t place, I row) { order.rows[place] = row; });
    return order;
  }

 private:
  // Whether a node is a front. That of the marked rows is one also for a single process.
  bool shared(int64_t node) const { return owner_[node].size > 1 || node == schur_; }
  bool own(int64_t node) const { return owner_[node].first == me_ && !shared(node); }
  int64_t first_column(int64_t node) const { return f_.xsuper[tree_.first[node]] - 1; }
  // The rows of a supernode, from 1, its own first.
  const I* rows(int64_t node) const { return &f_.lindx[f_.xlindx[tree_.first[node]] - 1]; }
  Tiling tiling(int64_t node) const {
    const int64_t first = tree_.first[node];
    return {first_column(node + 1) - first_column(node), f_.xlindx[first + 1] - f_.xlindx[first]};
  }
  // Whether a node's Schur complement goes to a front.
  bool is_root(int64_t node) const { return tree_.parent[node] < 0 || shared(tree_.parent[node]); }

  // ---- Subtrees

  void take_subtrees(Array<I>& rows_taken) {
    roz::Structure<I>& own_part = plan_.own;
    own_part.xsuper.push_back(1);
    own_part.xlindx.push_back(1);
    own_part.xlnz.push_back(1);
    own_part.xunz.push_back(1);
    for (int64_t node = 0; node < tree_.size(); ++node) {
      if (!own(node)) continue;
      for (int64_t j = first_column(node); j < first_column(node + 1); ++j) {
        place_[j] = I(plan_.columns++);
        rows_taken.push_back(f_.perm[j]);
      }
    }
    int64_t copies = plan_.columns;
    // A subtree's nodes follow each other, its root is the last.
    for (int64_t node = 0, begin = 0; node < tree_.size(); ++node) {
      if (!own(node)) begin = node + 1;
      if (!own(node) || !is_root(node)) continue;
      const Tiling size = tiling(node);
      const I* const above = rows(node) + size.own;
      for (int64_t i = 0; i < size.border(); ++i) place_[above[i] - 1] = I(copies + i);
      for (int64_t s = tree_.first[begin]; s < tree_.first[node + 1]; ++s) {
        const I* const list = &f_.lindx[f_.xlindx[s] - 1];
        add_supernode(f_.xsuper[s + 1] - f_.xsuper[s], f_.xlindx[s + 1] - f_.xlindx[s],
                      [&](int64_t k) { return place_[list[k] - 1]; });
      }
      number_[node] = int64_t(plan_.borders.size());
      plan_.borders.push_back({copies, size.border(), Holding({0, size.border()}, Grid(1), 0)});
      copies += size.border();
      begin = node + 1;
    }
    plan_.supernodes = int64_t(own_part.xsuper.size()) - 1;
    for (const Border& border : plan_.borders) {
      const Tiling tiles{0, border.rows};
      for (int64_t t = 0; t < tiles.count(); ++t) {
        const int64_t first = border.column + tiles.start(t);
        add_supernode(tiles[t].length, border.rows - tiles.start(t),
                      [&](int64_t k) { return I(first + k); });
      }
    }
    own_part.n = copies;
    own_part.nsuper = int64_t(own_part.xsuper.size()) - 1;
    own_part.perm.resize(copies);
    std::iota(own_part.perm.begin(), own_part.perm.end(), I(0));
    own_part.iperm = own_part.perm;
    find_updates(own_part);
    find_runs(own_part, plan_.supernodes);
    if (copies > 0) {
      plan_.division.emplace(own_part.template supernodes<char>(nullptr, nullptr, nullptr));
    }
  }

  template <class Row>
  void add_supernode(int64_t width, int64_t height, const Row& row) {
    roz::Structure<I>& f = plan_.own;
    for (int64_t k = 0; k < height; ++k) f.lindx.push_back(row(k) + 1);
    for (int64_t j = 0; j < width; ++j) {
      f.xlnz.push_back(f.xlnz.back() + height);
      f.xunz.push_back(f.xunz.back() + height - width);
    }
    f.xsuper.push_back(f.xsuper.back() + I(width));
    f.xlindx.push_back(int64_t(f.lindx.size()) + 1);
  }

  // ---- Fronts

  void take_fronts(Array<I>& rows_taken) {
    for (int64_t node = 0; node < tree_.size(); ++node) {
      const Group& group = owner_[node];
      if (!shared(node) || !group.has(me_)) continue;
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
      for (int64_t j = first_column(node); j < first_column(node + 1); ++j) {
        rows_taken.push_back(f_.perm[j]);
      }
    }
    for (int64_t node = 0; node < tree_.size(); ++node) {
      const int64_t parent = tree_.parent[node];
      const bool goes_here =
          parent >= 0 && shared(parent) && owner_[parent].has(me_) && is_child(node);
      if (goes_here) add_child(node, parent);
    }
    for (Front<I>& front : plan_.fronts) count_exchanged(front);
    if (schur_ >= 0) plan_.schur = number_[schur_];
  }
  bool is_child(int64_t node) const { return owner_[node].size > 1 || is_root(node); }

  void add_child(int64_t node, int64_t parent) {
    Front<I>& front = plan_.fronts[number_[parent]];
    const Grid& to = solver_.teams[front.team].grid;
    const Group group = owner_[node];
    // A subtree's copies of the rows above have no columns of its own before them.
    const Tiling size = tiling(node),
                 tiles{group.size > 1 ? size.own : 0, group.size > 1 ? size.rows : size.border()};
    const I *const above = rows(node) + size.own, *const list = rows(parent);
    Array<int64_t> places(size.border());
    for (int64_t i = 0, k = 0; i < size.border(); ++i) {
      while (list[k] < above[i]) ++k;
      places[i] = k;
    }
    const Grid grid(group.size);
    front.children.push_back({group, grid, tiles, number_[node],
                              Crossings(tiles, grid.rows, front.tiling, to.rows, places),
                              Crossings(tiles, grid.columns, front.tiling, to.columns, places)});
    if (group.size > 1 && number_[node] >= 0) plan_.fronts[number_[node]].parent = number_[parent];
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

  // A Schur complement is needed until the next front above has it. So those of even and of odd
  // depths stand on two stacks: a front's own one never lies on those that it takes up.
  void place_schur_complements() {
    Array<Front<I>>& fronts = plan_.fronts;
    Array<char> odd(fronts.size(), 0);
    int64_t top[] = {0, 0}, highest[] = {0, 0};
    for (size_t k = fronts.size(); k-- > 0;) {
      if (fronts[k].parent >= 0) odd[k] = !odd[fronts[k].parent];
    }
    for (size_t k = 0; k < fronts.size(); ++k) {
      int64_t &own = top[int(odd[k])], &below = top[int(!odd[k])];
      fronts[k].schur = own;
      own += fronts[k].holding.schur_values;
      highest[int(odd[k])] = std::max(highest[int(odd[k])], own);
      for (const Child& child : fronts[k].children) {
        if (child.group.size > 1 && child.number >= 0) {
          below = std::min(below, fronts[child.number].schur);
        }
      }
    }
    for (size_t k = 0; k < fronts.size(); ++k) {
      if (odd[k]) fronts[k].schur += highest[0];
    }
    plan_.schur_values = highest[0] + highest[1];
  }

  // ---- Values of the matrix

  // Where a subtree has a row: a column of its own, or the copy of one above.
  int64_t local_row(int64_t node, int64_t row) const {
    if (own(tree_.of_column[row])) return place_[row];
    const int64_t root = root_[node];
    const Tiling size = tiling(root);
    const I* const above = rows(root) + size.own;
    return plan_.borders[number_[root]].column +
           (std::lower_bound(above, above + size.border(), I(row + 1)) - above);
  }

  void take_entries(const roz::Pattern<I>& a, Array<I>& values) {
    root_.resize(tree_.size());
    for (int64_t node = tree_.size(); node-- > 0;) {
      root_[node] = I(own(node) && !is_root(node) ? root_[tree_.parent[node]] : node);
    }
    // The values of the subtrees as a matrix of their own.
    const auto each = [&](auto&& entry) {
      for (int64_t row = 0; row < a.n; ++row) {
        for (int64_t k = a.begin(row); k < a.end(row); ++k) {
          const int64_t i = f_.iperm[a.place(row)], j = f_.iperm[a.column(k)];
          const int64_t node = tree_.of_column[std::min(i, j)];
          if (own(node)) entry(local_row(node, i), local_row(node, j), k);
        }
      }
    };
    const int64_t n = plan_.own.n;
    Array<I> ia(n + 1), ja;
    roz::find_lists(n, I(0), ia.data(), each);
    ja.resize(ia[n]);
    values.resize(ia[n]);
    roz::fill_lists(n, ia.data(), each, [&](int64_t place, int64_t column, int64_t k) {
      ja[place] = I(column);
      values[place] = I(k);
    });
    if (n > 0) {
      plan_.entries =
          roz::map_entries(roz::Pattern<I>{n, ia.data(), ja.data(), 0, a.triangle}, plan_.own);
    }

    for (int64_t row = 0; row < a.n && !plan_.fronts.empty(); ++row) {
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        const int64_t i = f_.iperm[a.place(row)], j = f_.iperm[a.column(k)];
        const int64_t first = std::min(i, j), node = tree_.of_column[first];
        if (!shared(node) || !owner_[node].has(me_)) continue;
        Front<I>& front = plan_.fronts[number_[node]];
        const I* const list = rows(node);
        const int64_t in_column = first - first_column(node);
        const int64_t in_row =
            std::lower_bound(list, list + front.tiling.rows, I(std::max(i, j) + 1)) - list;
        const Holding& held = front.holding;
        if (!held.has_row(front.tiling.tile_of(in_row)) ||
            !held.has_column(front.tiling.tile_of(in_column))) {
          continue;
        }
        const int64_t position = front.factor + held.position(in_row, in_column) + 1;
        front.entry.push_back(I(values.size()));
        front.position.push_back(i >= j ? position : -position);
        values.push_back(I(k));
      }
    }
  }

  const Solver<I>& solver_;
  const roz::Structure<I>& f_;
  Plan<I>& plan_;
  const int me_;
  const Tree<I> tree_;
  const int64_t schur_;  // the node of the marked rows, or -1
  const Array<Group> owner_;
  Array<int64_t> number_;  // of a node among this process's fronts or borders, -1 for none
  Array<I> place_;         // where this process's subtrees have a row
  Array<I> root_;          // of the subtree that a node is in
};

// Tells process 0 which elements every process has.
template <class I>
int32_t gather_shares(const Communicator& all, Array<I>& own, Shares<I>& shares) {
  shares.own = int64_t(own.size());
  int32_t error = together(all, [&] {
    shares.start.assign(all.size() + 1, 0);
    shares.messages.resize(all.size());
    return roz::kDone;
  });
  if (error != roz::kDone) return error;
  shares.start[all.rank() + 1] = shares.own;
  all.sum(shares.start.data(), all.size() + 1);
  std::partial_sum(shares.start.begin(), shares.start.end(), shares.start.begin());
  error = together(all, [&] {
    if (all.first()) shares.index.resize(shares.start.back());
    return roz::kDone;
  });
  if (error != roz::kDone) return error;
  if (!all.first()) {
    Message message = sent_to(0, own.data(), shares.own);
    all.start(&message, 1);
    all.finish(&message, 1);
    return error;
  }
  std::copy(own.begin(), own.end(), shares.index.begin());
  for (int p = 1; p < all.size(); ++p) {
    shares.messages[p] = received_from(p, shares.index.data() + shares.start[p],
                                       shares.start[p + 1] - shares.start[p]);
  }
  all.start(shares.messages.data() + 1, all.size() - 1);
  all.finish(shares.messages.data() + 1, all.size() - 1);
  return error;
}

// What the order of the rows depends on beside the pattern. All processes get it.
template <class I>
struct Wishes {
  Array<I> mate, moved_to;  // as roz::Matching has them
  Array<I> marks;           // 1 for the rows that have a Schur complement
};

// Looks at the values and at what the caller wants. Marked rows keep their places.
template <class I>
int32_t take_wishes(const roz::Call<I>& call, Solver<I>& solver, Wishes<I>& wishes) {
  const I schur = call.vazav[roz::kSchur], part = call.vazav[roz::kPartial];
  const bool wants_schur = schur == 1 || schur == 2,
             marked = wants_schur || (part >= 1 && part <= 3);
  if (marked) {
    if (!call.perm) return roz::kBadInput;
    solver.marked.resize(call.n);
    for (int64_t i = 0; i < call.n; ++i) solver.marked[i] = call.perm[i] == 1;
    if (wants_schur && std::count(solver.marked.begin(), solver.marked.end(), 1) > 0) {
      wishes.marks.assign(solver.marked.begin(), solver.marked.end());
    }
  }
  if (solver.type->factorization == roz::Factorization::kCholesky) return roz::kDone;
  const bool always = call.vazav[roz::kMatching] > 0 && !marked;
  if (always && !call.a) return roz::kBadInput;
  roz::Matching<I> matching;
  if (call.a && call.vazav[roz::kMatching] >= 0 && !marked) {
    matching = with_element(solver, [&]<class T>(T) {
      return roz::match(solver.pattern(), solver.columns, static_cast<const T*>(call.a), always,
                        thread_count());
    });
  } else {
    matching.scaling = roz::neutral_scaling(solver.pattern());
  }
  solver.scaling = std::move(matching.scaling);
  wishes.mate = std::move(matching.mate);
  wishes.moved_to = std::move(matching.moved_to);
  if (!wishes.moved_to.empty()) solver.row_of = roz::inverse(wishes.moved_to);
  return roz::kDone;
}

// The graph in which rows that go together have the same neighbours.
template <class I>
roz::Graph<I> graph_with(const Wishes<I>& wishes, roz::Pattern<I> pattern) {
  if (!wishes.moved_to.empty()) pattern.moved = wishes.moved_to.data();
  roz::Graph<I> graph = graph_of(pattern);
  return wishes.mate.empty() ? std::move(graph) : join_mates(graph, wishes.mate);
}

}  // namespace

template <class I>
int32_t analyse(const roz::Call<I>& call, Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  const bool triangle = solver.type->triangle;
  Array<I> ia, ja, perm;
  Wishes<I> wishes;
  roz::Graph<I> graph;
  int32_t error = together(all, [&]() -> int32_t {
    perm.resize(call.n);
    if (!all.first()) return roz::kDone;
    if (const int32_t error = take_pattern(call, triangle, solver)) return error;
    solver.columns = columns_of(solver.pattern());
    if (const int32_t error = take_wishes(call, solver, wishes)) return error;
    graph = graph_with(wishes, solver.pattern());
    ia = solver.ia, ja = solver.ja;
    return roz::kDone;
  });
  if (error == roz::kDone) error = order_rows(all, graph, perm);
  if (error == roz::kDone) {
    error = share(all, ia, ja, wishes.mate, wishes.moved_to, wishes.marks);
  }
  if (error != roz::kDone) return error;

  Array<I> rows, values;
  error = together(all, [&] {
    roz::Pattern<I> pattern{call.n, ia.data(), ja.data(), 0, triangle};
    if (!all.first()) graph = graph_with(wishes, pattern);
    if (!wishes.moved_to.empty()) pattern.moved = wishes.moved_to.data();
    if (!wishes.mate.empty()) bring_mates_together(wishes.mate, perm);
    int64_t marked = 0;
    if (!wishes.marks.empty()) {
      // The first marked row brings the others together: they are one dense matrix.
      marked = move_to_end(wishes.marks.data(), perm);
      const int64_t first = call.n - marked;
      graph = add_edges(graph, [&](auto&& edge) {
        for (int64_t k = first + 1; k < call.n; ++k) edge(perm[first], perm[k]);
      });
    }
    const roz::Structure<I> f = find_structure(graph, std::move(perm), marked, wishes.mate);
    Planner<I> planner(solver, f, marked, solver.plan);
    planner.run(pattern, rows, values);
    if (all.first()) solver.order = planner.order();
    return roz::kDone;
  });
  if (error == roz::kDone) error = gather_shares(all, rows, solver.plan.rows);
  if (error == roz::kDone) error = gather_shares(all, values, solver.plan.values);
  return error;
}

#define INSTANTIATE(p, I) template int32_t analyse(const roz::Call<I>&, Solver<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::cpds
