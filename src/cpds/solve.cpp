// The solve with a distributed factor.
//
// Forward, every process solves with its subtrees. What these owe to the rows above, the processes
// of a front add up before they solve with it; backward, the fronts give the solution's rows to
// what lies below them.
#include "src/roz/solve.hpp"

#include "src/cpds/solver.hpp"

namespace dod::cpds {
namespace {

// Columns that are solved at a time, which bounds the memory.
constexpr int64_t kTogether = 64;

// What a process works with, for some columns.
template <class T>
struct Vectors {
  int64_t columns;
  T *own, *fronts;        // the rows of its subtrees with their copies, and those of
                          // its fronts
  T *by_place, *product;  // room for the rows of a front

  template <class I>
  static int64_t count(const Plan<I>& plan) {
    return plan.own.n + plan.front_rows + 2 * plan.highest;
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
  FrontSolver(roz::Kind kind, const Solver<I>& solver, T* factor, const Vectors<T>& vectors,
              int64_t front)
      : system_(kind, Operation::kPlain),
        plan_(solver.plan),
        front_(solver.plan.fronts[front]),
        team_(solver.teams[front_.team]),
        held_(front_.holding),
        tiling_(front_.tiling),
        factor_(factor + front_.factor),
        vectors_(vectors),
        x_(vectors.front(front_)) {}

  // Leaves the solution of a tile with those who hold its column, and with every process a part of
  // what the front owes to the rows above.
  void forward() const {
    each_row_below([&](const Matrix<T>& below, const Run& run) {
      for (int64_t j = 0; j < x_.columns; ++j) {
        for (int64_t i = 0; i < run.length; ++i) x_(run.to + i, j) += below(run.from + i, j);
      }
    });
    team_.all.sum(x_.data, x_.rows * x_.columns);

    const Matrix<T> owed = rows_from(0);
    std::fill_n(owed.data, owed.rows * owed.columns, T(0));
    for (int64_t k = 0; k < tiling_.own_count(); ++k) {
      const Matrix<T> own = x_.rows_of(tiling_[k]), part = scratch(own.rows);
      if (held_.has_row(k)) {
        copy<T>(owed_by(k), part);
        team_.in_row.sum(part.data, part.rows * part.columns, column_of(k));
      }
      if (!held_.has_column(k)) continue;
      if (held_.has_row(k)) {
        subtract<T>(part, own);
        solve_diagonal_forward(system_, panel(k), own);
        copy<T>(own, part);
      }
      team_.in_column.broadcast(part.data, part.rows * part.columns, row_of(k));
      copy<T>(part, own);
      roz::multiply(T(1), Operand<T>(below(k)), own, T(1), rows_from(k + 1));
    }

    // The sum over the processes is what is left of the rows above.
    const Range border{tiling_.own, tiling_.border()};
    if (!team_.all.first()) fill(x_.rows_of(border));
    for (int64_t t = tiling_.own_count(); t < tiling_.count(); ++t) {
      if (held_.has_row(t)) subtract<T>(owed_by(t), x_.rows_of(tiling_[t]));
    }
  }

  // Everybody has the rows above before, and all rows afterwards.
  void backward() const {
    for (int64_t t = tiling_.own_count(); t < tiling_.count(); ++t) {
      if (held_.has_row(t)) copy<T>(x_.rows_of(tiling_[t]), owed_by(t));
    }
    for (int64_t k = tiling_.own_count(); k-- > 0;) {
      const Matrix<T> own = x_.rows_of(tiling_[k]), part = scratch(own.rows);
      if (held_.has_column(k)) {
        fill(part);
        const Matrix<T> rest = below(k);
        if (rest.rows > 0) {
          roz::multiply(T(1), Operand<T>(rest, system_.kind.mirror()), rows_from(k + 1), T(0),
                        part);
        }
        team_.in_column.sum(part.data, part.rows * part.columns, row_of(k));
      }
      if (!held_.has_row(k)) continue;
      if (held_.has_column(k)) {
        subtract<T>(part, own);
        solve_diagonal_backward(system_, panel(k), own);
        copy<T>(own, part);
      }
      team_.in_row.broadcast(part.data, part.rows * part.columns, column_of(k));
      copy<T>(part, owed_by(k));
    }

    const Matrix<T> own = scratch(tiling_.own);
    fill(own);
    for (int64_t k = 0; k < tiling_.own_count() && team_.column == 0; ++k) {
      if (held_.has_row(k)) copy<T>(owed_by(k), own.rows_of(tiling_[k]));
    }
    team_.all.sum(own.data, own.rows * own.columns);
    copy<T>(own, x_.rows_of({0, tiling_.own}));
    each_row_below([&](const Matrix<T>& below, const Run& run) {
      copy<T>(x_.rows_of({run.to, run.length}), below.rows_of({run.from, run.length}));
    });
  }

 private:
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

  // The factor's columns of a tile: with the diagonal block, if this process has it, and without.
  roz::Panel<T, I> panel(int64_t tile) const {
    return {held_.column(factor_, tile), {}, 0, nullptr, nullptr};
  }
  Matrix<T> below(int64_t tile) const {
    const Matrix<T> column = held_.column(factor_, tile);
    const int64_t rows = held_.rows_from(tile + 1);
    return column.rows_of({column.rows - rows, rows});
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
  const Plan<I>& plan_;
  const Front<I>& front_;
  const Team& team_;
  const Holding& held_;
  const Tiling& tiling_;
  T* const factor_;
  const Vectors<T>& vectors_;
  const Matrix<T> x_;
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
int32_t solve_together(roz::Kind kind, const Solver<I>& solver, const Factor<I>& factor,
                       const Vectors<T>& vectors, T* dealt) {
  const Plan<I>& plan = solver.plan;
  const int threads = thread_count();
  T* const fronts = reinterpret_cast<T*>(factor.fronts.get());
  std::fill_n(vectors.own, vectors.product - vectors.own, T(0));
  move_rows(solver, vectors, dealt,
            [](const Matrix<T>& from, const Matrix<T>& to) { copy<T>(from, to); });

  const Range own{0, plan.supernodes};
  const auto solve_subtrees = [&](Range forward, Range backward) {
    if (own.length == 0) return int32_t(roz::kDone);
    roz::SolveTask<T, I> task{
        kind,
        plan.own.supernodes(reinterpret_cast<T*>(factor.l.get()),
                            reinterpret_cast<T*>(factor.u.get()), factor.ipiv.get()),
        vectors.subtrees(plan), threads};
    task.forward = task.diagonal = forward;
    task.backward = backward;
    return int32_t(roz::solve(task));
  };
  int32_t error = solve_subtrees(own, roz::kNoSupernodes);
  const int64_t count = int64_t(plan.fronts.size());
  for (int64_t k = 0; k < count; ++k) {
    FrontSolver<T, I>(kind, solver, fronts, vectors, k).forward();
  }
  for (int64_t k = count; k-- > 0;) {
    FrontSolver<T, I>(kind, solver, fronts, vectors, k).backward();
  }
  error = std::min(error, solve_subtrees(roz::kNoSupernodes, own));
  move_rows(solver, vectors, dealt,
            [](const Matrix<T>& to, const Matrix<T>& from) { copy<T>(from, to); });
  return error;
}

}  // namespace

template <class T, class I>
int32_t solve(Solver<I>& solver, int64_t matrix, const Matrix<const T>& b, const Matrix<T>& x) {
  const Communicator& all = solver.everybody();
  const Plan<I>& plan = solver.plan;
  const int64_t together = std::min(b.columns, kTogether), size = together * int64_t(sizeof(T));
  const int64_t kept = solver.context.bytes_now;
  Buffer<char> room, dealt, work;
  int32_t error = provide(solver, {{&room, all.first() ? b.rows * size : 0},
                                   {&dealt, plan.rows.own * size},
                                   {&work, Vectors<T>::count(plan) * size}});
  if (error != roz::kDone) return error;
  T *const whole = reinterpret_cast<T*>(room.get()), *const own = reinterpret_cast<T*>(dealt.get());
  for (int64_t start = 0; start < b.columns; start += together) {
    const Range some{start, std::min(together, b.columns - start)};
    const Vectors<T> vectors(plan, some.length, reinterpret_cast<T*>(work.get()));
    plan.rows.deal(all, b.columns_of(some), whole, own);
    error = std::min(error,
                     solve_together(solver.kind(0), solver, solver.factors[matrix], vectors, own));
    plan.rows.collect(all, own, whole, x.columns_of(some));
  }
  solver.context.bytes_now = kept;
  return all.least(error);
}

#define INSTANTIATE(p, T)                                                                      \
  template int32_t solve(Solver<int32_t>&, int64_t, const Matrix<const T>&, const Matrix<T>&); \
  template int32_t solve(Solver<int64_t>&, int64_t, const Matrix<const T>&, const Matrix<T>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
