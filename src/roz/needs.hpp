// What a step needs that callers run by themselves on a solver's context: the same on one process
// and on many.
#pragma once

#include "src/roz/context.hpp"

namespace dod::roz {

enum class Step { kFactorize, kToFactor, kSolve, kFromFactor, kRefine };

// Whether a context, its solver and the factor that it names have what a step needs. `has_vectors`
// says whether b and x are to be on this process; the marked rows are known to the first one.
template <class I, class Solver>
int32_t check(Step step, const Context<I>& c, const Solver& solver, bool has_vectors = true) {
  if (!c.vazav || c.matrix_index < 0 || c.matrix_index >= int64_t(solver.factors.size())) {
    return kBadInput;
  }
  if (step == Step::kFactorize) return kDone;
  const FactorState& factor = solver.factors[c.matrix_index];
  const bool refines = step == Step::kRefine, first = c.rank == 0;
  // A factorization in a file, to which the record leads, may take the first step of a solve.
  const bool possible = step == Step::kSolve      ? factor.can_solve(c.solve_part)
                        : refines                 ? factor.can_solve(0)
                        : step == Step::kToFactor ? factor.complete || c.ooc_record
                                                  : factor.complete;
  if (!possible) return kBadInput;
  if (wants_part(c.vazav) && (refines || (first && solver.marked.empty()))) return kBadInput;
  if (c.nrhs < 1) return kDone;

  const void* const solution = c.vazav[kInPlace] && !refines ? c.b : c.x;
  const bool takes_b = step == Step::kToFactor || refines,
             gives_x = step == Step::kFromFactor || refines;
  if (has_vectors && ((takes_b && !c.b) || (gives_x && !solution))) return kBadInput;
  return c.rhs || !(first || step == Step::kToFactor) ? kDone : kBadInput;
}

// Whether a step that works on a context's own arrays has them. Those that a solver on many
// processes shows are others, and its own.
template <class I, class... Arrays>
bool has_arrays(const Context<I>& c, const Arrays*... arrays) {
  return (arrays && ...) && (!c.solver || solver_at<Solver<I>>(c.solver));
}

// Lets a context show an array, and releases the one before. A copy of a solver's context leaves
// that to the solver's own.
template <class I, class T>
void replace(Context<I>& c, T* Context<I>::*place, T* array) {
  const Context<I>& own = c.solver ? solver_of<I>(c).context : c;
  T* const before = std::exchange(c.*place, array);
  if (&own == &c || own.*place != before) dod_serv_deallocate(before);
}

// Runs a step of a solve on a caller's context, for a solver on one process: work(context) gets a
// copy that shows what the solver has now.
template <class T, class I, class Work>
int32_t run_step(Step step, const Context<I>& given, const Work& work) try {
  const Solver<I>* const solver = solver_at<Solver<I>>(given.solver);
  if (!solver || !solver->template has_elements<T>()) return kBadInput;
  if (const int32_t error = check<I>(step, given, *solver)) return error;
  if (given.nrhs < 1) return kDone;
  Context<I> c = renewed<I>(given);
  c.nthreads = std::max(given.nthreads, I(1));
  return work(c);
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

}  // namespace dod::roz
