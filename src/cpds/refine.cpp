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
      // Meets the last call of process 0, so that all return the same code.
      if (columns == 0) return all.least(int32_t(roz::kDone));
      // The shape is needed here because all processes must cut the columns into the same pieces;
      // the data stay with process 0.
      solve<T, I>(solver, how, {nullptr, n, columns, n}, {nullptr, n, columns, n});
    }
  }
  // Stays if memory runs out. The exception ends here because the 0 below must still go out, or
  // the others would wait for a next solve.
  int32_t error = roz::kNoMemory;
  try {
    error = work([&](const Matrix<const T>& b, const Matrix<T>& x) {
      // Must not be 0, which would end the others' loop while process 0 goes into a solve.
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

// The scaled matrix on process 0.
template <class T, class I>
roz::LinearSystem<T, I> system_of(const Solver<I>& solver, Operation operation) {
  const int64_t matrix = solver.context.matrix_index;
  const Factor<I>& factor = solver.factors[matrix];
  const roz::Sides<I> sides = sides_of(solver, matrix, operation, 0);
  roz::LinearSystem<T, I> system;
  system.a = {solver.pattern(), reinterpret_cast<const T*>(factor.values.get()),
              solver.type->hermitian, operation, &solver.columns};
  system.row_exponents = sides.b.exponents;
  system.column_exponents = sides.x.exponents;
  system.trust = factor.trust;
  // A value and two indices for each entry: 16 bytes for double with 32-bit indices.
  const double bytes = (sizeof(T) + 2.0 * sizeof(I)) * double(solver.ja.size());
  system.threads = thread_count({.bytes = bytes});
  system.most_threads = thread_count();
  return system;
}

}  // namespace

template <class T, class I>
int32_t solve_wholly(Solver<I>& solver, const Matrix<const T>& b, const Matrix<T>& x,
                     bool has_solutions) {
  const Communicator& all = solver.everybody();
  roz::Context<I>& c = solver.context;
  // `room` goes away on return, so the count of bytes is set back to this after the solve.
  const int64_t kept = c.bytes_now;
  roz::Request request{{c.vazav[roz::kRefinement], c.vazav[roz::kTolerance]},
                       has_solutions,
                       c.vazav[roz::kResidual] < 0};
  Buffer<char> room;
  // The others ask for no bytes but still take part in `provide`.
  const int64_t columns = all.first() ? request.together(b.columns) : 0;
  int32_t error = provide(solver, {{&room, b.rows * columns * int64_t(sizeof(T))}});
  if (error != roz::kDone) return error;
  const Solve how{c.matrix_index, roz::operation_of(c.vazav), 0, true};
  error = lead<T>(solver, how, [&](const auto& solve) {
    const ThreadLimit threads(thread_count());
    roz::LinearSystem<T, I> system = system_of<T>(solver, how.operation);
    system.solve = solve;
    return roz::solve_scaled(system, b, x, x, reinterpret_cast<T*>(room.get()), request);
  });
  c.bytes_now = kept;
  // `lead` gives all processes the same code, so either all reach the broadcast or none does.
  if (error != roz::kDone) return error;
  // Only process 0 has run the refinement, so its request alone holds these. The norm travels as
  // its bits to fit beside an integer.
  int32_t results[] = {request.corrections, std::bit_cast<int32_t>(request.norm)};
  all.broadcast(results, 2);
  c.vazav[roz::kRefined] = I(results[0]);
  // Takes the place of the negative number that asked for the norm. Without the step through
  // uint32_t, bits with the highest one set would become negative in a 64-bit setting; a norm of 1
  // arrives as 1065353216.
  if (request.wants_norm) c.vazav[roz::kResidual] = I(uint32_t(results[1]));
  return error;
}

template <class T, class I>
int32_t try_out(Solver<I>& solver) {
  const auto with = [&](Operation operation) {
    const Solve how{solver.context.matrix_index, operation, 0, true};
    return lead<T>(solver, how, [&](const auto& solve) {
      roz::LinearSystem<T, I> system = system_of<T>(solver, operation);
      system.solve = solve;
      return roz::try_out(system);
    });
  };
  const int32_t error = with(Operation::kPlain);
  // With one triangle stored, the first trial is enough. Otherwise the transposed system is tried
  // too, unless the first trial failed; all processes know that code, so they start the second one
  // together.
  return error != roz::kDone || solver.type->triangle ? error : with(Operation::kTransposed);
}

#define INSTANTIATE(p, T)                                                                          \
  template int32_t solve_wholly(Solver<int32_t>&, const Matrix<const T>&, const Matrix<T>&, bool); \
  template int32_t solve_wholly(Solver<int64_t>&, const Matrix<const T>&, const Matrix<T>&, bool); \
  template int32_t try_out<T>(Solver<int32_t>&);                                                   \
  template int32_t try_out<T>(Solver<int64_t>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
