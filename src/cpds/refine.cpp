// Whole solves whose solutions can be trusted.
//
// Process 0 looks at the residuals: with all its threads it is done before the processes of a node
// could have told each other their parts. The others solve with it until it says that it is done.
#include "src/roz/refine.hpp"

#include <bit>

#include "src/cpds/solver.hpp"
#include "src/service/team.hpp"

namespace dod::cpds {
namespace {

// Runs work(solve) on process 0. All processes take part when that calls solve(b, x).
template <class T, class I, class Work>
int32_t lead(Solver<I>& solver, const Solve& how, const Work& work) {
  const Communicator& all = solver.everybody();
  const int64_t n = solver.context.order;
  int64_t columns = 0;  // of the next solve; 0 ends
  if (!all.first()) {
    for (;;) {
      all.broadcast(&columns, 1);
      if (columns == 0) return all.least(int32_t(roz::kDone));
      solve<T, I>(solver, how, {nullptr, n, columns, n}, {nullptr, n, columns, n});
    }
  }
  int32_t error = roz::kNoMemory;
  try {
    error = work([&](const Matrix<const T>& b, const Matrix<T>& x) {
      columns = b.columns;
      all.broadcast(&columns, 1);
      return solve<T, I>(solver, how, b, x);
    });
  } catch (const std::bad_alloc&) {
  }
  columns = 0;
  all.broadcast(&columns, 1);
  return all.least(error);
}

// to = from, whose rows are multiplied by 2^(sign exponent).
template <class T>
void scale_rows(const Matrix<const T>& from, const int32_t* exponents, int sign,
                const Matrix<T>& to, int threads) {
  if (!exponents && from.data == to.data) return;
  split(from.rows, threads, [&](Slice rows) {
    for (int64_t j = 0; j < from.columns; ++j) {
      for (int64_t i = rows.start; i < rows.start + rows.length; ++i) {
        to(i, j) = roz::times_power(from(i, j), exponents ? sign * exponents[i] : 0);
      }
    }
  });
}

// The whole solve, or only the refinement of what x has, by process 0. All of it works on the
// scaled matrix.
template <class T, class I>
class WholeSolve {
 public:
  int corrections = 0;
  float norm = 0;

  WholeSolve(const Solver<I>& solver, Operation operation, bool has_solutions, T* room)
      : settings_(solver.context.vazav), has_solutions_(has_solutions), room_(room) {
    const Factor<I>& factor = solver.factors[solver.context.matrix_index];
    // The right-hand sides belong to the matrix's rows and the solution to its columns; with the
    // transposed matrix it is the other way round.
    before_ = factor.scaling.of_rows(), after_ = factor.scaling.of_columns();
    if (operation != Operation::kPlain) std::swap(before_, after_);
    system_.a = {solver.pattern(), reinterpret_cast<const T*>(factor.values.get()),
                 solver.type->hermitian, operation, &solver.columns};
    system_.row_exponents = before_;
    system_.trust = factor.trust;
    const double bytes = (sizeof(T) + 2.0 * sizeof(I)) * double(solver.ja.size());
    system_.threads = thread_count({.bytes = bytes});
  }

  // Some columns, with room for so many.
  template <class Solve>
  int32_t run(const Solve& solve, const Matrix<const T>& given, const Matrix<T>& x) {
    system_.solve = solve;
    const Matrix<T> b{room_, given.rows, given.columns, given.rows};
    scale_rows(given, before_, 1, b, system_.threads);
    int32_t error = roz::kDone;
    if (has_solutions_) {
      scale_rows<T>(x, after_, -1, x, system_.threads);
    } else {
      error = solve(b, x);
    }
    const I steps = settings_[roz::kRefinement];
    roz::Refinement refinement(steps, settings_[roz::kTolerance]);
    if (!error && steps != 0) error = roz::refine<T, I>(system_, b, x, refinement);
    if (!error && !has_solutions_) error = roz::make_right<T, I>(system_, b, x, corrections);
    if (!error && settings_[roz::kResidual] < 0) {
      error = roz::find_norm<T, I>(system_, b, x, refinement, norm);
    }
    corrections += refinement.residuals;
    scale_rows<T>(x, after_, 1, x, system_.threads);
    return error;
  }

 private:
  const I* const settings_;
  const bool has_solutions_;
  T* const room_;
  const int32_t *before_, *after_;
  roz::LinearSystem<T, I> system_;
};

}  // namespace

template <class T, class I>
int32_t solve_wholly(Solver<I>& solver, const Matrix<const T>& b, const Matrix<T>& x,
                     bool has_solutions) {
  const Communicator& all = solver.everybody();
  roz::Context<I>& c = solver.context;
  // Enough for fast products. What callers ask for concerns all right-hand sides at once.
  constexpr int64_t kTogether = 64;
  const bool asked = c.vazav[roz::kRefinement] != 0 || c.vazav[roz::kResidual] < 0;
  const int64_t together = asked ? b.columns : std::min(b.columns, kTogether), kept = c.bytes_now;
  Buffer<char> room;
  int32_t error =
      provide(solver, {{&room, all.first() ? b.rows * together * int64_t(sizeof(T)) : 0}});
  if (error != roz::kDone) return error;
  const Solve how{c.matrix_index, roz::operation_of(c.vazav), 0, true};
  int32_t results[2] = {};
  error = lead<T>(solver, how, [&](const auto& solve) {
    WholeSolve<T, I> whole(solver, how.operation, has_solutions, reinterpret_cast<T*>(room.get()));
    int32_t error = roz::kDone;
    for (int64_t start = 0; start < b.columns && error == roz::kDone; start += together) {
      const Range some{start, std::min(together, b.columns - start)};
      error = whole.run(solve, b.columns_of(some), x.columns_of(some));
    }
    results[0] = whole.corrections;
    results[1] = std::bit_cast<int32_t>(whole.norm);
    return error;
  });
  c.bytes_now = kept;
  if (error != roz::kDone) return error;
  all.broadcast(results, 2);
  c.vazav[roz::kRefined] = I(results[0]);
  if (c.vazav[roz::kResidual] < 0) c.vazav[roz::kResidual] = I(uint32_t(results[1]));
  return error;
}

#define INSTANTIATE(p, T)                                                                          \
  template int32_t solve_wholly(Solver<int32_t>&, const Matrix<const T>&, const Matrix<T>&, bool); \
  template int32_t solve_wholly(Solver<int64_t>&, const Matrix<const T>&, const Matrix<T>&, bool);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
