// The analysis: which process factorizes what, and what it needs for that.
//
// Process 0 finds the elimination tree, deals out its subtrees and tells everybody what stands in
// the columns above them. The rest each process finds for itself.
#include "core/roz/copy_pattern.hpp"
#include "core/roz/marked_rows.hpp"
#include "src/cpds/planner.hpp"
#include "src/roz/match.hpp"

namespace dod::cpds {
namespace {

// Takes the pattern of the caller's matrix.
template <class I>
int32_t take_pattern(const roz::Call<I>& call, Solver<I>& solver) {
  const I base = call.vazav[roz::kFromZero] == 1 ? 0 : 1;
  if (!call.ia || !call.ja) return roz::kBadInput;
  const roz::Pattern<I> given{call.n, call.ia, call.ja, base, solver.type->triangle};
  return copy_pattern(given, solver.ia, solver.ja) ? roz::kDone : roz::kBadInput;
}

// What the order of the rows depends on beside the pattern.
template <class I>
struct Wishes {
  Array<I> mate, moved_to;  // as roz::Matching has them
  Array<I> marks;           // 1 for the rows that have a Schur complement
};

// Looks at the values and at what the caller wants. Marked rows keep their places.
template <class I>
int32_t take_wishes(const roz::Call<I>& call, Solver<I>& solver, Wishes<I>& wishes) {
  const bool wants_schur = roz::wants_schur(call.vazav),
             marked = wants_schur || roz::wants_part(call.vazav);
  if (marked) {
    if (!call.perm) return roz::kBadInput;
    solver.marked.resize(call.n);
    for (int64_t i = 0; i < call.n; ++i) solver.marked[i] = call.perm[i] == 1;
    if (std::count(solver.marked.begin(), solver.marked.end(), 1) == 0) solver.marked.clear();
    if (wants_schur) wishes.marks.assign(solver.marked.begin(), solver.marked.end());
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

// ---- What process 0 finds for all

template <class I>
struct Elimination {
  Order<I> order;
  Bounds bounds;
  Portion<I> columns;  // all of them
  Array<I> groups;     // of the shared supernodes, as Planner takes them
  Array<I> number;     // of each entry among those of the matrix
};

// Gives the supernodes to processes and groups, and puts the columns into the order in which these
// have them.
template <class I>
void divide(const roz::Partition<I>& partition, int processes, bool has_schur, Elimination<I>& e) {
  const int64_t size = int64_t(partition.parent.size());
  Array<double> work(size);
  const auto cube = [](double x) { return x * x * x; };
  for (int64_t s = 0; s < size; ++s) {
    const double below = double(partition.below[s]);
    const double width = double(partition.begin[s + 1] - partition.begin[s]);
    work[s] = (cube(width + below) - cube(below)) / 6;
  }
  const Array<Group> owner = divide_tree(partition.parent, work, processes, has_schur);
  const auto each = [&](auto&& supernode) {
    for (int64_t s = 0; s < size; ++s) {
      const bool shared = owner[s].size > 1 || (has_schur && s == size - 1);
      supernode(shared ? processes : owner[s].first, s);
    }
  };
  Array<int64_t> turns(size);
  e.bounds.supernode.resize(processes + 2);
  roz::find_lists(processes + 1, int64_t(0), e.bounds.supernode.data(), each);
  roz::fill_lists(processes + 1, e.bounds.supernode.data(), each,
                  [&](int64_t place, int64_t s) { turns[place] = s; });
  // Smaller groups come first: who is in two of them waits less for the others of the larger one.
  std::stable_sort(turns.begin() + e.bounds.supernode[processes], turns.end(),
                   [&](int64_t a, int64_t b) { return owner[a].size < owner[b].size; });
  for (const int64_t s : turns) {
    e.columns.supernode.push_back(I(e.order.rows.size()));
    e.order.rows.insert(e.order.rows.end(), partition.perm.begin() + partition.begin[s],
                        partition.perm.begin() + partition.begin[s + 1]);
  }
  e.columns.supernode.push_back(I(e.order.rows.size()));
  for (const int64_t first : e.bounds.supernode) {
    e.bounds.column.push_back(e.columns.supernode[first]);
  }
  for (int64_t k = e.bounds.supernode[processes]; k < size; ++k) {
    e.groups.push_back(I(owner[turns[k]].first));
    e.groups.push_back(I(owner[turns[k]].size));
  }
  e.order.first = e.bounds.column;
}

// Lists what stands in each column. Edges that are no entries come from wishes.
template <class I>
void list_columns(const roz::Pattern<I>& a, const roz::Graph<I>& graph, const Wishes<I>& wishes,
                  Elimination<I>& e) {
  const Array<I> place = roz::inverse(e.order.rows);
  const bool has_edges = !wishes.mate.empty() || !wishes.marks.empty();
  const auto each = [&](auto&& entry) {
    for (int64_t row = 0; row < a.n; ++row) {
      const I i = place[a.place(row)];
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        const I j = place[a.column(k)];
        entry(std::min(i, j), std::max(i, j), i >= j ? kBelow : kRight, k);
      }
    }
    for (int64_t row = 0; row < a.n && has_edges; ++row) {
      for (int64_t k = graph.start[row]; k < graph.start[row + 1]; ++k) {
        const I i = place[row], j = place[graph.neighbour[k]];
        if (i < j) entry(i, j, kEdge, int64_t(0));
      }
    }
  };
  Portion<I>& columns = e.columns;
  columns.start.resize(a.n + 1);
  roz::find_lists(a.n, int64_t(0), columns.start.data(), each);
  const int64_t count = columns.start[a.n];
  columns.row.resize(count);
  columns.source.resize(count);
  e.number.resize(count);
  roz::fill_lists(a.n, columns.start.data(), each,
                  [&](int64_t at, I row, Source source, int64_t number) {
                    columns.row[at] = row;
                    columns.source[at] = source;
                    e.number[at] = I(number);
                  });
  for (const int64_t first : e.bounds.column) e.bounds.entry.push_back(columns.start[first]);
  for (size_t k = 0; k < wishes.mate.size(); ++k) {
    columns.mate.push_back(place[wishes.mate[e.order.rows[k]]]);
  }
}

// Puts the rows that `perm` orders into their final order, and finds what that brings.
template <class I>
int32_t eliminate(roz::Pattern<I> a, roz::Graph<I> graph, const Wishes<I>& wishes, Array<I> perm,
                  int processes, Elimination<I>& e) {
  if (!wishes.moved_to.empty()) a.moved = wishes.moved_to.data();
  if (!wishes.mate.empty()) bring_mates_together(wishes.mate, perm);
  int64_t marked = 0;
  if (!wishes.marks.empty()) {
    // The first marked row brings the others together: they are one dense matrix.
    marked = move_to_end(wishes.marks.data(), perm);
    const int64_t first = a.n - marked;
    graph = add_edges(graph, [&](auto&& edge) {
      for (int64_t k = first + 1; k < a.n; ++k) edge(perm[first], perm[k]);
    });
  }
  divide(find_partition(graph, std::move(perm), marked, wishes.mate), processes, marked > 0, e);
  list_columns(a, graph, wishes, e);
  return int64_t(e.number.size()) > std::numeric_limits<I>::max() ? roz::kNotOrdered : roz::kDone;
}

// ---- From process 0 to the others

// Gives each process its range of an array, and everybody the last range. They also get `more`
// elements of what follows.
template <class I, class T>
int32_t deal(Solver<I>& solver, const Array<int64_t>& first, int64_t more, const Array<T>& whole,
             Array<T>& own, Array<T>& shared) {
  const Communicator& all = solver.everybody();
  const auto length = [&](int range) { return first[range + 1] - first[range] + more; };
  Array<Message> messages;
  const int32_t error = together(solver, [&] {
    own.resize(length(all.rank()));
    shared.resize(length(all.size()));
    messages.resize(all.first() ? all.size() : 2);
    return roz::kDone;
  });
  if (error != roz::kDone) return error;
  if (all.first()) {
    for (int p = 1; p < all.size(); ++p) {
      messages[p] = sent_to(p, whole.data() + first[p], length(p));
    }
    std::copy_n(whole.data() + first[0], length(0), own.data());
    std::copy_n(whole.data() + first[all.size()], length(all.size()), shared.data());
  } else {
    messages[1] = received_from(0, own.data(), length(all.rank()));
  }
  const int64_t count = all.first() ? all.size() - 1 : 1;
  all.start(messages.data() + 1, count);
  all.finish(messages.data() + 1, count);
  all.broadcast(shared.data(), int64_t(shared.size()));
  return error;
}

template <class I>
int32_t deal_columns(Solver<I>& solver, Elimination<I>& e, bool has_mates, Portion<I>& own,
                     Portion<I>& shared) {
  const Bounds& bounds = e.bounds;
  int32_t error = share(solver, e.bounds.column, e.bounds.supernode, e.bounds.entry, e.groups);
  const auto give = [&](const Array<int64_t>& first, int64_t more, auto part) {
    if (error == roz::kDone)
      error = deal(solver, first, more, e.columns.*part, own.*part, shared.*part);
  };
  give(bounds.supernode, 1, &Portion<I>::supernode);
  if (has_mates) give(bounds.column, 0, &Portion<I>::mate);
  give(bounds.column, 1, &Portion<I>::start);
  give(bounds.entry, 0, &Portion<I>::row);
  give(bounds.entry, 0, &Portion<I>::source);
  return error;
}

}  // namespace

template <class I>
int32_t analyse(const roz::Call<I>& call, Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  Wishes<I> wishes;
  roz::Graph<I> graph;
  int32_t error = together(solver, [&]() -> int32_t {
    if (!all.first()) return roz::kDone;
    if (const int32_t error = take_pattern(call, solver)) return error;
    solver.columns = columns_of(solver.pattern());
    if (const int32_t error = take_wishes(call, solver, wishes)) return error;
    graph = graph_with(wishes, solver.pattern());
    return roz::kDone;
  });
  Array<I> perm;
  if (error == roz::kDone) error = order_rows(solver, graph, perm);
  if (error != roz::kDone) return error;

  Elimination<I> whole;
  error = together(solver, [&] {
    if (!all.first()) return int32_t(roz::kDone);
    return eliminate(solver.pattern(), std::move(graph), wishes, std::move(perm), all.size(),
                     whole);
  });
  if (error != roz::kDone) return error;
  char has[] = {!wishes.mate.empty(), !wishes.marks.empty()};
  all.broadcast(has, 2);
  Portion<I> own, shared;
  error = deal_columns(solver, whole, has[0], own, shared);
  if (error != roz::kDone) return error;

  std::optional<Planner<I>> planner;
  Array<I> borders;
  error = together(solver, [&] {
    planner.emplace(solver, whole.bounds, std::move(own), std::move(shared), whole.groups,
                    solver.plan);
    planner->take_subtrees(borders);
    return roz::kDone;
  });
  Shares<I> from_all;
  if (error == roz::kDone) error = gather_shares(solver, borders, from_all);
  if (error == roz::kDone) error = share(solver, from_all.index);
  if (error != roz::kDone) return error;
  error = together(solver, [&] {
    planner->take_fronts(from_all.index, has[1]);
    return roz::kDone;
  });
  if (error == roz::kDone) error = gather_shares(solver, planner->rows, solver.plan.rows);
  if (error == roz::kDone) error = gather_shares(solver, planner->values, solver.plan.values);
  if (error != roz::kDone || !all.first()) return error;
  for (I& row : solver.plan.rows.index) row = whole.order.rows[row];
  for (I& value : solver.plan.values.index) value = whole.number[value];
  solver.order = std::move(whole.order);
  return error;
}

#define INSTANTIATE(p, I) template int32_t analyse(const roz::Call<I>&, Solver<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::cpds
