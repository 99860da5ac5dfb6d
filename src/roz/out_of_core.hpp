// What exported functions share that work on factors in files: the way from a caller's record to
// the solver, and the steps of a solve.
#pragma once

#include <array>

#include "src/roz/solver.hpp"

namespace dod::roz {

// Null if the record leads to a solver for other matrices, or its context to none of its factors.
template <class T, class I>
Solver<I>* solver_in(const FileRecord& record, int mtype) {
  auto* const solver = solver_at<Solver<I>>(record.solver);
  if (!solver || solver->type->mtype != mtype || !solver->template has_elements<T>()) {
    return nullptr;
  }
  const I number = solver->context.matrix_index;
  return number >= 0 && number < int64_t(solver->factors.size()) ? solver : nullptr;
}

// Whether the factorization takes the first step of the solve.
inline bool begins_to_solve(const FileRecord& record, int64_t nrhs) {
  return (record.phase == 13 || record.phase == 23) && record.solves_later == 0 && nrhs == 1;
}

// The setting for what callers name 0, 1 and 2. Functions for real symmetric matrices don't read
// it.
template <class I>
I operation_of(const MatrixType& type, const I* operation) {
  if (type.triangle && !type.complex) return 0;
  constexpr I kSettings[] = {0, 2, 1};
  if (*operation >= 0 && *operation <= 2) return kSettings[*operation];
  return type.triangle ? 0 : 2;
}

// Solves in place with the current factor, or takes one step of that.
template <class T, class I>
int32_t solve_step(const Solver<I>& solver, int64_t step, const I* operation, I threads,
                   const Matrix<T>& x) {
  if (!factor_of<I>(solver.context).can_solve(step)) return kBadInput;
  std::array<I, 64> settings{};
  settings[kOperation] = operation_of(*solver.type, operation);
  Context<I> c = renewed<I>(solver.context);
  c.vazav = settings.data();
  c.solve_part = I(step);
  c.nthreads = threads;
  return solve_part<T, I>(c, x);
}

}  // namespace dod::roz
