// The solve with a distributed factor.
//
// Forward, every process solves with its subtrees. What these owe to the rows above, the processes
// of a front add up before they solve with it; backward, the fronts give the solution's rows to
// what lies below them.
#include "src/roz/solve.hpp"

#include "src/cpds/front_columns.hpp"
#include "src/cpds/postponed.hpp"
#include "src/service/team.hpp"

namespace dod::cpds {
namespace {

// Columns that are solved at a time, which bounds the memory.
constexpr int64_t kTogether = 64;

// The steps that a call takes with some supernodes. Between two calls the rows are in the factor's
// order, without the interchanges of pivots.
struct Steps {
  bool forward, diagonal, backward;

  explicit Steps(int part)
      : forward(part <= 1), diagonal(part == 0 || part == 2), backward(part == 0 || part == 3) {}
  Steps(bool forward, bool diagonal, bool backward)
      : forward(forward), diagonal(diagonal), backward(backward) {}
};

// Conjugated matrices are solved with conjugated right-hand sides, which leaves two systems.
Operation without_conjugation(roz::Kind kind, Operation operation) {
  return kind.lu() && operation != Operation::kPlain ? Operation::kTransposed : Operation::kPlain;
}

// What a process works with, for some columns.
template <class T>
struct Vectors {
  int64_t columns;
  T *own, *fronts;  // the rows of its subtrees with their copies, and those of
                    // its fronts
  T *by_place,
      *product;  // room for the rows of a front; the second one has some for two tiles, too

  template <class I>
  static int64_t count(const Plan<I>& plan) {
    return plan.own.n + plan.front_rows + 2 * plan.highest + 2 * kTile;
  }
  template <class I>
  Vectors(const Plan<I>& plan, int64_t columns, T* room)
      : columns(columns),
        own(room),
        fronts(own + plan.own.n * columns),
        by_place(fronts + plan.front_rows * columns),
        product(by_place + plan.highest * columns) {}

  template <class I>
  Matrix<T> subtrees(const Plan<I>& plan) const {
    return {own, plan.own.n, columns, std::max<int64_t>(plan.own.n, 1)};
  }
  template <class I>
  Matrix<T> front(const Front<I>& front) const {
    return {fronts + front.rows * columns, front.tiling.rows, columns, front.tiling.rows};
  }
};

template <class T>
void copy(const Matrix<const T>& from, const Matrix<T>& to) {
  for (int64_t j = 0; j < from.columns; ++j) std::copy_n(from.at(0, j), from.rows, to.at(0, j));
}
template <class T>
void copy_with(const Conjugation<T>& conjugation, const Matrix<const T>& from,
               const Matrix<T>& to) {
  for (int64_t j = 0; j < from.columns; ++j) {
    for (int64_t i = 0; i < from.rows; ++i) to(i, j) = conjugation(from(i, j));
  }
}
template <class T>
void subtract(const Matrix<const T>& from, const Matrix<T>& to) {
  for (int64_t j = 0; j < from.columns; ++j) {
    for (int64_t i = 0; i < from.rows; ++i) to(i, j) -= from(i, j);
  }
}

// The solve with one front by its group. Rows of a tile that a process holds lie together in
// `by_place`, as they do in the factor.
template <class T, class I>
class FrontSolver {
 public:
  // `below` are the steps that lower rows take.
  FrontSolver(const roz::System& system, Steps steps, Steps below, const Solver<I>& solver,
              const Factor<I>& factor, const Vectors<T>& vectors, int64_t front, int threads)
      : system_(system),
        steps_(steps),
        below_(below),
        plan_(solver.plan),
        front_(solver.plan.fronts[front]),
        team_(solver.teams[front_.team]),
        held_(front_.holding),
        tiling_(front_.tiling),
        columns_(plan_, factor),
        ipiv_(factor.pivots() + plan_.own.n + front_.rows),
        vectors_(vectors),
        x_(vectors.front(front_)),
        threads_(threads) {}

  // Leaves the solution of a tile with those who hold its diagonal, and with every process a part
  // of what the front owes to the rows above.
  // Both return an error of this process, which goes on with what it has.
  int32_t forward() const {
    if (below_.forward) {
      each_row_below([&](const Matrix<T>& below, const Run& run) {
        for (int64_t j = 0; j < x_.columns; ++j) {
          for (int64_t i = 0; i < run.length; ++i) x_(run.to + i, j) += below(run.from + i, j);
        }
      });
    }
    team_.all.sum(x_.data, x_.rows * x_.columns);
    const bool loaded =
        !(steps_.forward || steps_.diagonal) || load(steps_.forward && system_.transposed);
    if (steps_.forward) eliminate();
    for (int64_t k = 0; k < tiling_.own_count(); ++k) {
      if (held_.has_row(k) && held_.has_column(k)) solve_between(k);
    }
    return loaded ? roz::kDone : roz::kNotStored;
  }

  // Everybody has the rows above before, and all rows afterwards.
  int32_t backward() const {
    const bool loaded = !steps_.backward || load(has_upper_backward());
    if (steps_.backward) substitute();
    const Matrix<T> own = scratch(tiling_.own);
    fill(own);
    for (int64_t k = 0; k < tiling_.own_count(); ++k) {
      if (held_.has_row(k) && held_.has_column(k)) {
        copy<T>(x_.rows_of(tiling_[k]), own.rows_of(tiling_[k]));
      }
    }
    team_.all.sum(own.data, own.rows * own.columns);
    copy<T>(own, x_.rows_of({0, tiling_.own}));
    if (below_.backward) {
      each_row_below([&](const Matrix<T>& below, const Run& run) {
        copy<T>(x_.rows_of({run.to, run.length}), below.rows_of({run.from, run.length}));
      });
    }
    return loaded ? roz::kDone : roz::kNotStored;
  }

 private:
  void eliminate() const {
    fill(rows_from(0));
    const int64_t count = tiling_.own_count();
    for (int64_t k = 0; k < count; ++k) {
      const Matrix<T> own = x_.rows_of(tiling_[k]), part = of_tile(k);
      // Others wait for what the tile before changes in this one; the rest comes when they have it.
      if (k > 0) change(k - 1, k, k + 1);
      if (held_.has_row(k)) {
        copy<T>(owed_by(k), part);
        team_.in_row.sum(part.data, part.rows * part.columns, column_of(k));
      }
      if (held_.has_column(k)) {
        if (held_.has_row(k)) {
          subtract<T>(part, own);
          solve_diagonal_forward(system_, panel(k), own);
          copy<T>(own, part);
        }
        team_.in_column.broadcast(part.data, part.rows * part.columns, row_of(k));
        copy<T>(part, own);
      }
      if (k > 0) change(k - 1, k + 1, tiling_.count());
    }
    change(count - 1, count, tiling_.count());

    // The sum over the processes is what is left of the rows above.
    const Range border{tiling_.own, tiling_.border()};
    if (!team_.all.first()) fill(x_.rows_of(border));
    for (int64_t t = count; t < tiling_.count(); ++t) {
      if (held_.has_row(t)) subtract<T>(owed_by(t), x_.rows_of(tiling_[t]));
    }
  }

  // Adds what a tile's columns owe to the rows of others, from the first to the one before `end`.
  void change(int64_t tile, int64_t first, int64_t end) const {
    const int64_t rows = held_.rows_from(first) - held_.rows_from(end);
    if (!held_.has_column(tile) || rows == 0) return;
    const Matrix<T> factor = rows_of_column(tile, system_.transposed, first, rows),
                    owed = rows_from(first), x = x_.rows_of(tiling_[tile]);
    split_rows(factor, [&](Range some) {
      roz::multiply(T(1), Operand<T>(factor.rows_of(some)), x, T(1), owed.rows_of(some));
    });
  }

  bool has_upper_backward() const { return system_.kind.lu() && !system_.transposed; }
  // Brings the factor's columns into memory; `upper` means the rows of U, too.
  bool load(bool upper) const {
    return columns_.read(front_, 0) && (!upper || columns_.read(front_, 1));
  }

  // D, and interchanges where a step beside it doesn't run.
  void solve_between(int64_t k) const {
    if (!system_.kind.has_d() || (steps_.forward == steps_.backward && !steps_.diagonal)) return;
    const roz::Panel<T, I> panel = this->panel(k);
    const Matrix<T> own = x_.rows_of(tiling_[k]);
    if (!steps_.forward) roz::interchange(panel.ipiv, own);
    if (steps_.diagonal) solve_with_d(system_.kind, panel, own);
    if (!steps_.backward) roz::undo_interchange(panel.ipiv, own);
  }

  void substitute() const {
    const bool upper = has_upper_backward();
    for (int64_t t = tiling_.own_count(); t < tiling_.count(); ++t) {
      if (held_.has_row(t)) copy<T>(x_.rows_of(tiling_[t]), owed_by(t));
    }
    const int64_t count = tiling_.own_count();
    // What is known of the rows above is multiplied while others still wait for the next tile.
    gather(count - 1, upper, count, tiling_.count(), T(0));
    for (int64_t k = count; k-- > 0;) {
      const Matrix<T> own = x_.rows_of(tiling_[k]), part = of_tile(k);
      const bool has_row = held_.has_row(k), has_column = held_.has_column(k);
      if (has_column) {
        if (k + 1 < count) gather(k, upper, k + 1, k + 2, T(1));
        team_.in_column.sum(part.data, part.rows * part.columns, row_of(k));
      }
      const auto share = [&] {
        team_.in_row.broadcast(part.data, part.rows * part.columns, column_of(k));
        copy<T>(part, owed_by(k));
      };
      if (has_row && has_column) {
        subtract<T>(part, own);
        solve_diagonal_backward(system_, panel(k), own);
        copy<T>(own, part);
        share();
      }
      if (k > 0) gather(k - 1, upper, k + 1, tiling_.count(), T(0));
      if (has_row && !has_column) share();
    }
  }

  // Takes up what a tile's columns need of the rows of others, from the first to the one before
  // `end`.
  void gather(int64_t tile, bool upper, int64_t first, int64_t end, T beta) const {
    if (!held_.has_column(tile)) return;
    const Matrix<T> part = of_tile(tile);
    const int64_t rows = held_.rows_from(first) - held_.rows_from(end);
    if (rows == 0) {
      if (beta == T(0)) fill(part);
      return;
    }
    const Matrix<T> factor = rows_of_column(tile, upper, first, rows),
                    x = rows_from(first).rows_of({0, rows});
    const Operand<T> mirrored(factor, system_.kind.mirror());
    split_rows(
        part,
        [&](Range some) {
          roz::multiply(T(1), mirrored.rows_of(some), x, beta, part.rows_of(some));
        },
        rows);
  }

  static void fill(const Matrix<T>& x) {
    for (int64_t j = 0; j < x.columns; ++j) std::fill_n(x.at(0, j), x.rows, T(0));
  }

  int row_of(int64_t tile) const { return int(tile % team_.grid.rows); }
  int column_of(int64_t tile) const { return int(tile % team_.grid.columns); }

  // This process's rows of the front from a tile on, and those of one tile.
  Matrix<T> rows_from(int64_t tile) const {
    const int64_t all = held_.rows_from(0), rows = held_.rows_from(tile);
    return {vectors_.by_place + all - rows, rows, vectors_.columns, std::max<int64_t>(all, 1)};
  }
  Matrix<T> owed_by(int64_t tile) const {
    return rows_from(tile).rows_of({0, tiling_[tile].length});
  }
  Matrix<T> scratch(int64_t rows) const { return {vectors_.product, rows, vectors_.columns, rows}; }
  // Room for the rows of a tile; those of the one beside it stand elsewhere.
  Matrix<T> of_tile(int64_t tile) const {
    const int64_t rows = tiling_[tile].length;
    return {vectors_.product + tile % 2 * kTile * vectors_.columns, rows, vectors_.columns, rows};
  }

  // The factor's columns of a tile: with the diagonal block, if this process has it, and without.
  // For LU, `upper` means the rows of U.
  roz::Panel<T, I> panel(int64_t tile) const {
    return {column(tile, 0), {}, 0, ipiv_ + tiling_.start(tile), nullptr};
  }
  Matrix<T> column(int64_t tile, bool upper) const {
    return held_.column(columns_.triangle(front_, upper) + front_.factor, tile);
  }
  Matrix<T> rows_of_column(int64_t tile, bool upper, int64_t first, int64_t rows) const {
    const Matrix<T> column = this->column(tile, upper);
    return column.rows_of({column.rows - held_.rows_from(first), rows});
  }

  // Runs work(rows) for parts of a product's rows on all threads, if it is large enough.
  template <class Work>
  void split_rows(const Matrix<T>& product, const Work& work, int64_t length = kTile) const {
    const double bytes = double(sizeof(T)) * double(product.rows) * double(length);
    const int threads = Cost{.bytes = bytes}.portions() < kLeastPortions ? 1 : threads_;
    run_team(threads, [&](Member me) {
      const Range some = me.share(product.rows);
      if (some.length > 0) work(some);
    });
  }

  // Calls rows(vectors of what lies below, run) for the rows that this process's subtrees and
  // fronts below share with this one.
  template <class Rows>
  void each_row_below(const Rows& rows) const {
    for (const Child& child : front_.children) {
      if (child.number < 0) continue;
      const bool subtree = child.group.size == 1;
      const Matrix<T> below = subtree ? copies_of(plan_.borders[child.number])
                                      : vectors_.front(plan_.fronts[child.number]);
      for (const Run& run : child.rows.all()) rows(below, run);
    }
  }
  Matrix<T> copies_of(const Border& border) const {
    return vectors_.subtrees(plan_).rows_of({border.column, border.rows});
  }

  const roz::System system_;
  const Steps steps_, below_;
  const Plan<I>& plan_;
  const Front<I>& front_;
  const Team& team_;
  const Holding& held_;
  const Tiling& tiling_;
  const FrontColumns<T, I> columns_;
  I* const ipiv_;
  const Vectors<T>& vectors_;
  const Matrix<T> x_;
  const int threads_;
};

// The rows that process 0 gave this one, on their way to the vectors or back.
template <class T, class I, class Move>
void move_rows(const Solver<I>& solver, const Vectors<T>& vectors, T* dealt, const Move& move) {
  const Plan<I>& plan = solver.plan;
  const int64_t rows = plan.rows.own;
  const Matrix<T> all{dealt, rows, vectors.columns, std::max<int64_t>(rows, 1)};
  move(all.rows_of({0, plan.columns}), vectors.subtrees(plan).rows_of({0, plan.columns}));
  int64_t next = plan.columns;
  for (const Front<I>& front : plan.fronts) {
    if (!solver.teams[front.team].all.first()) continue;
    const int64_t own = front.tiling.own;
    move(all.rows_of({next, own}), vectors.front(front).rows_of({0, own}));
    next += own;
  }
}

template <class T, class I>
int32_t solve_together(const Solve& how, const Solver<I>& solver, const Vectors<T>& vectors,
                       T* dealt) {
  const Plan<I>& plan = solver.plan;
  const Factor<I>& factor = solver.factors[how.matrix];
  const roz::Kind kind = solver.kind(1);
  const Operation operation = without_conjugation(kind, how.operation);
  // The Schur complement of marked rows is solved with by itself: the second step is the whole
  // solve with it, the others leave it alone.
  const bool apart = factor.schur != 0 && how.part != 0;
  const Steps steps = apart ? Steps(how.part == 1, how.part == 1, how.part == 3) : Steps(how.part),
              with_schur = apart ? Steps(how.part == 2, how.part == 2, how.part == 2) : steps;
  const int threads = thread_count();
  const Conjugation<T> conjugation(roz::System::conjugated(kind, how.operation));
  std::fill_n(vectors.own, vectors.product - vectors.own, T(0));
  move_rows(solver, vectors, dealt, [&](const Matrix<T>& from, const Matrix<T>& to) {
    copy_with<T>(conjugation, from, to);
  });

  const Range own{0, plan.supernodes};
  const auto solve_subtrees = [&](bool forward, bool diagonal, bool backward) {
    if (own.length == 0 || !(forward || diagonal || backward)) return int32_t(roz::kDone);
    roz::SolveTask<T, I> task{
        kind,
        plan.own.supernodes(reinterpret_cast<T*>(factor.l.get()),
                            reinterpret_cast<T*>(factor.u.get()), factor.pivots()),
        vectors.subtrees(plan), threads, operation};
    task.forward = forward ? own : roz::kNoSupernodes;
    task.diagonal = diagonal ? own : roz::kNoSupernodes;
    task.backward = backward ? own : roz::kNoSupernodes;
    task.division = &*plan.division;
    if (factor.files) task.store = &factor.files->subtrees;
    return int32_t(roz::solve(task));
  };
  int32_t error = solve_subtrees(steps.forward, steps.diagonal, false);
  const roz::System system(kind, operation);
  const int64_t count = int64_t(plan.fronts.size());
  const auto front = [&](int64_t k) {
    return FrontSolver<T, I>(system, k == plan.schur ? with_schur : steps, steps, solver, factor,
                             vectors, k, threads);
  };
  for (int64_t k = 0; k < count; ++k) error = std::min(error, front(k).forward());
  for (int64_t k = count; k-- > 0;) error = std::min(error, front(k).backward());
  error = std::min(error, solve_subtrees(false, false, steps.backward));
  move_rows(solver, vectors, dealt, [&](const Matrix<T>& to, const Matrix<T>& from) {
    copy_with<T>(conjugation, from, to);
  });
  return error;
}

// A caller's columns, in the order of the scaled matrix.
template <class T, class I>
struct Reordered {
  Matrix<T> x;
  roz::Placing<I> side;
  int64_t columns = x.columns;

  T& operator()(int64_t i, int64_t j) const { return x(side.order ? side.order[i] : i, j); }
};

// The same in its units.
template <class T, class I>
struct Scaled : Reordered<const T, I> {
  T operator()(int64_t i, int64_t j) const {
    const auto& [order, exponents, outside] = this->side;
    const int64_t row = order ? order[i] : i;
    return exponents ? roz::times_power(this->x(row, j), exponents[row]) : this->x(row, j);
  }
};

template <class From, class To>
void copy_all(int64_t rows, const From& from, const To& to) {
  for (int64_t j = 0; j < from.columns; ++j) {
    for (int64_t i = 0; i < rows; ++i) to(i, j) = from(i, j);
  }
}

}  // namespace

template <class T, class I>
int32_t solve(Solver<I>& solver, const Solve& how, const Matrix<const T>& b, const Matrix<T>& x) {
  const Communicator& all = solver.everybody();
  const Plan<I>& plan = solver.plan;
  const Factor<I>& factor = solver.factors[how.matrix];
  const int64_t together = std::min(b.columns, kTogether), size = together * int64_t(sizeof(T));
  const int64_t kept = solver.context.bytes_now;
  Buffer<char> places, room, dealt, work;
  const bool reorders = how.inside && all.first();
  int32_t error = provide(solver, {{&places, reorders ? b.rows * int64_t(sizeof(I)) : 0},
                                   {&room, all.first() ? b.rows * size : 0},
                                   {&dealt, plan.rows.own * size},
                                   {&work, Vectors<T>::count(plan) * size}});
  if (error != roz::kDone) return error;
  roz::Sides<I> sides = sides_of(solver, how.matrix, how.operation, how.part);
  if (how.scaled) sides.b.exponents = sides.x.exponents = nullptr;
  if (reorders) {
    I* const place = reinterpret_cast<I*>(places.get());
    for (int64_t k = 0; k < b.rows; ++k) place[solver.order.rows[k]] = I(k);
    sides.b = sides.x = {place};
  }
  const int32_t* const exponents = sides.x.exponents;

  T *const whole = reinterpret_cast<T*>(room.get()), *const own = reinterpret_cast<T*>(dealt.get());
  for (int64_t start = 0; start < b.columns; start += together) {
    const Range some{start, std::min(together, b.columns - start)};
    const Scaled<T, I> given{{b.columns_of(some), sides.b}};
    const Matrix<T> solution = x.columns_of(some);
    const Reordered<T, I> taken{solution, sides.x};
    if (!factor.on_first) {
      const Vectors<T> vectors(plan, some.length, reinterpret_cast<T*>(work.get()));
      plan.rows.deal(all, given, whole, own, on_threads);
      error = std::min(error, solve_together(how, solver, vectors, own));
      plan.rows.collect(all, own, whole, taken, on_threads);
    } else if (all.first()) {
      const Matrix<T> both{whole, b.rows, some.length, b.rows};
      copy_all(b.rows, given, both);
      error = std::min(error, solve_postponed(factor, how.operation, how.part, both));
      copy_all(b.rows, both, taken);
    }
    if (!all.first() || !exponents) continue;
    for (int64_t j = 0; j < solution.columns; ++j) {
      for (int64_t i = 0; i < solution.rows; ++i) {
        solution(i, j) = roz::times_power(solution(i, j), exponents[i]);
      }
    }
  }
  solver.context.bytes_now = kept;
  return all.least(error);
}

#define INSTANTIATE(p, T)                                                        \
  template int32_t solve(Solver<int32_t>&, const Solve&, const Matrix<const T>&, \
                         const Matrix<T>&);                                      \
  template int32_t solve(Solver<int64_t>&, const Solve&, const Matrix<const T>&, const Matrix<T>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
