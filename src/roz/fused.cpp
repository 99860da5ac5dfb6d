// Factorizations and solves in one call, with functions for each kind of matrix. They run the steps
// of dod_roz_zazive on the solver in its handle.
#include <dod/core/serv.h>
#include <dod/roz_fused.h>
#include <dod/serv.h>

#include <array>
#include <cmath>
#include <cstdio>

#include "src/roz/solver.hpp"

// The solver knows the matrix's pattern, which callers name again.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// What run() returns if the caller asked to look for such values and the matrix has one; then
// nothing is factorized.
constexpr int32_t kNotANumber = -13;

// What a function's name says.
struct Function {
  // EXPORT fills these by position, so their order must agree with its list.
  bool several, sequential;  // right-hand sides; on the caller's thread alone
  int mtype, operation, pivoting;
  bool single;
};

// Two threads or more come in pairs. Where the library may choose, small matrices get few.
int threads_for_order(int64_t n) {
  // With 16 threads and a free choice, n = 500 gets 1 and n = 5000 gets 8. Without that choice
  // only kMost and the rounding apply.
  constexpr int kMost = 64;
  int64_t threads;
  dod_roz_roz_get_num_threads(&threads);
  if (dod_serv_get_dynamic()) {
    if (n < 1000) return 1;
    if (n < 10000) threads = std::min<int64_t>(threads, 8);
  }
  // The division drops an odd thread: 7 become 6. One thread is kept apart, as it would become
  // none.
  return threads == 1 ? 1 : int(std::min<int64_t>(threads, kMost)) / 2 * 2;
}

// The caller's settings, but for those that the function's name decides.
template <class I>
std::array<I, 64> settings_of(const Function& function, const I* vazav) {
  // A copy, so that the steps neither see settings that don't belong to this function nor write
  // into the caller's array. run() hands back the number of replaced pivots itself.
  std::array<I, 64> settings;
  std::copy_n(vazav, settings.size(), settings.begin());
  settings[kInPlace] = settings[kPartial] = settings[kSchur] = settings[kReplaced] = 0;
  settings[kOperation] = I(function.operation);
  settings[kPivoting] = I(function.pivoting);
  return settings;
}

// Looks at real numbers, so complex values must be passed with twice their count.
template <class R>
bool has_nan(const void* values, int64_t count) {
  const R* const begin = static_cast<const R*>(values);
  return std::any_of(begin, begin + count, [](R value) { return std::isnan(value); });
}

template <class I>
bool has_nan(const Solver<I>& solver, const void* values) {
  // The last row pointer serves as the number of entries: 10 complex ones are 20 numbers to look
  // at.
  const int64_t count = int64_t(solver.ia.back()) * (solver.type->complex ? 2 : 1);
  return solver.single ? has_nan<float>(values, count) : has_nan<double>(values, count);
}

// Those of the last factorization.
int64_t operations_of(const MatrixType& type, const Outcome& outcome) {
  // Per multiplication 4 for LU and 2 for the symmetric kinds, and four times that for complex
  // numbers: 1000 multiplications make 2000 for a real Cholesky factorization and 16000 for a
  // complex LU.
  const int of_kind = type.factorization == Factorization::kLu ? 4 : 2;
  return int64_t(outcome.multiplications * of_kind * (type.complex ? 4 : 1));
}

// Before the factorization `factorized` equals `start`, so a call that only solves has its whole
// time counted as substitution. That line is left out where just a part of the solve is run.
struct Statistics {
  double start = 0, factorized = 0, end = 0;  // seconds
  int64_t operations = 0;

  void print(const Phases& phases) const {
    const auto print_time = [](const char* what, double seconds) {
      std::printf("%-39s: %1.7f sec \n", what, seconds);
    };
    if (phases.factorizes()) print_time("Numerical factorization time", factorized - start);
    if (phases.solves() && phases.part == 0) {
      print_time("Forward and Backward substitution time", end - factorized);
    }
    print_time("Total time", end - start);
    if (phases.factorizes()) {
      std::printf("Zazive FLOPS                      : %lld\n", (long long)operations);
    }
  }
};

// Checks the call against the solver in the handle, then factorizes, solves or does both with
// settings of its own. Callers are C functions, so a failed allocation is turned into an error
// code here and doesn't leave as an exception.
template <class I>
int32_t run(const Function& function, void** handle, const I* change_list, Call<I> call) try {
  Solver<I>* const solver = solver_in<I>(handle);
  const Phases* const phases = find_phases(call.phase);
  // An analysis alone is refused, since these functions need a solver that has one. Its matrix
  // type and precision must be those in the function's name, as the values are read accordingly,
  // and the matrix number counts from 1.
  if (!phases || phases->last == 1 || !solver || solver->type->mtype != function.mtype ||
      solver->single != function.single || call.mnum < 1 ||
      call.mnum > int64_t(solver->factors.size())) {
    return kBadInput;
  }
  Factor<I>& factor = solver->factors[call.mnum - 1];
  // The factor is kept only if the caller says that the list of changes counts, the list is empty,
  // and there is a factor to solve with. Otherwise all is factorized anew.
  const bool unchanged = phases->factorizes() && call.vazav[kChanges] == 1 && change_list &&
                         change_list[0] == 0 && factor.can_solve(0);
  // A phase that also solves goes on from here and merely skips the factorization.
  if (unchanged && call.phase == 22) return kDone;

  I* const vazav = call.vazav;
  std::array<I, 64> settings = settings_of(function, vazav);
  const bool prints = call.msglvl == 1;
  call.vazav = settings.data();
  // The steps are kept quiet; what is printed comes from the statistics below. `prints` therefore
  // has to be read before this.
  call.msglvl = 0;
  call.mtype = I(function.mtype);
  call.n = I(solver->structure.n);
  call.nrhs = function.several ? solver->right_hand_sides.load() : 1;

  // Holds until the function returns, so both the factorization and the solve obey it. It needs
  // call.n, which is set just above.
  const ThreadLimit limit(function.sequential ? 1 : threads_for_order(call.n));
  int32_t error = kDone;
  Statistics statistics;
  statistics.start = statistics.factorized = dod_serv_dsecnd();
  if (phases->factorizes() && !unchanged) {
    if (vazav[kFindsNan] == 1 && call.a && has_nan(*solver, call.a)) {
      // The old factor no longer belongs to the values that the caller has now, so it is marked as
      // incomplete.
      factor.complete = false;
      error = kNotANumber;
    } else {
      error = factorize(call, *solver);
      statistics.operations = operations_of(*solver->type, factor.outcome);
    }
    // The copy began with 0, so this adds just the pivots of this call: 2 from before and 3 now
    // make 5.
    vazav[kReplaced] += settings[kReplaced];
    statistics.factorized = dod_serv_dsecnd();
  }
  // After a failed factorization the solution is left untouched.
  if (error == kDone && phases->solves()) error = solve(call, phases->part, *solver);
  statistics.end = dod_serv_dsecnd();
  if (prints) statistics.print(*phases);
  return error;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

// The solve alone.
template <class T, class I>
int32_t solve_all(const Solver<I>* solver, I matrix_number, const I* vazav, const T* rhs,
                  T* solution, bool prints) try {
  // Matrix numbers count from 1 for callers and from 0 in this check, which comes first because
  // the solve relies on the factor.
  if (!has_factor<T>(solver, matrix_number - 1)) return kBadInput;
  const double start = dod_serv_dsecnd();
  const int64_t n = solver->structure.n, nrhs = solver->right_hand_sides;
  // Right-hand sides and solutions are dense columns of length n without gaps: with n = 100, the
  // third column begins at 200. The caller's settings are passed on as they are, and no limit is
  // set on the threads here.
  const int32_t error =
      solve_plainly<T>(*solver, matrix_number, vazav, {rhs, n, nrhs, n}, {solution, n, nrhs, n});
  if (prints && !error) {
    std::printf("\n\nForward and Backward substitution time : %1.7f sec",
                dod_serv_dsecnd() - start);
  }
  return error;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

}  // namespace
}  // namespace dod::roz

// Turns the pointers of the C interface into values. The size of R tells single from double
// precision, for complex matrices too. The right-hand side loses its const only because Call
// serves both uses.
#define EXPORT(function, several, sequential, mtype, operation, pivoting, I, T, R)               \
  void function(DOD_ROZ_FUSED_PARAMETERS(I, T, R)) {                                             \
    *error = dod::roz::run<I>({several, sequential, mtype, operation, pivoting, sizeof(R) == 4}, \
                              handle, change_list,                                               \
                              {.mnum = *matrix_number,                                           \
                               .phase = *phase,                                                  \
                               .a = values,                                                      \
                               .vazav = vazav,                                                   \
                               .msglvl = *message_level,                                         \
                               .b = const_cast<T*>(rhs),                                         \
                               .x = solution});                                                  \
  }
DOD_ROZ_FOR_EACH_FUSED(EXPORT)
#undef EXPORT

#define EXPORT(p, I, Context, kind, T, R)                                                          \
  void dod_roz_##p##roz_slv_nrhs_par_##kind(DOD_ROZ_FUSED_PARAMETERS(I, T, R)) {                   \
    *error = dod::roz::solve_all<T, I>(dod::roz::solver_in<I>(handle), *matrix_number, vazav, rhs, \
                                       solution, *message_level == 1);                             \
  }                                                                                                \
  void dod_roz_##p##roz_slv_nrhs_seq_##kind(DOD_ROZ_FUSED_PARAMETERS(I, T, R)) {                   \
    dod_roz_##p##roz_slv_nrhs_par_##kind(matrix_number, phase, vazav, row_ptr, col_idx, values,    \
                                         kernel_scalar, change_list, solution, rhs, handle,        \
                                         message_level, error);                                    \
  }
DOD_ROZ_FOR_EACH(EXPORT)
