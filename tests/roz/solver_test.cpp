// The road from a matrix to the solution, by phases.
#include "tests/roz/solver.hpp"

#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <dod/lapack_batch.h>
#include <dod/roz.h>
#include <omp.h>
#include <unistd.h>

#include <numeric>
#include <thread>

#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// The solutions by a factorization of the whole dense matrix. The operation is 1 for A^H and 2 for
// A^T.
template <class T, class I>
Vector<T> solve_densely(const SparseMatrix<T, I>& m, int operation, Vector<T> b) {
  const int64_t n = m.n, nrhs = int64_t(b.size()) / n, one = 1, size = n * n;
  Vector<T> a(size);
  // The dense routines want the whole matrix by columns, hence i + j * n.
  m.each([&](int64_t i, int64_t j, Wide<T> value) { a[i + j * n] = T(value); });
  std::vector<int64_t> pivots(n);
  int64_t info = -77;
  DOD_ROUTINE(T, dod_lapack_, getrf)(&n, &n, a.data(), &n, pivots.data(), &info);
  EXPECT_EQ(info, 0);
  // The operation picks one letter: 0 is N, 1 is C and 2 is T, the same numbers as the solver's
  // setting 11. It is a batch of one, so the strides of size lead to nothing that is read.
  DOD_ROUTINE(T, dod_lapack_, getrs_batch_strided)
  (&"NCT"[operation], &n, &nrhs, a.data(), &n, &size, pivots.data(), &n, b.data(), &n, &size, &one,
   &info, 0);
  EXPECT_EQ(info, 0);
  return b;
}

class SolverTest : public ThreadedTest {};

TEST_F(SolverTest, SolvesWithEveryTypeOfMatrix) {
  for_each_type(200, []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    for (const int operation : {0, 1, 2}) {
      // The matrix that the operation makes of m, so that residuals can be taken without regard to
      // the operation.
      const auto solved = operated(m, operation);
      const auto b = random_vector<T>(7 * m.n), dense = solve_densely(m, operation, b);
      for (const I pivoting : {0, 1}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", pivoting " << pivoting << ", operation " << operation
                     << ", " << sizeof(T) << " bytes, " << sizeof(I) * 8 << " bits");
        // The first handle goes from the matrix to the solution in one call, the second takes the
        // phases one at a time. Both get their settings before the first phase.
        Solver<T, I> solver(mtype), by_phases(mtype);
        for (auto* const one : {&solver, &by_phases}) {
          one->vazav[11] = I(operation);
          one->vazav[20] = pivoting;
        }
        const auto x = solver.solve(13, m, b);
        ASSERT_LT(worst_residual(solved, x, b), 50);
        EXPECT_LT(max_difference(x, dense), tolerance<T>(m.n));
        // Only the real symmetric and the Hermitian types have real eigenvalues to count. Types 6,
        // 11 and 13 have no such signs.
        if (mtype < 6) {
          // A third of the rows, rounded up: of 200 eigenvalues 67 are negative, which leaves 133
          // positive ones.
          const int64_t negative = mtype < 0 ? (m.n + 2) / 3 : 0;
          EXPECT_EQ(solver.vazav[21], m.n - negative);
          EXPECT_EQ(solver.vazav[22], negative);
        }
        // No pivot was so small that it had to be replaced.
        EXPECT_EQ(solver.vazav[13], 0);
        const Vector<T> one(b.begin(), b.begin() + m.n);
        // The factor serves again, now for one vector instead of seven.
        EXPECT_LT(worst_residual(solved, solver.solve(33, m, one), one), 50);

        // The phases one by one, and the steps of the solve.
        EXPECT_EQ(by_phases.phase(11, m), 0);
        EXPECT_EQ(by_phases.phase(22, m), 0);
        const auto z = by_phases.solve(33, m, b);
        EXPECT_LT(worst_residual(solved, z, b), 50);
        auto y = by_phases.solve(331, m, b);
        y = by_phases.solve(332, m, y);
        // Each step takes the result of the one before as its right-hand side. The end must equal
        // phase 33 bit for bit, so the steps have to do the same arithmetic as the whole solve.
        EXPECT_EQ(by_phases.solve(333, m, y), z);
      }
    }
  });
}

// Pairs of rows need no substitutes for pivots, whose errors refinement would have to take away.
TEST_F(SolverTest, SolvesSaddlePointsWithPairedRows) {
  const auto check = []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    const auto b = random_vector<T>(2 * m.n);
    Vector<T> expected;
    // Eight threads come first and set the result that three and one have to repeat to the last
    // bit.
    for (const int threads : {8, 3, 1}) {
      dod_serv_set_num_threads(threads);
      Solver<T, I> solver(mtype);
      // Setting 12 turns on the matching that pairs rows, and setting 20 allows pivots of two
      // rows. Pairs are needed where diagonal elements are zero.
      solver.vazav[12] = solver.vazav[20] = 1;
      const auto x = solver.solve(13, m, b);
      ASSERT_EQ(solver.vazav[13], 0) << mtype;
      // A saddle point has one negative eigenvalue for each constraint, and constraints are a
      // third of the rows here.
      EXPECT_EQ(solver.vazav[22], m.n / 3);
      EXPECT_LT(worst_residual(m, x, b), 50) << mtype;
      if (expected.empty()) expected = x;
      EXPECT_EQ(x, expected) << threads;
    }
  };
  check(-2, stokes<double>(60));
  check(-2, stokes<float, int32_t>(20));
  check(-4, stokes<std::complex<double>, int32_t>(20));
  check(-4, stokes<std::complex<float>>(20));
}

// Rows in disorder and of very different sizes: no row has a good diagonal element.
TEST_F(SolverTest, BringsLargeEntriesToTheDiagonal) {
  const auto check = []<class T, class I>(int mtype, SparseMatrix<T, I> m) {
    // A fixed seed gives the same disorder in every run.
    std::mt19937_64 random(3);
    std::vector<I> from(m.n);
    std::iota(from.begin(), from.end(), I(0));
    std::shuffle(from.begin(), from.end(), random);
    // Built up row by row. The row starts count from 1, so the list begins with a 1 before there
    // are entries.
    SparseMatrix<T, I> mixed{m.n, m.shape, {1}, {}, {}};
    std::vector<double> size(m.n);
    // Powers of ten from 1e-6 to 1e6: the remainder is 0 to 12, less 6.
    for (double& s : size) s = std::pow(10.0, double(random() % 13) - 6);
    for (int64_t i = 0; i < m.n; ++i) {
      // Row from[i] of m becomes row i. The starts count from 1 and the vectors from 0, hence the
      // two subtractions; columns are copied unchanged.
      for (I k = m.ia[from[i]] - 1; k < m.ia[from[i] + 1] - 1; ++k) {
        mixed.ja.push_back(m.ja[k]);
        mixed.a.push_back(m.a[k] * Real<T>(size[i]));
      }
      // The next row starts behind the entries so far: after five entries the start is 6.
      mixed.ia.push_back(I(mixed.ja.size()) + 1);
    }
    for (const int operation : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "type " << mtype << ", operation " << operation);
      Solver<T, I> solver(mtype);
      solver.vazav[11] = I(operation);
      solver.vazav[12] = 1;
      const auto right = random_vector<T>(2 * m.n);
      auto b = right;
      // Right-hand sides as large as the rows that they belong to.
      for (int64_t i = 0; i < 2 * m.n && operation == 0; ++i) b[i] *= Real<T>(size[i % m.n]);
      const auto x = solver.solve(13, mixed, b);
      // With large entries on the diagonal no pivot needs a substitute.
      ASSERT_EQ(solver.vazav[13], 0);
      const auto solved = operated(mixed, operation);
      EXPECT_LT(worst_residual(solved, x, b), 50);
      auto y = solver.solve(331, mixed, b);
      y = solver.solve(332, mixed, y);
      // The steps must also share out the scaling and the reordering of rows just as the whole
      // solve does, for the transposed operations too.
      EXPECT_EQ(solver.solve(333, mixed, y), x);

      for (T& value : mixed.a) value *= Real<T>(3);  // with the scaling of before
      // Phase 23 makes a new factor without a new analysis. A common factor of 3 changes no ratio
      // between entries, so the old matching still fits.
      EXPECT_LT(worst_residual(operated(mixed, operation), solver.solve(23, mixed, b), b), 50);
    }
  };
  check(11, dominant<double>(300, SparseMatrix<double>::kWhole));
  check(11, dominant<float, int32_t>(100, SparseMatrix<float, int32_t>::kWhole));
  using M = SparseMatrix<std::complex<double>>;
  check(13, dominant<std::complex<double>>(200, M::kWhole));
}

// The eigenvalues of a grid's Laplacian are known. Shifted, it needs its pivots.
TEST_F(SolverTest, CountsEigenvaluesAroundAShift) {
  const int64_t nodes = 25;
  // The eigenvalues lie between 0 and 8, and each of these shifts has some on either side, so the
  // matrix is indefinite every time.
  for (const double shift : {0.5, 3.3, 4.1, 7.0}) {
    auto m = laplacian<double>(nodes, 2);
    int64_t positive = 0;
    for (int64_t i = 0; i < m.n; ++i) {
      // Only the upper triangle is stored, with the diagonal element first in its row.
      m.a[m.ia[i] - 1] -= shift;
      const double step = M_PI / double(nodes + 1);
      const double x = double(i % nodes + 1) * step, y = double(i / nodes + 1) * step;
      // Here i stands for a pair of wave numbers, not for a node: the 625 values of i run through
      // all eigenvalues 4 - 2 cos x - 2 cos y once. Those above the shift stay positive when it is
      // taken off.
      positive += 4 - 2 * std::cos(x) - 2 * std::cos(y) > shift;
    }
    const auto b = random_vector<double>(m.n);
    for (const int64_t pivoting : {0, 1}) {
      Solver<double> solver(-2);
      solver.vazav[20] = pivoting;
      // Small pivots let errors grow, so the bound is far wider than the 50 for matrices with good
      // pivots. The counts below must be exact all the same.
      EXPECT_LT(worst_residual(m, solver.solve(13, m, b), b), 1e5) << shift << ' ' << pivoting;
      EXPECT_EQ(solver.vazav[21], positive) << shift << ' ' << pivoting;
      EXPECT_EQ(solver.vazav[22], m.n - positive);
    }
  }
}

// In a single supernode, pivots of one row can't solve with pairs that have zeros on the diagonal;
// refinement mends that.
TEST_F(SolverTest, RefinesWhatReplacedPivotsSpoil) {
  auto pairs = laplacian<double>(8, 1);
  // What remains is a chain of off-diagonal entries. It has an inverse only because 8 is even; a
  // chain of odd length would be singular.
  for (int64_t i = 0; i < pairs.n; ++i) pairs.a[pairs.ia[i] - 1] = 0;
  const auto b = random_vector<double>(2 * pairs.n);
  Solver<double> solver(-2);
  solver.vazav[12] = -1;
  solver.vazav[20] = 2;
  EXPECT_LT(worst_residual(pairs, solver.solve(13, pairs, b), b), 1e3);
  // Setting 13 reports the pivots that were replaced and setting 6 the steps of refinement. Both
  // have to show that the solution came about in this way.
  EXPECT_GT(solver.vazav[13], 0);
  EXPECT_GT(solver.vazav[6], 0);

  // A singular matrix isn't solved, but where the right-hand side fits.
  auto singular = laplacian<double>(2, 1);
  // The upper triangle of a matrix of ones, which has rank one. It can give {3, 3}, but never {1,
  // 2}.
  singular.a = {1, 1, 1};
  std::vector<double> fits = {3, 3}, other = {1, 2}, x(2, NAN);
  EXPECT_LT(worst_residual(singular, solver.solve(13, singular, fits), fits), 1e3);
  // Uses call, since solve would count the error as a failure and drop x.
  EXPECT_EQ(solver.call(33, singular, 1, other.data(), x.data()), -3);
  // The two rows ask for a sum of 1 and of 2, and 1.5 is the closest to both. Anything from 0.9 to
  // 2.1 passes.
  EXPECT_NEAR(x[0] + x[1], 1.5, 0.6);  // the best that was found
}

// Whole numbers, whose products are exact: with residuals in twice the precision all digits come
// right, of which a factor alone loses half.
TEST_F(SolverTest, RefinesToTheLastDigit) {
  const auto check = []<class T>(int mtype, const SparseMatrix<T>& m) {
    Vector<T> x(2 * m.n), b;
    // Whole numbers from 1 to 1000. Times entries as small as 2 and -1 they give right-hand sides
    // without rounding, so x is the true solution and not just a good one.
    for (int64_t i = 0; i < 2 * m.n; ++i) x[i] = T(Real<T>(i * i % 1000 + 1));
    for (const int operation : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "type " << mtype << ", operation " << operation);
      const auto solved = operated(m, operation);
      b.clear();
      for (int64_t j = 0; j < 2; ++j) {
        for (const auto& sum : solved.times(&x[j * m.n])) b.push_back(T(sum));
      }
      Solver<T> solver(mtype);
      solver.vazav[11] = operation;
      // Without refinement the error must be visible, or the next solve would have nothing to
      // mend.
      EXPECT_GT(max_difference(solver.solve(13, m, b), x), 1e-11);
      // Up to nine steps; the minus sign asks for residuals in twice the precision. The factor is
      // kept, and only the solve runs again.
      solver.vazav[7] = -9;
      EXPECT_LT(max_difference(solver.solve(33, m, b), x), 3e-13);
      EXPECT_GT(solver.vazav[6], 1);
    }
  };
  // The condition of such a chain grows with the square of its length, to about 3.6e6 for 3000
  // nodes, so a plain solve loses six or seven digits.
  auto m = laplacian<double>(3000, 1);
  check(2, m);
  // One negative diagonal element among positive ones makes the matrix indefinite.
  m.a[m.ia[7] - 1] = -2;
  check(-2, m);
  auto whole = SparseMatrix<std::complex<double>>{m.n, {}, {1}, {}, {}};
  // Leaves out columns beyond either end, so the first and last rows have two entries and the
  // others three.
  const auto add = [&](int64_t column, std::complex<double> value) {
    if (column < 1 || column > m.n) return;
    whole.ja.push_back(column);
    whole.a.push_back(value);
  };
  for (int64_t i = 1; i <= m.n; ++i) {
    // The values are i and -i on the two sides of the diagonal: a Hermitian matrix stored whole.
    // Its transpose is its conjugate, so operations 1 and 2 solve with different matrices.
    add(i - 1, {0, 1});
    add(i, 2);
    add(i + 1, {0, -1});
    whole.ia.push_back(int64_t(whole.a.size()) + 1);
  }
  check(13, whole);
}

// The steps end as soon as the residual is small enough or hardly smaller than the first one, also
// where the first right-hand side is zero.
TEST_F(SolverTest, TellsWhatRefinementHasDone) {
  const auto m = laplacian<double>(40, 2);
  auto b = random_vector<double>(2 * m.n);
  Solver<double> solver(2);
  // One factor for all cases below, which differ only in the settings of phase 33.
  EXPECT_EQ(solver.phase(12, m), 0);
  // The root of the mean square of both vectors' residuals, divided by the norm of b's column
  // first. That column must not be zero.
  const auto norm = [&](const std::vector<double>& x, int64_t first) {
    long double left = 0, right = 0;
    for (int64_t j = 0; j < 2; ++j) {
      const auto product = m.times(&x[j * m.n]);
      for (int64_t i = 0; i < m.n; ++i) {
        left += std::pow(product[i] - b[i + j * m.n], 2);
        if (j == first) right += std::pow((long double)(b[i + j * m.n]), 2);
      }
    }
    return double(std::sqrt(left / (2 * m.n) / right));
  };
  const auto reported = [&] {
    // The norm comes as the bits of a float in the lower half of the integer, and the upper half
    // has to be zero.
    const int32_t bits = int32_t(solver.vazav[25]);
    EXPECT_EQ(solver.vazav[25] >> 32, 0);
    return double(std::bit_cast<float>(bits));
  };
  // The last two numbers bound what setting 6 reports. Tolerances 1 and -5 are met by the first
  // residual, so it stays at one although five or three steps are allowed. With -30 at least a
  // second one is needed.
  const struct {
    int64_t steps, tolerance;
    bool zero_first;
    int64_t least, most;  // residuals
  } cases[] = {{0, 0, false, 0, 0}, {5, 1, false, 1, 1},   {1, 0, false, 1, 1},
               {9, 0, false, 2, 9}, {-9, -30, true, 2, 9}, {3, -5, true, 1, 1}};
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << one.steps << " steps, tolerance " << one.tolerance);
    // b stays changed, so the cases with a zero first vector have to come last.
    if (one.zero_first) std::fill_n(b.begin(), m.n, 0.0);
    solver.vazav[7] = one.steps;
    solver.vazav[8] = one.tolerance;
    // The upper half of -1 isn't zero, so reported fails if the solve writes nothing here.
    solver.vazav[25] = -1;
    const auto x = solver.solve(33, m, b);
    EXPECT_GE(solver.vazav[6], one.least);
    EXPECT_LE(solver.vazav[6], one.most);
    // zero_first counts as 1 when it is true, which chooses the second column where the first
    // would mean a division by zero.
    const double expected = norm(x, one.zero_first);
    EXPECT_GT(expected, 0);
    // With residuals in twice the precision the report has to be right to one percent. Otherwise
    // it may be up to six times the true value, as the residual itself is mostly rounding.
    if (one.steps < 0) EXPECT_NEAR(reported(), expected, expected / 100);
    EXPECT_NEAR(reported(), expected, 5 * expected);
    EXPECT_GT(reported(), 0);
  }
}

// What is left of a matrix after the elimination of all rows but the marked ones.
template <class T, class I>
std::vector<Wide<T>> schur_complement(const SparseMatrix<T, I>& m, const std::vector<I>& marks) {
  std::vector<int64_t> place(m.n);
  // The unmarked rows take the first places and the marked ones the last, each in their old order:
  // marks {0, 1, 0} give the places 0, 2, 1.
  int64_t next = 0;
  for (const bool last : {false, true}) {
    for (int64_t i = 0; i < m.n; ++i) {
      if ((marks[i] == 1) == last) place[i] = next++;
    }
  }
  const int64_t k = std::count(marks.begin(), marks.end(), 1), first = m.n - k;
  std::vector<Wide<T>> a(m.n * m.n), s;
  m.each([&](int64_t i, int64_t j, Wide<T> value) { a[place[i] * m.n + place[j]] = value; });
  // Elimination without a choice of pivots, so the leading pivots must not be zero. It stops
  // before the marked rows but still updates them, which leaves the Schur complement in the last k
  // rows and columns.
  for (int64_t p = 0; p < first; ++p) {
    for (int64_t i = p + 1; i < m.n; ++i) {
      // Taken before the row changes, because the loop below starts at column p and clears the
      // element that l comes from.
      const Wide<T> l = a[i * m.n + p] / a[p * m.n + p];
      for (int64_t j = p; l != Wide<T>() && j < m.n; ++j) a[i * m.n + j] -= l * a[p * m.n + j];
    }
  }
  for (int64_t i = first; i < m.n; ++i) {
    // The end is counted from the start of the row, since the next row's first element doesn't
    // exist after the last row.
    s.insert(s.end(), &a[i * m.n + first], &a[i * m.n] + m.n);
  }
  return s;
}

TEST_F(SolverTest, GivesSchurComplements) {
  for_each_type(120, []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    SCOPED_TRACE(testing::Message() << "type " << mtype << ", " << sizeof(T) << " bytes, "
                                    << sizeof(I) * 8 << " bits");
    Solver<T, I> solver(mtype);
    solver.perm.resize(m.n);
    std::vector<int64_t> marked;
    // Rows 4, 13, 22 and so on up to 112, which are 13 of the 120.
    for (int64_t i = 4; i < m.n; i += 9) solver.perm[i] = 1, marked.push_back(i);
    const int64_t order = int64_t(marked.size());
    const auto expected = schur_complement(m, solver.perm);
    // A handle without marks gives the solution that the partial steps are compared with.
    const auto b = random_vector<T>(m.n), x = Solver<T, I>(mtype).solve(13, m, b);
    // Powers of two from 2^-24 to 2^18, as the remainders are the multiples of 7 from 0 to 42.
    // Scaling by them doesn't round.
    const auto unit = [](int64_t i) { return std::ldexp(Real<T>(1), int(i * 7 % 49) - 24); };
    // The units of the other rows don't change it.
    const auto other_units =
        in_units(m, [&](int64_t i) { return solver.perm[i] == 1 ? Real<T>(1) : unit(i); });
    // In mode 1 the caller has to solve with the Schur complement, in mode 2 the handle can do
    // that too.
    for (const I mode : {1, 2}) {
      solver.vazav[35] = mode;
      Vector<T> schur(order * order, T(NAN));
      // In this phase x isn't a solution but receives the Schur complement, order * order numbers.
      ASSERT_EQ(solver.call(12, other_units, 1, nullptr, schur.data()), 0);
      ASSERT_LT(max_difference(schur, expected), 30 * tolerance<T>(m.n));
      ASSERT_EQ(solver.call(12, m, 1, nullptr, schur.data()), 0);
      ASSERT_LT(max_difference(schur, expected), 30 * tolerance<T>(m.n));

      auto y = solver.solve(331, m, b);
      if (mode == 2) {
        EXPECT_LT(worst_residual(m, solver.solve(33, m, b), b), 50);
        y = solver.solve(332, m, y);
      } else {
        // The caller solves with the Schur complement.
        EXPECT_EQ(solver.phase(33, m), -1);
        // The forward step leaves the right-hand side of the reduced system in the marked rows.
        // The Schur complement times the marked part of the true solution has to give the same.
        for (int64_t i = 0; i < order; ++i) {
          Wide<T> sum = 0;
          for (int64_t j = 0; j < order; ++j)
            sum += expected[i * order + j] * Wide<T>(x[marked[j]]);
          EXPECT_LT(std::abs(sum - Wide<T>(y[marked[i]])), 30 * tolerance<T>(m.n));
        }
        // Stands in for step 332: the backward step finds the other rows from the solution of the
        // marked ones.
        for (const int64_t i : marked) y[i] = x[i];
      }
      EXPECT_LT(worst_residual(m, solver.solve(333, m, y), b), 50);
    }
    // Nor do those of the marked ones change how well it is factorized.
    const auto all_other = in_units(m, unit);
    auto y = b;
    // With D for the units, the scaled matrix is D A D. It turns D b into z, and x is D z, so the
    // units are applied once before the solve and once after it.
    for (int64_t i = 0; i < m.n; ++i) y[i] *= unit(i);
    // The handle is still in mode 2 from the loop above, and step 332 needs that.
    ASSERT_EQ(solver.phase(12, all_other), 0);
    EXPECT_EQ(solver.vazav[13], 0);
    for (const int phase : {331, 332, 333}) y = solver.solve(phase, all_other, y);
    for (int64_t i = 0; i < m.n; ++i) y[i] *= unit(i);
    EXPECT_LT(worst_residual(m, y, b), 50);
  });
}

// The first three rows need each other's pivots, and look singular in units that don't fit.
TEST_F(SolverTest, GivesSchurComplementsAfterAnAnalysisInOtherUnits) {
  // The first two arguments only carry the types.
  const auto check = []<class T, class I>(T, I, std::initializer_list<int> mtypes) {
    using M = SparseMatrix<T, I>;
    for (const int mtype : mtypes) {
      // Solving the leading three rows for (1, 0, 1) gives (0.5, 0, -0.5), whose product with (1,
      // 0, 1) is 0. So the Schur complement is exactly 5, although the third diagonal element is
      // zero.
      const double rows[4][4] = {{4, 1, 2, 1}, {1, 3, 1, 0}, {2, 1, 0, 1}, {1, 0, 1, 5}};
      M m{4, mtype > 6 ? M::kWhole : mtype == -4 ? M::kHermitian : M::kSymmetric, {1}, {}, {}};
      for (int64_t i = 0; i < m.n; ++i) {
        // The symmetric shapes store the upper triangle only. Zeros are stored as well, so the
        // pattern is full and the third row has its diagonal element.
        for (int64_t j = mtype > 6 ? 0 : i; j < m.n; ++j) {
          m.ja.push_back(I(j + 1));
          m.a.push_back(T(Real<T>(rows[i][j])));
        }
        m.ia.push_back(I(m.a.size()) + 1);
      }
      for (const int exponent : {0, 12, 24, 30}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", " << sizeof(T) << " bytes, 2^" << exponent);
        // The first two rows grow by the power of two and the third shrinks by it, which puts them
        // a factor of 2^60 apart for exponent 30. The marked row keeps its unit, so the Schur
        // complement keeps its value.
        const auto unit = [=](int64_t i) {
          return std::ldexp(Real<T>(1), i == 3 ? 0 : i == 2 ? -exponent : exponent);
        };
        Solver<T, I> solver(mtype);
        solver.vazav[35] = 1;
        solver.perm = {0, 0, 0, 1};
        T schur = T(NAN);
        // The analysis sees the values in other units than the factorization that follows, so
        // whatever it concludes from sizes doesn't fit.
        ASSERT_EQ(solver.phase(11, in_units(m, unit)), 0);
        ASSERT_EQ(solver.call(22, m, 1, nullptr, &schur), 0);
        EXPECT_LT(std::abs(schur - T(5)), tolerance<T>(m.n));
        auto singular = m;
        for (int64_t i = 0; i < m.n; ++i) {
          for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
            // Clears the second row and column: i counts from 0 and ja from 1. The block to be
            // eliminated is then singular, which has to be reported and not covered up.
            if (i == 1 || m.ja[k] == 2) singular.a[k] = 0;
          }
        }
        EXPECT_EQ(solver.call(22, singular, 1, nullptr, &schur), -3);
      }
    }
  };
  check(double(), int64_t(), {-2, 11});
  check(float(), int32_t(), {-2, 11});
  check(std::complex<double>(), int32_t(), {-4, 6, 13});
  check(std::complex<float>(), int64_t(), {-4, 6, 13});
}

// A partial solve may leave out rows that are not marked, where the right-hand sides are zero or
// the solution isn't wanted.
TEST_F(SolverTest, SolvesForMarkedRows) {
  const auto m = laplacian<double>(12, 2);
  Solver<double> solver(2);
  solver.perm.assign(m.n, 0);
  // wrong differs from b in the unmarked rows, where it has 9 instead of 0.
  std::vector<double> b(m.n), wrong(m.n, 9);
  for (const int64_t i : {3, 50, 51, 140}) {
    solver.perm[i] = 1;
    b[i] = wrong[i] = double(i);
  }
  const auto x = Solver<double>(2).solve(13, m, b);
  // Modes 1 and 2 must take the right-hand side as zero in unmarked rows, whatever stands there.
  // Modes 1 and 3 write the marked rows of the solution only, so the NaN from solve stays in the
  // others; mode 2 writes all.
  for (const int64_t mode : {1, 2, 3}) {
    solver.vazav[30] = mode;
    const auto y = solver.solve(13, m, mode == 3 ? b : wrong);
    for (int64_t i = 0; i < m.n; ++i) {
      if (mode == 2 || solver.perm[i] == 1) {
        EXPECT_NEAR(y[i], x[i], 1e-10);
      } else {
        EXPECT_TRUE(std::isnan(y[i]));
      }
    }
  }
}

// The context can take a symmetric matrix's Schur complement as the entries of its lower triangle.
TEST_F(SolverTest, GivesSchurComplementsByRows) {
  const auto m = dominant<double>(90, SparseMatrix<double>::kSymmetric, 2);
  Solver<double> solver(-2);
  solver.perm.assign(m.n, 0);
  for (const int64_t i : {7, 30, 31, 64, 80}) solver.perm[i] = 1;
  solver.vazav[35] = 1;
  ASSERT_EQ(solver.phase(11, m), 0);
  // The analysis creates the context, and the factorization fills the arrays. So the pointers have
  // to be set between the two phases.
  auto& context = *static_cast<zazive_omp_ctx*>(solver.handle[1]);
  // Five marked rows have 5 * 6 / 2 = 15 entries in the lower triangle, and six row starts with
  // the end of the last.
  std::vector<int64_t> start(6, -1), column(15, -1);
  std::vector<double> values(15), dense(25);
  context.schur_sparse_flag = 1;
  context.schur_row_ptr = start.data();
  context.schur_col_index = column.data();
  context.schur_values = values.data();
  ASSERT_EQ(solver.phase(22, m), 0);
  // These starts and columns count from 0, unlike those of the matrix.
  EXPECT_EQ(start[0], 0);
  for (int64_t i = 0; i < 5; ++i) {
    for (int64_t k = start[i]; k < start[i + 1]; ++k) {
      ASSERT_LE(column[k], i);
      // Mirrors each entry, because the expected matrix is whole.
      dense[i * 5 + column[k]] = dense[column[k] * 5 + i] = values[k];
    }
  }
  EXPECT_LT(max_difference(dense, schur_complement(m, solver.perm)), 1e-11);
}

TEST_F(SolverTest, InvertsDiagonalBlocks) {
  const auto m = dominant<double>(200, SparseMatrix<double>::kSymmetric, 3);
  Solver<double> solver(-2);
  // Asks the factorization to keep the inverses of the diagonal blocks.
  solver.vazav[42] = 1;
  solver.vazav[20] = 1;
  ASSERT_EQ(solver.phase(12, m), 0);
  const auto& c = *static_cast<zazive_omp_ctx*>(solver.handle[1]);
  // The last block's inverse is that part of the whole inverse.
  const int64_t first = c.sn_start[c.nsuper - 1] - 1, width = m.n - first;
  // The last diagonal block is what elimination of all rows before it leaves, and the inverse of
  // that is a corner of the whole inverse. For earlier blocks this doesn't hold.
  const double* const inverse = static_cast<double*>(c.diag_store) + c.diag_offsets[c.nsuper - 1];
  for (int64_t j = 0; j < width; ++j) {
    std::vector<double> unit(m.n);
    // Solving for a unit vector gives a column of the inverse. The block is in the factor's order,
    // and c.perm leads from there to the matrix's rows.
    unit[c.perm[first + j]] = 1;
    const auto x = solver.solve(33, m, unit);
    for (int64_t i = 0; i < width; ++i) {
      EXPECT_NEAR(inverse[i + j * width], x[c.perm[first + i]], 1e-13);
    }
  }
}

// One thread's solution is the measure. Eight threads work with a new handle, so the analysis and
// the factorization are compared along with the solve.
TEST_F(SolverTest, GivesTheSameBitsForEveryType) {
  for_each_type(3000, []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    const auto b = random_vector<T>(2 * m.n);
    dod_serv_set_num_threads(1);
    const auto expected = Solver<T, I>(mtype).solve(13, m, b);
    dod_serv_set_num_threads(8);
    EXPECT_LT(worst_residual(m, expected, b), 50);
    EXPECT_EQ((Solver<T, I>(mtype).solve(13, m, b)), expected) << mtype << ' ' << sizeof(T);
  });
}

// Everything that a caller can do with threads gives the same bits.
TEST_F(SolverTest, DoesNotDependOnThreads) {
  const auto m = laplacian<double>(25, 3);
  const auto b = random_vector<double>(3 * m.n);
  Solver<double> solver(2), by_steps(2);
  // Phase 13 and separate phases may order the rows differently, so each has an expected result of
  // its own.
  const auto expected = solver.solve(13, m, b);
  EXPECT_LT(worst_residual(m, expected, b), 50);
  // An analysis for many factorizations may find another order.
  EXPECT_EQ(by_steps.phase(12, m), 0);
  const auto expected_by_steps = by_steps.solve(33, m, b);
  EXPECT_LT(worst_residual(m, expected_by_steps, b), 50);
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    EXPECT_EQ(solver.solve(23, m, b), expected) << threads;  // after an analysis with another count
    // Few threads and then many, or the other way round.
    Solver<double> fresh(2);
    EXPECT_EQ(fresh.phase(11, m), 0);
    // 8, 6 and 1 threads for 1, 3 and 8: the factorization runs with another count than the
    // analysis and the solve around it.
    dod_serv_set_num_threads(9 - threads);
    EXPECT_EQ(fresh.phase(22, m), 0);
    dod_serv_set_num_threads(threads);
    EXPECT_EQ(fresh.solve(33, m, b), expected_by_steps) << threads;
  }
  // In a region, where several solves may share a factor.
  std::vector<double> x[2], y[2];
#pragma omp parallel num_threads(2)
  {
    // The threads write to different elements, so all they share is the factor in solver, which a
    // solve must not change. The second handle belongs to one thread alone.
    const int me = omp_get_thread_num();
    x[me] = solver.solve(33, m, b);
    y[me] = Solver<double>(2).solve(13, m, b);
  }
  for (const auto& solution : {x[0], x[1], y[0], y[1]}) EXPECT_EQ(solution, expected);
}

TEST_F(SolverTest, SharesFactorizationsAndSolves) {
  const auto m = laplacian<double>(15, 3);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  EXPECT_EQ(solver.phase(11, m), 0);
  // The factorization's work is in matrix products, while a solve for one vector multiplies
  // matrices by vectors.
  EXPECT_TRUE(is_shared("dgemm", [&] { EXPECT_EQ(solver.phase(22, m), 0); }));
  EXPECT_TRUE(is_shared("dgemv", [&] { solver.solve(33, m, b); }));
}

TEST_F(SolverTest, TakesRowsFromZeroAndSolvesInPlace) {
  const auto m = dominant<double>(300, SparseMatrix<double>::kSymmetric);
  auto from_zero = m;
  for (int64_t& i : from_zero.ia) --i;
  for (int64_t& j : from_zero.ja) --j;
  Solver<double> solver(2);
  // Setting 34 says that rows and columns count from 0, and setting 5 that the solution replaces
  // the right-hand side. That is why x can be null in the call.
  solver.vazav[34] = solver.vazav[5] = 1;
  const auto b = random_vector<double>(m.n);
  auto x = b;
  EXPECT_EQ(solver.call(13, from_zero, 1, x.data(), nullptr), 0);
  EXPECT_LT(worst_residual(m, x, b), 20);
}

TEST_F(SolverTest, KeepsSeveralFactors) {
  const auto first = laplacian<double>(20, 2);
  auto second = first;
  for (double& value : second.a) value *= 3;
  Solver<double> solver(2);
  // Room for two factors of one pattern; mnum says which of them a call means. One analysis serves
  // both.
  solver.maxfct = 2;
  const auto b = random_vector<double>(first.n);
  EXPECT_EQ(solver.phase(12, first), 0);
  solver.mnum = 2;
  EXPECT_EQ(solver.call(33, second, 1, nullptr, nullptr), -1);  // nothing there yet
  // Phase 23 starts with the factorization, so the second factor needs no analysis of its own.
  EXPECT_LT(worst_residual(second, solver.solve(23, second, b), b), 50);
  solver.mnum = 1;
  // Making the second factor must not have touched the first.
  EXPECT_LT(worst_residual(first, solver.solve(33, first, b), b), 50);
}

// Threads make some of a handle's factors while others solve with the rest.
TEST_F(SolverTest, MakesAndUsesSeveralFactorsAtOnce) {
  const auto first = laplacian<double>(30, 2);
  const auto b = random_vector<double>(first.n);
  Solver<double> solver(2);
  solver.maxfct = 3;
  ASSERT_EQ(solver.phase(11, first), 0);
  double residuals[3] = {};
  // Calls zazive directly, since mnum and the settings of a Solver would be shared. Here each
  // thread has its own number, settings and vectors, and only the handle is common.
  const auto use = [&](int64_t number) {
    auto m = first;
    for (double& value : m.a) value *= double(number);
    for (int round = 0; round < 50; ++round) {
      // Factors 1 and 2 are made anew in all 50 rounds. The third is made in the first round and
      // only used after that, while the others change.
      const int64_t one = 1, type = 2, phase = number == 3 && round > 0 ? 33 : 23, quiet = 0;
      int64_t error = -77, settings[64] = {};
      std::vector<double> right = b, x(m.n);
      zazive(solver.handle, &one, &number, &type, &phase, &m.n, m.a.data(), m.ia.data(),
             m.ja.data(), nullptr, &one, settings, &quiet, right.data(), x.data(), &error);
      residuals[number - 1] = std::max(residuals[number - 1], worst_residual(m, x, b));
    }
  };
  std::vector<std::thread> threads;
  for (const int64_t number : {1, 2, 3}) threads.emplace_back(use, number);
  for (std::thread& thread : threads) thread.join();
  for (const double residual : residuals) EXPECT_LT(residual, 50);
}

// After each of these the handle serves a sound matrix.
TEST_F(SolverTest, ReportsWhatItCannotSolve) {
  const auto m = laplacian<double>(9, 2);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  // Runs all phases on the handle that has just reported an error.
  const auto works = [&] { return worst_residual(m, solver.solve(13, m, b), b) < 50; };
  EXPECT_EQ(solver.phase(22, m), -1);  // before the analysis

  auto indefinite = m;
  // With a negative diagonal element the matrix can't be positive definite, as type 2 demands.
  indefinite.a[m.ia[40] - 1] = -1;
  EXPECT_EQ(solver.phase(12, indefinite), -4);
  // The failed factorization leaves no factor to solve with, but the analysis stays, so phase 23
  // succeeds without a new one.
  EXPECT_EQ(solver.phase(33, m), -1);
  EXPECT_LT(worst_residual(m, solver.solve(23, m, b), b), 50);

  // What makes no sense leaves the factor alone, also if it comes with other integers.
  auto without_values = m;
  without_values.a.clear();
  // clear alone would keep the memory, and data() would still point to it.
  without_values.a.shrink_to_fit();
  EXPECT_EQ(solver.phase(22, without_values), -1);
  // The handle was made with 64-bit integers, so the other width is refused for every phase here.
  // That includes the release, or the solve below would find no factor.
  for (const int32_t phase : {11, 22, 33, -1}) {
    const int32_t one = 1, type = 2, n = int32_t(m.n);
    int32_t error = -77, settings[64] = {};
    dod_roz_lp64_zazive(solver.handle, &one, &one, &type, &phase, &n, m.a.data(), nullptr, nullptr,
                        nullptr, &one, settings, &one, nullptr, nullptr, &error);
    EXPECT_EQ(error, -1) << phase;
  }
  EXPECT_LT(worst_residual(m, solver.solve(33, m, b), b), 50);

  // The second row has equal start and end, so even its diagonal element is missing.
  auto empty_row =
      SparseMatrix<double>{3, SparseMatrix<double>::kSymmetric, {1, 2, 2, 3}, {1, 3}, {1, 1}};
  // The first row names column 2 before column 1.
  auto unsorted =
      SparseMatrix<double>{2, SparseMatrix<double>::kSymmetric, {1, 3, 4}, {2, 1, 2}, {0, 1, 1}};
  // The first row names column 3 in a matrix of two columns.
  auto outside =
      SparseMatrix<double>{2, SparseMatrix<double>::kSymmetric, {1, 3, 4}, {1, 3, 2}, {1, 0, 1}};
  for (const auto* wrong : {&empty_row, &unsorted, &outside}) {
    EXPECT_EQ(solver.phase(11, *wrong), -1);
    EXPECT_TRUE(works());
  }
  // A first row that would end far behind the entries, where nothing can be read.
  const auto start = guarded(std::vector<int64_t>{1, 99, 2}),
             column = guarded(std::vector<int64_t>{1});
  const int64_t one = 1, two = 2, analysis = 11;
  int64_t error = -77;
  // The last start says that there is one entry, but the first row claims 98. The starts have to
  // be checked against each other before the columns are read, as anything behind the single
  // column is out of bounds.
  zazive(solver.handle, &one, &one, &two, &analysis, &two, nullptr, start.data(), column.data(),
         nullptr, &one, solver.vazav, &one, nullptr, nullptr, &error);
  EXPECT_EQ(error, -1);
  EXPECT_EQ(solver.phase(44, m), -1);
  // Numbers as they come where 32 bits are passed for 64.
  solver.maxfct = int64_t(1) << 62 | 1;
  // The lower half of the number is a plain 1, but as a whole it asks for more than 2^62 factors.
  // This counts as a lack of memory, not as a wrong argument.
  EXPECT_EQ(solver.phase(11, m), -2);
  solver.maxfct = 1;
  EXPECT_TRUE(works());
  // Times 81 rows this no longer fits 64 bits, so a size computed without care would come out
  // small.
  const int64_t solution = 33, sides = int64_t(1) << 62;
  auto x = b;
  zazive(solver.handle, &one, &one, &two, &solution, &m.n, nullptr, nullptr, nullptr, nullptr,
         &sides, solver.vazav, &one, x.data(), x.data(), &error);
  EXPECT_EQ(error, -2);
  solver.vazav[35] = 1;  // needs marks, and x for itself
  // perm is still empty, so there are no marks to go by.
  EXPECT_EQ(solver.phase(12, m), -1);
  solver.perm.assign(m.n, 1);
  EXPECT_EQ(solver.phase(13, m), -1);
  solver.vazav[35] = 0;
  solver.vazav[30] = 1;
  EXPECT_TRUE(works());  // with all rows marked
  // The analysis and the factorization accept marks that are all zero; the partial solve refuses
  // them.
  solver.perm.assign(m.n, 0);
  EXPECT_EQ(solver.phase(11, m), 0);
  EXPECT_EQ(solver.phase(22, m), 0);
  EXPECT_EQ(solver.call(33, m, 1, x.data(), x.data()), -1);  // with none
  solver.vazav[30] = 0;
  EXPECT_TRUE(works());
}

TEST_F(SolverTest, SurvivesShortMemoryInEveryPhase) {
  auto pairs = laplacian<double>(60, 1);  // needs refinement
  for (int64_t i = 0; i < pairs.n; ++i) pairs.a[pairs.ia[i] - 1] = 0;
  const auto whole = dominant<double>(80, SparseMatrix<double>::kWhole);
  const struct {
    int mtype;
    SparseMatrix<double> m;
    int matching;
  } cases[] = {{2, laplacian<double>(9, 2), 0},
               {-2, pairs, 0},
               {-2, stokes<double>(5), 1},
               {11, whole, 0},
               {11, whole, 1}};
  for (const auto& [mtype, m, matching] : cases) {
    auto b = random_vector<double>(m.n);
    std::vector<double> x(m.n);
    Solver<double> solver(mtype);
    solver.vazav[12] = matching;
    for (const int phase : {11, 22, 33}) {
      // Lets the first allocation of the phase fail, then the second, and so on, until the phase
      // ends without reaching the one that should fail. The handle is the same throughout, so each
      // failure must leave it fit for another try.
      for (int nth = 1;; ++nth) {
        int error;
        bool failed;
        {
          // The inner block ends the failures right after the call, before the test itself needs
          // memory.
          const FailingAllocation failing(nth);
          error = solver.call(phase, m, 1, b.data(), x.data());
          failed = failing.failed();
        }
        if (!failed) {
          EXPECT_EQ(error, 0);
          // If even the first allocation was never reached, the phase would have been tested for
          // nothing.
          EXPECT_GT(nth, 1);
          break;
        }
        EXPECT_EQ(error, -2) << "type " << mtype << ", phase " << phase << ", allocation " << nth;
      }
    }
    // x comes from the last solve, the one that had all its memory.
    EXPECT_LT(worst_residual(m, x, b), 1e3);
  }
}

// The kernels' memory comes in large blocks, for which threads wait where there is little.
FRESH_CASE(little_address_space) {
  // The exact number of threads matters here, so it must not be adjusted.
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  const auto m = laplacian<double>(24, 3);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  std::printf("%d ", solver.phase(11, m));
  // The same factorization with little room and then with more: the first has to fail cleanly for
  // the second to succeed.
  for (const int64_t more : {100, 300}) {
    limit_addresses(more << 20);
    alarm(60);  // in case they wait for ever
    std::printf("%d ", solver.phase(22, m));
  }
  std::printf("%d", worst_residual(m, solver.solve(33, m, b), b) < 50);
}
TEST_F(SolverTest, TakesTurnsWithLittleAddressSpace) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  GTEST_SKIP() << "sanitizers need address space";
#endif
  // The analysis gives 0, the factorization -2 with the smaller limit and 0 with the larger one,
  // and the final 1 says that the residual is small.
  EXPECT_EQ(run_fresh("little_address_space").output, "0 -2 0 1");
}

TEST_F(SolverTest, StopsWhenTheProgressCallbackAsks) {
  const auto m = laplacian<double>(9, 2);
  Solver<double> solver(2);
  // Any report of progress is answered with 1, the request to stop.
  dod_serv_set_progress([](const int64_t*, const int64_t*, const char*, int32_t) { return 1; });
  EXPECT_EQ(solver.phase(12, m), -13);
  // Also where the other threads are quicker than the one that reports, as mostly here.
  const auto more = laplacian<double>(20, 2);
  solver.vazav[59] = 1;
  // Which thread is quicker changes from run to run, so one try would show little.
  for (int i = 0; i < 20; ++i) ASSERT_EQ(solver.phase(12, more), -13);
  // The callback isn't tied to a handle and would go on stopping whatever runs next.
  dod_serv_set_progress(nullptr);
  // Phase 12 was stopped after its analysis was complete, so the factorization can follow alone.
  EXPECT_EQ(solver.phase(22, more), 0);
}

}  // namespace
