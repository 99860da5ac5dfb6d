// The numerical factorization on a solver's context, and the Schur complement of the last rows.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>

#include "core/roz/assemble.hpp"
#include "core/roz/panel_solve.hpp"
#include "src/roz/changed_values.hpp"
#include "src/roz/factorize.hpp"
#include "src/roz/needs.hpp"
#include "src/roz/postpone.hpp"
#include "src/roz/schur_units.hpp"
#include "src/roz/solver.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

template <class I>
bool makes_schur(const Context<I>& c) {
  return wants_schur(c.vazav) && c.n_trailing > 0;
}

template <class T, class I, class Work>
int64_t each_schur_panel(const FactorizationTask<T, I>& task, const Work& work) {
  return with_panels(task, task.schur(), [&](const Supernodes<T, I>& f, Range some) {
    for (int64_t s = some.start; s < some.end(); ++s) work(f, s);
  });
}

// Gives the Schur complement to the caller: the whole of it in x or, of a symmetric one, the lower
// triangle's entries by rows. Returns an error as factorize does.
template <class T, class I>
int64_t give_schur(const Context<I>& c, const FactorizationTask<T, I>& task) {
  const int64_t order = c.n_trailing, first = c.n - order;
  if (c.schur_sparse_flag != 1) {
    if (!c.x) return 0;
    T* const x = static_cast<T*>(c.x);
    std::fill_n(x, order * order, T(0));
    return each_schur_panel(task, [&](const Supernodes<T, I>& f, int64_t s) {
      copy_schur(task.kind, f, s, first, order, x);
    });
  }
  const auto each = [&](auto&& entry) {
    return each_schur_panel(
        task, [&](const Supernodes<T, I>& f, int64_t s) { each_value(task.kind, f, s, entry); });
  };
  I* const start = c.schur_row_ptr;
  std::fill_n(start, order + 1, I(0));
  // While they are filled, the rows begin one place further on.
  const int64_t error = each([&](int64_t row, int64_t, T) {
    if (row + 2 - first <= order) ++start[row + 2 - first];
  });
  if (error != 0) return error;
  for (int64_t i = 1; i <= order; ++i) start[i] += start[i - 1];
  return each([&](int64_t row, int64_t column, T value) {
    const I place = start[row + 1 - first]++;
    c.schur_col_index[place] = I(column - first);
    static_cast<T*>(c.schur_values)[place] = value;
  });
}

// Calls change(factor, supernode) for those of the Schur complement, and stores them if they lie in
// a file. Returns an error as factorize does.
template <class T, class I, class Change>
int64_t change_schur(const FactorizationTask<T, I>& task, bool factored, const Change& change) {
  if (!task.store) return each_schur_panel(task, change);
  const StoredFactor<T, I> stored(task.factor, *task.store);
  Array<T> copy(stored.largest_copy());
  bool written = true;
  const int64_t error = each_schur_panel(task, [&](const Supernodes<T, I>& f, int64_t s) {
    change(f, s);
    const Panel<T, I> panel = f.panel(s);
    if (factored && task.kind.has_d()) stored.keep_pivots(s, panel);
    written = written && stored.write(s, panel, copy.data());
  });
  return error != kDone || written ? error : kNotStored;
}

// Calls work(block) for all that a supernode has of a Schur complement that begins with row
// `first`.
template <class T, class I, class Work>
void each_schur_block(const Supernodes<T, I>& f, int64_t s, int64_t first, const Work& work) {
  const Panel<T, I> panel = f.panel(s);
  const int64_t width = panel.l.columns, column = panel.first - first;
  work(SchurBlock<T>{panel.diagonal(), column, column});
  f.each_run(s, f.columns(s).length, [&](int64_t place, int64_t row, int64_t length) {
    work(SchurBlock<T>{panel.l.rows_of({place, length}), row - first, column});
    if (!panel.u.data) return;
    work(SchurBlock<T>{panel.u.rows_of({place - width, length}), row - first, column, true});
  });
}

// Factorizes the Schur complement, whose own values say what a small pivot is.
template <class T, class I>
FactorizationResult factorize_schur(const Context<I>& c, const FactorizationTask<T, I>& task) {
  const Solver<I>& solver = solver_of<I>(c);
  const int64_t first = c.n - c.n_trailing;
  SchurUnits units;
  if (task.kind.factorization != Factorization::kCholesky) {  // which compares no pivots
    units = {solver.pattern(), solver.columns, static_cast<const T*>(c.a_values), task.threads,
             solver.marked};
  }
  const bool moves = units.differ();
  if (moves) {
    const int64_t error = change_schur(task, false, [&](const Supernodes<T, I>& f, int64_t s) {
      each_schur_block(f, s, first, [&](const auto& block) { units.enter(block); });
    });
    if (error != kDone) return {error, {}};
  }
  Real<T> largest = 0;
  const int64_t error = each_schur_panel(task, [&](const Supernodes<T, I>& f, int64_t s) {
    each_value(task.kind, f, s,
               [&](int64_t, int64_t, T value) { largest = std::max(largest, std::abs(value)); });
  });
  if (error != kDone) return {error, {}};
  FactorizationTask<T, I> rest = task.rest();
  rest.least_pivot = Limits<Real<T>>::least_pivot(largest);
  FactorizationResult result = factorize(rest);
  if (result.error != kDone || !moves) return result;
  result.error = change_schur(task, true, [&](const Supernodes<T, I>& f, int64_t s) {
    const Panel<T, I> panel = f.panel(s);
    units.interchange(task.kind, {panel.first - first, panel.l.columns}, panel.ipiv);
    each_schur_block(f, s, first, [&](const auto& block) { units.leave(block); });
  });
  return result;
}

// Gives the marked rows' Schur complement to the caller and factorizes it, if he wants that, too.
// `pivots` are those of the other rows. Returns an error as factorize does.
template <class T, class I>
int64_t finish_schur(Context<I>& c, const FactorizationTask<T, I>& task, Pivots& pivots) {
  if (pivots.replaced > 0) return kNotSolved;  // nothing would correct it
  if (const int64_t error = give_schur<T, I>(c, task)) return error;
  if (c.vazav[kSchur] != 2) return kDone;
  c.schur_only = 1;
  const FactorizationResult result = factorize_schur<T, I>(c, task);
  pivots += result.pivots;
  return result.error;
}

// Room for the inverse of every diagonal block, which the context shows.
template <class T, class I>
bool provide_inverses(Context<I>& c) {
  const auto provide = [&](auto& block, int64_t count) {
    if (block) return true;
    block = allocate<std::remove_reference_t<decltype(block[0])>>(count);
    if (block) c.bytes_now += count * int64_t(sizeof(block[0]));
    c.bytes_peak = std::max(c.bytes_peak, c.bytes_now);
    return block != nullptr;
  };
  Factor<I>& factor = factor_of<I>(c);
  if (!provide(factor.inverse_start, c.n + 2)) return false;
  int64_t* const start = factor.inverse_start.get();
  start[0] = 0;
  for (int64_t s = 0; s < c.nsuper; ++s) {
    const int64_t width = c.sn_start[s + 1] - c.sn_start[s];
    start[s + 1] = start[s] + width * width;
  }
  if (!provide(factor.inverses, (start[c.nsuper] + 1) * int64_t(sizeof(T)))) return false;
  show_layout<I>(c);
  return true;
}

// Inverts the diagonal blocks as the factorization met them, of the supernodes before `end`, and
// takes the scaling away. Returns an error as factorize does.
template <class T, class I>
int64_t invert_diagonal_blocks(const Context<I>& c, const FactorizationTask<T, I>& task,
                               int64_t end) {
  const System system(task.kind, Operation::kPlain);
  const Scaling& scaling = factor_of<I>(c).scaling;
  const I *const columns = c.perm, *const rows = layout_of<I>(c).rows();
  const auto invert = [&](const Supernodes<T, I>& f, int64_t s) {
    const Panel<T, I> panel = f.panel(s);
    const int64_t width = panel.l.columns;
    const Matrix<T> x{static_cast<T*>(c.diag_store) + c.diag_offsets[s], width, width, width};
    std::fill_n(x.data, width * width, T(0));
    for (int64_t i = 0; i < width; ++i) x(i, i) = 1;
    solve_diagonal_forward(system, panel, x);
    if (task.kind.has_d()) solve_with_d(task.kind, panel, x);
    solve_diagonal_backward(system, panel, x);
    for (int64_t j = 0; j < width && !scaling.columns.empty(); ++j) {
      const int32_t of_row = scaling.of_rows()[rows[panel.first + j]];
      for (int64_t i = 0; i < width; ++i) {
        x(i, j) = times_power(x(i, j), scaling.of_columns()[columns[panel.first + i]] + of_row);
      }
    }
  };
  return with_panels(task, {0, end}, [&](const Supernodes<T, I>& f, Range some) {
    run_parts(some.length, task.threads, [&](int64_t i) { invert(f, some.start + i); });
  });
}

// Puts a factor with a layout of its own in the place of the current one.
template <class T, class I>
void take_factor(Context<I>& c, PostponedFactor<I>& postponed) {
  Factor<I>& factor = factor_of<I>(c);
  factor.changed = std::make_unique<Layout<I>>(std::move(postponed.layout));
  factor.division.reset();
  const Structure<I>& f = factor.changed->structure;
  const auto take = [&](Buffer<char>& from, int64_t values, Buffer<char>& to, int64_t& held) {
    const int64_t bytes = from ? values * int64_t(sizeof(T)) : 0;
    c.bytes_peak = std::max(c.bytes_peak, c.bytes_now += bytes);
    to = std::move(from);
    c.bytes_now -= std::exchange(held, bytes);
  };
  take(postponed.l, f.l_values(), factor.l, factor.l_bytes);
  take(postponed.u, f.u_values(), factor.u, factor.u_bytes);
  factor.store = std::move(postponed.store);
  factor.ipiv = std::move(postponed.ipiv);
  c.l_values_table[c.matrix_index] = factor.l.get();
  c.u_values_table[c.matrix_index] = factor.u.get();
  c.ipiv_table[c.matrix_index] = factor.ipiv.get();
  show_layout<I>(c);
}

// Tells a task where the current factor lies, and where its Schur complement begins.
template <class T, class I>
void take_layout(const Context<I>& c, FactorizationTask<T, I>& task) {
  const Layout<I>& layout = layout_of<I>(c);
  task.factor = supernodes<T, I>(c);
  task.updates = layout.structure.updates();
  task.entries = layout.entries.entries(static_cast<const T*>(c.a_values));
  task.schedule = layout.structure.schedule();
  task.store = factor_of<I>(c).store.get();
  task.eliminated = {0, makes_schur<I>(c) ? c.sn_of_col[c.n - c.n_trailing] - 1 : c.nsuper};
}

}  // namespace

template <class T, class I>
int32_t factorize_values(Context<I>& c, bool bounded) {
  FactorizationTask<T, I> task{};
  take_layout(c, task);
  task.kind = solver_of<I>(c).kind(c.vazav[kPivoting]);
  task.threads = std::min(int(c.nthreads), layout_of<I>(c).structure.most_threads);
  const Real<T> largest = Real<T>(factor_of<I>(c).largest);
  task.least_pivot = Limits<Real<T>>::least_pivot(largest);

  const bool inverts = kParts<T> == 1 && c.vazav[kInverses] == 1;
  if (inverts && !provide_inverses<T, I>(c)) return kNoMemory;

  if (c.msglvl == 1) {
    std::printf("Memory allocated on phase %3d \t%4.4lf MB\n", 22, double(c.bytes_now) * 0x1p-20);
  }
  Array<T> diagonal(task.kind.hermitian ? c.n : 0);
  if (!diagonal.empty()) task.matrix_diagonal = diagonal.data();
  c.schur_only = 0;
  Factor<I>& factor = factor_of<I>(c);
  Array<char> marks = std::exchange(factor.marks, {});
  const bool prints = c.msglvl != 0 && c.rank == 0;
  FactorizationResult result = factorize_changes(task, prints, marks, factor.outcome);
  // Rows whose blocks are inverted keep their places.
  const bool postpones = task.kind.factorization != Factorization::kCholesky && !inverts;
  PostponedFactor<I> postponed;
  if (result.error == 0 && postpones) {
    constexpr int64_t kFew = 100'000;  // values, which cost little time however small a factor is
    // The factor of a long chain is hardly larger than the matrix, and can need 16 times as much.
    constexpr int64_t kForEach = 32;
    const Layout<I>& layout = layout_of<I>(c);
    const Solver<I>& solver = solver_of<I>(c);
    const int64_t enough =
        std::max({kFew, kForEach * int64_t(solver.ja.size()), layout.structure.l_values()});
    result.error = postpone(task, factor.outcome.pivots, solver.pattern(), layout, largest,
                            bounded ? enough : INT64_MAX, postponed);
  }
  if (postponed.ipiv) {
    result.pivots = postponed.pivots;
    take_factor<T, I>(c, postponed);
    take_layout(c, task);
  } else if (result.error == 0 && result.pivots.replaced > 0 && !makes_schur<I>(c)) {
    task.least_pivot = Limits<Real<T>>::substitute_pivot(largest);
    result = factorize_changes(task, prints, marks, factor.outcome);
  }
  Pivots pivots = result.pivots;
  if (result.error == 0 && makes_schur<I>(c)) result.error = finish_schur(c, task, pivots);
  factor.trust = trust_in(pivots, task.kind, largest);
  if (inverts && result.error == 0) {
    const int64_t end = c.vazav[kSchur] == 2 ? int64_t(c.nsuper) : task.eliminated.end();
    result.error = invert_diagonal_blocks<T, I>(c, task, end);
  }
  const bool indefinite = result.error > 0;
  factor.outcome.spoiled_at = indefinite ? result.error : 0;
  c.vazav[kReplaced] = I(indefinite ? 1 : pivots.replaced);
  c.vazav[kPositive] = I(pivots.positive);
  c.vazav[kNegative] = I(pivots.negative);
  return indefinite ? int32_t(kNotDefinite) : int32_t(result.error);
}

#define INSTANTIATE(p, I, Context, kind, T, R) \
  template int32_t factorize_values<T, I>(Context&, bool);
DOD_ROZ_FOR_EACH(INSTANTIATE)

namespace {

// Phase 22 on a caller's context, with the values that it shows.
template <class T, class I>
int32_t factorize_in(Context<I>& c) try {
  Solver<I>* const solver = solver_at<Solver<I>>(c.solver);
  if (!solver || !solver->template has_elements<T>()) return kBadInput;
  if (const int32_t error = check<I>(Step::kFactorize, c, *solver)) return error;
  std::optional<ThreadLimit> limit;
  if (c.nthreads > 0) limit.emplace(int(c.nthreads));
  return factorize<I>({.mnum = I(c.matrix_index + 1),
                       .a = c.a_values,
                       .vazav = c.vazav,
                       .msglvl = c.msglvl,
                       .x = c.x},
                      *solver, &c == &solver->context ? nullptr : &c);
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I, Context, kind, T, R)                      \
  int32_t dod_roz_##p##roz_fct_omp_driver_##kind(Context* c) { \
    return dod::roz::factorize_in<T, I>(*c);                   \
  }
DOD_ROZ_FOR_EACH(EXPORT)
