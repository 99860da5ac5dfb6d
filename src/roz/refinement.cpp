// Refinement of solutions that a caller has, on a solver's context or through its handle.
#include <dod/roz_refine.h>

#include <bit>

#include "src/roz/needs.hpp"
#include "src/roz/refine.hpp"
#include "src/roz/solver.hpp"
#include "src/service/team.hpp"

// The solver knows the matrix's pattern, which callers name again.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// Improves solutions that a caller already has, in one of two ways. The first runs
// refine_solutions() as a step on a context, with the matrix values kept beside its factor. The
// second builds a LinearSystem from a handle and the caller's own values, lets refine() correct
// the solutions in place, and then asks find_norm() for what is left, if that is wanted.
template <class T, class I>
int32_t refine_in_context(const Context<I>& given) {
  return run_step<T, I>(Step::kRefine, given, [](Context<I>& c) {
    c.a_values = factor_of<I>(c).values.get();
    return refine_solutions<T, I>(c);
  });
}

// The system of the caller's values, with corrections from a factor that may be that of others.
template <class T, class I>
int32_t refine_with_handle(Solver<I>* solver, I matrix_number, const T* values, I* vazav,
                           const T* rhs, T* solution) try {
  // has_factor() counts matrices from 0, while callers and solve_plainly() count from 1.
  if (!has_factor<T>(solver, matrix_number - 1) || !values || !rhs || !solution) return kBadInput;
  const int64_t n = solver->structure.n, nrhs = solver->right_hand_sides;
  if (nrhs < 1) return kDone;
  LinearSystem<T, I> system;
  system.a = {solver->pattern(), values, solver->type->hermitian, operation_of(vazav),
              &solver->columns};
  // Holds its surroundings by reference, so the system must not outlive this call.
  system.solve = [&](const Matrix<const T>& r, const Matrix<T>& correction) {
    return solve_plainly<T>(*solver, matrix_number, vazav, r, correction);
  };
  const double bytes = (sizeof(T) + 2.0 * sizeof(I)) * double(solver->ja.size());
  system.threads = threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE);

  Refinement refinement(vazav[kRefinement], vazav[kTolerance]);
  // Set before both calls below, so that refine() and find_norm() measure against the same size.
  refinement.over_all = true;
  const Matrix<const T> b{rhs, n, nrhs, n};
  const Matrix<T> x{solution, n, nrhs, n};
  // After an error vazav stays as it was, though earlier steps may already have changed the
  // solution.
  if (const int32_t error = refine(system, b, x, refinement)) return error;
  vazav[kRefined] = I(refinement.residuals);
  // A negative entry asks for the norm and is then overwritten with the bits of the float. A norm
  // of 1 comes back as 1065353216, so the request has to be made anew before the next call.
  if (vazav[kResidual] >= 0) return kDone;
  float norm = 0;
  const int32_t error = find_norm<T, I>(system, b, x, refinement, norm);
  vazav[kResidual] = I(std::bit_cast<uint32_t>(norm));
  return error;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I, Context, kind, T, R)                                                       \
  int32_t dod_roz_##p##roz_refinement_##kind(Context* context) {                                \
    return dod::roz::refine_in_context<T, I>(*context);                                         \
  }                                                                                             \
  void dod_roz_##p##iter_ref_##kind(DOD_ROZ_FUSED_PARAMETERS(I, T, R)) {                        \
    *error = dod::roz::refine_with_handle<T, I>(dod::roz::solver_in<I>(handle), *matrix_number, \
                                                values, vazav, rhs, solution);                  \
  }
DOD_ROZ_FOR_EACH(EXPORT)
