/*
 * Decides from the pivots of a distributed factorization whether process 0 should factorize the
 * whole matrix again by itself, does that, and solves with the result. Each process takes the
 * decision from the same figures. Process 0 then runs the one-process solver with settings of its
 * own and broadcasts the outcome, so that `on_first` agrees everywhere. Solves go by that flag and
 * then need `factor.postponed`, which process 0 alone fills. Lack of memory travels as a code,
 * since an exception on process 0 would leave the others waiting.
 */
#include "src/cpds/postponed.hpp"

#include "src/roz/postpone.hpp"

namespace dod::cpds {
namespace {

// The matrix of which a factor was made, with its rows where they have moved to.
template <class T, class I>
struct MovedMatrix {
  // Offsets count from 0 and end with the number of entries: rows of 2 and 3 entries give 0, 2, 5.
  Array<I> start, column;
  Array<T> value;

  MovedMatrix(const Solver<I>& solver, const T* values) : start{0} {
    column.reserve(solver.ja.size());
    value.reserve(solver.ja.size());
    // `row_of` names the old row for each new place: if it begins with 2, the entries of row 2
    // come first. Column numbers stay as they are.
    for (const I row : solver.row_of) {
      const I begin = solver.ia[row], end = solver.ia[row + 1];
      column.insert(column.end(), solver.ja.begin() + begin, solver.ja.begin() + end);
      value.insert(value.end(), values + begin, values + end);
      start.push_back(I(column.size()));
    }
  }
};

// The work of process 0.
template <class T, class I>
int32_t factorize_alone(const Solver<I>& solver, Factor<I>& factor, roz::Pivots& pivots) try {
  const roz::Context<I>& c = solver.context;
  I settings[64] = {};
  settings[roz::kFromZero] = 1;
  settings[roz::kSingle] = solver.single;
  for (const roz::Setting same : {roz::kPivoting, roz::kOutOfCore}) settings[same] = c.vazav[same];
  const T* const values = reinterpret_cast<const T*>(factor.values.get());
  roz::Call<I> call{.maxfct = 1,
                    .mnum = 1,
                    .mtype = I(solver.type->mtype),
                    .phase = 12,
                    .n = I(c.order),
                    .a = values,
                    .ia = solver.ia.data(),
                    .ja = solver.ja.data(),
                    .vazav = settings};
  // Lives outside the branch because `call` keeps pointers into its arrays until the factorization
  // is over.
  std::optional<MovedMatrix<T, I>> moved;
  if (!solver.row_of.empty()) {
    moved.emplace(solver, values);
    call.a = moved->value.data();
    call.ia = moved->start.data();
    call.ja = moved->column.data();
  }
  Array<I> marks;
  if (solver.plan.schur >= 0) {
    marks.assign(solver.marked.begin(), solver.marked.end());
    settings[roz::kSchur] = 1;
    call.perm = marks.data();
    call.x = c.x;
  }
  const ThreadLimit threads(thread_count());
  // An analysis kept from an earlier factorization is used again; `postpone` drops it after a
  // failure, so the next attempt starts afresh.
  int32_t error = factor.postponed ? roz::kDone : roz::analyse(call, factor.postponed);
  settings[roz::kSchur] = I(factor.schur);
  if (error == roz::kDone) error = roz::factorize(call, *factor.postponed);
  pivots = {.replaced = settings[roz::kReplaced],
            .positive = settings[roz::kPositive],
            .negative = settings[roz::kNegative]};
  return error;
} catch (const std::bad_alloc&) {
  return roz::kNoMemory;
}

}  // namespace

template <class T, class I>
int32_t postpone(Solver<I>& solver, const PivotReport& report, roz::Pivots& pivots) {
  const Communicator& all = solver.everybody();
  roz::Context<I>& c = solver.context;
  Factor<I>& factor = solver.factors[c.matrix_index];
  const Real<T> largest = Real<T>(factor.largest);
  const roz::Kind kind = solver.kind(1);
  // All processes must find the same answer here, or some would miss the broadcast below; so the
  // report has to be gathered before.
  const bool waits = roz::have_spoiled(report.pivots, largest) &&
                     roz::should_wait(report.smallest, factor.largest),
             grows = kind.lu() && roz::have_lost_digits(report.pivots, largest),
             wanted = kind.factorization != roz::Factorization::kCholesky && (waits || grows);
  const auto bytes = [&] { return factor.postponed ? factor.postponed->context.bytes_now : 0; };
  const int64_t before = bytes();
  // If no new factor is wanted, this first entry stays, and a factor from earlier numbers is
  // dropped below.
  int64_t results[5] = {roz::kNoMemory};
  if (wanted && all.first()) {
    roz::Pivots own;
    results[0] = factorize_alone<T>(solver, factor, own);
    results[1] = own.replaced, results[2] = own.positive, results[3] = own.negative;
    if (results[0] == roz::kDone) results[4] = int64_t(factor.postponed->factors[0].trust);
  }
  if (wanted) all.broadcast(results, 5);
  factor.on_first = results[0] == roz::kDone;
  if (!factor.on_first) factor.postponed = nullptr;
  // The difference may be negative: if 100 bytes were held and the factor was dropped, the count
  // falls by 100.
  c.bytes_now += bytes() - before;
  c.bytes_peak = std::max(c.bytes_peak, c.bytes_now);
  if (factor.on_first) {
    pivots = {.replaced = results[1], .positive = results[2], .negative = results[3]};
    factor.trust = roz::Trust(results[4]);
  }
  // Nothing would correct a Schur complement.
  const bool fails = wanted && (factor.schur || results[0] == roz::kStopped);
  return fails ? int32_t(results[0]) : int32_t(roz::kDone);
}

template <class T, class I>
int32_t solve_postponed(const Factor<I>& factor, Operation operation, int part,
                        const Matrix<T>& x) try {
  I settings[64] = {};
  settings[roz::kOperation] = operation == Operation::kConjugated   ? 1
                              : operation == Operation::kTransposed ? 2
                                                                    : 0;
  // The right-hand sides are overwritten with the solution. No stride is passed on, so the columns
  // of `x` have to follow each other without gaps.
  const roz::Call<I> call{.mnum = 1,
                          .phase = 33,
                          .n = I(x.rows),
                          .nrhs = I(x.columns),
                          .vazav = settings,
                          .b = x.data,
                          .x = x.data};
  const ThreadLimit threads(thread_count());
  // The steps don't look at the solution. Who wants that does it with the whole matrix.
  int32_t error = roz::kDone;
  // Part 0 runs steps 1, 2 and 3 until one fails; part 2 runs step 2 alone.
  for (int step = 1; step <= 3 && error == roz::kDone; ++step) {
    if (part == 0 || part == step) error = roz::solve(call, step, *factor.postponed);
  }
  return error;
} catch (const std::bad_alloc&) {
  return roz::kNoMemory;
}

#define INSTANTIATE(p, T)                                                                     \
  template int32_t postpone<T>(Solver<int32_t>&, const PivotReport&, roz::Pivots&);           \
  template int32_t postpone<T>(Solver<int64_t>&, const PivotReport&, roz::Pivots&);           \
  template int32_t solve_postponed(const Factor<int32_t>&, Operation, int, const Matrix<T>&); \
  template int32_t solve_postponed(const Factor<int64_t>&, Operation, int, const Matrix<T>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
