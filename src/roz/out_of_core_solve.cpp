// Solves with a factor in a file, with functions for each kind of matrix.
#include <dod/roz_out_of_core.h>

#include <algorithm>

#include "src/roz/out_of_core.hpp"

namespace dod::roz {
namespace {

// Solves in place. There is no result: an error goes to the record alone, and success leaves an
// earlier error there.
template <class T, class I>
void run(int mtype, I ldb, I nrhs, I nthreads, const I* operation, T* b, int64_t step,
         void* of_caller) {
  if (!of_caller) return;
  FileRecord& record = *static_cast<FileRecord*>(of_caller);
  const Solver<I>* const solver = solver_in<T, I>(record, mtype);
  const auto take = [&](int64_t some) -> int32_t {
    if (!solver) return kBadInput;
    return solve_step<T, I>(*solver, some, operation, std::max<I>(nthreads, 1),
                            {b, solver->structure.n, nrhs, ldb});
  };
  int32_t error = kDone;
  if (!begins_to_solve(record, nrhs)) {
    if (step >= 0 && step <= 3) error = take(step);
  } else {  // which the factorization has done
    // Step 0 takes both parts in this order, and the second only if the first went well. Step 2 or
    // 3 takes its own part, and step 1 matches neither, so that b stays as the factorization left
    // it.
    for (const int64_t later : {2, 3}) {
      if (error == kDone && (step == 0 || step == later)) error = take(later);
    }
  }
  if (error != kDone) record.error = error;
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(factorization, solve, arguments, mtype, I, T)                         \
  void solve(DOD_ROZ_FILE_SOLVE_##arguments(I, T)) {                                 \
    dod::roz::run<T, I>(mtype, *ldb, *nrhs, *nthreads, operation, b, *step, record); \
  }
DOD_ROZ_FOR_EACH_IN_FILE(EXPORT)
