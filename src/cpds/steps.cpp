// The steps of a factorization for callers who take them one by one.
#include "src/cpds/solver.hpp"

namespace dod::cpds {
namespace {

// Factorizes the matrix values that the current factor already holds, and returns kBadInput where
// it holds none, so the export that takes values has to come first.
template <class T, class I>
int32_t factorize_taken_values(Solver<I>& solver) {
  // Every process knows this flag, though the values lie on process 0 alone, so all choose the
  // same branch and none waits for messages from another.
  const bool taken = solver.factors[solver.context.matrix_index].has_values;
  return taken ? factorize<T>(solver) : int32_t(roz::kBadInput);
}

// Whether a caller may go on with a context.
template <class I>
int32_t has_solver(roz::Context<I>* c) {
  // The step does nothing: the result is kDone if run_step finds a solver with integers of this
  // width, and kBadInput otherwise, also for a null context.
  return run_step<I>(c, [](const Solver<I>&) { return roz::kDone; });
}

}  // namespace
}  // namespace dod::cpds

// Both go through run_factorization, which refuses a solver with elements other than T and runs
// the check for kFactorize before the step.
#define EXPORT(p, I, Context, kind, T, R)                                                  \
  int32_t dod_cpds_##p##copy_a2l_value_##kind(Context* c) {                                \
    return dod::cpds::run_factorization<T, I>(                                             \
        c, [](auto& solver) { return dod::cpds::take_values<T>(solver); });                \
  }                                                                                        \
  int32_t dod_cpds_##p##fct_omp_driver_##kind(Context* c) {                                \
    return dod::cpds::run_factorization<T, I>(c, dod::cpds::factorize_taken_values<T, I>); \
  }
DOD_ROZ_FOR_EACH(EXPORT)
#undef EXPORT

#define EXPORT(p, I, Context)                                                                    \
  int32_t dod_cpds_##p##create_vbsr_omp(Context* c) { return dod::cpds::has_solver<I>(c); }      \
  int32_t dod_cpds_##p##for_parallel_fct_omp(Context* c) { return dod::cpds::has_solver<I>(c); } \
  int32_t dod_cpds_##p##matrix2factor_omp(Context* c) { return dod::cpds::has_solver<I>(c); }    \
  int32_t dod_cpds_##p##matrix2factor_nonsym_omp(Context* c) { return dod::cpds::has_solver<I>(c); }
DOD_ROZ_FOR_EACH_COPY(EXPORT)
