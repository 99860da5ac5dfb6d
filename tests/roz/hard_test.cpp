// With all settings at 0, every matrix is solved or reported; no wrong solution comes without an
// error.
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/hard_matrices.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

class HardTest : public TeamTest<3> {};

// Calls check(mtype, case, matrix) for all that a type can have.
template <class T, class I, class Check>
void for_each_hard_matrix(std::initializer_list<int> mtypes, const Check& check) {
  for (const HardCase& one : kHardCases) {
    const HardMatrix hard = one.make(std::numeric_limits<Real<T>>::epsilon());
    for (const int mtype : mtypes) {
      const auto m = matrix_of<T, I>(hard, mtype);
      if (m.n == 0) continue;
      SCOPED_TRACE(testing::Message()
                   << one.name << ", type " << mtype << ", " << sizeof(T) << " bytes");
      check(mtype, one, m);
    }
  }
}
template <class Check>
void for_each_hard_matrix(const Check& check) {
  for_each_hard_matrix<double, int64_t>({-2, 11}, check);
  for_each_hard_matrix<float, int32_t>({-2, 11}, check);
  for_each_hard_matrix<std::complex<double>, int32_t>({-4, 6, 13}, check);
  for_each_hard_matrix<std::complex<float>, int64_t>({-4, 6, 13}, check);
}

TEST_F(HardTest, SolvesOrReports) {
  for_each_hard_matrix(
      []<class T, class I>(int mtype, const HardCase& one, const SparseMatrix<T, I>& m) {
        Solver<T, I> solver(mtype);
        Vector<T> b = random_vector<T>(7 * m.n), x(b.size());
        if (!one.solvable) {
          EXPECT_NE(solver.call(13, m, 1, b.data(), x.data()), 0);
          return;
        }
        ASSERT_EQ(solver.phase(12, m), 0);
        if (one.negative >= 0 && mtype < 0) {
          EXPECT_EQ(solver.vazav[22], one.negative);
          EXPECT_EQ(solver.vazav[21], m.n - one.negative);
        }
        for (const int operation : {0, 1, 2}) {
          solver.vazav[11] = I(operation);
          const auto solved = operated(m, operation);
          expect_solved(solved, solver.solve(33, m, b), b);
          const Vector<T> single(b.end() - m.n, b.end());
          expect_solved(solved, solver.solve(33, m, single), single);
        }
      });
}

// An equation of its own has a solution beside which all others are hardly more than rounding
// errors. They are right all the same, or reported.
TEST_F(HardTest, SolvesForSmallPartsOfASolution) {
  for_each_hard_matrix(
      []<class T, class I>(int mtype, const HardCase& one, const SparseMatrix<T, I>& m) {
        auto larger = m;
        ++larger.n;
        larger.ja.push_back(I(larger.n));
        larger.a.push_back(1);
        larger.ia.push_back(I(larger.ja.size() + 1));
        Vector<T> b = random_vector<T>(larger.n);
        b.back() = T(0.1 / std::numeric_limits<Real<T>>::epsilon());
        Vector<T> x(b.size());
        const int error = Solver<T, I>(mtype).call(13, larger, 1, b.data(), x.data());
        ASSERT_EQ(error == 0, one.solvable) << error;
        if (error != 0) return;
        x.pop_back();
        b.pop_back();
        expect_solved(m, x, b);
      });
}

TEST_F(HardTest, FindsTheSolutionsOfChains) {
  for_each_chain([]<class T>(const SparseMatrix<T>& m, Vector<T> b, const Vector<T>& expected) {
    Vector<T> x(m.n);
    ASSERT_EQ(Solver<T>(11).call(13, m, 1, b.data(), x.data()), 0);
    expect_elements(x, expected);
  });
}

TEST_F(HardTest, FollowsQueuesThatBeginToGrow) {
  Solver<double> solver(11);
  for (const double arriving : {9, 9, 12, 9, 12, 12}) {
    const auto m = matrix_of<double>(queue(arriving, 10), 11);
    Vector<double> b(m.n), expected(m.n, 1);
    b.back() = 1;
    for (int64_t i = 1; i < m.n; ++i) expected[i] = expected[i - 1] * arriving / 10;
    if (!solver.handle[0]) ASSERT_EQ(solver.phase(11, m), 0);
    const auto x = solver.solve(23, m, b);
    ASSERT_EQ(x.size(), b.size()) << arriving;
    for (int64_t i = 0; i < m.n; ++i) ASSERT_NEAR(x[i] / expected[i], 1, 1e-3) << i;
  }
}

// No chain is solved wrongly because of units that another one needs. Either it stands beside that,
// or it has lost a condition since the last factorization, so that solutions could grow.
TEST_F(HardTest, SolvesOrReportsChainsInUnitsOfOthers) {
  const auto check = [](Solver<double>& solver, int phase, const SparseMatrix<double>& m) {
    const auto product = m.times(Vector<double>(m.n, 1).data());
    const Vector<double> right(product.begin(), product.end());
    Vector<double> b = right, x(m.n);
    const int error = solver.call(phase, m, 1, b.data(), x.data());
    if (error == -3) return 0.;
    EXPECT_EQ(error, 0);
    expect_solved(m, x, right);
    return std::abs(*std::ranges::max_element(x, {}, [](double value) { return std::abs(value); }));
  };
  for (const auto& [steps, first, second, count, gain] :
       {std::array{60, 10'000, 99'999, 80, 3}, {100, 9, 99, 80, 3}, {100, 9, 99, 160, 2}}) {
    HardMatrix both = boundary_values(steps, first, second);
    const HardMatrix others = amplifiers(count, [gain = gain](int64_t) { return double(gain); });
    for (const auto& [place, value] : others.entries) {
      both.add(both.n + place.first, both.n + place.second, value);
    }
    both.n += others.n;
    Solver<double> solver(11);
    check(solver, 13, matrix_of<double>(both, 11));
  }
  for (const auto& [steps, first, second] : {std::array{40, 9, 99}, {40, 50, 60}, {200, 2, 9}}) {
    auto m = matrix_of<double>(boundary_values(steps, first, second), 11);
    Solver<double> solver(11);
    ASSERT_EQ(solver.phase(12, m), 0);
    std::fill(m.a.begin() + m.ia[m.n - 1] - 1, m.a.end(), 0);
    EXPECT_LT(check(solver, 23, m), 1e9);
  }
}

// A factor that was made has good units, and what fails leaves nothing behind for the next one.
TEST_F(HardTest, FactorizesChainsAfterShortMemory) {
  for (const HardMatrix& hard :
       {boundary_values(100, 9, 99), amplifiers(60, [](int64_t) { return 2.; })}) {
    const auto m = matrix_of<double>(hard, 11);
    const auto b = random_vector<double>(m.n);
    bool failed = true;
    for (int nth = 1; failed; ++nth) {
      Solver<double> solver(11);
      ASSERT_EQ(solver.phase(11, m), 0);
      int error;
      {
        const FailingAllocation failing(nth);
        error = solver.phase(22, m);
        failed = failing.failed();
      }
      EXPECT_TRUE(error == 0 || (failed && error == -2)) << error << ", allocation " << nth;
      if (error == 0) expect_solved(m, solver.solve(33, m, b), b);
      expect_solved(m, solver.solve(23, m, b), b);
    }
  }
}

// Settings that name the transposed matrix for a factorization say nothing of the solves after it.
TEST_F(HardTest, FactorizesForAnyOperation) {
  HardMatrix hard = boundary_values(8, 2, 50);
  for (int64_t i = 0; i < 2; ++i) {  // now all is given at the start, from which solutions grow
    hard.add(hard.n - 2 + i, hard.n - 4 + 2 * i, -1);
    hard.add(hard.n - 2 + i, 2 * i + 1, 1);
  }
  hard.add_diagonal([](int64_t) { return 0; });
  const auto m = matrix_of<double>(hard, 11);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(11);
  solver.vazav[11] = 1;
  ASSERT_EQ(solver.phase(12, m), 0);
  solver.vazav[11] = 0;
  expect_solved(m, solver.solve(33, m, b), b);
}

// All rows but two are eliminated, and the caller solves for these.
TEST_F(HardTest, GivesSchurComplementsOfChains) {
  const auto m = matrix_of<double>(boundary_values(40, 9, 99), 11);
  const int64_t first = 78, second = 154;
  Vector<double> x(m.n), schur(4);
  for (int64_t i = 0; i < m.n; ++i) x[i] = double(1 + i % 3);
  const auto product = m.times(x.data());
  Solver<double> solver(11);
  solver.vazav[35] = 1;
  solver.perm.assign(m.n, 0);
  solver.perm[first] = solver.perm[second] = 1;
  ASSERT_EQ(solver.call(12, m, 1, nullptr, schur.data()), 0);
  const auto left = solver.solve(331, m, Vector<double>(product.begin(), product.end()));
  EXPECT_NEAR(schur[0] * x[first] + schur[1] * x[second], left[first], 1e-8);
  EXPECT_NEAR(schur[2] * x[first] + schur[3] * x[second], left[second], 1e-8);
}

// After a point source, most of a solution is smaller than any number. The next step takes it as it
// is. Another right-hand side has no larger element.
TEST_F(HardTest, SolvesForWhatFallsOffToNothing) {
  HardMatrix line{400};
  line.add_diagonal([](int64_t) { return 1.02; });
  for (int64_t i = 0; i + 1 < line.n; ++i) line.add(i, i + 1, -0.01);
  const auto check = [&]<class T, class I>(std::initializer_list<int> mtypes, T, I) {
    for (const int mtype : mtypes) {
      const auto m = matrix_of<T, I>(line, mtype);
      Solver<T, I> solver(mtype);
      ASSERT_EQ(solver.phase(12, m), 0);
      for (const int operation : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message() << "type " << mtype << ", " << sizeof(T) << " bytes");
        solver.vazav[11] = I(operation);
        const auto solved = operated(m, operation);
        Vector<T> b(m.n);
        b[0] = 1;
        for (int step = 0; step < 4; ++step) {
          const auto x = solver.solve(33, m, b);
          expect_solved(solved, x, b);
          EXPECT_EQ(solver.vazav[6], 0);
          b = x;
        }
        auto sides = random_vector<T>(3 * m.n);
        for (int64_t i = m.n; i < 2 * m.n; ++i) sides[i] *= std::numeric_limits<Real<T>>::min();
        expect_solved(solved, solver.solve(33, m, sides), sides);
      }
    }
  };
  check({-2, 11}, double(), int64_t());
  check({-2, 11}, float(), int32_t());
  check({-4, 6, 13}, std::complex<double>(), int32_t());
  check({-4, 6, 13}, std::complex<float>(), int64_t());
}

// What goes from some places to others, and the sums for all places, of which one follows from the
// others. It has a solution if the right-hand side agrees with that up to rounding.
TEST_F(HardTest, SolvesWithRedundantConstraintsThatAgree) {
  const auto check = []<class T, class I>(std::initializer_list<int> mtypes, T, I) {
    for (const int64_t from : {2, 12}) {
      const int64_t to = from * 3 / 2, ways = from * to;
      HardMatrix hard{ways + from + to};
      hard.add_diagonal([=](int64_t i) { return i < ways ? std::pow(10, double(i % 7 - 3)) : 0; });
      for (int64_t i = 0; i < ways; ++i) {
        hard.add(i, ways + i / to, 1);
        hard.add(i, ways + from + i % to, 1);
      }
      for (const int mtype : mtypes) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", " << sizeof(T) << " bytes, " << from << " places");
        const auto m = matrix_of<T, I>(hard, mtype);
        Solver<T, I> solver(mtype);
        ASSERT_EQ(solver.phase(12, m), 0);
        auto b = random_vector<T>(m.n), x = b;
        EXPECT_EQ(solver.call(33, m, 1, b.data(), x.data()), -3);
        const auto nothing = Vector<T>(m.n);
        EXPECT_LT(m.residual(x.data(), b.data()), m.residual(nothing.data(), b.data()));
        for (int64_t i = ways; i < m.n; ++i) b[i] *= 50 * std::numeric_limits<Real<T>>::epsilon();
        EXPECT_LT(worst_residual(m, solver.solve(33, m, b), b), 100);
      }
    }
  };
  check({-2, 11}, double(), int64_t());
  check({-2, 11}, float(), int32_t());
  check({-4, 6, 13}, std::complex<double>(), int32_t());
}

// The equations are multiples of each other, but for rounding errors and the little that the first
// one adds, which tells the first unknown.
TEST_F(HardTest, SolvesWithEquationsThatHardlyDiffer) {
  for (const int exponent : {-32, -33, -34}) {
    const double more = std::ldexp(1, exponent), rounding = 0x1p-49;
    HardMatrix hard{3, false};
    hard.add(0, 0, more - 1), hard.add(0, 2, 1);
    hard.add(1, 0, 2), hard.add(1, 1, 0), hard.add(1, 2, -2);
    hard.add(2, 0, 1), hard.add(2, 2, -1);
    const auto m = matrix_of<double>(hard, 11);
    const Vector<double> b = {2 - 2 * more, -4 - rounding, -2};
    const auto x = Solver<double>(11).solve(13, m, b);
    ASSERT_EQ(x.size(), b.size());
    expect_solved(m, x, b);
    EXPECT_NEAR(x[0], -2, 1e-3);
  }
}

// Two equations, one of which has no solution, or one beyond the range of numbers.
template <class T, class I>
void expect_unsolved(int mtype, Vector<T> diagonal, Vector<T> b) {
  SparseMatrix<T, I> m;
  m.n = 2;
  m.ia = {1, 2, 3};
  m.ja = {1, 2};
  m.a = std::move(diagonal);
  Solver<T, I> solver(mtype);
  solver.vazav[5] = 1;
  const Vector<T> before = b;
  EXPECT_EQ(solver.call(13, m, 1, b.data(), nullptr), -3);
  EXPECT_EQ(b, before);
}

TEST_F(HardTest, ReportsWhatHasNoSolution) {
  const auto check = []<class T, class I>(int mtype, T, I) {
    using R = Real<T>;
    const R large = std::sqrt(std::numeric_limits<R>::max()) * 4;
    expect_unsolved<T, I>(mtype, {1, 0}, {T(1 / std::numeric_limits<R>::epsilon()), 1});
    expect_unsolved<T, I>(mtype, {1, 1 / large}, {1, large});
  };
  for (const int mtype : {-2, 11}) {
    check(mtype, double(), int64_t());
    check(mtype, float(), int32_t());
  }
  check(13, std::complex<float>(), int64_t());
  expect_unsolved<double, int64_t>(2, {1, 1e-200}, {1, 1e200});
  expect_unsolved<std::complex<float>, int32_t>(4, {1, 1e-30F}, {1, 1e30F});
}

// Near the end of Newton's method, some equations are fulfilled to hardly more than zero. Rounding
// errors of the others come to them.
TEST_F(HardTest, SolvesForElementsThatAreFarApart) {
  const auto check = [](int mtype, const HardMatrix& hard, const Vector<double>& b) {
    const auto m = matrix_of<double>(hard, mtype);
    EXPECT_LT(worst_residual(m, Solver<double>(mtype).solve(13, m, b), b), 10) << mtype;
  };
  HardMatrix triangle{3, false};
  triangle.add(0, 0, 5);
  triangle.add(1, 0, 1), triangle.add(1, 1, 10);
  triangle.add(2, 0, 7), triangle.add(2, 1, -4), triangle.add(2, 2, 19);
  check(11, triangle, {1e-81, 1e-9, 1e-56});
  HardMatrix symmetric{4};
  symmetric.add_diagonal([](int64_t i) { return std::array{0, 4, -3, 1}[i]; });
  symmetric.add(0, 1, 4), symmetric.add(1, 2, -1), symmetric.add(1, 3, 1), symmetric.add(2, 3, 1);
  check(-2, symmetric, {3e-130, -5e-11, 5e-42, 1e-95});
}

// Every element of a solution counts, however small it is beside others.
TEST_F(HardTest, SolvesForEachElement) {
  SparseMatrix<double> far;  // units lie 1e25 apart, in rows and in columns
  far.n = 2;
  far.ia = {1, 2, 4};
  far.ja = {1, 1, 2};
  far.a = {0.5, -2e-45, 5e-22};
  const auto x = Solver<double>(11).solve(13, far, {8, 3});
  EXPECT_NEAR(x[0] / 16, 1, 1e-14);
  EXPECT_NEAR(x[1] / 6e21, 1, 1e-14);

  SparseMatrix<float> swap;
  swap.n = 2;
  swap.shape = swap.kSymmetric;
  swap.ia = {1, 3, 4};
  swap.ja = {1, 2, 2};
  swap.a = {0, 1, 0};
  Solver<float> solver(-2);
  solver.vazav[20] = 2;  // pivots of one row, which it has none of
  for (float b = 1; b < 20; ++b) {
    const auto swapped = solver.solve(13, swap, {b, 3});
    EXPECT_NEAR(swapped[0], 3, 1e-6);
    EXPECT_NEAR(swapped[1] / b, 1, 1e-6);
  }

  // Other such pairs, whose right-hand sides are 0, get rounding errors of one that has some.
  HardMatrix pairs{12};
  pairs.add_diagonal([](int64_t) { return 0; });
  for (int64_t i = 0; i < pairs.n; i += 2) pairs.add(i, i + 1, 1.3 + 0.1 * double(i));
  const auto m = matrix_of<double>(pairs, -2);
  for (int64_t i = 0; i < m.n; ++i) {
    Vector<double> b(m.n);
    b[i] = 1;
    Solver<double> together(-2);
    together.vazav[20] = 2;
    expect_solved(m, together.solve(13, m, b), b);
  }
}

// Rounding errors can make all pivots of a singular matrix positive. Here it is a grid that nothing
// holds, by itself or beside one that is held and much softer.
template <class T>
void try_floating_grids() {
  for (const int64_t width : {4, 5, 8, 12, 17, 23, 30}) {
    for (const double soft : {0.0, 1e-18}) {
      const int64_t nodes = width * width;
      HardMatrix hard{soft > 0 ? 2 * nodes : nodes};
      const auto connect = [&](int64_t i, int64_t j, double stiffness) {
        hard.add(i, i, stiffness), hard.add(j, j, stiffness), hard.add(i, j, -stiffness);
      };
      each_edge(width, width, [&](int64_t i, int64_t j) {
        connect(i, j, 0.1);
        if (soft > 0) connect(nodes + i, nodes + j, soft);
      });
      for (int64_t i = nodes; i < hard.n; ++i) hard.add(i, i, soft);
      const auto m = matrix_of<T>(hard, -2);
      Vector<T> b = random_vector<T>(m.n), x(b.size());
      EXPECT_NE(Solver<T>(2).call(13, m, 1, b.data(), x.data()), 0) << width << " beside " << soft;
    }
  }
}

TEST_F(HardTest, ReportsSingularDefiniteMatrices) {
  try_floating_grids<double>();
  try_floating_grids<float>();
}

// Springs of two kinds in a row, held at one end or by nothing, which is the commonest mistake.
template <class T>
void try_chains() {
  constexpr bool kExact = sizeof(T) == 8;  // also for the regular ones
  for (int64_t nodes = 3; nodes <= 8; ++nodes) {
    for (int springs = 0; springs < 1 << (nodes - 1); ++springs) {
      for (const bool held : {false, true}) {
        HardMatrix hard{nodes};
        hard.add_diagonal([=](int64_t i) { return held && i == 0; });
        for (int64_t i = 0; i + 1 < nodes; ++i) {
          const double stiffness = springs >> i & 1 ? 0x1p20 : 1;
          hard.add(i, i, stiffness), hard.add(i + 1, i + 1, stiffness);
          hard.add(i, i + 1, -stiffness);
        }
        for (const int mtype : {2, -2, 11}) {
          const auto m = matrix_of<T>(hard, mtype == 11 ? 11 : -2);
          for (const T first : {1, -4}) {
            Vector<T> b(nodes, std::abs(first)), x(nodes);
            b[0] = first;
            const int error = Solver<T>(mtype).call(13, m, 1, b.data(), x.data());
            if (held && !kExact) continue;
            ASSERT_EQ(error == 0, held) << error << ", type " << mtype << ", " << nodes
                                        << " nodes, springs " << springs << ", force " << first;
            if (held) expect_solved(m, x, b);
          }
        }
      }
    }
  }
}

TEST_F(HardTest, ReportsNetworksThatNothingHolds) {
  try_chains<double>();
  try_chains<float>();
}

// A force or a moment bends the tip of a steel beam, 2 m long and 0.1 m thick. Its rows are forces
// and moments, whose sizes say nothing about each other. Where single precision has rounded the
// matrix, its tip moves by up to 3% more or less.
TEST_F(HardTest, BendsBeamsInAnyUnits) {
  const auto check = []<class T, class I>(std::initializer_list<int> mtypes, T, I) {
    for (const double metre : {1.0, 1e3}) {
      constexpr int64_t kElements = 25;
      const double length = 2 * metre, force = 1e3, moment = force * length,
                   stiffness = 1.75e6 * metre * metre;
      HardMatrix hard = beam(kElements, length);
      const double unit = stiffness / std::pow(length / kElements, 3);
      for (auto& [place, value] : hard.entries) value *= unit;
      for (const int mtype : mtypes) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", " << sizeof(T) << " bytes, metre " << metre);
        const auto m = matrix_of<T, I>(hard, mtype == 2 || mtype == 4 ? -mtype : mtype);
        const int64_t tip = m.n - 2;
        Vector<T> b(2 * m.n);
        b[tip] = T(Real<T>(force));
        b[m.n + tip + 1] = T(Real<T>(moment));
        const auto x = Solver<T, I>(mtype).solve(13, m, b);
        ASSERT_EQ(x.size(), b.size());
        const double by_force = force * std::pow(length, 3) / (3 * stiffness),
                     by_moment = moment * std::pow(length, 2) / (2 * stiffness);
        EXPECT_NEAR(std::abs(x[tip]) / by_force, 1, 0.05);
        EXPECT_NEAR(std::abs(x[m.n + tip]) / by_moment, 1, 0.05);
      }
    }
  };
  check({2, -2}, float(), int32_t());
  check({2, -2, 11}, double(), int64_t());
  check({4, -4, 6}, std::complex<float>(), int64_t());
  check({4, -4, 6, 13}, std::complex<double>(), int32_t());
}

// The other rows are eliminated by themselves, for which they must be regular. Without the two
// marked ones, the lattice with zeros isn't, and the boundary values hardly are.
TEST_F(HardTest, SolvesOrReportsWithMarkedRows) {
  for_each_hard_matrix(
      []<class T, class I>(int mtype, const HardCase& one, const SparseMatrix<T, I>& m) {
        Solver<T, I> solver(mtype);
        solver.vazav[35] = 2;
        solver.perm.assign(m.n, 0);
        solver.perm[3] = solver.perm[40] = 1;
        Vector<T> b = random_vector<T>(2 * m.n), x(b.size());
        const int of_factor = solver.call(12, m, 1, nullptr, x.data());
        const int error = of_factor ? of_factor : solver.call(33, m, 2, b.data(), x.data());
        if (sizeof(Real<T>) == 8) {
          const std::string name = one.name;
          EXPECT_EQ(error == 0,
                    one.solvable && name != "lattice with zeros" && name != "boundary values");
        }
        if (error == 0) expect_solved(m, x, b);
      });
}

// The analysis has seen a good matrix, which one factor keeps, and the other takes the hard one.
TEST_F(HardTest, SolvesWithNewValuesOnAnOldAnalysis) {
  for_each_hard_matrix(
      []<class T, class I>(int mtype, const HardCase& one, const SparseMatrix<T, I>& m) {
        auto good = m;
        std::vector<int64_t> count(m.n, 1);
        m.each([&](int64_t i, int64_t, Wide<T>) { ++count[i]; });
        for (int64_t i = 0; i < m.n; ++i) {
          for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
            good.a[k] = m.ja[k] == i + 1 ? T(Real<T>(count[i])) : T(1);
          }
        }
        Solver<T, I> solver(mtype);
        solver.maxfct = 2;
        const auto b = random_vector<T>(2 * m.n);
        Vector<T> right = b, x(b.size());
        expect_solved(good, solver.solve(13, good, b), b);
        solver.mnum = 2;
        const int error = solver.call(23, m, 2, right.data(), x.data());
        EXPECT_EQ(error == 0, one.solvable) << error;
        if (error == 0) expect_solved(m, x, b);
        solver.mnum = 1;
        expect_solved(good, solver.solve(33, good, b), b);
      });
}

// The analysis has brought other elements to the diagonal than those that dominate now.
TEST_F(HardTest, SolvesForADiagonalThatHasChanged) {
  const auto check = []<class T, class I>(int mtype, T, I) {
    constexpr int64_t kRows = 300;
    for (const double share : {0.9, 0.1, 0.01}) {
      std::mt19937_64 random(7);
      SparseMatrix<T, I> before{kRows, SparseMatrix<T, I>::kWhole, {1}, {}, {}}, now = before;
      for (int64_t i = 0; i < kRows; ++i) {
        std::map<int64_t, double> row{{i, 0}, {(i + 17) % kRows, 0}};
        for (int k = 0; k < 3; ++k) row[int64_t(random() % kRows)] = 0;
        for (const auto& [j, unused] : row) {
          const double others = share / double(row.size() - 1);
          now.ja.push_back(I(j + 1));
          now.a.push_back(T(Real<T>(j == i ? 1 : others * random_value<double>(random))));
          before.a.push_back(T(Real<T>(j == (i + 17) % kRows ? 1 : 0.001)));
        }
        now.ia.push_back(I(now.ja.size()) + 1);
      }
      before.ia = now.ia, before.ja = now.ja;
      Solver<T, I> solver(mtype);
      const auto b = random_vector<T>(2 * kRows);
      expect_solved(before, solver.solve(13, before, b), b);
      expect_solved(now, solver.solve(23, now, b), b);
    }
  };
  check(11, float(), int32_t());
  check(11, double(), int64_t());
  check(13, std::complex<float>(), int64_t());
  check(13, std::complex<double>(), int32_t());
}

// Beside the analysis's units, ordinary values look as if they were nothing.
TEST_F(HardTest, SolvesInOtherUnitsThanTheAnalysis) {
  const auto check = []<class T, class I>(T, I) {
    constexpr int64_t kRows = 40;
    SparseMatrix<T, I> before{kRows, SparseMatrix<T, I>::kWhole, {1}, {}, {}}, now = before;
    const double most = 0.7 * std::numeric_limits<T>::max_exponent10,
                 units[] = {0, most, -most / 5};
    for (int64_t i = 0; i < kRows; ++i) {
      for (int64_t j = std::max<int64_t>(0, i - 1); j <= i; ++j) {
        now.ja.push_back(I(j + 1));
        now.a.push_back(j == i ? T(3) : T(-1));
        before.a.push_back(j == i ? T(std::pow(10, units[i % 3])) : T(0));
      }
      now.ia.push_back(I(now.ja.size()) + 1);
    }
    before.ia = now.ia, before.ja = now.ja;
    Solver<T, I> solver(11);
    ASSERT_EQ(solver.phase(12, before), 0);
    const auto b = random_vector<T>(2 * kRows);
    expect_solved(now, solver.solve(23, now, b), b);
  };
  check(float(), int32_t());
  check(double(), int64_t());
}

// A link grows and shrinks again, as when a switch closes. The factors of earlier values then serve
// for the next ones, whatever the number of threads.
TEST_F(HardTest, SolvesWhileALinkGrowsAndShrinks) {
  const auto check = []<class T, class I>(int mtype, T, I) {
    constexpr int64_t kNodes = 1500;
    const auto b = random_vector<T>(kNodes);
    Vector<T> expected;
    for (const int threads : {1, 3}) {
      dod_serv_set_num_threads(threads);
      Solver<T, I> solver(mtype);
      Vector<T> solutions;
      for (const double link : {1., 0x1p30, 0x1p30, 0x1p32, 1., 0x1p-30, 0x1p30}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", link " << link << ", " << threads << " threads");
        HardMatrix hard{kNodes};
        hard.add_diagonal([](int64_t) { return 1; });
        for (int64_t i = 0; i + 1 < kNodes; ++i) {
          const double strength = i == 700 ? link : 1;
          hard.add(i, i, strength), hard.add(i + 1, i + 1, strength);
          hard.add(i, i + 1, -strength);
        }
        const auto m = matrix_of<T, I>(hard, mtype);
        const auto x = solver.solve(solutions.empty() ? 13 : 23, m, b);
        expect_solved(m, x, b);
        solutions.insert(solutions.end(), x.begin(), x.end());
      }
      if (expected.empty()) expected = solutions;
      EXPECT_TRUE(solutions == expected);
    }
  };
  check(-2, double(), int64_t());
  check(11, double(), int32_t());
  check(13, std::complex<double>(), int32_t());
}

// Without the pairs that an analysis finds, these rows get no good units in single precision. GMRES
// then meets directions that look like those of a singular matrix.
TEST_F(HardTest, SolvesInPoorUnits) {
  HardMatrix hard{8};
  const auto add = [&](int64_t i, int64_t j, double value) { hard.add(i, j, value); };
  hard.add_diagonal([](int64_t) { return 0; });
  add(0, 0, 3.57e5), add(0, 2, -3.35e4), add(0, 4, 3.9e5);
  add(1, 2, -68.9), add(1, 6, 59.5), add(1, 7, 9.42);
  add(2, 2, -1.75e5), add(2, 3, -7.86e5), add(2, 5, 6.1e5), add(3, 6, -3.79);
  add(4, 5, 2.47), add(4, 6, -1.75), add(5, 6, -1.17), add(5, 7, 0.464), add(6, 7, -53);
  const auto m = matrix_of<float, int64_t>(hard, -2);
  Solver<float> solver(-2);
  solver.vazav[12] = -1;
  for (int64_t i = 0; i < m.n; ++i) {
    Vector<float> b(m.n, 0.F);
    b[i] = 1;
    expect_solved(m, solver.solve(13, m, b), b);
  }
}

// The analysis has seen ordinary units, or no values.
TEST_F(HardTest, SolvesInUnitsThatComeAfterTheAnalysis) {
  const auto check = [&]<class T, class I>(std::initializer_list<int> mtypes, T, I) {
    for (const UnitCase& one : kUnitCases) {
      const HardMatrix hard = one.make(sizeof(Real<T>) / sizeof(float));
      for (const int mtype : mtypes) {
        for (const int matching : {0, -1}) {
          SCOPED_TRACE(testing::Message() << "type " << mtype << ", " << sizeof(T) << " bytes, "
                                          << one.exponents[0] << ", [12] " << matching);
          const auto m = matrix_of<T, I>(hard, mtype);
          auto ordinary = m;
          for (int64_t i = 0; i < m.n; ++i) {
            for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
              ordinary.a[k] = m.ja[k] == i + 1 ? T(4) : T(1);
            }
          }
          Solver<T, I> solver(mtype);
          solver.vazav[12] = I(matching);
          ASSERT_EQ(solver.phase(12, ordinary), 0);
          const Vector<T> b = {1, 0, 0, 0, 1, 0, 0, 0, 1};
          expect_solved(m, solver.solve(23, m, b), b);
        }
      }
    }
  };
  check({-2, 11}, float(), int64_t());
  check({-2, 11}, double(), int32_t());
  check({-4, 6, 13}, std::complex<float>(), int32_t());
  check({-4, 6, 13}, std::complex<double>(), int64_t());
}

}  // namespace
