// What the analysis has found, for callers who want to see it step by step.
#include "core/roz/symbolic.hpp"
#include "src/cpds/solver.hpp"

namespace dod::cpds {
namespace {

// Process 0 finds some arrays, and everybody gets them.
template <class I, class Find, class... Arrays>
int32_t find_for_all(Solver<I>& solver, const Find& find, Arrays&... arrays) {
  // All processes have to call this together, as share is a communication among them. It runs only
  // if the common result is kDone; if one process went into it alone, it would wait for the
  // others. The arrays need contents on process 0 only.
  const Communicator& all = solver.everybody();
  const int32_t error =
      together(solver, [&] { return all.first() ? int32_t(find()) : int32_t(roz::kDone); });
  return error == roz::kDone ? share(solver, arrays...) : error;
}

// The matrix on process 0, whose rows stand where the analysis has moved them.
template <class I>
struct MovedPattern : roz::Pattern<I> {
  // The pattern's `moved` points into this array, so the object has to outlive each use of the
  // pattern, and a copy would still point into the original.
  Array<I> places;

  // row_of tells which row stands at a place, and the pattern wants the opposite, hence the
  // inverse. Without moved rows `moved` stays as solver.pattern() gave it.
  explicit MovedPattern(const Solver<I>& solver) : roz::Pattern<I>(solver.pattern()) {
    if (solver.row_of.empty()) return;
    places = roz::inverse(solver.row_of);
    this->moved = places.data();
  }
};

// ---- The steps

template <class I>
int32_t find_graph(Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  Shown<I>& shown = solver.shown;
  roz::Graph<I>& graph = shown.graph;
  int32_t error = find_for_all(
      solver,
      [&] {
        const MovedPattern<I> a(solver);
        graph = graph_of(a);
        if (graph.start[a.n] + a.n > std::numeric_limits<I>::max()) return roz::kNotOrdered;
        shown.whole_start.assign(a.n + 1, I(0));
        for (int64_t i = 0; i < a.n; ++i) {
          const int64_t begin = graph.start[i], end = graph.start[i + 1];
          // find_columns searches these lists for the place of the diagonal, which needs them in
          // ascending order.
          std::sort(graph.neighbour.begin() + begin, graph.neighbour.begin() + end);
          // Each length goes one element beyond the place of its row, so that the sums below turn
          // lengths into starts: 2, 3, 1 is stored as 0, 2, 3, 1 and becomes 0, 2, 5, 6. For a
          // triangle the length is that of the full row: its neighbours and the diagonal.
          shown.whole_start[a.place(i) + 1] =
              I(a.triangle ? end - begin + 1 : a.end(i) - a.begin(i));
        }
        std::partial_sum(shown.whole_start.begin(), shown.whole_start.end(),
                         shown.whole_start.begin());
        return roz::kDone;
      },
      graph.start, graph.neighbour, shown.whole_start);
  if (error != roz::kDone) return error;
  return together(solver, [&] {
    shown.start.assign(graph.start.begin(), graph.start.end());
    shown.first_row.clear();
    for (int64_t p = 0; p <= all.size(); ++p) {
      // Rows are dealt out evenly, whatever they hold: 10 rows on 4 processes begin at 0, 2, 5 and
      // 7, and the last bound is 10.
      shown.first_row.push_back(I(graph.size() * p / all.size()));
    }
    const I first = shown.first_row[all.rank()], end = shown.first_row[all.rank() + 1];
    // One element more than there are own rows, as the end of the last one is needed too. The
    // starts then count from 0, which fits the shifted pointer to the neighbours in show_graph.
    shown.own_start.assign(shown.start.begin() + first, shown.start.begin() + end + 1);
    for (I& start : shown.own_start) start -= shown.start[first];
    return roz::kDone;
  });
}
template <class I>
void show_graph(Shown<I>& shown, roz::Context<I>& c) {
  // The context gets pointers into `shown`, not copies. They hold as long as these arrays are not
  // filled anew, and run() fills them once.
  c.row_dist = shown.first_row.data();
  c.xadj = shown.own_start.data();
  c.adjncy = shown.graph.neighbour.data() + shown.start[shown.first_row[c.rank]];
  c.offdiag_count = shown.own_start.back();
  c.xadj_copy = shown.start.data();
  c.full_ia = shown.whole_start.data();
}

// The groups of processes that can share rows, the smallest first.
Array<Group> sharing_groups(int processes) {
  Array<Group> groups;
  if (processes > 1) groups.push_back({0, processes});
  // The list grows while it is walked, so that halves are halved in turn until single processes
  // remain, which are left out. Four processes split evenly give {0, 4}, {0, 2} and {2, 2}, sorted
  // as {0, 2}, {2, 2} and {0, 4}.
  for (size_t k = 0; k < groups.size(); ++k) {
    for (const int half : {0, 1}) {
      const Group part = groups[k].half(half);
      if (part.size > 1) groups.push_back(part);
    }
  }
  // Groups of one size are ordered by their first process, which makes the position of a group the
  // same on all processes. count_rows relies on that when it sums over them.
  std::sort(groups.begin(), groups.end(), [](const Group& a, const Group& b) {
    return a.size != b.size ? a.size < b.size : a.first < b.first;
  });
  return groups;
}

template <class I>
int32_t find_order(Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  Shown<I>& shown = solver.shown;
  Array<int64_t> first;
  int32_t error = find_for_all(
      solver,
      [&] {
        // A copy, since solver.order itself has to stay on process 0.
        shown.order = solver.order.rows;
        first = solver.order.first;
        return roz::kDone;
      },
      shown.order, first);
  if (error != roz::kDone) return error;
  return together(solver, [&] {
    shown.place = roz::inverse(shown.order);
    shown.columns.clear();
    // Pairs of the first and the last column, for each process and then for the shared columns.
    // Bounds of 0, 4, 9, 12 on two processes become 0, 3, 4, 8, 9, 11. An empty range has its last
    // column just before its first.
    for (int p = 0; p <= all.size(); ++p) {
      shown.columns.push_back(I(first[p]));
      shown.columns.push_back(I(first[p + 1]) - 1);
    }
    return roz::kDone;
  });
}
template <class I>
void show_order(Shown<I>& shown, roz::Context<I>& c) {
  c.perm = shown.order.data();
  c.iperm = shown.place.data();
  // This counts the processes only; the pair of the shared columns stands behind theirs.
  c.n_sn_ranges = I(c.nranks);
  c.sn_ranges = shown.columns.data();
}

// `sizes` needs room for twice as many elements as there are processes: one for each process, then
// one for each group of sharing_groups. Halving p processes down to single ones gives p - 1
// groups, so the second half suffices.
template <class I>
int32_t count_rows(Solver<I>& solver, I* sizes) {
  const Communicator& all = solver.everybody();
  const int32_t error = together(solver, [&] {
    const Array<Group> groups = sharing_groups(all.size());
    std::fill_n(sizes, 2 * all.size(), I(0));
    sizes[all.rank()] = I(solver.plan.columns);
    for (const Front<I>& front : solver.plan.fronts) {
      const Team& team = solver.teams[front.team];
      const auto group = std::find(groups.begin(), groups.end(), team.group);
      // Only the first process of a team adds the front, or the sum over all processes would count
      // it once for each member.
      if (team.all.first()) sizes[all.size() + (group - groups.begin())] += I(front.tiling.own);
    }
    return roz::kDone;
  });
  if (error == roz::kDone) all.sum(sizes, 2 * all.size());
  return error;
}

template <class I>
int32_t find_tree(Solver<I>& solver) {
  return together(solver, [&] {
    Shown<I>& shown = solver.shown;
    // Each process computes the tree for itself: the graph and the order are already the same
    // everywhere, so nothing has to be sent.
    shown.parent = elimination_tree(shown.graph, shown.order, shown.place);
    return roz::kDone;
  });
}
template <class I>
void show_tree(Shown<I>& shown, roz::Context<I>& c) {
  c.parent = shown.parent.data();
}

template <class I>
int32_t find_counts(Solver<I>& solver) {
  return together(solver, [&] {
    Shown<I>& shown = solver.shown;
    Array<I> in_row(shown.order.size());
    shown.count.assign(shown.order.size(), I(0));
    count_entries(shown.graph, 0, shown.order.data(), shown.place.data(), shown.parent.data(),
                  in_row.data(), shown.count.data());
    return roz::kDone;
  });
}
template <class I>
void show_counts(Shown<I>& shown, roz::Context<I>& c) {
  c.col_count = shown.count.data();
}

// This process's rows and then those that are shared, with all their columns.
template <class I>
int32_t find_columns(Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  Shown<I>& shown = solver.shown;
  Array<I> columns;
  int32_t error = find_for_all(
      solver,
      [&] {
        // Process 0 lists the columns of all rows in the order of elimination. Everybody gets the
        // whole list for a while and keeps only the rows it shows.
        const roz::Pattern<I> a = solver.pattern();
        for (const I place : shown.order) {
          if (!a.triangle) {
            // `place` is where a row stands after the move, but the caller's arrays are indexed by
            // the row that was moved there.
            const I row = solver.row_of.empty() ? place : solver.row_of[place];
            columns.insert(columns.end(), a.ja + a.begin(row), a.ja + a.end(row));
            continue;
          }
          const I* const neighbours = shown.graph.neighbour.data();
          const I *const begin = neighbours + shown.graph.start[place],
                         *const end = neighbours + shown.graph.start[place + 1];
          // The graph has no diagonal, so it is put in where it keeps the columns ascending: row 4
          // with the neighbours 1, 3 and 7 gives 1, 3, 4, 7. That is the one element more which
          // find_graph counts.
          const I* const after = std::lower_bound(begin, end, place);
          columns.insert(columns.end(), begin, after);
          columns.push_back(place);
          columns.insert(columns.end(), after, end);
        }
        return roz::kDone;
      },
      columns);
  if (error != roz::kDone) return error;
  return together(solver, [&] {
    shown.rows.clear();
    const I* from = columns.data();
    for (size_t k = 0; k < shown.order.size(); ++k) {
      // The length comes from whole_start, which is indexed by the place of a row, as shown.order
      // is. `from` has to advance past rows that are not kept as well, or the later ones would be
      // read from the wrong position.
      const I row = shown.order[k], length = shown.whole_start[row + 1] - shown.whole_start[row];
      const auto within = [&](int range) {
        return I(k) >= shown.columns[2 * range] && I(k) <= shown.columns[2 * range + 1];
      };
      if (within(all.rank()) || within(all.size())) {
        shown.rows.insert(shown.rows.end(), from, from + length);
      }
      from += length;
    }
    return roz::kDone;
  });
}
template <class I>
void show_columns(Shown<I>& shown, roz::Context<I>& c) {
  c.full_ja = shown.rows.data();
}

template <class I>
int32_t find_structure(Solver<I>& solver) {
  return together(solver, [&] {
    Shown<I>& shown = solver.shown;
    const int64_t n = solver.context.order;
    Array<I> begin;
    for (int64_t j = 0; j < n; ++j) {
      // A column joins the supernode before it if it is the parent of the previous column and has
      // exactly one entry less. Counts of 4, 3, 2 along a chain of parents make one supernode; in
      // 4, 4 the second column starts a new one.
      const bool goes_on =
          j > 0 && shown.parent[j - 1] == j && shown.count[j - 1] == shown.count[j] + 1;
      if (!goes_on) begin.push_back(I(j));
    }
    begin.push_back(I(n));
    roz::Structure<I>& f = shown.structure = {};
    f.n = n;
    f.perm = shown.order;
    f.iperm = shown.place;
    find_rows(shown.graph, begin, {}, f);
    shown.supernode.resize(n);
    for (int64_t s = 0; s < f.nsuper; ++s) {
      // xsuper counts columns from 1, and so do the supernode numbers shown. With xsuper = 1, 4, 6
      // the elements 0 to 2 become 1, and 3 and 4 become 2.
      std::fill(&shown.supernode[f.xsuper[s] - 1], &shown.supernode[0] + f.xsuper[s + 1] - 1,
                I(s + 1));
    }
    if (solver.type->triangle) f.xunz.clear();  // there is no U to show
    return roz::kDone;
  });
}
template <class I>
void show_structure(Shown<I>& shown, roz::Context<I>& c) {
  roz::Structure<I>& f = shown.structure;
  c.nsuper = I(f.nsuper);
  c.sn_start = f.xsuper.data();
  c.sn_of_col = shown.supernode.data();
  c.l_ptr = f.xlnz.data();
  c.u_ptr = f.xunz.empty() ? nullptr : f.xunz.data();
  c.row_index_start = f.xlindx.data();
  c.row_index = f.lindx.data();
}

template <class I>
int32_t find_updates(Solver<I>& solver) {
  return together(solver, [&] {
    roz::find_updates(solver.shown.structure);
    return roz::kDone;
  });
}
template <class I>
void show_updates(Shown<I>& shown, roz::Context<I>& c) {
  c.nmod = shown.structure.nupd.data();
}

// Runs a step if those before it have left what it needs. What one has found stays where it is, so
// that several contexts can show it.
template <class I>
int32_t run(roz::Context<I>* c, std::initializer_list<Finding> needed, Finding finding,
            int32_t (*find)(Solver<I>&), void (*show)(Shown<I>&, roz::Context<I>&)) {
  return run_step<I>(c, [&](Solver<I>& solver) -> int32_t {
    bool* const found = solver.shown.found;
    for (const Finding one : needed) {
      if (!found[one]) return roz::kBadInput;
    }
    // A step found earlier is not repeated, but its results are still shown, since this context
    // may not have the pointers yet. The flag is set only after success, so a step that failed can
    // be called again.
    const int32_t error = found[finding] ? int32_t(roz::kDone) : find(solver);
    if (error != roz::kDone) return error;
    found[finding] = true;
    show(solver.shown, solver.context);
    return error;
  });
}

}  // namespace
}  // namespace dod::cpds

// The trailing arguments are the findings that must be there already. Naming the direct ones is
// enough: counts ask for the tree, and the tree could not be found without the graph and the
// order.
#define STEP(p, I, Context, step, finding, what, ...)                         \
  int32_t dod_cpds_##p##step(Context* c) {                                    \
    using namespace dod::cpds;                                                \
    return run<I>(c, {__VA_ARGS__}, finding, find_##what<I>, show_##what<I>); \
  }
// The order is written out because it also fills `sizes`. The counting is a step of its own that
// runs at each call, even when the order was found before.
#define EXPORT(p, I, Context)                                                          \
  STEP(p, I, Context, create_pattern_for_metis_omp, kGraph, graph)                     \
  int32_t dod_cpds_##p##my_metis_omp(Context* c, I* sizes) {                           \
    using namespace dod::cpds;                                                         \
    const int32_t error = run<I>(c, {}, kOrder, find_order<I>, show_order<I>);         \
    if (error != dod::roz::kDone) return error;                                        \
    return run_step<I>(c, [=](auto& solver) { return count_rows<I>(solver, sizes); }); \
  }                                                                                    \
  STEP(p, I, Context, parent_omp, kTree, tree, kGraph, kOrder)                         \
  STEP(p, I, Context, nnz_count_omp, kCounts, counts, kTree)                           \
  STEP(p, I, Context, create_full_ja_omp, kColumns, columns, kGraph, kOrder)           \
  STEP(p, I, Context, symfct_omp, kStructure, structure, kCounts)                      \
  STEP(p, I, Context, nmod_omp, kUpdates, updates, kStructure)
DOD_ROZ_FOR_EACH_COPY(EXPORT)
