// The numerical factorization: every process its subtrees by itself, then the fronts above with the
// others.
#include "src/roz/factorize.hpp"

#include "src/cpds/front_columns.hpp"
#include "src/cpds/fronts.hpp"
#include "src/cpds/units.hpp"
#include "src/roz/balance.hpp"
#include "src/roz/schur_units.hpp"

namespace dod::cpds {
namespace {

// Factor and Room do not depend on the type of the values, so they keep bytes, and whoever uses a
// buffer says what lies in it.
template <class T>
T* as_values(const Buffer<char>& buffer) {
  return reinterpret_cast<T*>(buffer.get());
}

// What a factorization needs beside the factor.
struct Room {
  // factorize() may run through the tree a second time without dealing the values again, so a run
  // must leave `values` as it found them.
  Buffer<char> values, dealt;  // of the matrix; those of all processes on process 0
  // Empty if the factor stays in memory: then the fronts take these from the factor's own panels.
  Buffer<char> borders;        // the Schur complements of subtrees that lie in a file
  // Reset by factorize_subtrees at the start of a run, so that a repeated run does not count the
  // pivots of the one before.
  Buffer<char> outcomes;       // the pivots of each supernode of the subtrees
  Buffer<char> diagonal;  // of a positive definite matrix: that of the subtrees, then a front's
  Buffer<char> work;
};

// Calls work(tile, row, column) for the tiles that a process has of the lower half of one of a
// Schur complement's triangles, with the place where each begins.
template <class T, class Work>
void each_tile(const Tiling& tiling, const Holding& held, T* values, const Work& work) {
  // Rows begin at tile t, so what lies above the diagonal is passed over. A diagonal tile comes
  // whole, and each_value cuts off its upper half.
  for (int64_t t = 0; t < tiling.count(); ++t) {
    if (!held.has_column(t)) continue;
    const Matrix<T> column = held.column(values, t);
    for (int64_t r = t; r < tiling.count(); ++r) {
      if (!held.has_row(r)) continue;
      const Range rows = tiling[r];
      work(column.rows_of({held.place(rows.start, t), rows.length}), rows.start, tiling.start(t));
    }
  }
}

// Calls value(row, column, value) for their values.
template <class T, class Value>
void each_value(const Tiling& tiling, const Holding& held, T* values, const Value& value) {
  each_tile(tiling, held, values, [&](const Matrix<T>& x, int64_t row, int64_t column) {
    for (int64_t i = 0; i < x.rows; ++i) {
      // Ends a row at the diagonal. In a diagonal tile with row = column = 4, i = 0 gives 1 value
      // and i = 2 gives 3. In a tile of 4 columns below it, with row = 8, min(4, 5) gives all 4
      // already in its first row.
      const int64_t end = std::min(x.columns, row + i + 1 - column);
      for (int64_t j = 0; j < end; ++j) value(row + i, column + j, x(i, j));
    }
  });
}

// One way through the tree, which can be repeated.
template <class T, class I>
class Factorizer {
 public:
  // Keeps references and pointers into the factor and the room, so both must have their buffers
  // before this is made and must not get others while it is in use. The diagonal is null unless
  // the matrix is positive definite.
  Factorizer(const Solver<I>& solver, const Factor<I>& factor, const Room& room, I pivoting)
      : solver_(solver),
        plan_(solver.plan),
        kind_(solver.kind(pivoting)),
        threads_(thread_count()),
        factor_(factor),
        room_(room),
        diagonal_(kind_.factorization == roz::Factorization::kCholesky ? as_values<T>(room.diagonal)
                                                                       : nullptr),
        columns_(plan_, factor),
        subtrees_(plan_.own.supernodes(as_values<T>(factor.l), as_values<T>(factor.u),
                                       factor.pivots())) {}

  // Both return the worst error of all processes, and report their pivots. The first one leaves the
  // Schur complement of marked rows to the second one if it is told to; there its own values say
  // what a small pivot is.
  int32_t run(Real<T> least_pivot, bool stops_at_schur, PivotReport& report) const {
    // The fronts take the subtrees' Schur complements from here. These are the factor's own panels
    // unless factorize_subtrees has to read them back from a file, when it points this at the room
    // for them.
    Supernodes borders = subtrees_;
    // A run may be repeated, and a failed one leaves a mark among the pivots, so they are cleared
    // each time.
    std::fill_n(factor_.pivots(), plan_.own.n + plan_.front_rows, I(0));
    // The Schur complement's front is only assembled in such a run. Its values are left out of the
    // total here, and factorize_schur counts them with a progress of its own.
    const int64_t left = stops_at_schur ? plan_.fronts[plan_.schur].holding.factor_values : 0;
    roz::Progress progress(plan_.own.l_values() + plan_.factor_values - left,
                           solver_.context.msglvl != 0 && solver_.context.rank == 0, kStage);
    // An error does not end the run here. The other processes work on the same fronts and would
    // wait for this one, so it goes through the loop with them, and the error is handed on until
    // agree() compares them all.
    int32_t error = factorize_subtrees(least_pivot, progress, borders, report);
    const int64_t count = int64_t(plan_.fronts.size());
    for (int64_t k = 0; k < count; ++k) {
      with_front(k, borders, [&](const FrontFactorizer<T, I>& front) { front.assemble(); });
      // This front now holds the complement itself, neither factorized nor stored. give_schur
      // reads it in this state, and factorize_schur goes on from it.
      if (stops_at_schur && k == plan_.schur) break;
      error = eliminate(k, least_pivot, error, progress, report);
      if (!store(plan_.fronts[k])) error = roz::kNotStored;
    }
    if (!progress.finish(error == roz::kDone)) error = roz::kStopped;
    return agree(error, report);
  }
  // Works on the front that run() has left assembled, in these steps: the blocks enter the units,
  // the front is factorized, the units follow its interchanges, the blocks leave the units, and
  // only then is the front stored. All processes must call it, even those that have no tile of it.
  int32_t factorize_schur(roz::SchurUnits& units, PivotReport& report) const {
    const Communicator& all = solver_.everybody();
    const Front<I>& front = plan_.fronts[plan_.schur];
    if (units.differ()) each_block(front, [&](const auto& block) { units.enter(block); });
    // The least of the negated values is the negated largest: from 3 and 7 come -3 and -7, the
    // least is -7, and the largest 7. It is taken after the blocks have entered the units, so that
    // it fits the values to be factorized, and all processes get the same limit for a pivot.
    const Real<T> largest = Real<T>(-all.least(-largest_of(front)));
    roz::Progress progress(front.holding.factor_values, false, kStage);
    const int32_t error = agree(eliminate(plan_.schur, roz::Limits<Real<T>>::least_pivot(largest),
                                          roz::kDone, progress, report),
                                report);
    if (error != roz::kDone) return error;
    // The interchanges have moved rows and columns, so the exponents must move with them before
    // the blocks can leave.
    if (units.differ()) {
      follow_pivots(front, units);
      each_block(front, [&](const auto& block) { units.leave(block); });
    }
    // Stored last, so that a file gets the values as they are after leaving the units.
    return all.least(int32_t(store(front) ? roz::kDone : roz::kNotStored));
  }

 private:
  using Supernodes = roz::Supernodes<T, I>;
  static constexpr const char* kStage = "Zazive for Clusters: factorization phase";

  int32_t factorize_subtrees(Real<T> least_pivot, roz::Progress& progress, Supernodes& borders,
                             PivotReport& report) const {
    // A process may have no subtrees and still take part in the fronts. The borders then stay as
    // they were.
    if (plan_.own.n == 0) return roz::kDone;
    roz::FactorizationTask<T, I> task{};
    task.kind = kind_;
    task.factor = subtrees_;
    task.updates = plan_.own.updates();
    task.entries = plan_.entries.entries(as_values<T>(room_.values));
    task.schedule = plan_.own.schedule();
    task.threads = threads_;
    // Null means that the panels stay in memory.
    task.store = factor_.files ? &factor_.files->subtrees : nullptr;
    task.least_pivot = least_pivot;
    task.progress = &progress;
    task.matrix_diagonal = diagonal_;
    // Only these supernodes are eliminated. Those after them, up to nsuper, take up the Schur
    // complements that the fronts need.
    task.eliminated = {0, plan_.supernodes};
    roz::Pivots* const outcomes = reinterpret_cast<roz::Pivots*>(room_.outcomes.get());
    // The room is plain bytes, and an error may end the work early. Supernodes that were not
    // reached then count as having no pivots.
    std::fill_n(outcomes, plan_.own.nsuper, roz::Pivots());
    task.outcomes = outcomes;
    const roz::FactorizationResult result = roz::factorize(task);
    for (int64_t s = 0; s < plan_.supernodes; ++s) {
      // The second argument says whether the supernode has rows below its diagonal block: with 5
      // rows and 3 columns there are 2.
      report.add(outcomes[s], subtrees_.row_count(s) > subtrees_.columns(s).length);
    }
    // A positive result is no error code but the column, counted from 1, at which the matrix
    // proved not to be positive definite. A result of 4 marks pivots()[3].
    if (result.error > 0) {
      factor_.pivots()[result.error - 1] = 1;
      return roz::kNotDefinite;
    }
    if (result.error != 0) return int32_t(result.error);
    const Range schur = task.schur();
    // Without a file, or without a Schur complement, the borders can stay the factor's own panels.
    if (!task.store || schur.length == 0) return roz::kDone;
    const roz::StoredFactor<T, I> stored(subtrees_, *task.store);
    // Lays out the last supernodes in the room for borders and then reads them into it. make_room
    // has asked for that room with the same range and the same part of the panels, and the three
    // must stay alike.
    borders = stored.in(room_.borders.get(), schur, roz::PanelPart::kAll);
    return stored.read(schur, roz::PanelPart::kAll, room_.borders.get()) ? roz::kDone
                                                                         : roz::kNotStored;
  }

  // Hands work a factorizer for front k that lives only during the call. All fronts share the same
  // work space and messages, so there can be only one at a time.
  template <class Work>
  auto with_front(int64_t k, const Supernodes& borders, const Work& work) const {
    const Front<I>& front = plan_.fronts[k];
    T* const schur = as_values<T>(solver_.schur);
    // The front's pivots and diagonal come after the own.n ones of the subtrees, and the second
    // triangle of the Schur complements lies schur_values after the first one.
    const FrontMemory<T, I> memory{{columns_.triangle(front, 0), columns_.triangle(front, 1)},
                                   {schur, schur + plan_.schur_values},
                                   factor_.pivots() + plan_.own.n,
                                   as_values<T>(room_.values),
                                   borders.lnz,
                                   borders.unz,
                                   diagonal_ ? diagonal_ + plan_.own.n : nullptr,
                                   as_values<T>(room_.work),
                                   const_cast<Message*>(solver_.messages.data())};
    return work(FrontFactorizer<T, I>(kind_, solver_, memory, k, threads_));
  }

  // Factorizes a front that has been assembled, and returns the worst error so far.
  int32_t eliminate(int64_t k, Real<T> least_pivot, int32_t error, roz::Progress& progress,
                    PivotReport& report) const {
    // The borders are needed for assembling alone, and those of run() are gone by the time
    // factorize_schur calls this, so the factor's panels stand in for them.
    return with_front(k, subtrees_, [&](const FrontFactorizer<T, I>& front) {
      return front.factorize(least_pivot, error, progress, report);
    });
  }
  // Once one triangle could not be written, the other one is not tried.
  bool store(const Front<I>& front) const {
    bool stored = true;
    for (int side = 0; side < solver_.triangles(); ++side) {
      stored = stored && columns_.write(front, side);
    }
    return stored;
  }

  // ---- The Schur complement's front

  template <class Work>
  void each_block(const Front<I>& front, const Work& work) const {
    // The second triangle is told apart by the flag in the block, as its tiles have the same rows
    // and columns as those of the first one.
    for (int side = 0; side < solver_.triangles(); ++side) {
      each_tile(front.tiling, front.holding, columns_.triangle(front, side) + front.factor,
                [&](const Matrix<T>& tile, int64_t row, int64_t column) {
                  work(roz::SchurBlock<T>{tile, row, column, side == 1});
                });
    }
  }

  double largest_of(const Front<I>& front) const {
    double largest = 0;
    for (int side = 0; side < solver_.triangles(); ++side) {
      each_value(front.tiling, front.holding, columns_.triangle(front, side) + front.factor,
                 [&](int64_t row, int64_t column, T value) {
                   // Both triangles have a diagonal, but only that of the first one counts, just
                   // as place_schur copies only that one.
                   if (side == 0 || row != column) {
                     largest = std::max(largest, double(std::abs(value)));
                   }
                 });
    }
    return largest;
  }

  // Those who have factorized a diagonal tile know its pivots.
  void follow_pivots(const Front<I>& front, roz::SchurUnits& units) const {
    // Behind the pivots of the subtrees come those of the fronts, where this front's begin at
    // front.rows.
    const I* const pivots = factor_.pivots() + plan_.own.n + front.rows;
    for (int64_t t = 0; t < front.tiling.count(); ++t) {
      if (!front.holding.has_column(t) || !front.holding.has_row(t)) continue;
      units.interchange(kind_, front.tiling[t], pivots + front.tiling.start(t));
    }
    // Each process has changed only the exponents of its own diagonal tiles, and the sum brings
    // them together. That needs zeros wherever a process has set nothing. All must take part, even
    // those without such a tile.
    for (Array<int32_t>* const exponents : {&units.pivot_rows, &units.pivot_columns}) {
      solver_.everybody().sum(exponents->data(), int64_t(exponents->size()));
    }
  }

  // Both steps wait for all processes, so each way out of a factorization must come through here
  // once. The least code is the worst error.
  int32_t agree(int32_t error, PivotReport& report) const {
    const Communicator& all = solver_.everybody();
    report.gather(all);
    return all.least(error);
  }

  // Members are initialized in this order: the diagonal needs kind_ and room_, and the last two
  // need plan_ and factor_, so these must stay ahead of them.
  const Solver<I>& solver_;
  const Plan<I>& plan_;
  const roz::Kind kind_;
  const int threads_;
  const Factor<I>& factor_;
  const Room& room_;
  T* const diagonal_;
  const FrontColumns<T, I> columns_;
  const Supernodes subtrees_;
};

// ---- The Schur complement of marked rows

// Copies what a process has of one triangle to where the whole complement lies by rows.
template <class T>
void place_schur(roz::Kind kind, const Tiling& tiling, const Holding& held, int side, T* values,
                 T* schur) {
  // Only a Hermitian matrix with a single triangle has conjugates on the other side. With LU the
  // second triangle has its own values, which are moved but not changed.
  const Conjugation<T> mirror(kind.hermitian && !kind.lu());
  // The first triangle gives the lower half and the diagonal. The upper half comes from the second
  // triangle with LU, otherwise from the first one again. With 3 rows, the value at row 2, column
  // 0 goes to schur[6], and the one that mirrors it to schur[2].
  each_value(tiling, held, values, [&](int64_t row, int64_t column, T value) {
    if (side == 0) schur[row * tiling.own + column] = value;
    if (row != column && side == kind.lu()) schur[column * tiling.own + row] = mirror(value);
  });
}

// Finds the units for it in the matrix that process 0 has.
template <class T, class I>
int32_t find_units(Solver<I>& solver, const Factor<I>& factor, roz::SchurUnits& units) {
  const Communicator& all = solver.everybody();
  // Only process 0 has the pattern and the values. For a positive definite matrix the units stay
  // as they were made, but they are shared all the same, since all processes must take part in
  // that.
  const int32_t error = together(all, [&] {
    if (all.first() && solver.type->factorization != roz::Factorization::kCholesky) {
      units = {solver.pattern(), solver.columns, as_values<const T>(factor.values), thread_count(),
               solver.marked};
    }
    return roz::kDone;
  });
  if (error != roz::kDone) return error;
  return share(solver, units.rows, units.columns, units.pivot_rows, units.pivot_columns);
}

// Gives it to process 0, unless that has no room for it.
template <class T, class I>
int32_t give_schur(Solver<I>& solver, const Factor<I>& factor, T* schur) {
  // Process 0 fetches the triangles one after another and puts each in its place before the next
  // one comes, so a single buffer as large as the largest share will do.
  const Communicator& all = solver.everybody();
  const Front<I>& front = solver.plan.fronts[solver.plan.schur];
  const FrontColumns<T, I> columns(solver.plan, factor);
  const int triangles = solver.triangles();
  const int64_t kept = solver.context.bytes_now;
  Array<Holding> holdings;
  int64_t largest = 0;
  int32_t error = together(all, [&] {
    // Process 0 works out how the tiles of the others lie in what they send. On the others the
    // list stays empty and they ask for no room.
    for (int p = 0; p < all.size() && all.first(); ++p) {
      holdings.emplace_back(front.tiling, solver.teams[0].grid, p);
      largest = std::max(largest, holdings.back().factor_values);
    }
    return roz::kDone;
  });
  Buffer<char> room;
  if (error == roz::kDone) error = provide(solver, {{&room, largest * int64_t(sizeof(T))}});
  if (error != roz::kDone) return error;
  for (int p = 0; p < all.size(); ++p) {
    for (int side = 0; side < triangles; ++side) {
      T* values = columns.triangle(front, side) + front.factor;
      // On process p this sends its share to process 0, which replaces it by the receiving end.
      // For p = 0 nothing is sent, and the values are read where they lie.
      Message message = sent_to(0, values, front.holding.factor_values);
      if (all.first() && p > 0) {
        values = as_values<T>(room);
        message = received_from(p, values, holdings[p].factor_values);
      }
      // Takes place even if the caller has no room for the complement, because only process 0
      // knows that and the sender would wait.
      if (p > 0 && (all.first() || all.rank() == p)) all.exchange(message);
      if (all.first() && schur) {
        place_schur(solver.kind(0), front.tiling, holdings[p], side, values, schur);
      }
    }
  }
  // The buffer goes when this returns, so it no longer counts as in use.
  solver.context.bytes_now = kept;
  return error;
}

// Gives the marked rows' Schur complement to the caller and factorizes it, if he wants that, too.
// `pivots` are those of the other rows.
template <class T, class I>
int32_t finish_schur(Solver<I>& solver, const Factor<I>& factor, const Factorizer<T, I>& factorizer,
                     roz::Pivots& pivots) {
  if (pivots.replaced > 0) return roz::kNotSolved;  // nothing would correct it
  // Must come before factorize_schur, which overwrites the same tiles with their factor. A setting
  // other than 2 ends with the complement handed over.
  int32_t error = give_schur(solver, factor, static_cast<T*>(solver.context.x));
  if (error != roz::kDone || factor.schur != 2) return error;
  roz::SchurUnits units;
  error = find_units<T>(solver, factor, units);
  if (error != roz::kDone) return error;
  PivotReport report;
  error = factorizer.factorize_schur(units, report);
  pivots += report.pivots;
  return error;
}

// ---- Memory

// What every process has in use, for a user who may have asked process 0 alone.
template <class I>
void report_use(Solver<I>& solver) {
  const roz::Context<I>& c = solver.context;
  const Communicator& all = solver.everybody();
  Array<int64_t>& bytes = solver.memory_report;
  // With zeros everywhere but in its own place, the sum gives each process the numbers of all: 5
  // and 7 bytes are {5, 0} and {0, 7}, together {5, 7}.
  std::fill(bytes.begin(), bytes.end(), 0);
  bytes[all.rank()] = c.bytes_now;
  all.sum(bytes.data(), all.size());
  for (int p = 0; p < all.size() && all.first() && c.msglvl == 1; ++p) {
    std::printf("Memory allocated on phase %3d on Rank # %d\t%4.4lf MB\n", 22, p,
                double(bytes[p]) * 0x1p-20);
  }
}

// Makes room for the factor, in memory or in files, which later factorizations use again.
template <class T, class I>
int32_t make_room(Solver<I>& solver, bool in_files, Factor<I>& factor) {
  const Plan<I>& plan = solver.plan;
  const int64_t size = sizeof(T);
  const int triangles = solver.triangles();
  const int32_t error = together(solver.everybody(), [&]() -> int32_t {
    // If the factor moves from memory to files or back, what it had is released first, so that
    // both never take up room at once, and its bytes are taken off the count.
    if (bool(factor.files) != in_files) {
      for (Buffer<char>* const buffer : {&factor.l, &factor.u, &factor.fronts}) buffer->reset();
      solver.context.bytes_now -= std::exchange(factor.bytes, 0);
      factor.files = in_files ? std::make_unique<FactorFiles>() : nullptr;
    }
    if (!in_files) return roz::kDone;
    if (plan.own.n > 0) {
      const int64_t error = factor.files->subtrees.provide(plan.own, solver.kind(1), size);
      if (error != 0) return int32_t(error);
    }
    // The files get their whole size now, so that a full disk shows before the work begins. A
    // process without values in the fronts needs no room in theirs.
    const int64_t bytes = triangles * plan.factor_values * size;
    return bytes == 0 || factor.files->fronts.reserve(bytes) ? roz::kDone : roz::kNotStored;
  });
  if (error != roz::kDone) return error;
  // The bytes are noted before the error is looked at, so that what was obtained despite it can be
  // taken off the count later.
  const int64_t before = solver.context.bytes_now;
  const int32_t missing = provide(
      solver, {{&factor.l, in_files ? 0 : plan.own.l_values() * size},
               {&factor.u, in_files || triangles == 1 ? 0 : plan.own.u_values() * size},
               {&factor.fronts, triangles * FrontColumns<T, I>::count(plan, in_files) * size}});
  factor.bytes += solver.context.bytes_now - before;
  if (missing != roz::kDone) return missing;
  // These are needed in memory even if the factor lies in files. They are not among factor.bytes,
  // since a change between memory and files does not release them.
  return provide(solver, {{&factor.ipiv, (plan.own.n + plan.front_rows) * int64_t(sizeof(I))},
                          {&solver.schur, triangles * plan.schur_values * size}});
}

template <class T, class I>
int32_t make_room(Solver<I>& solver, const Factor<I>& factor, Room& room) {
  const Plan<I>& plan = solver.plan;
  const int64_t size = sizeof(T);
  int64_t borders = 0;
  if (factor.files && plan.own.n > 0) {
    // Only the sizes of the panels matter here, so the supernodes can do without values.
    const auto subtrees = plan.own.supernodes(static_cast<T*>(nullptr), static_cast<T*>(nullptr),
                                              static_cast<I*>(nullptr));
    borders = roz::StoredFactor<T, I>(subtrees, factor.files->subtrees)
                  .room({plan.supernodes, plan.own.nsuper - plan.supernodes}, roz::PanelPart::kAll);
  }
  const int64_t dealt = solver.everybody().first() ? plan.values.start.back() : 0;
  // The diagonal has room for that of the subtrees and, behind it, for that of the highest front,
  // as the fronts use the same place in turn.
  return provide(solver,
                 {{&room.values, plan.values.own * size},
                  {&room.dealt, dealt * size},
                  {&room.borders, borders},
                  {&room.outcomes, plan.own.nsuper * int64_t(sizeof(roz::Pivots))},
                  {&room.diagonal, (plan.own.n + plan.highest) * size},
                  {&room.work, FrontMemory<T, I>::work_values(plan, solver.triangles()) * size}});
}

}  // namespace

template <class T, class I>
int32_t take_values(Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  const roz::Context<I>& c = solver.context;
  Factor<I>& factor = solver.factors[c.matrix_index];
  // Cleared first, so that an error on the way leaves neither old values nor an old factor that
  // would pass for current.
  factor.complete = factor.has_values = false;
  const int64_t count = all.first() ? int64_t(solver.ja.size()) : 0;
  int32_t error = provide(solver, {{&factor.values, count * int64_t(sizeof(T))}});
  if (error != roz::kDone) return error;
  // Rows with a Schur complement keep the caller's units.
  factor.schur =
      solver.plan.schur >= 0 && roz::wants_schur(c.vazav) ? int(c.vazav[roz::kSchur]) : 0;
  error = together(all, [&] {
    if (!all.first()) return roz::kDone;
    if (!c.a_values) return roz::kBadInput;
    // If no balance is found, the scaling of the analysis is used. The previous scaling is handed
    // on to scale() together with the new one.
    const auto balanced = roz::find_balance<T>(solver, c.a_values, thread_count(), factor);
    factor.begins_balanced = balanced.has_value();
    roz::Scaling last = std::exchange(factor.scaling, balanced.value_or(solver.scaling));
    factor.largest =
        scale(solver.pattern(), solver.columns, static_cast<const T*>(c.a_values), thread_count(),
              factor.scaling, std::move(last), as_values<T>(factor.values),
              factor.schur ? solver.marked.data() : nullptr);
    // Cholesky finds out by itself whether the matrix will do. For the others the largest value
    // sets the limit for small pivots, so zero, infinity or no number at all is refused here; the
    // comparison with zero is false for the last of these.
    const bool definite = solver.type->factorization == roz::Factorization::kCholesky;
    return definite || (factor.largest > 0 && std::isfinite(factor.largest)) ? roz::kDone
                                                                             : roz::kNotSolved;
  });
  factor.has_values = error == roz::kDone;
  if (!factor.has_values) factor.balanced.reset();  // its scaling may come from what is no number
  // Only process 0 has set it. It is sent after an error, too, because all processes come by here.
  all.broadcast(&factor.begins_balanced, 1);
  return error;
}

template <class T, class I>
int32_t factorize(Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  const Plan<I>& plan = solver.plan;
  roz::Context<I>& c = solver.context;
  Factor<I>& factor = solver.factors[c.matrix_index];
  factor.complete = false;
  // The factor's room comes first and outlasts this call. What is counted from here on belongs to
  // Room and goes at the end.
  int32_t error = make_room<T>(solver, c.vazav[roz::kOutOfCore] != 0, factor);
  if (error != roz::kDone) return error;
  const int64_t kept = c.bytes_now;
  Room room;
  error = make_room<T>(solver, factor, room);
  if (error != roz::kDone) return error;
  const int64_t released = c.bytes_now - kept;  // in the end
  // Reported while the factor and the room for the work both exist, which is when the most of what
  // is provided here is in use.
  report_use(solver);

  const Factorizer<T, I> factorizer(solver, factor, room, c.vazav[roz::kPivoting]);
  using Limits = roz::Limits<Real<T>>;
  // Deals the values anew and sends the largest one each time, so an attempt goes by what
  // factor.values holds at that moment. With marked rows it stops at their front.
  const auto attempt = [&](PivotReport& report) {
    plan.values.deal(all,
                     Matrix<const T>{as_values<T>(factor.values), int64_t(solver.ja.size()), 1, 1},
                     as_values<T>(room.dealt), as_values<T>(room.values), on_threads);
    all.broadcast(&factor.largest, 1);
    return factorizer.run(Limits::least_pivot(Real<T>(factor.largest)), factor.schur != 0, report);
  };
  roz::Pivots pivots;
  error = factorize_in_units<T>(solver, attempt, pivots);
  const Real<T> largest = Real<T>(factor.largest);
  // After factorize_in_units there are two ways on. Marked rows get their complement, which
  // finish_schur refuses if pivots were replaced. Otherwise replaced pivots lead to a second run
  // with another limit, on the values dealt last, and its pivots are the ones reported.
  const bool goes_on = error == roz::kDone && !factor.on_first;
  if (goes_on && factor.schur) {
    error = finish_schur(solver, factor, factorizer, pivots);
  } else if (goes_on && pivots.replaced > 0) {
    PivotReport report;
    error = factorizer.run(Limits::substitute_pivot(largest), false, report);
    pivots = report.pivots;
  }
  // Takes off only what Room had, instead of going back to the old count, so that anything else
  // that has come into use meanwhile stays counted.
  c.bytes_now -= released;
  // These are set after an error, too. A matrix that is not positive definite reports 1 here,
  // whatever was counted.
  c.vazav[roz::kReplaced] = I(error == roz::kNotDefinite ? 1 : pivots.replaced);
  c.vazav[roz::kPositive] = I(pivots.positive);
  c.vazav[roz::kNegative] = I(pivots.negative);
  if (!factor.on_first) factor.trust = roz::trust_in(pivots, solver.kind(0), largest);
  factor.complete = error == roz::kDone;
  // Counts as a success only if no pivot was replaced and no rows were marked.
  factor.learn(factor.complete && !factor.schur && pivots.replaced == 0, factor.begins_balanced);
  // Nobody can use them, and the disk may be full.
  if (error == roz::kNotStored) factor.files = nullptr;
  return error;
}

// The templates are defined here and not in a header, so each type of values must be listed with
// both widths of indices for other files to link to them.
#define INSTANTIATE(p, T)                            \
  template int32_t take_values<T>(Solver<int32_t>&); \
  template int32_t take_values<T>(Solver<int64_t>&); \
  template int32_t factorize<T>(Solver<int32_t>&);   \
  template int32_t factorize<T>(Solver<int64_t>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
