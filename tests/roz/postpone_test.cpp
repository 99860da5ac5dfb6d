// Rows without a good pivot in their supernode, which wait for a later one. Nothing is matched
// here: the order of rows would spare them that.
#include <dlfcn.h>
#include <dod/core/lapack.h>

#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/hard_matrices.hpp"
#include "tests/roz/solver.hpp"

// Where the caller wants pivots of one row, only repeated factorizations call it.
DOD_COUNT_KERNEL(dod_lapack_xdsytrf, "sytrf",
                 (const char* uplo, const int64_t* n, double* a, const int64_t* lda, int64_t* ipiv,
                  double* work, const int64_t* lwork, int64_t* info),
                 (uplo, n, a, lda, ipiv, work, lwork, info))

namespace {

using namespace test;

class PostponeTest : public ThreadedTest {};

// Row i has its large entry in column i + 1, the last row in column 0.
HardMatrix cycle(int64_t n) {
  // Every row has its zero on the diagonal stored, so the pattern offers a pivot there that the
  // values don't. The large entries lie between 0.5 and 1.5. With n = 1000 the 0.3s end at row
  // 992, and row 999 has nothing but its entry in column 0.
  HardMatrix m{n, false};
  m.add_diagonal([](int64_t) { return 0; });
  for (int64_t i = 0; i < n; ++i) m.add(i, (i + 1) % n, 1 + 0.5 * std::sin(double(i)));
  for (int64_t i = 0; i + 7 < n; ++i) m.add(i, i + 7, 0.3);
  return m;
}

struct Case {
  const char* name;
  HardMatrix matrix;
  // Half of 60 * 61 is 1830 and half of 30 * 31 is 465. The -1 stands where no count applies: it
  // would fail the comparison in expect_solutions if such a matrix were ever tested as a symmetric
  // or Hermitian one.
  int64_t negative;  // eigenvalues
};
std::vector<Case> cases() {
  return {{"lattice", lattice(60, 61, 1, 0), 1830},
          {"lattice with a tiny diagonal", lattice(60, 61, 1, 1e-9), 1830},
          {"lattice with a small diagonal", lattice(30, 31, 1, 1e-5), 465},
          {"flow", flow(0), 144},
          {"interior point", interior_point(1e3, 0), 90},
          {"skew-symmetric", wind(0, 1, 1e-9), -1},
          {"cycle", cycle(1000), -1}};
}

template <class T, class I>
void expect_solutions(int mtype, const Case& one) {
  const auto m = matrix_of<T, I>(one.matrix, mtype);
  // An empty matrix means that the case has no form in this type, so it is passed over rather than
  // failed.
  if (m.n == 0) return;
  for (const int pivoting : {1, 2}) {
    // The loop over pivoting matters to the symmetric types; those above 10 run once, with 1.
    if (mtype > 10 && pivoting > 1) continue;
    SCOPED_TRACE(testing::Message() << one.name << ", type " << mtype << ", pivoting " << pivoting
                                    << ", " << sizeof(T) << " bytes");
    Solver<T, I> solver(mtype);
    solver.vazav[12] = -1;
    solver.vazav[20] = I(pivoting);
    ASSERT_EQ(solver.phase(12, m), 0);
    EXPECT_EQ(solver.vazav[13], 0);
    // Complex symmetric matrices, type 6, needn't have real eigenvalues, so there are no signs to
    // count. For the others both counts add up to n, which leaves no room for an eigenvalue taken
    // as zero.
    if (m.shape != m.kWhole && mtype != 6) {
      EXPECT_EQ(solver.vazav[22], one.negative);
      EXPECT_EQ(solver.vazav[21], m.n - one.negative);
    }
    // One factor serves all three operations, since phase 12 ran before the loop and 33 solves
    // alone. Refinement may help it by no more than four steps.
    for (const int operation : {0, 1, 2}) {
      solver.vazav[11] = I(operation);
      const auto b = random_vector<T>(2 * m.n);
      EXPECT_LT(worst_residual(operated(m, operation), solver.solve(33, m, b), b), 1000);
      EXPECT_LE(solver.vazav[6], 4);
    }
  }
}

// Each of the four element types is paired with one integer type, so both integer widths get real
// and complex matrices without all eight pairs being run.
TEST_F(PostponeTest, SolvesInAFewSteps) {
  for (const Case& one : cases()) {
    for (const int mtype : {-2, 11}) {
      expect_solutions<double, int64_t>(mtype, one);
      expect_solutions<float, int32_t>(mtype, one);
    }
    for (const int mtype : {-4, 6, 13}) {
      expect_solutions<std::complex<double>, int32_t>(mtype, one);
      expect_solutions<std::complex<float>, int64_t>(mtype, one);
    }
  }
}

TEST_F(PostponeTest, KeepsValuesFromGrowingStepByStep) {
  // The limit of the residual is the same for 60 steps as for 400, so an error that is multiplied
  // from step to step would pass it in the longer ones.
  for (const int64_t steps : {60, 140, 400}) {
    for (const int64_t matching : {-1, 0, 1}) {
      for (const int64_t in_file : {0, 1}) {
        SCOPED_TRACE(testing::Message() << steps << " steps, matching " << matching);
        const auto m = matrix_of<double>(shooting(steps, false), 11);
        const auto b = random_vector<double>(m.n);
        Solver<double> solver(11);
        solver.vazav[12] = matching;
        solver.vazav[59] = in_file;
        EXPECT_LT(worst_residual(m, solver.solve(13, m, b), b), 1000);
        // The singular variant goes to a new solver which has neither of the two controls set. It
        // must end with -3 instead of handing out a solution.
        const auto singular = matrix_of<double>(shooting(steps, true), 11);
        auto sides = b, x = b;
        EXPECT_EQ(Solver<double>(11).call(13, singular, 1, sides.data(), x.data()), -3);
      }
    }
  }
}

// Another factor of the same handle, with rows where the analysis wanted them, goes on working; so
// does one that is made after it in its place.
TEST_F(PostponeTest, LeavesOtherFactorsAlone) {
  // Both matrices must share one pattern, because a single analysis, made from the values of the
  // good one, serves them both.
  const auto hard = matrix_of<double>(lattice(40, 41, 1, 0), -2),
             good = matrix_of<double>(lattice(40, 41, 1, 5), -2);
  const auto b = random_vector<double>(3 * hard.n);
  Solver<double> solver(-2);
  solver.vazav[12] = -1;
  solver.maxfct = 2;
  ASSERT_EQ(solver.phase(11, good), 0);
  // The number of the factor has to be set before the phase runs, as it chooses which of the two
  // is made or used.
  const auto solve = [&](int mnum, int phase, const SparseMatrix<double>& m) {
    solver.mnum = mnum;
    EXPECT_LT(worst_residual(m, solver.solve(phase, m, b), b), 100) << mnum << ' ' << phase;
  };
  solve(1, 23, good);
  solve(2, 23, hard);
  // Factor 2 has just been made from the hard matrix; factor 1 must still solve as before. The
  // next two calls swap the matrices between the places, and the last two only solve, so whatever
  // one factorization spoilt in the other would show there.
  solve(1, 33, good);
  solve(1, 23, hard);
  solve(2, 23, good);
  solve(1, 33, hard);
  solve(2, 33, good);
}

TEST_F(PostponeTest, WorksOnAllThreadsWithTheSameBits) {
  const auto m = matrix_of<double>(lattice(60, 61, 1, 1e-9), -2);
  const auto b = random_vector<double>(m.n);
  const auto solve = [&] {
    Solver<double> solver(-2);
    solver.vazav[12] = -1;
    // With 2 the first factorization makes no call of sytrf, so the calls that is_shared looks for
    // come from the repeated one, which the tiny diagonal brings about.
    solver.vazav[20] = 2;
    return solver.solve(13, m, b);
  };
  std::vector<double> shared;
  EXPECT_TRUE(is_shared("sytrf", [&] { shared = solve(); }));
  dod_serv_set_num_threads(1);
  // The vectors are compared for equality, not within a tolerance: the way work is split among
  // threads must not change the order of any sum.
  EXPECT_EQ(solve(), shared);
}

// Neither small pivots that do no harm nor a root's are a reason to begin again.
TEST_F(PostponeTest, RepeatsNothingWithoutNeed) {
  const SparseMatrix<double> matrices[] = {
      matrix_of<double>(lattice(60, 61, 1, 5), -2), matrix_of<double>(flow(0.01), -2),
      dominant<double>(500, SparseMatrix<double>::kSymmetric, 3)};
  for (const auto& m : matrices) {
    Solver<double> solver(-2);
    solver.vazav[12] = -1;
    solver.vazav[20] = 2;
    // The counter has to start at zero for each matrix. A count that is still zero after phase 12
    // then means that nothing was factorized a second time.
    reset_kernel_calls();
    EXPECT_EQ(solver.phase(12, m), 0);
    EXPECT_EQ(kernel_calls("sytrf").count, 0);
  }
}

// The other rows wait for each other alone. Without the rows 5 and 77 the matrix is singular.
TEST_F(PostponeTest, LeavesMarkedRowsToTheirSchurComplement) {
  for (const int mtype : {-2, 11}) {
    for (const int64_t matching : {-1, 0}) {
      const auto m = matrix_of<double>(lattice(20, 21, 1, 0), mtype);
      const auto b = random_vector<double>(m.n);
      Solver<double> solver(mtype);
      solver.vazav[12] = matching;
      solver.vazav[35] = 2;
      solver.perm.assign(m.n, 0);
      solver.perm[5] = solver.perm[84] = 1;
      std::vector<double> schur(4);
      // The complement comes back in the argument that otherwise takes the solution, as 2 by 2
      // values for the two marked rows. All four are compared, for type -2 as well, so a triangle
      // alone wouldn't do.
      ASSERT_EQ(solver.call(12, m, 1, nullptr, schur.data()), 0);
      const double expected[] = {0, -1, -1, 0};
      for (int i = 0; i < 4; ++i) EXPECT_NEAR(schur[i], expected[i], 1e-12);
      // The innermost call runs first: 331, then 332, then 333, each taking the result of the one
      // before as its right-hand side. The residual is that of the whole system, marked rows
      // included.
      const auto x = solver.solve(333, m, solver.solve(332, m, solver.solve(331, m, b)));
      EXPECT_LT(worst_residual(m, x, b), 1000);
      // This moves the mark from row 84 to row 77.
      std::swap(solver.perm[77], solver.perm[84]);
      EXPECT_EQ(solver.phase(12, m), -3);
    }
  }
}

// It is singular like any other, which the solve finds out.
TEST_F(PostponeTest, FactorizesASchurComplementOfZeros) {
  const HardMatrix ones{2, true, {{{0, 0}, 1}, {{0, 1}, 1}, {{1, 1}, 1}}};
  for (const int mtype : {-2, 11}) {
    const auto m = matrix_of<double>(ones, mtype);
    Solver<double> solver(mtype);
    solver.vazav[35] = 2;
    solver.perm = {0, 1};
    // Eliminating row 0 leaves 1 - 1 * 1 / 1 = 0 for the marked row 1. Starting from NAN, the
    // comparison fails if nothing is written.
    double schur = NAN, b[] = {1, 2}, x[2];
    ASSERT_EQ(solver.call(12, m, 1, nullptr, &schur), 0);
    EXPECT_EQ(schur, 0);
    EXPECT_EQ(solver.vazav[13], 1);
    EXPECT_EQ(solver.call(33, m, 1, b, x), -3);
  }
}

TEST_F(PostponeTest, SurvivesShortMemory) {
  for (const int mtype : {-2, 11}) {
    const auto m = matrix_of<double>(lattice(12, 13, 1, 0), mtype);
    const auto b = random_vector<double>(m.n);
    Solver<double> solver(mtype);
    solver.vazav[12] = -1;
    ASSERT_EQ(solver.phase(11, m), 0);
    // Each turn lets a later allocation fail, on the same handle, until a factorization gets
    // through without reaching it. So every failure must leave the analysis fit for the next try.
    for (int nth = 1;; ++nth) {
      int error;
      bool failed;
      {
        // The inner scope ends the failing before the assertion, whose message may need memory
        // itself; whether it struck has to be read while the object lives.
        const FailingAllocation failing(nth);
        error = solver.phase(22, m);
        failed = failing.failed();
      }
      ASSERT_EQ(error, failed ? -2 : 0) << "type " << mtype << ", allocation " << nth;
      if (!failed) break;
    }
    EXPECT_LT(worst_residual(m, solver.solve(33, m, b), b), 100);
  }
}

}  // namespace
