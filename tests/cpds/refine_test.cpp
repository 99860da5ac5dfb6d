// Solutions of the distributed solver that can be trusted, and the steps of its solve.
#include <dod/roz_blocks.h>

#include <bit>

#include "tests/cpds/solver.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/hard_matrices.hpp"

namespace {

using namespace test;

class DistributedRefinementTest : public TeamTest<2> {};

// With all settings at 0, no wrong solution comes without an error, and all that can be solved are.
TEST_F(DistributedRefinementTest, SolvesHardMatricesOrReports) {
  const auto check = []<class T>(int mtype, const HardCase& one, const SparseMatrix<T>& m) {
    if (m.n == 0) return;
    SCOPED_TRACE(testing::Message() << one.name << ", type " << mtype);
    Solver<T> solver(mtype);
    const auto b = random_vector<T>(2 * m.n);
    // The solver gets copies through pointers that allow writing, while b itself is kept for the
    // check.
    auto sides = b, x = b;
    int error = solver.phase(12, m);
    // A matrix without a solution may be reported here already or by one of the solves below; the
    // last check accepts both.
    if (one.solvable) EXPECT_EQ(error, 0);
    // A number below 0 in the table means that no count is given. Otherwise 12 rows with 5
    // negative pivots, for example, must give 5 and 7.
    if (one.negative >= 0 && mtype < 0) {
      EXPECT_EQ(solver.vazav[22], one.negative);
      EXPECT_EQ(solver.vazav[21], m.n - one.negative);
    }
    // The first error ends the loop, so afterwards error tells whether the factorization and the
    // solves for all three operations went through.
    for (int operation = 0; operation < 3 && error == 0; ++operation) {
      solver.vazav[11] = operation;
      error = solver.call(33, m, 2, sides.data(), x.data());
      EXPECT_EQ(from_all(error), std::vector<int>(process_count(), error));
      if (error == 0 && process() == 0) expect_solved(operated(m, operation), x, b);
    }
    EXPECT_EQ(error == 0, one.solvable) << error;
  };
  for (const HardCase& one : kHardCases) {
    // 2^-52 is the distance from 1 to the next double, which fits the real and complex matrices
    // here, as both have double precision.
    const HardMatrix hard = one.make(0x1p-52);
    check(-2, one, matrix_of<double>(hard, -2));
    check(11, one, matrix_of<double>(hard, 11));
    check(-4, one, matrix_of<std::complex<double>>(hard, -4));
    check(13, one, matrix_of<std::complex<double>>(hard, 13));
  }
}

TEST_F(DistributedRefinementTest, FindsTheSolutionsOfChains) {
  for_each_chain([]<class T>(const SparseMatrix<T>& m, Vector<T> b, const Vector<T>& expected) {
    Vector<T> x(m.n);
    // The digits of a phase are its first and last step, with 1 for the analysis, 2 for the
    // factorization and 3 for the solve. So 13 does everything in one call.
    ASSERT_EQ(Solver<T>(11).call(13, m, 1, b.data(), x.data()), 0);
    if (process() == 0) expect_elements(x, expected);
  });
}

// The steps can have become smaller in between, or values no numbers.
TEST_F(DistributedRefinementTest, FactorizesChainsAgain) {
  // Both matrices need the same pattern, because phase 22 below factorizes new values with the
  // analysis of m.
  const auto m = matrix_of<double>(boundary_values(400, 9, 99), 11),
             smaller = matrix_of<double>(boundary_values(400, 2, 3), 11);
  auto broken = m;
  broken.a[m.a.size() / 2] = NAN;
  const Vector<double> expected(m.n, 1);
  Solver<double> solver(11);
  ASSERT_EQ(solver.phase(12, m), 0);
  // One solver goes through the whole list. After each factorization, even the one that fails on
  // the NaN, phase 23 with m must work, so nothing of the smaller or broken values may stay
  // behind.
  for (const auto& [before, error] :
       {std::pair(m, 0), std::pair(smaller, 0), std::pair(broken, -3)}) {
    EXPECT_EQ(solver.phase(22, before), error);
    // The product with a vector of ones is a right-hand side whose solution is known.
    const auto product = m.times(expected.data());
    Vector<double> b(product.begin(), product.end()), x(m.n);
    ASSERT_EQ(solver.call(23, m, 1, b.data(), x.data()), 0);
    if (process() == 0) expect_elements(x, expected);
  }
}

// The analysis has seen no values, and each condition has a place for those of both ends.
TEST_F(DistributedRefinementTest, SolvesChainsWhoseConditionsNameBothEnds) {
  HardMatrix hard = boundary_values(400, 9, 99);
  // add sums up, so these zeros change no value and only put places into the pattern: the first
  // two and the last two rows each get columns 0 to 3 and n - 4 to n - 1.
  for (const int64_t condition : {int64_t(0), int64_t(1), hard.n - 2, hard.n - 1}) {
    for (int64_t i = 0; i < 4; ++i) {
      hard.add(condition, i, 0);
      hard.add(condition, hard.n - 4 + i, 0);
    }
  }
  const auto m = matrix_of<double>(hard, 11);
  const Vector<double> expected(m.n, 1);
  const auto product = m.times(expected.data());
  Vector<double> b(product.begin(), product.end()), x(m.n);
  Solver<double> solver(11);
  solver.vazav[12] = -1;
  ASSERT_EQ(solver.call(13, m, 1, b.data(), x.data()), 0);
  if (process() == 0) expect_elements(x, expected);
}

// The analysis has seen no values.
TEST_F(DistributedRefinementTest, SolvesInAnyUnits) {
  const auto check = []<class T>(std::initializer_list<int> mtypes, T) {
    for (const UnitCase& one : kUnitCases) {
      // This is 1 for single and 2 for double precision, also for complex elements.
      const HardMatrix hard = one.make(sizeof(Real<T>) / sizeof(float));
      for (const int mtype : mtypes) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", " << sizeof(T) << " bytes, " << one.exponents[0]);
        const auto m = matrix_of<T>(hard, mtype);
        Solver<T> solver(mtype);
        solver.vazav[12] = -1;
        // These are the three columns of the identity for three rows, so x becomes the inverse.
        Vector<T> b = {1, 0, 0, 0, 1, 0, 0, 0, 1}, x(b.size());
        ASSERT_EQ(solver.call(13, m, 3, b.data(), x.data()), 0);
        if (process() == 0) expect_solved(m, x, b);
      }
    }
  };
  check({-2, 11}, float());
  check({-2, 11}, double());
  check({-4, 6, 13}, std::complex<double>());
}

// A force f bends the tip of a beam with n elements by f n^3 / 3, in the units of its matrix. There
// moments are much larger than forces, which doesn't make forces rounding errors.
TEST_F(DistributedRefinementTest, BendsBeams) {
  const auto check = []<class T>(int mtype, T) {
    constexpr int64_t kElements = 25;
    // Types 2 and -2 get the same matrix, and so do 4 and -4. Only the type that the solver is
    // told differs.
    const auto m = matrix_of<T>(beam(kElements, 80 * kElements), mtype < 6 ? -std::abs(mtype) : 6);
    Vector<T> b(m.n), x(m.n);
    b[m.n - 2] = 1;
    ASSERT_EQ(Solver<T>(mtype).call(13, m, 1, b.data(), x.data()), 0) << mtype;
    // For 25 elements this is about 5208, and the tolerance accepts about 4948 to 5469. Force and
    // displacement are both at row n - 2, and abs serves real and complex elements alike.
    const double expected = std::pow(kElements, 3) / 3;
    if (process() == 0) EXPECT_NEAR(std::abs(x[m.n - 2]) / expected, 1, 0.05) << mtype;
  };
  for (const int mtype : {2, -2}) check(mtype, float());
  for (const int mtype : {4, -4, 6}) check(mtype, std::complex<float>());
}

// Rounding errors can make all pivots of a singular matrix positive. Here it is a grid that nothing
// holds, beside a regular one in the same units or much larger ones.
TEST_F(DistributedRefinementTest, ReportsSingularParts) {
  const auto check = [](int mtype, int64_t width, double unit) {
    SCOPED_TRACE(testing::Message() << "type " << mtype << ", width " << width << ", " << unit);
    const int64_t nodes = width * width;
    // Two grids without a connection between them. The first has only edges, so its rows sum to 0
    // and a constant vector gives 0: it is singular. The 1 on the diagonal of the second makes
    // that one regular.
    HardMatrix hard{2 * nodes};
    for (int64_t i = 0; i < nodes; ++i) hard.add(nodes + i, nodes + i, 1);
    each_edge(width, width, [&](int64_t i, int64_t j) {
      for (const auto& [first, size] : {std::pair(int64_t(0), unit), std::pair(nodes, 1.0)}) {
        // A node with four edges gets 4 * size on its diagonal and -size for each neighbour. In
        // the second grid the extra 1 makes the diagonal 5.
        hard.add(first + i, first + i, size);
        hard.add(first + j, first + j, size);
        hard.add(first + i, first + j, -size);
      }
    });
    const auto m = matrix_of<double>(hard, mtype == 11 ? 11 : -2);
    auto b = random_vector<double>(m.n), x = b;
    const int error = Solver<double>(mtype).call(13, m, 1, b.data(), x.data());
    // For type 2, which needs positive pivots, -4 is accepted as well. The others have to answer
    // -3.
    EXPECT_TRUE(error == -3 || (mtype == 2 && error == -4)) << error;
    EXPECT_EQ(from_all(error), std::vector<int>(process_count(), error));
  };
  // The matrices have from 2 * 25 = 50 up to 2 * 3600 = 7200 rows.
  for (const int64_t width : {5, 12, 30, 60}) {
    for (const double unit : {0.1, 1e-9}) {
      for (const int mtype : {2, -2, 11}) check(mtype, width, unit);
    }
  }
}

// Rows without a good pivot are process 0's alone, which keeps them as long as the factor has some.
// Without memory for that, nothing wrong comes out.
TEST_F(DistributedRefinementTest, PostponesRowsIfThereIsMemory) {
  const auto m = matrix_of<double>(lattice(20, 21, -1, 0), 11);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(11);
  expect_solution(solver, 13, m, 1);
  // A reference, so it follows the count in the context through each new factorization, while
  // with_rows keeps the one from when memory sufficed.
  const int64_t& bytes = static_cast<zazive_omp_ctx*>(solver.handle[1])->bytes_now;
  const int64_t with_rows = bytes;
  int without = 0;
  // The turns spread out, 1, 2, 3, 5, 7, 10, 14, so that the factorization isn't repeated for each
  // of its many allocations. The loop ends after the first run in which nothing failed on process
  // 0.
  for (int turn = 1, again = 1; again; turn += 1 + turn / 3) {
    int error, failed;
    {
      // The block ends the failures before the checks, which allocate too. failed has to be read
      // while the object still exists.
      const FailingAllocation allocation(process() == 0 ? turn : 0);
      error = solver.phase(22, m);
      failed = allocation.failed();
    }
    EXPECT_EQ(from_all(error), std::vector<int>(process_count(), error)) << turn;
    // Everyone takes the answer of process 0 and so leaves the loop in the same turn. Otherwise
    // from_all would wait for processes that are gone.
    again = from_all(failed)[0];
    if (error != 0) {
      EXPECT_EQ(error, -2);
      continue;
    }
    // Counts the factorizations that succeeded with fewer bytes than the first, because they gave
    // up the postponed rows.
    without += bytes < with_rows;
    auto sides = b, x = b;
    error = solver.call(33, m, 1, sides.data(), x.data());
    // Without those rows the factor may be too poor, which the solve has to report as -3. In the
    // last turn, where nothing failed, only 0 will do.
    EXPECT_TRUE(error == 0 || (again && error == -3)) << error;
    if (error == 0 && process() == 0) expect_solved(m, x, b);
  }
  // Only process 0 keeps such rows, so only there can the bytes drop. The last factorization,
  // undisturbed, must come back to the first count.
  EXPECT_EQ(without > 0, process() == 0);
  EXPECT_EQ(bytes, with_rows);
}

// Of a singular matrix, and of one whose solution is beyond the range of numbers.
TEST_F(DistributedRefinementTest, KeepsRightHandSidesWithoutASolution) {
  HardMatrix tiny{12};
  // With right-hand sides scaled by 1e200 the solution would be near 1e400, while doubles end near
  // 1.8e308.
  tiny.add_diagonal([](int64_t) { return 1e-200; });
  for (const HardMatrix& hard : {singular(false), tiny}) {
    const auto m = matrix_of<double>(hard, -2);
    Solver<double> solver(-2);
    // Even the singular matrix passes the factorization without an error; the solve has to find
    // out.
    ASSERT_EQ(solver.phase(12, m), 0);
    // With 1 the solution replaces the right-hand sides, so x can be null. If there is none, they
    // must stay exactly as they were.
    solver.vazav[5] = 1;
    auto b = random_vector<double>(2 * m.n);
    for (double& element : b) element *= 1e200;
    auto sides = b;
    EXPECT_EQ(solver.call(33, m, 2, sides.data(), nullptr), -3);
    EXPECT_EQ(sides, b);
    // Elsewhere goes the best that was found.
    solver.vazav[5] = 0;
    // The -1 marks elements that weren't written: process 0 must have none left, and elsewhere x
    // must be untouched.
    std::vector<double> x(b.size(), -1);
    EXPECT_EQ(solver.call(33, m, 2, sides.data(), x.data()), -3);
    EXPECT_EQ(std::ranges::count(x, -1), process() == 0 ? 0 : int64_t(x.size()));
  }
}

// A solve needs no values: the factorization has kept them, wherever they came from.
TEST_F(DistributedRefinementTest, RefinesAsItIsTold) {
  const auto m = laplacian<double>(12, 3);
  const auto b = random_vector<double>(3 * m.n);
  // It has a size but neither pattern nor values, so a solve that still read the caller's matrix
  // would find empty arrays.
  SparseMatrix<double> without_values;
  without_values.n = m.n;
  for (const int places : {0, 1}) {
    Solver<double> solver;
    solver.vazav[39] = places;
    // The rows of a process run from vazav[40] to vazav[41], counted from 1 with both ends
    // included. Process 0 names 1 to n and the others 1 to 0, which is empty, so process 0 holds
    // everything for both values of places.
    solver.vazav[40] = 1;
    solver.vazav[41] = process() == 0 ? m.n : 0;
    ASSERT_EQ(solver.phase(12, m), 0);
    for (const int steps : {0, 1, -3}) {
      for (const bool in_place : {false, true}) {
        // The size of this number is the limit: -3 allows up to three steps and 0 none. The norm
        // is expected even without a step.
        solver.vazav[7] = steps;
        solver.vazav[5] = in_place;
        // The norm comes back as the bits of a float. Those of -1 are a NaN, which fails both
        // comparisons below, so a norm that wasn't written is noticed.
        solver.vazav[25] = -1;
        auto sides = b, x = b;
        ASSERT_EQ(solver.call(33, without_values, 3, sides.data(), x.data()), 0);
        EXPECT_LE(std::abs(solver.vazav[6]), std::abs(steps));
        const float norm = std::bit_cast<float>(uint32_t(solver.vazav[25]));
        EXPECT_GT(norm, 0);
        EXPECT_LT(norm, 1e-14);
        const auto& solution = in_place ? sides : x;
        for (int64_t at = 0; at < 3 * m.n && process() == 0; at += m.n) {
          EXPECT_LE(m.residual(&solution[at], &b[at]), 30);
        }
      }
    }
  }
}

// Whichever allocation fails, on process 0 or another one, all get the same error.
TEST_F(DistributedRefinementTest, SurvivesFailedAllocations) {
  const auto m = matrix_of<double>(circuit(1e5), -2);
  const auto b = random_vector<double>(2 * m.n);
  Solver<double> solver(-2);
  // Asks for refinement, so that its allocations are among those that fail.
  solver.vazav[7] = 2;
  ASSERT_EQ(solver.phase(12, m), 0);
  for (const int failing : {0, process_count() - 1}) {
    int again = 1, refused = 0;
    // Fails a later allocation of the solve in each turn, until a run gets through without a
    // failure.
    for (int turn = 1; again; ++turn) {
      auto sides = b, x = b;
      int error, failed;
      {
        const FailingAllocation allocation(process() == failing ? turn : 0);
        error = solver.call(33, m, 2, sides.data(), x.data());
        failed = allocation.failed();
      }
      EXPECT_EQ(from_all(error), std::vector<int>(process_count(), error)) << turn;
      EXPECT_TRUE(error == 0 || error == -2) << error;
      // Taken from the process that has the failures, so that all processes stop after the same
      // turn.
      again = from_all(failed)[failing];
      refused += error == -2;
    }
    // An error of 0 is allowed above for failures that the solve can do without, so this makes
    // sure that some were really refused. Afterwards the same factor must still solve.
    EXPECT_GT(refused, 3);
    expect_solution(solver, 33, m, 2);
  }
}

// ---- The steps on a solver's context

template <class T, class I>
struct Exports;
// The checks below don't use each pair of types, and maybe_unused keeps the compiler from warning
// about the rest.
#define EXPORTS(p, I, Context_, kind, T, R)                                                \
  template <>                                                                              \
  struct Exports<T, I> {                                                                   \
    using Context = Context_;                                                              \
    [[maybe_unused]] static constexpr auto* to_factor = dod_cpds_##p##fwd_perm_sol_##kind; \
    [[maybe_unused]] static constexpr auto* solve = dod_cpds_##p##slv_omp_driver_##kind;   \
    [[maybe_unused]] static constexpr auto* back = dod_cpds_##p##bwd_perm_sol_##kind;      \
    [[maybe_unused]] static constexpr auto* refine = dod_cpds_##p##refinement_##kind;      \
  };
DOD_ROZ_FOR_EACH(EXPORTS)

// Vectors that each process has some rows of, as vazav[39] says.
template <class T>
Vector<T> rows_of(const Vector<T>& whole, int64_t n, int64_t first, int64_t end) {
  // Vectors of n rows lie one after another, and each gives its rows first to end - 1. With n = 4,
  // first = 1, end = 3 and 8 elements, these are the elements 1, 2, 5 and 6.
  Vector<T> rows;
  for (size_t at = 0; at < whole.size(); at += n) {
    rows.insert(rows.end(), &whole[at] + first, &whole[at] + end);
  }
  return rows;
}

TEST_F(DistributedRefinementTest, TakesTheStepsOfASolve) {
  const auto check = []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    using Steps = Exports<T, I>;
    // The end of one process is the start of the next, so no row is left out or taken twice. Ten
    // rows on three processes give 0 to 3, 3 to 6 and 6 to 10, without the ends.
    const int64_t first = m.n * process() / process_count(),
                  end = m.n * (process() + 1) / process_count();
    for (const int places : {0, 1, 2, 3}) {
      Solver<T, I> solver(mtype);
      ASSERT_EQ(solver.phase(12, m), 0);
      auto& context = *static_cast<typename Steps::Context*>(solver.handle[1]);
      // Set after phase 12, so these describe only the vectors and not how the matrix came in.
      // Rows count from 1 with both ends included, hence first + 1 but plain end.
      solver.vazav[39] = I(places);
      solver.vazav[40] = I(first + 1);
      solver.vazav[41] = I(end);
      const auto b = random_vector<T>(3 * m.n);
      // The solution goes to process 0 for places 0 and 1, by rows to their owners for 2, and
      // whole to every process for 3. Right-hand sides are whole for 0 and given by rows
      // otherwise.
      const bool owns = places == 2, gets = owns || places == 3 || process() == 0;
      // x starts as NaN, so an element that wasn't written spoils the residual. A process that
      // gets nothing has an empty x.
      Vector<T> sides = places == 0 ? b : rows_of(b, m.n, first, end), inside(b.size()),
                x(owns   ? sides.size()
                  : gets ? b.size()
                         : 0,
                  T(NAN));
      // This is a pointer to the solver's settings, so later changes of solver.vazav reach the
      // steps.
      context.vazav = solver.vazav;
      context.nrhs = 3;
      context.b = sides.data();
      context.x = x.data();
      context.rhs = inside.data();
      for (const int operation : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", places " << places << ", operation " << operation);
        solver.vazav[11] = I(operation);
        const auto solved = operated(m, operation);
        const auto expect_right = [&] {
          Vector<T> whole = x;
          if (owns) {
            whole.assign(b.size(), T(0));
            for (size_t k = 0; k < x.size(); ++k) {
              // With n = 10 and rows 3 to 5 here, k = 4 is the second row of the second vector and
              // lands at 1 * 10 + 3 + 1 = 14. The other places stay 0, so the sum over the
              // processes gives whole vectors.
              whole[k / (end - first) * m.n + first + k % (end - first)] = x[k];
            }
            // A complex element is sent as two real ones, which the count allows for.
            MPI_Allreduce(MPI_IN_PLACE, whole.data(),
                          int(whole.size() * sizeof(T) / sizeof(Real<T>)),
                          sizeof(Real<T>) == 8 ? MPI_DOUBLE : MPI_FLOAT, MPI_SUM, MPI_COMM_WORLD);
          }
          for (int64_t at = 0; at < 3 * m.n && gets; at += m.n) {
            EXPECT_LE(solved.residual(&whole[at], &b[at]), 30);
          }
        };
        for (const bool at_once : {true, false}) {
          for (const int part : at_once ? std::vector{0} : std::vector{1, 2, 3}) {
            context.solve_part = I(part);
            // Part 0 is the entire solve. Otherwise b is permuted before part 1 only and x is
            // written after part 3 only: part < 2 holds for 0 and 1, and part % 3 == 0 for 0 and
            // 3.
            if (part < 2) ASSERT_EQ(Steps::to_factor(&context), 0);
            ASSERT_EQ(Steps::solve(&context), 0);
            if (part % 3 == 0) ASSERT_EQ(Steps::back(&context), 0);
          }
          expect_right();
        }
        // Without its last digits, the solution needs more than one correction.
        for (T& value : x) value *= Real<T>(1.01);
        // Up to three corrections are allowed and at least two expected. They start from the x of
        // the finished solve and need its right-hand sides and factor.
        solver.vazav[7] = 3;
        solver.vazav[25] = -1;
        ASSERT_EQ(Steps::refine(&context), 0);
        expect_right();
        EXPECT_GT(solver.vazav[6], 1);
        EXPECT_LT(std::bit_cast<float>(uint32_t(solver.vazav[25])), 1e-5);
        solver.vazav[7] = -1;
        EXPECT_EQ(Steps::refine(&context), -4);
      }
    }
  };
  check(2, laplacian<double>(10, 3));
  check(-2, matrix_of<float, int32_t>(badly_scaled(1e3, true), -2));
  check(11, matrix_of<double, int32_t>(badly_scaled(1e6, false), 11));
  check(-4, stokes<std::complex<double>>(20));
  check(11, matrix_of<double>(lattice(20, 21, -1, 0), 11));  // whose rows move and wait
  check(-2, matrix_of<double, int32_t>(lattice(20, 21, -1, 0), -2));
  check(13, matrix_of<std::complex<float>>(wind(1, 3, 0), 13));

  Solver<double> solver;
  EXPECT_EQ(solver.phase(11, laplacian<double>(5, 2)), 0);
  auto* const context = static_cast<zazive_omp_ctx*>(solver.handle[1]);
  EXPECT_EQ(dod_cpds_slv_omp_driver_real(context), -1);  // has no factor
  EXPECT_EQ(dod_cpds_fwd_perm_sol_cmplx(context), -1);   // has other elements
}

// The vectors of a solve on a copy of a solver's context.
struct Sides {
  std::vector<double> b, inside, x;
  zazive_omp_ctx context;

  // Only the vectors are its own; other pointers in the context still lead to the solver's data.
  // The context points into b, inside and x, so a Sides shouldn't be copied or outlive its solver.
  Sides(const Solver<double>& solver, int64_t n)
      : b(random_vector<double>(2 * n)),
        inside(b.size()),
        x(b),
        context(*static_cast<zazive_omp_ctx*>(solver.handle[1])) {
    context.nrhs = 2;
    context.b = b.data();
    context.rhs = inside.data();
    context.x = x.data();
  }
};

TEST_F(DistributedRefinementTest, RefusesStepsThatLackSomething) {
  const auto m = laplacian<double>(8, 3);
  Solver<double> solver;
  ASSERT_EQ(solver.phase(11, m), 0);
  Sides before(solver, m.n);
  EXPECT_EQ(dod_cpds_fct_omp_driver_real(&before.context), -1);  // no values have been taken
  ASSERT_EQ(solver.phase(22, m), 0);
  // Each step gets fresh vectors and a fresh copy of the context, so a change can't reach the next
  // step. The first call, without a change, shows that each -1 after it comes from the change.
  const auto expect = [&](int expected, const auto& change) {
    for (auto* const step : {dod_cpds_fwd_perm_sol_real, dod_cpds_slv_omp_driver_real,
                             dod_cpds_bwd_perm_sol_real, dod_cpds_refinement_real}) {
      Sides sides(solver, m.n);
      change(sides.context);
      EXPECT_EQ(step(&sides.context), expected);
    }
  };
  expect(0, [](auto&) {});
  // The index counts from 0, so this asks for a second factor, which was never made.
  expect(-1, [](auto& c) { c.matrix_index = 1; });
  // The pointer is missing on process 0 alone, yet every process has to return -1.
  expect(-1, [](auto& c) { c.rhs = process() == 0 ? nullptr : c.rhs; });
  expect(-1, [](auto& c) { c.vazav = process() == 0 ? nullptr : c.vazav; });
  for (const int part : {1, 2, 3}) {
    solver.vazav[30] = part;
    expect(-1, [](auto&) {});  // no rows are marked
  }
  // Back to 0 for the checks that follow, which want a whole solve again.
  solver.vazav[30] = 0;
  // The steps for one process know nothing of such a solver.
  Sides sides(solver, m.n);
  for (auto* const step : {dod_roz_roz_fct_omp_driver_real, dod_roz_roz_slv_omp_driver_real,
                           dod_roz_roz_create_vbsr_omp, dod_roz_roz_nnz_count_omp}) {
    EXPECT_EQ(step(&sides.context), -1);
  }
  expect_solution(solver, 33, m, 2);
}

// On a copy of the context, other factors and the vectors of earlier solves stay as they are.
TEST_F(DistributedRefinementTest, WorksOnTheContextThatItGets) {
  const auto m = laplacian<double>(8, 3);
  auto other = m;
  // The result has only negative pivots, which type -2 allows, and its solution is clearly another
  // than that of m.
  for (double& value : other.a) value *= -3;
  Solver<double> solver(-2);
  solver.maxfct = 2;
  ASSERT_EQ(solver.phase(12, m), 0);
  auto& own = *static_cast<zazive_omp_ctx*>(solver.handle[1]);
  Sides earlier(solver, m.n);
  // Now the solver's own context points to the vectors of earlier, as after a solve with them.
  // Steps on a copy mustn't write there.
  own = earlier.context;
  const auto before = earlier.x, inside = earlier.inside;
  // First the steps use the factor that is there. Then they make another in the second place, for
  // which maxfct = 2 left room.
  for (const bool factorizes : {false, true}) {
    const auto& solved = factorizes ? other : m;
    Sides sides(solver, m.n);
    if (factorizes) {
      sides.context.matrix_index = 1;
      sides.context.a_values = process() == 0 ? other.a.data() : nullptr;
      // The values have to be taken over before the factorization, and only process 0 has them to
      // give.
      ASSERT_EQ(dod_cpds_copy_a2l_value_real(&sides.context), 0);
      ASSERT_EQ(dod_cpds_fct_omp_driver_real(&sides.context), 0);
      // Though the steps got a copy, the solver's own context is expected to name the new factor.
      EXPECT_EQ(own.matrix_index, 1);
    }
    ASSERT_EQ(dod_cpds_fwd_perm_sol_real(&sides.context), 0);
    ASSERT_EQ(dod_cpds_slv_omp_driver_real(&sides.context), 0);
    ASSERT_EQ(dod_cpds_bwd_perm_sol_real(&sides.context), 0);
    // The residual is taken with sides.b, so the steps must leave the right-hand sides as they
    // were.
    for (int64_t at = 0; at < 2 * m.n && process() == 0; at += m.n) {
      EXPECT_LE(solved.residual(&sides.x[at], &sides.b[at]), 30);
    }
  }
  EXPECT_EQ(earlier.x, before);
  EXPECT_EQ(earlier.inside, inside);
  expect_solution(solver, 33, m, 2);
}

// Without a better solution, the caller keeps what he has.
TEST_F(DistributedRefinementTest, LeavesSolutionsThatItCannotRefine) {
  const auto m = dominant<double>(300, SparseMatrix<double>::kWhole);
  Solver<double> solver(11);
  ASSERT_EQ(solver.phase(12, m), 0);
  solver.vazav[7] = 2;
  for (int nth = 1;; ++nth) {
    // Made before the failures begin, so that its own vectors don't count among the allocations.
    Sides sides(solver, m.n);
    const auto before = sides.x;
    const FailingAllocation failing(process() == 0 ? nth : 0);
    const int error = dod_cpds_refinement_real(&sides.context);
    const bool failed = from_all(failing.failed())[0];
    ASSERT_EQ(error, failed ? -2 : 0);
    // x began as a copy of b, which is no solution, so a refinement that works must change it on
    // process 0. After a failure, and on the other processes in both cases, it stays equal.
    ASSERT_EQ(sides.x == before, failed || process() != 0);
    if (!failed) break;
  }
}

TEST_F(DistributedRefinementTest, TakesMarkedRowsStepByStep) {
  const auto m = laplacian<double>(8, 3);
  Solver<double> solver;
  // Marks the rows 2, 7, 12 and so on, before phase 12 is told of them.
  for (int64_t i = 0; i < m.n; ++i) solver.perm.push_back(i % 5 == 2);
  solver.vazav[30] = 1;
  ASSERT_EQ(solver.phase(12, m), 0);
  auto b = random_vector<double>(2 * m.n), inside = b;
  for (const int part : {1, 2, 3}) {
    solver.vazav[30] = part;
    // Both start with -1, so elements that neither way writes compare equal.
    std::vector<double> expected(b.size(), -1), x = expected;
    // This call has to come first: the steps below rely on the number of vectors that it leaves in
    // the context.
    ASSERT_EQ(solver.call(33, m, 2, b.data(), expected.data()), 0);
    auto& context = *static_cast<zazive_omp_ctx*>(solver.handle[1]);
    context.b = b.data();
    context.x = x.data();
    context.rhs = inside.data();
    ASSERT_EQ(dod_cpds_fwd_perm_sol_real(&context), 0);
    ASSERT_EQ(dod_cpds_slv_omp_driver_nrhs_real(&context), 0);
    ASSERT_EQ(dod_cpds_bwd_perm_sol_real(&context), 0);
    // The call and the single steps must do the same work, so the results are compared exactly,
    // without room for rounding.
    if (process() == 0) EXPECT_EQ(x, expected) << part;
  }
}

}  // namespace
