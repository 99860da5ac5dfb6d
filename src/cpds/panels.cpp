// Factorizations and solves by panels, whose callers bring the arrays of a factor. The solver
// behind the context does all of it with its own.
#include <dod/cpds_panels.h>

#include <algorithm>
#include <array>
#include <numeric>

#include "src/cpds/solver.hpp"

namespace dod::cpds {
namespace {

// ---- Words that go with the rows, such as their pivots

// Brings a word for each row from those who eliminate it to process 0, in the factor's order.
// `words` has them as Factor::ipiv does.
template <class I>
int32_t collect(Solver<I>& solver, const I* words, I* result) {
  // Each process packs the words of its own subtree columns, then those of the fronts whose group
  // it leads. This is the order in which Planner lists a process's rows, so the two must change
  // together.
  const Communicator& all = solver.everybody();
  const Plan<I>& plan = solver.plan;
  // Outside process 0, n is 0: the rooms for whole vectors stay empty there, the last loop does
  // nothing, and `result` is never written.
  const int64_t size = sizeof(I), n = all.first() ? solver.context.order : 0,
                kept = solver.context.bytes_now;
  // The extra `highest` words are for a process that doesn't lead a front's group: it still needs
  // a place for the front's words while they are summed. No front has more rows than that.
  Buffer<char> own, room, by_column;
  const int32_t error = provide(
      solver,
      {{&own, (plan.rows.own + plan.highest) * size}, {&room, n * size}, {&by_column, n * size}});
  if (error != roz::kDone) return error;
  I* const rows = reinterpret_cast<I*>(own.get());
  I* next = std::copy_n(words, plan.columns, rows);
  for (const Front<I>& front : plan.fronts) {
    const Tiling& tiling = front.tiling;
    const Communicator& group = solver.teams[front.team].all;
    // Who has a tile of the diagonal knows about its rows.
    std::fill_n(next, tiling.own, I(0));
    // Other processes of the group may have rows of tile k too, but only the one with both its row
    // and its column has the diagonal tile, and so the words that count.
    for (int64_t k = 0; k < tiling.own_count(); ++k) {
      if (!front.holding.has_row(k) || !front.holding.has_column(k)) continue;
      const int64_t start = tiling.start(k);
      std::copy_n(words + plan.own.n + front.rows + start, tiling[k].length, next + start);
    }
    // With zeros everywhere else, the sum is just the word from the diagonal tile. The first
    // process then moves on and keeps it, while the others use the same place again for the next
    // front.
    group.sum(next, tiling.own, 0);
    if (group.first()) next += tiling.own;
  }
  const Matrix<I> columns{reinterpret_cast<I*>(by_column.get()), n, 1, n};
  plan.rows.collect(all, rows, reinterpret_cast<I*>(room.get()), columns, on_threads);
  // The words now lie by row number, and this puts them in the order of elimination: if order.rows
  // begins with 2, result[0] is the word of row 2.
  for (int64_t k = 0; k < n; ++k) result[k] = columns(solver.order.rows[k], 0);
  solver.context.bytes_now = kept;
  return error;
}

// Columns stay where they are in each supernode and each tile of a front.
template <class I>
int32_t collect_columns(Solver<I>& solver, I* result) {
  const Plan<I>& plan = solver.plan;
  Buffer<char> room;
  const int64_t kept = solver.context.bytes_now;
  int32_t error = provide(solver, {{&room, (plan.own.n + plan.front_rows) * int64_t(sizeof(I))}});
  if (error != roz::kDone) return error;
  I* const words = reinterpret_cast<I*>(room.get());
  // Numbers begin again at 1 in each supernode: with xsuper = {1, 4, 6} the words are 1 2 3 1 2.
  for (int64_t s = 0; s < plan.own.nsuper; ++s) {
    std::iota(words + plan.own.xsuper[s] - 1, words + plan.own.xsuper[s + 1] - 1, I(1));
  }
  for (const Front<I>& front : plan.fronts) {
    I* const rows = words + plan.own.n + front.rows;
    // Row kTile - 1 gets kTile, and row kTile gets 1 again. All processes of the group write
    // these, but collect() takes each from the owner of the diagonal tile.
    for (int64_t i = 0; i < front.tiling.own; ++i) rows[i] = I(i % kTile + 1);
  }
  error = collect(solver, words, result);
  solver.context.bytes_now = kept;
  return error;
}

// The first row, from 1, at which a matrix turned out not to be positive definite, or an error.
template <class I>
int64_t find_spoiled_row(Solver<I>& solver, const I* marks) {
  const Communicator& all = solver.everybody();
  Buffer<char> room;
  const int64_t kept = solver.context.bytes_now, n = all.first() ? solver.context.order : 0;
  int32_t error = provide(solver, {{&room, n * int64_t(sizeof(I))}});
  if (error != roz::kDone) return error;
  const I* const places = reinterpret_cast<I*>(room.get());
  error = collect(solver, marks, reinterpret_cast<I*>(room.get()));
  solver.context.bytes_now = kept;
  if (error != roz::kDone) return error;
  int64_t row = 0;
  // The search leaves out the last row, so if no earlier one has a mark, the answer is the last
  // and the index stays in range. order.rows turns the place in the factor into the caller's row
  // number.
  if (all.first()) row = solver.order.rows[std::find(places, places + n - 1, I(1)) - places] + 1;
  // Only process 0 has the marks, but everybody must return the same row.
  all.broadcast(&row, 1);
  return row;
}

// ---- The functions

// What a factorization reads, and where it leaves what it has found.
template <class T, class I>
struct Arguments {
  const T* values;
  const I *msglvl, *one_by_one, *mnum;
  I *replaced, *positive, *negative, *row_pivots, *column_pivots;
};

// Returns 0 when all went well, a row from 1 when the matrix is not positive definite, or else an
// error.
template <class T, class I>
int64_t factorize_with(Solver<I>& solver, const Arguments<T, I>& a) {
  const roz::Context<I>& c = solver.context;
  int32_t error = take_values<T>(solver);
  if (error == roz::kDone) error = factorize<T>(solver);
  // Copied before errors are looked at, so a factorization that fails reports its counts too.
  // Other processes keep the zeros from factorize_in().
  if (solver.everybody().first()) {
    *a.replaced = c.vazav[roz::kReplaced];
    *a.positive = c.vazav[roz::kPositive];
    *a.negative = c.vazav[roz::kNegative];
  }
  const I* const pivots = solver.factors[c.matrix_index].pivots();
  // This must come before the general check, which would return the bare error and lose the row.
  if (error == roz::kNotDefinite) return find_spoiled_row(solver, pivots);
  if (error != roz::kDone || solver.type->factorization == roz::Factorization::kCholesky) {
    return error;
  }
  error = collect(solver, pivots, a.row_pivots);
  // A matrix given as one triangle has no column pivots to report, and `column_pivots` stays as it
  // was.
  if (error == roz::kDone && !solver.type->triangle) {
    error = collect_columns(solver, a.column_pivots);
  }
  return error;
}

constexpr int kFailed = -2;  // stands for every error

// Writes the counts and the error before it looks at the context, so these pointers must be valid
// even when `given` is null. The error stays kFailed unless the factorization comes to a result of
// 0 or more.
template <class T, class I>
void factorize_in(roz::Context<I>* given, const Arguments<T, I>& a, I* error) {
  *a.replaced = *a.positive = *a.negative = 0;
  *error = kFailed;
  if (!given) return;
  // The settings belong to this call: the context is copied, and its vazav replaced, so that the
  // caller's stays as it is. Of the copy, only matrix_index goes back.
  std::array<I, 64> settings{};
  settings[roz::kPivoting] = *a.one_by_one != 0 ? 2 : 0;
  roz::Context<I> c = *given;
  c.vazav = settings.data();
  c.a_values = const_cast<T*>(a.values);
  c.msglvl = *a.msglvl;
  // Callers count matrices from 1, the context from 0.
  c.matrix_index = *a.mnum - 1;
  run_factorization<T, I>(&c, [&](Solver<I>& solver) {
    const int64_t result = factorize_with(solver, a);
    if (result >= 0) *error = I(result);
    given->matrix_index = c.matrix_index;  // with which solves go on
    return roz::kDone;
  });
}

// Returns what it also stores in `error`: 0 or kFailed. The context is only read, and matrix_index
// in it says which factor to use.
template <class T, class I>
I solve_in(const roz::Context<I>* given, I nrhs, I phase, I transposed, T* rhs, I* error) {
  if (!given) return *error = kFailed;
  std::array<I, 64> settings{};
  // The two numberings are crossed: 1 becomes 2, 2 becomes 1, and anything else means 0.
  settings[roz::kOperation] = transposed == 1 ? 2 : transposed == 2 ? 1 : 0;
  roz::Context<I> c = *given;
  c.vazav = settings.data();
  c.nrhs = nrhs;
  c.solve_part = phase;
  c.rhs = rhs;
  const int32_t result = run_step_with<T, I>(&c, [&](Solver<I>& solver) {
    // A phase outside 0 to 3 solves nothing and is no error: phase 4 gives 0 if the step itself
    // succeeds.
    return phase < 0 || phase > 3 ? int32_t(roz::kDone) : solve_inside<T, I>(solver);
  });
  // A negative nrhs is reported as failed whatever the step returned; zero is allowed.
  return *error = result == roz::kDone && nrhs >= 0 ? 0 : kFailed;
}

}  // namespace
}  // namespace dod::cpds

// Must follow the order of the members of Arguments. Many of them have the same type, so the
// compiler would not notice two that were swapped.
#define ARGUMENTS \
  { values, msglvl, one_by_one, mnum, replaced, positive, negative, row_pivots, column_pivots }
// The vbsr functions take some more parameters, which they ignore, and do the same as those
// without. Solves without nrhs in their name have one right-hand side.
#define EXPORT(p, I, Context, kind, T, R)                                                  \
  void dod_roz_##p##blkl_czazive_##kind(DOD_CPDS_FACTORIZE_PARAMETERS(I, T, Context)) {    \
    dod::cpds::factorize_in<T, I>(context, ARGUMENTS, error);                              \
  }                                                                                        \
  void dod_roz_##p##blkl_czazive_vbsr_##kind(DOD_CPDS_FACTORIZE_PARAMETERS(I, T, Context), \
                                             DOD_ROZ_UNREAD_5) {                           \
    dod::cpds::factorize_in<T, I>(context, ARGUMENTS, error);                              \
  }                                                                                        \
  I dod_roz_##p##slv_omp_##kind(DOD_CPDS_SOLVE_ONE_PARAMETERS(I, T, Context)) {            \
    return dod::cpds::solve_in<T, I>(context, 1, *phase, *transposed, rhs, error);         \
  }                                                                                        \
  I dod_roz_##p##slv_omp_vbsr_##kind(DOD_CPDS_SOLVE_ONE_PARAMETERS(I, T, Context),         \
                                     DOD_ROZ_UNREAD_3) {                                   \
    return dod::cpds::solve_in<T, I>(context, 1, *phase, *transposed, rhs, error);         \
  }                                                                                        \
  I dod_roz_##p##slv_omp_nrhs_##kind(DOD_CPDS_SOLVE_PARAMETERS(I, T, Context)) {           \
    return dod::cpds::solve_in<T, I>(context, *nrhs, *phase, *transposed, rhs, error);     \
  }                                                                                        \
  I dod_roz_##p##slv_omp_nrhs_vbsr_##kind(DOD_CPDS_SOLVE_PARAMETERS(I, T, Context),        \
                                          DOD_ROZ_UNREAD_3) {                              \
    return dod::cpds::solve_in<T, I>(context, *nrhs, *phase, *transposed, rhs, error);     \
  }
DOD_ROZ_FOR_EACH(EXPORT)
