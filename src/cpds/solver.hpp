// A distributed solver as its steps and the exported functions see it. Every process has one.
//
// All processes take the same steps. What can fail, such as getting memory, stands in steps without
// messages (`together`, `provide`), after which all know the worst error; nobody leaves while
// others wait for messages.
#pragma once

#include <dod/cpds.h>

#include <cstdio>
#include <memory>
#include <numeric>
#include <optional>

#include "core/cpds/distribution.hpp"
#include "core/roz/entry_map.hpp"
#include "src/roz/needs.hpp"
#include "src/roz/sides.hpp"
#include "src/roz/solver.hpp"
#include "src/service/team.hpp"

namespace dod::cpds {

using roz::Error;

// Elements of the caller's settings that only this solver has, and what the first one says: process
// 0 has everything, or each process some rows. Then the solution goes to process 0, to those who
// have its rows, or all of it to everybody.
enum Setting { kPlaces = 39, kFirstRow = 40, kLastRow = 41 };
enum Places { kOnFirst, kToFirst, kToOwners, kToAll };

// ---- What the analysis finds

// A supernode that a group of processes shares.
template <class I>
struct Front {
  int team;  // among the solver's
  Tiling tiling;
  Holding holding;
  Array<Child> children;
  int64_t parent = -1;  // the front that takes its Schur complement; -1 for none

  // This process's values of the matrix in the factor: their numbers among its values, and their
  // places, from 1, negative where they come from the other triangle.
  Array<I> entry;
  Array<int64_t> position;
  // How many values each process of the group gets from this one, and gives it, when the Schur
  // complements of the children come here.
  Array<int64_t> sent, received;

  // Where its parts begin: the factor, the Schur complement, and its rows in vectors.
  int64_t factor = 0, schur = 0, rows = 0;
};

// The Schur complement of one of this process's subtrees.
struct Border {
  int64_t column;   // where its copies of the rows above begin in `own`
  int64_t rows;     // how many there are
  Holding holding;  // behind the value with which that column begins
};

template <class I>
struct Plan {
  // This process's subtrees. Behind their columns stand, for each of them, copies of the rows above
  // that it changes.
  roz::Structure<I> own;
  roz::EntryMap<I> entries;
  int64_t columns = 0, supernodes = 0;    // without the copies
  std::optional<roz::Division> division;  // for solves; none without subtrees
  Array<Border> borders;

  Array<Front<I>> fronts;  // of its groups, as they are eliminated
  int64_t factor_values = 0, schur_values = 0, front_rows = 0;  // of all of them
  int64_t highest = 0;                                          // rows of a front
  int64_t schur = -1;     // the front of marked rows, which have a Schur complement; -1 for none
  int64_t exchanged = 0;  // values for one, to and fro

  // The rows of this process: those of its subtrees, then the own ones of the fronts whose group it
  // leads. And the values of the matrix that it gets.
  Shares<I> rows, values;
};

// The rows as they are eliminated: those of each process's subtrees follow each other, and `first`
// says where; then come the shared ones.
template <class I>
struct Order {
  Array<I> rows;
  Array<int64_t> first;
};

// What callers have asked to see of the analysis, step by step. Contexts show it.
enum Finding { kGraph, kOrder, kTree, kCounts, kColumns, kStructure, kUpdates, kFindings };
template <class I>
struct Shown {
  bool found[kFindings] = {};
  roz::Graph<I> graph;             // of all rows
  Array<I> start, whole_start;     // where they begin there, and in the matrix
  Array<I> first_row, own_start;   // of each process; and where its rows begin
  Array<I> order, place, columns;  // the last: the first and last place of each process
  Array<I> parent, count, supernode;
  Array<I> rows;  // the columns of this process's rows
  roz::Structure<I> structure;
};

// ---- The solver

// Where a process's part of a factor lies if it is not in memory.
struct FactorFiles {
  roz::PanelStore subtrees;
  TemporaryFile fronts;
};

template <class I>
struct Factor : roz::FactorState {
  Buffer<char> l, u;    // of the subtrees, unless they lie in a file
  Buffer<char> fronts;  // as front_columns.hpp shows them; for LU, U's rows behind them
  Buffer<char> ipiv;    // of the subtrees, then for each row of the fronts; positive definite
                        // matrices have 0, and 1 where they turned out not to be that
  std::unique_ptr<FactorFiles> files;
  int64_t bytes = 0;  // of what depends on the files

  // On process 0: the matrix of which it is made, scaled, in the caller's order, and its largest
  // value. All know whether it is there, and whether its scaling is a balanced one.
  bool has_values = false;
  Buffer<char> values;
  double largest = 0;
  int64_t begins_balanced = 0;

  // Whether all solves go to process 0, which has another factor for them: postponed.hpp says why.
  bool on_first = false;
  std::unique_ptr<roz::Solver<I>> postponed;

  I* pivots() const { return reinterpret_cast<I*>(ipiv.get()); }
};

template <class I>
struct Solver final : roz::AnySolver {
  roz::Context<I> context{};

  int64_t communicator = -1;     // the number of the program's one
  Array<Team> teams;             // all processes, then this one's half, and so on, without
                                 // later single ones
  Array<Message> messages;       // for two with every process
  Array<int64_t> memory_report;  // for `provide`

  // On process 0: the pattern of the matrix, from 0, and the scaling with which a factorization
  // begins.
  Array<I> ia, ja;
  roz::Columns<I> columns;
  roz::Scaling scaling;
  Array<I> row_of;     // the row that stands on each column's diagonal, where rows have moved
  Array<char> marked;  // 1 for the rows that the caller has marked; empty without any
  Order<I> order;

  Plan<I> plan;
  Shown<I> shown;
  Array<Factor<I>> factors;
  Buffer<char> schur;  // of the fronts, kept from one factorization to the next

  const Communicator& everybody() const { return teams[0].all; }
  roz::Pattern<I> pattern() const {
    return {int64_t(ia.size()) - 1, ia.data(), ja.data(), 0, type->triangle};
  }
  roz::Kind kind(int64_t pivoting) const { return type->kind(pivoting); }
  int triangles() const { return type->triangle ? 1 : 2; }  // that a front has
};

// Calls work(T()) with the type of a solver's elements.
template <class I, class Work>
auto with_element(const Solver<I>& solver, const Work& work) {
  if (solver.type->complex) {
    return solver.single ? work(std::complex<float>()) : work(std::complex<double>());
  }
  return solver.single ? work(float()) : work(double());
}

template <class I>
Solver<I>& solver_of(const roz::Context<I>& c) {
  return static_cast<Solver<I>&>(*static_cast<roz::AnySolver*>(c.solver));
}

// Whether all processes have what a step needs that a caller runs on the solver's context. Compiled
// in solve_steps.cpp for both widths of integers.
template <class I>
int32_t check(roz::Step step, const Solver<I>& solver);

// Lets a solver work on a context that a caller gives to a step. What it knows of itself stays.
template <class I>
class Lent {
 public:
  Lent(Solver<I>& solver, roz::Context<I>& given)
      : own_(solver.context), given_(given), before_(solver.context) {
    own_ = given_;
    keep(before_, own_);
  }
  ~Lent() {
    const roz::Context<I> after = own_;
    own_ = before_;
    keep(after, own_);
    given_ = after;  // in the end, since both may be the same
  }
  Lent(const Lent&) = delete;

 private:
  static void keep(const roz::Context<I>& from, roz::Context<I>& to) {
    to.order = from.order;
    to.bytes_now = from.bytes_now;
    to.bytes_peak = from.bytes_peak;
    to.comm = from.comm;
    to.rank = from.rank;
    to.nranks = from.nranks;
  }

  roz::Context<I>&own_, &given_;
  const roz::Context<I> before_;
};

// Runs a step on a caller's context. It is an error if that has no such solver.
template <class I, class Step>
int32_t run_step(roz::Context<I>* c, const Step& step) {
  Solver<I>* const solver = c ? roz::solver_at<Solver<I>>(c->solver) : nullptr;
  if (!solver) return roz::kBadInput;
  const Lent<I> lent(*solver, *c);
  return step(*solver);
}
// The same for one that works with such elements.
template <class T, class I, class Step>
int32_t run_step_with(roz::Context<I>* c, const Step& step) {
  return run_step<I>(c, [&](Solver<I>& solver) {
    return solver.template has_elements<T>() ? step(solver) : int32_t(roz::kBadInput);
  });
}

// The same for a factorization of the factor that the context names. The solver's own shows it
// then.
template <class T, class I, class Step>
int32_t run_factorization(roz::Context<I>* c, const Step& step) {
  const int32_t error = run_step_with<T, I>(c, [&](Solver<I>& solver) {
    const int32_t error = check(roz::Step::kFactorize, solver);
    return error == roz::kDone ? step(solver) : error;
  });
  if (error != roz::kBadInput) solver_of<I>(*c).context.matrix_index = c->matrix_index;
  return error;
}

// ---- Steps that may fail

// Runs a step of this process that sends nothing and returns an error. All processes return the
// worst one.
template <class Step>
int32_t together(const Communicator& all, const Step& step) {
  int32_t error = roz::kNoMemory;
  try {
    error = step();
  } catch (const std::bad_alloc&) {
  }
  return all.least(error);
}

// Says which processes could not have memory, and what they have.
template <class I>
int32_t report_memory(Solver<I>& solver, int64_t bytes, bool failed) {
  const Communicator& all = solver.everybody();
  roz::Context<I>& c = solver.context;
  Array<int64_t>& report = solver.memory_report;
  std::fill(report.begin(), report.end(), 0);
  int64_t* const own = &report[3 * all.rank()];
  own[0] = failed;
  own[1] = bytes;
  own[2] = c.bytes_now;
  all.sum(report.data(), int64_t(report.size()));
  bool somebody = false;
  for (int p = 0; p < all.size(); ++p) {
    const int64_t* const of = &report[3 * p];
    if (of[0] == 0) continue;
    somebody = true;
    if (!all.first() || c.msglvl == 0) continue;
    std::printf(
        "RANK #%3d failed to allocate %4.4f Gb (%lld). Memory already "
        "allocated %4.4f Gb\n",
        p, double(of[1]) * 0x1p-30, static_cast<long long>(of[1]), double(of[2]) * 0x1p-30);
  }
  return somebody ? roz::kNoMemory : roz::kDone;
}

// The same as above, and says who had no memory; how much was wanted, METIS keeps to itself.
template <class I, class Step>
int32_t together(Solver<I>& solver, const Step& step) {
  int64_t wanted = 0;
  int32_t own = roz::kNoMemory;
  const int32_t error = together(solver.everybody(), [&] {
    try {
      return own = step();
    } catch (const roz::OutOfMemory& short_of) {
      wanted = short_of.bytes;
      throw;
    }
  });
  if (error == roz::kNoMemory) report_memory(solver, wanted, own == roz::kNoMemory);
  return error;
}

// Gives everybody what process 0 has in some arrays.
template <class I, class... Arrays>
int32_t share(Solver<I>& solver, Arrays&... arrays) {
  const Communicator& all = solver.everybody();
  int64_t size[] = {int64_t(arrays.size())...};
  all.broadcast(size, sizeof...(arrays));
  const int32_t error = together(solver, [&] {
    const int64_t* next = size;
    (arrays.resize(*next++), ...);
    return roz::kDone;
  });
  if (error == roz::kDone) (all.broadcast(arrays.data(), int64_t(arrays.size())), ...);
  return error;
}

// Tells process 0 which elements every process has.
template <class I, class J>
int32_t gather_shares(Solver<I>& solver, Array<J>& own, Shares<J>& shares) {
  const Communicator& all = solver.everybody();
  shares.own = int64_t(own.size());
  int32_t error = together(solver, [&] {
    shares.start.assign(all.size() + 1, 0);
    shares.messages.resize(all.size());
    return roz::kDone;
  });
  if (error != roz::kDone) return error;
  shares.start[all.rank() + 1] = shares.own;
  all.sum(shares.start.data(), all.size() + 1);
  std::partial_sum(shares.start.begin(), shares.start.end(), shares.start.begin());
  error = together(solver, [&] {
    if (all.first()) shares.index.resize(shares.start.back());
    return roz::kDone;
  });
  if (error != roz::kDone) return error;
  if (!all.first()) {
    all.exchange(sent_to(0, own.data(), shares.own));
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

// A buffer that needs so many bytes, unless it has them already.
struct Wanted {
  Buffer<char>* buffer;
  int64_t bytes;
};

// Gives every process the memory that it wants or, where that is short on one, an error to all.
template <class I>
int32_t provide(Solver<I>& solver, std::initializer_list<Wanted> wanted) {
  int64_t bytes = 0;
  uint64_t fresh = 0;
  bool failed = false;
  for (const Wanted& one : wanted) {
    fresh = 2 * fresh + !*one.buffer;
    if (*one.buffer || failed) continue;
    *one.buffer = allocate<char>(one.bytes + 1);
    failed = !*one.buffer;
    bytes += one.bytes;
  }
  if (const int32_t error = report_memory(solver, bytes, failed)) {
    for (const Wanted* one = wanted.end(); one-- != wanted.begin(); fresh /= 2) {
      if (fresh % 2 == 1) one->buffer->reset();
    }
    return error;
  }
  solver.context.bytes_now += bytes;
  solver.context.bytes_peak = std::max(solver.context.bytes_peak, solver.context.bytes_now);
  return roz::kDone;
}

// The threads of this process. They never call MPI, so that the processes of a node share its cores
// whatever the program has told MPI about threads.
int thread_count();
// The same for some work, unless one thread does it as fast.
inline int thread_count(Cost cost) { return cost.portions() < kLeastPortions ? 1 : thread_count(); }

// Goes through the elements of Shares on the threads of this process.
inline constexpr auto on_threads = [](int64_t n, const auto& work) {
  constexpr double kBytes = 24;  // two values and a number
  split(n, thread_count({.bytes = kBytes * double(n)}), [&](Slice some) { work(Range(some)); });
};

// ---- The steps, which all processes take together. They return the same error
// to all. Those with an element type are compiled for every one, all for both widths of integers.

// order.cpp: Leaves on process 0 the order in which the rows of its graph are eliminated.
template <class I>
int32_t order_rows(Solver<I>& solver, const roz::Graph<I>& graph, Array<I>& perm);

// analysis.cpp: Fills a new solver, which has its processes already.
template <class I>
int32_t analyse(const roz::Call<I>& call, Solver<I>& solver);

// factorize.cpp: The steps of a factorization, for the current factor of the solver's context.
// The first one takes the matrix that the context shows on process 0. The second one gives the
// Schur complement to the context's x, if the caller wants that.
template <class T, class I>
int32_t take_values(Solver<I>& solver);
template <class T, class I>
int32_t factorize(Solver<I>& solver);

// The right-hand sides and the solution on process 0, by the matrix's columns.
template <class I>
roz::Sides<I> sides_of(const Solver<I>& solver, int64_t matrix, Operation operation, int64_t step) {
  const roz::Scaling& scaling = solver.factors[matrix].scaling;
  return {{solver.row_of.empty() ? nullptr : solver.row_of.data(), scaling.of_rows()},
          {nullptr, scaling.of_columns()},
          operation,
          step};
}

// solve.cpp: Solves with columns that process 0 has in `b`; x gets the solution, and may be b.
struct Solve {
  int64_t matrix;  // the number of its factor
  Operation operation = Operation::kPlain;
  int part = 0;         // 0 for all, or one step: 1 forward, 2 diagonal, 3 backward
  bool scaled = false;  // the right-hand sides and the solution belong to the scaled matrix
  bool inside = false;  // and are in the order in which its rows are eliminated
};
template <class T, class I>
int32_t solve(Solver<I>& solver, const Solve& how, const Matrix<const T>& b, const Matrix<T>& x);

// solve_steps.cpp: Solves in place with the context's factor and what rhs has, or takes the step
// that it names.
template <class T, class I>
int32_t solve_inside(Solver<I>& solver);

// refine.cpp: The whole solve with the context's factor, as its settings ask for it, or only the
// refinement of solutions that x has already. It returns an error rather than a wrong solution.
template <class T, class I>
int32_t solve_wholly(Solver<I>& solver, const Matrix<const T>& b, const Matrix<T>& x,
                     bool has_solutions = false);
// Whether the context's factor finds a solution that is known, as src/roz/refine.hpp says, also
// with the transposed matrix.
template <class T, class I>
int32_t try_out(Solver<I>& solver);

}  // namespace dod::cpds
