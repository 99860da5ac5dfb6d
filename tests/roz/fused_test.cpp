// Factorizations and solves in one call.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/roz_fused.h>
#include <omp.h>

#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/solver.hpp"

// Called once for each supernode.
DOD_COUNT_KERNEL(dod_lapack_xdpotrf, "dpotrf",
                 (const char* uplo, const int64_t* n, double* a, const int64_t* lda, int64_t* info),
                 (uplo, n, a, lda, info))

namespace {

using namespace test;

// Checks the functions that factorize and solve in one call on the handle of a Solver, which has
// done the analysis before. Tests go through `call`, which passes a phase and returns the error:
// 12 and 22 factorize without solving, 23 does both, 33 solves, and 331 to 333 are the steps of a
// solve. Answers are judged by their residual or compared bit for bit with another way to the same
// solution. Counted kernels, failing allocations and the output of fresh processes show the rest.
template <class T, class I>
using Function = void (*)(DOD_ROZ_FUSED_PARAMETERS(I, T, Real<T>));

// One call on a solver's handle.
template <class T, class I>
int call(Function<T, I> function, Solver<T, I>& solver, int phase, const SparseMatrix<T, I>& m,
         const Vector<T>& b, Vector<T>& x, const std::vector<I>& changes = {},
         int message_level = 0) {
  // The function takes its arguments by pointer, so phase and level need variables of the integer
  // type I.
  const I of_phase = I(phase), level = I(message_level);
  const Real<T> scalar = 0;
  // A function that doesn't set the error returns -77 here, which no test expects.
  I error = -77;
  function(&solver.mnum, &of_phase, solver.vazav, m.ia.data(), m.ja.data(), m.a.data(), &scalar,
           changes.data(), x.data(), b.data(), solver.handle, &level, &error);
  return int(error);
}

class FusedTest : public ThreadedTest {};

// Runs the analysis through the solver and all else through `function`, so the two have to agree
// on what the handle contains.
template <class T, class I>
void expect_solutions(Function<T, I> function, bool several, int mtype, int operation) {
  // Residuals are taken with `solved`, the matrix after the operation, while the function gets `m`
  // itself.
  const auto m = matrix_of_type<T, I>(150, mtype), solved = operated(m, operation);
  const int64_t sides = several ? 7 : 1;
  Solver<T, I> solver(mtype);
  ASSERT_EQ(solver.call(11, m, int(sides), nullptr, nullptr), 0);
  solver.vazav[5] = solver.vazav[11] = solver.vazav[20] = solver.vazav[30] = 1;  // of no effect
  const auto b = random_vector<T>(sides * m.n);
  Vector<T> x(b.size(), T(NAN));
  ASSERT_EQ(call(function, solver, 23, m, b, x), 0);
  ASSERT_LT(worst_residual(solved, x, b), 50);

  // The phases one by one, and the steps of the solve, which leave the factor alone.
  const auto solves = [&](int phase, const Vector<T>& right, const auto& matrix) {
    // NaN equals nothing, so an element left unwritten makes the comparison of phase 33 with x
    // fail.
    Vector<T> result(right.size(), T(NAN));
    EXPECT_EQ(call(function, solver, phase, matrix, right, result), 0);
    return result;
  };
  // Phase 12 has no solve in it, so the fives must still be there afterwards.
  const Vector<T> untouched(b.size(), T(5));
  Vector<T> y = untouched;
  EXPECT_EQ(call(function, solver, 12, m, b, y), 0);
  EXPECT_EQ(y, untouched);
  // The factor of phase 12 must give the same bits as the single call of phase 23.
  EXPECT_EQ(solves(33, b, m), x);
  // The same pattern with useless values: the steps of the solve can succeed only if they work
  // from the factor and not from the matrix they are given.
  auto other = m;
  std::ranges::fill(other.a, T(7));
  // Read from the inside out: 331 takes b, and 332 and 333 each take the result of the step
  // before.
  y = solves(333, solves(332, solves(331, b, other), other), other);
  EXPECT_LT(worst_residual(solved, y, b), 50);
}

TEST_F(FusedTest, SolvesWithEveryKindOfMatrix) {
  // Counts the expansions, since a list that had become shorter would otherwise pass unnoticed. A
  // failed ASSERT leaves only expect_solutions, so the remaining functions still run and count.
  int64_t functions = 0;
#define EXPECT_SOLUTIONS(function, several, sequential, mtype, operation, pivoting, I, T, R) \
  {                                                                                          \
    SCOPED_TRACE(#function);                                                                 \
    expect_solutions<T, I>(function, several, mtype, operation);                             \
    ++functions;                                                                             \
  }
  DOD_ROZ_FOR_EACH_FUSED(EXPECT_SOLUTIONS)
  EXPECT_EQ(functions, 288);
}

template <class T, class I>
struct SolveExports;
// The parameter is called Context_ because one called Context would also be replaced in the alias
// that the struct declares.
#define SOLVE_EXPORTS(p, I, Context_, kind, T, R)                                           \
  template <>                                                                               \
  struct SolveExports<T, I> {                                                               \
    using Context = Context_;                                                               \
    static constexpr Function<T, I> with_handle[] = {dod_roz_##p##roz_slv_nrhs_par_##kind,  \
                                                     dod_roz_##p##roz_slv_nrhs_seq_##kind}; \
    static constexpr auto* to_factor = dod_roz_##p##roz_fwd_perm_sol_##kind;                \
    static constexpr auto* solve = dod_roz_##p##roz_slv_omp_driver_nrhs_##kind;             \
    static constexpr auto* from_factor = dod_roz_##p##roz_bwd_perm_sol_##kind;              \
  };
DOD_ROZ_FOR_EACH(SOLVE_EXPORTS)

// On the handle, and by the steps on its context.
TEST_F(FusedTest, SolvesForAllRightHandSidesAtOnce) {
  for_each_type(150, []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    using Exports = SolveExports<T, I>;
    for (const int operation : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "type " << mtype << ", operation " << operation << ", "
                                      << sizeof(T) << " bytes, " << sizeof(I) * 8 << " bits");
      const auto solved = operated(m, operation);
      auto b = random_vector<T>(7 * m.n);
      Solver<T, I> solver(mtype);
      // Analysis only, so that the next loop finds a handle without a factor.
      ASSERT_EQ(solver.call(11, m, 7, nullptr, nullptr), 0);
      Vector<T> x(b.size(), T(NAN));
      for (const auto function : Exports::with_handle) {
        EXPECT_EQ(call(function, solver, 0, m, b, x), -1);  // there is no factor yet
      }
      ASSERT_EQ(solver.call(22, m, 7, nullptr, nullptr), 0);
      solver.vazav[5] = 1;  // of no effect
      solver.vazav[11] = I(operation);
      for (const auto function : Exports::with_handle) {
        std::ranges::fill(x, T(NAN));
        ASSERT_EQ(call(function, solver, 0, m, b, x), 0);
        ASSERT_LT(worst_residual(solved, x, b), 50);
      }

      // Works on a copy, so the fields set below don't alter the solver's own context. What its
      // pointers refer to is still shared.
      auto context = *static_cast<typename Exports::Context*>(solver.handle[1]);
      solver.vazav[5] = 0;
      Vector<T> inside(b.size());
      context.vazav = solver.vazav;
      context.nrhs = 7;
      context.b = b.data();
      context.x = x.data();
      context.rhs = inside.data();
      // Part 0 is the whole solve, and 1, 2, 3 are its steps in order. The first element names its
      // type, from which the type of the list follows.
      for (const std::vector<int>& parts : {std::vector<int>{0}, {1, 2, 3}}) {
        std::ranges::fill(x, T(NAN));
        // The copy may hold another part from the calls before, so it is set ahead of the first
        // step.
        context.solve_part = 0;
        ASSERT_EQ(Exports::to_factor(&context), 0);
        for (const int part : parts) {
          context.solve_part = I(part);
          ASSERT_EQ(Exports::solve(&context), 0);
        }
        // The loop may have left 3 here.
        context.solve_part = 0;
        ASSERT_EQ(Exports::from_factor(&context), 0);
        // The number after a failure tells the two ways apart: 1 for the whole solve, 3 for the
        // steps.
        ASSERT_LT(worst_residual(solved, x, b), 50) << parts.size();
      }
    }
  });
}

TEST_F(FusedTest, SharesItsWorkUnlessItIsSequential) {
  const auto m = laplacian<double>(15, 3);
  const auto b = random_vector<double>(m.n);
  std::vector<double> x(m.n), y(m.n);
  Solver<double> solver(2);
  ASSERT_EQ(solver.phase(11, m), 0);
  EXPECT_TRUE(is_shared(
      "dgemm", [&] { EXPECT_EQ(call(dod_roz_roz_sym_pos_fct_slv_real, solver, 23, m, b, x), 0); }));
  // Forgets the calls of the parallel run, so that the counts below belong to the sequential
  // function alone.
  reset_kernel_calls();
  EXPECT_EQ(call(dod_roz_roz_sym_pos_fct_slv_seq_real, solver, 23, m, b, y), 0);
  EXPECT_EQ(kernel_calls("dgemm").threads, 1);
  EXPECT_EQ(kernel_calls("dgemv").threads, 1);
  // The sequential function must not leave its single thread behind as the setting for later
  // calls.
  EXPECT_EQ(dod_serv_get_max_threads(), 8);
  // Equal bits, not just small residuals: the number of threads must not alter the order of
  // roundings.
  EXPECT_EQ(x, y);
}

// Calls of other threads, also inside a region, and more threads than processors.
TEST_F(FusedTest, SolvesAtOnceWithOneFactor) {
  const auto m = laplacian<double>(20, 3);
  const auto b = random_vector<double>(3 * m.n);
  std::vector<double> expected(b.size());
  Solver<double> solver(2);
  ASSERT_EQ(solver.call(11, m, 3, nullptr, nullptr), 0);
  const auto function = dod_roz_roz_sym_pos_fct_slv_nrhs_real;
  ASSERT_EQ(call(function, solver, 23, m, b, expected), 0);
  EXPECT_LT(worst_residual(m, expected, b), 50);

  for (const int levels : {1, 2}) {
    // With one active level, a region opened inside the one below gets a single thread; with two
    // it can have a team of its own.
    omp_set_max_active_levels(levels);
    // One vector for each thread, so the two share the solver and the inputs but write to
    // different places.
    std::vector<double> x[2] = {b, b}, y[2] = {b, b};
#pragma omp parallel num_threads(2)
    {
      const int me = omp_get_thread_num();
      // Both threads use the same factor at once here, whereas phase 23 below writes a factor and
      // therefore runs on a solver of each thread's own.
      EXPECT_EQ(call(function, solver, 33, m, b, x[me]), 0);
      Solver<double> own(2);
      EXPECT_EQ(own.call(11, m, 3, nullptr, nullptr), 0);
      EXPECT_EQ(call(function, own, 23, m, b, y[me]), 0);
    }
    for (const auto& solution : {x[0], x[1], y[0], y[1]}) EXPECT_EQ(solution, expected);
  }
  // Puts nesting back to one level, as the setting would outlast this test.
  omp_set_max_active_levels(1);

  dod_serv_set_num_threads(48);
  std::vector<double> x(b.size());
  // Factorizes anew on the shared solver, which is possible now that no other thread uses it.
  EXPECT_EQ(call(function, solver, 23, m, b, x), 0);
  EXPECT_EQ(x, expected);
}

TEST_F(FusedTest, ReportsWhatItCannotSolve) {
  auto m = laplacian<double>(9, 2);
  const auto b = random_vector<double>(m.n);
  auto x = b;
  Solver<double> solver(2);
  const auto function = dod_roz_roz_sym_pos_fct_slv_real;
  EXPECT_EQ(call(function, solver, 23, m, b, x), -1);  // before the analysis
  ASSERT_EQ(solver.phase(11, m), 0);
  EXPECT_EQ(call(function, solver, 33, m, b, x), -1);  // before the factorization
  // The analysis was for another type of matrix than this function takes.
  EXPECT_EQ(call(dod_roz_roz_unsym_fct_slv_real, solver, 23, m, b, x), -1);
  for (const int phase : {11, 44, -1}) EXPECT_EQ(call(function, solver, phase, m, b, x), -1);
  // The numbers on both sides of the only valid one, 1.
  for (const int64_t number : {0, 2}) {
    solver.mnum = number;
    EXPECT_EQ(call(function, solver, 23, m, b, x), -1);
  }
  solver.mnum = 1;

  const auto good = m;
  // Takes the first entry of row 40, counted from 0; the 1 is subtracted because ia counts from 1.
  // With this value the matrix is no longer positive definite.
  m.a[m.ia[40] - 1] = -1;
  EXPECT_EQ(call(function, solver, 23, m, b, x), -4);
  // The failed factorization must not leave a factor that a later solve would accept.
  EXPECT_EQ(call(function, solver, 33, m, b, x), -1);
  m.a[m.ia[40] - 1] = NAN;
  solver.vazav[26] = 1;
  // Makes a good factor first, so that the -1 after the next failure shows that this factor was
  // given up.
  EXPECT_EQ(call(function, solver, 22, good, b, x), 0);
  EXPECT_EQ(call(function, solver, 23, m, b, x), -13);
  EXPECT_EQ(call(function, solver, 33, m, b, x), -1);
  // x began as a copy of b, and neither the failed calls nor phase 22 may have written to it.
  EXPECT_EQ(x, b);
  EXPECT_EQ(call(function, solver, 23, good, b, x), 0);
  EXPECT_LT(worst_residual(good, x, b), 50);
}

// A few rows have other values, some so that they are scaled in another way.
template <class T, class I>
std::vector<I> change_rows(SparseMatrix<T, I>& m) {
  // The list begins with the number of changes, followed by a pair of row and column for each,
  // counted from 0. For 400 rows the step is 133, which gives 3, 3, 3, 136, 136, 269, 269.
  std::vector<I> changes = {0};
  for (int64_t row = 3; row < m.n; row += m.n / 3) {
    // An even count so far gives 64 and an odd one 1.5, so the three rows of that example get 64,
    // 1.5 and 64.
    const Real<T> factor = Real<T>(changes[0] % 2 ? 1.5 : 64);
    for (I k = m.ia[row] - 1; k < m.ia[row + 1] - 1; ++k) {
      const bool diagonal = m.ja[k] == row + 1;
      // With only a triangle stored, an entry beside the diagonal belongs to two rows, so just the
      // diagonal changes there.
      if (m.shape == SparseMatrix<T, I>::kWhole || diagonal) m.a[k] *= factor;
      // Changes a diagonal of zero too, which the factor alone would leave as it is: 0 becomes 1,
      // and 4 becomes 4 * 64 + 1 = 257.
      if (diagonal) m.a[k] += T(1);
    }
    ++changes[0];
    changes.insert(changes.end(), {I(row), I(row)});
  }
  return changes;
}

// Compares three ways to the same solution: `solver` gets lists of changes, `by_phases` goes
// through the solver's own phases without a list, and `complete` never sets vazav[38] and so
// factorizes everything each time.
template <class T, class I>
void expect_same_bits(Function<T, I> function, int mtype, int pivoting, SparseMatrix<T, I> m) {
  const auto b = random_vector<T>(m.n);
  Vector<T> x(m.n), expected(m.n);
  Solver<T, I> solver(mtype), by_phases(mtype), complete(mtype);
  for (auto* const one : {&solver, &by_phases, &complete}) ASSERT_EQ(one->phase(11, m), 0);
  solver.vazav[38] = by_phases.vazav[38] = 1;
  // Only the solver's own phases need to be told the pivoting; the fused functions have it built
  // in.
  by_phases.vazav[20] = I(pivoting);
  // Begins with a complete factorization, as there is none before.
  std::vector<I> changes = {1, 0, 0};
  for (int round = 0; round < 3; ++round) {
    ASSERT_EQ(call(function, solver, 23, m, b, x, changes), 0) << round;
    ASSERT_EQ(call(function, complete, 23, m, b, expected), 0) << round;
    ASSERT_EQ(x, expected) << round;
    ASSERT_LT(worst_residual(m, x, b), 50) << round;
    EXPECT_EQ(by_phases.solve(23, m, b), expected) << round;
    // Comes after all three solvers have seen the old values, since the list has to describe the
    // difference from the last factorization. Later rounds change the same rows again.
    changes = change_rows(m);
  }
}

TEST_F(FusedTest, FactorizesChangedRowsWithTheSameBits) {
// Takes one function for each kind of factorization and leaves out those that differ just in the
// solve or in threads.
#define EXPECT_SAME_BITS(function, several, sequential, mtype, operation, pivoting, I, T, R) \
  if (!several && !sequential && operation == 0) {                                           \
    SCOPED_TRACE(#function);                                                                 \
    expect_same_bits<T, I>(function, mtype, pivoting, matrix_of_type<T, I>(400, mtype));     \
  }
  DOD_ROZ_FOR_EACH_FUSED(EXPECT_SAME_BITS)
}

// Another largest value, by which pivots are judged, has an effect on all supernodes with small
// ones. They stay where they are, as there is nothing beside the pairs.
TEST_F(FusedTest, ReplacesPivotsLikeACompleteFactorization) {
  SparseMatrix<double> pairs{60, SparseMatrix<double>::kSymmetric, {1}};
  for (int64_t i = 1; i <= pairs.n; ++i) {
    // An odd row holds its diagonal and the entry to its right, an even row just its diagonal: i =
    // 3 gives columns 3 and 4, i = 4 gives column 4. Each pair is thus a block with zeros on the
    // diagonal and -1 beside it.
    for (int64_t j = i; j <= i + i % 2; ++j) {
      pairs.ja.push_back(j);
      pairs.a.push_back(i == j ? 0 : -1);
    }
    pairs.ia.push_back(int64_t(pairs.a.size()) + 1);
  }
  expect_same_bits(dod_roz_roz_sym_indef_diag_fct_slv_real, -2, 2, pairs);
  Solver<double> solver(-2);
  solver.vazav[20] = 2;
  EXPECT_EQ(solver.phase(12, pairs), 0);
  // Shows that pivots really are replaced in this matrix; without that, equal bits above would say
  // nothing about it.
  EXPECT_GT(solver.vazav[13], 0);
}

TEST_F(FusedTest, FactorizesOnlyWhatHasChanged) {
  auto m = laplacian<double>(20, 3);
  const auto b = random_vector<double>(m.n);
  const auto function = dod_roz_roz_sym_pos_fct_slv_real;
  std::vector<double> x(m.n), y(m.n);
  Solver<double> solver(2);
  ASSERT_EQ(solver.phase(11, m), 0);
  solver.vazav[38] = 1;
  const std::vector<int64_t> nothing = {0};
  // Phase 22 alone, so the count of dpotrf is the number of supernodes factorized in this call.
  const auto factorized = [&](const std::vector<int64_t>& changes) {
    reset_kernel_calls();
    EXPECT_EQ(call(function, solver, 22, m, b, x, changes), 0);
    return kernel_calls("dpotrf").count;
  };
  const int64_t all = factorized(nothing);  // there is nothing yet to begin with
  EXPECT_GT(all, 50);
  EXPECT_EQ(factorized(nothing), 0);
  m.a[m.ia[4000] - 1] += 1;
  EXPECT_EQ(call(function, solver, 23, m, b, y, nothing), 0);  // takes the caller's word
  // The empty list was false, so the old factor stayed in use and its solution doesn't fit the new
  // matrix.
  EXPECT_GT(worst_residual(m, y, b), 1e6);
  // The list counts rows from 0, so 4000 is the row changed above through m.ia[4000].
  const int64_t some = factorized({1, 4000, 4000});
  EXPECT_GT(some, 0);
  // A change reaches its own supernode and those that depend on it, which has to be a small part
  // of the whole.
  EXPECT_LT(some, all / 5);
  EXPECT_EQ(call(function, solver, 33, m, b, x), 0);
  EXPECT_LT(worst_residual(m, x, b), 50);
  // Without a list the solver finds out by itself. The settings stay the caller's.
  m.a[m.ia[4000] - 1] += 1;
  // An empty vector is no list at all, unlike `nothing`, whose single 0 states that there are no
  // changes. The same row changed, so the count must be the same.
  EXPECT_EQ(factorized({}), some);
  EXPECT_EQ(static_cast<zazive_omp_ctx*>(solver.handle[1])->vazav, solver.vazav);
}

// A factor that has left a Schur complement to the caller can't solve.
TEST_F(FusedTest, FactorizesAnewAfterASchurComplement) {
  const auto m = laplacian<double>(12, 2);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  // Three marked unknowns make a Schur complement of 3 x 3, the 9 elements of `schur`.
  solver.perm.assign(m.n, 0);
  for (const int64_t i : {7, 30, 99}) solver.perm[i] = 1;
  solver.vazav[35] = 1;
  std::vector<double> schur(9), x(m.n);
  ASSERT_EQ(solver.call(12, m, 1, nullptr, schur.data()), 0);
  solver.vazav[38] = 1;
  // The list says that nothing has changed, yet the factor can't be reused. vazav[35] is still 1,
  // and the call has to solve for all unknowns all the same.
  EXPECT_EQ(call(dod_roz_roz_sym_pos_fct_slv_real, solver, 23, m, b, x, {0}), 0);
  EXPECT_LT(worst_residual(m, x, b), 50);
}

TEST_F(FusedTest, SurvivesShortMemoryAfterChanges) {
  const auto first = matrix_of_type<double, int64_t>(100, 11);
  auto m = first;
  const auto b = random_vector<double>(m.n);
  std::vector<double> x(m.n);
  Solver<double> solver(11);
  ASSERT_EQ(solver.phase(12, m), 0);
  solver.vazav[38] = 1;
  bool failed = true;
  // Lets the first allocation fail, then the second, and so on, until a call gets through without
  // reaching the failing one.
  for (int nth = 1; failed; ++nth) {
    m = first;
    // Each round has other values than the last, so a factor left over from an earlier round would
    // give a wrong solution.
    m.a[nth] /= 2;
    const std::vector<int64_t> changes = {1, 0, 0};
    {
      // Lives only in this block, so that the call after it has memory again; `failed` has to be
      // read before it goes.
      const FailingAllocation failing(nth);
      const int error = call(dod_roz_roz_unsym_fct_slv_real, solver, 23, m, b, x, changes);
      failed = failing.failed();
      EXPECT_EQ(error, failed ? -2 : 0) << nth;
    }
    // Repeats the call with the same list: the failed attempt must not have recorded the change as
    // done.
    EXPECT_EQ(call(dod_roz_roz_unsym_fct_slv_real, solver, 23, m, b, x, changes), 0);
    EXPECT_LT(worst_residual(m, x, b), 50) << nth;
    // Fails if the very first round had no failing allocation, as the test would then have shown
    // nothing.
    EXPECT_TRUE(failed || nth > 1);
  }
}

FRESH_CASE(prints_statistics) {
  const auto m = laplacian<double>(9, 2);
  const auto b = random_vector<double>(m.n);
  std::vector<double> x(m.n);
  Solver<double> solver(2);
  solver.phase(11, m);
  // Level 1 comes first, and the expected text has lines of statistics for it alone; 0 and 2 add
  // just the phase lines printed here.
  for (const int level : {1, 0, 2}) {
    for (const int phase : {22, 23, 33, 331}) {
      std::printf("phase %d\n", phase);
      call(dod_roz_roz_sym_pos_fct_slv_real, solver, phase, m, b, x, {}, level);
    }
  }
}

FRESH_CASE(prints_time_of_solve) {
  const auto m = laplacian<double>(9, 2);
  const auto b = random_vector<double>(m.n);
  std::vector<double> x(m.n);
  Solver<double> solver(2);
  solver.phase(12, m);
  // All three levels run, but the test below accepts the output of one.
  for (const int level : {0, 1, 2}) {
    call(dod_roz_roz_slv_nrhs_par_real, solver, 33, m, b, x, {}, level);
  }
}

TEST(FusedStatisticsTest, HasALineForTheSolveAlone) {
  const std::string shown = run_fresh("prints_time_of_solve").output,
                    start = "\n\nForward and Backward substitution time : ";
  EXPECT_EQ(shown.find(start), 0u);
  // The digits only stand for the length of a time. An exact size also rules out a second line
  // from another level.
  EXPECT_EQ(shown.size(), start.size() + std::string("0.1234567 sec").size());
}

TEST(FusedStatisticsTest, HasALineForEachStep) {
  std::string shown;
  // Makes the output independent of the run: "0.0123 sec" becomes "0 sec", and "phase 331" becomes
  // "phase 0", like the other phases.
  for (const char c : run_fresh("prints_statistics").output) {
    // A time or a count becomes a single 0.
    if (!std::isdigit(c) && c != '.') {
      shown += c;
    } else if (!shown.ends_with('0')) {
      shown += '0';
    }
  }
  const std::string factorization = "Numerical factorization time           : 0 sec \n",
                    substitution = "Forward and Backward substitution time : 0 sec \n",
                    total = "Total time                             : 0 sec \n",
                    operations = "Zazive FLOPS                      : 0\n", phase = "phase 0\n";
  EXPECT_EQ(shown, phase + factorization + total + operations + phase + factorization +
                       substitution + total + operations + phase + substitution + total + phase +
                       total + phase + phase + phase + phase + phase + phase + phase + phase);
}

}  // namespace
