// The distributed solver from a matrix on process 0 to its solution, on as many processes as run
// this program.
#include "tests/cpds/solver.hpp"

#include <dlfcn.h>
#include <dod/core/serv.h>
#include <dod/cpds.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/hard_matrices.hpp"

namespace {

// Set on a single process by TellsAllOfFailingFiles. It is atomic because other threads than the
// test's may be reading.
std::atomic<bool> refuses_to_read{false};

}  // namespace

// The dynamic linker prefers this to the C library's.
extern "C" DOD_EXPORT ssize_t pread(int file, void* to, size_t bytes, off_t offset) {
  using Function = ssize_t(int, void*, size_t, off_t);
  // RTLD_NEXT looks behind this definition. A plain lookup could find this function again and
  // recurse without end. The static keeps the address, so the lookup happens once.
  static const auto real = reinterpret_cast<Function*>(dlsym(RTLD_NEXT, "pread"));
  // A refused read looks like a failed system call: errno is set first, then -1 is the value of
  // the comma expression.
  return refuses_to_read ? (errno = EIO, -1) : real(file, to, bytes, offset);
}

namespace {

using namespace test;

// A row's neighbours are those in a cube or, in a dense matrix, all rows. Every third of a
// cube's diagonal values is negative unless the matrix is definite. A dense matrix, which is not,
// needs its pivots. Whole matrices have other values below the diagonal than above.
HardMatrix cube_or_dense(int64_t nodes, bool dense, int mtype) {
  // Types 2 and 4 are the definite ones, and those above 10 are whole. The others keep just one
  // triangle.
  const bool definite = mtype == 2 || mtype == 4, whole = mtype > 10;
  HardMatrix m{dense ? nodes : nodes * nodes * nodes, !whole};
  std::mt19937_64 random(nodes);
  // Takes the upper element first and, in a whole matrix, draws a second random value for its
  // mirror. The order of the draws fixes the matrix, since the generator is seeded with nodes and
  // every process must build the same one.
  const auto connect = [&](int64_t i, int64_t j) {
    m.add(i, j, random_value<double>(random));
    if (whole) m.add(j, i, random_value<double>(random));
  };
  for (int64_t i = 0; i < m.n; ++i) {
    if (dense) {
      m.add(i, i, definite ? double(m.n) : random_value<double>(random));
      for (int64_t j = i + 1; j < m.n; ++j) connect(i, j);
      continue;
    }
    // Rows 0, 3, 6 and so on get -7. SolvesWithEveryTypeOfMatrix counts on this when it expects a
    // number of negative eigenvalues.
    m.add(i, i, !definite && i % 3 == 0 ? -7 : 7);
    for (int64_t d = 0, step = 1; d < 3; ++d, step *= nodes) {
      // i / step % nodes is the row's coordinate along axis d, and the last node of an axis has no
      // next one. With 13 nodes, row 12 ends its line and isn't linked to row 13, which begins
      // another.
      if (i / step % nodes + 1 < nodes) connect(i, i + step);
    }
  }
  return m;
}

// Calls check(mtype, dense, matrix) for every type, large enough for several processes.
template <class Check>
void each_type(const Check& check) {
  // The first two arguments are there for their types alone. Their values aren't used.
  const auto with = [&](auto value, auto index, std::initializer_list<int> mtypes) {
    using T = decltype(value);
    for (const int mtype : mtypes) {
      for (const bool dense : {false, true}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", " << sizeof(T) << " bytes, dense " << dense);
        // A definite matrix has the shape of an indefinite one.
        const int shape = mtype == 2 || mtype == 4 ? -mtype : mtype;
        // A dense matrix has 390 rows and a cube 13 * 13 * 13 = 2197. The generator gets the
        // signed mtype, so -2 has negative diagonal values where 2 has none.
        check(mtype, dense,
              matrix_of<T, decltype(index)>(cube_or_dense(dense ? 390 : 13, dense, mtype), shape));
      }
    }
  };
  // Between them, these lines pair both widths of the index with real and with complex values.
  with(double(), int64_t(), {2, -2, 11});
  with(float(), int32_t(), {-2});
  with(std::complex<double>(), int32_t(), {4, -4, 6, 13});
  with(std::complex<float>(), int64_t(), {13});
}

class DistributedSolverTest : public TeamTest<2> {};

TEST_F(DistributedSolverTest, SolvesWithEveryTypeOfMatrix) {
  each_type([]<class T, class I>(int mtype, bool dense, const SparseMatrix<T, I>& m) {
    Solver<T, I> solver(mtype);
    // The digits are the first and the last step: 1 analyses, 2 factorizes and 3 solves. So 12
    // leaves a factor with which the calls below solve several times.
    ASSERT_EQ(solver.phase(12, m), 0);
    EXPECT_EQ(solver.vazav[13], 0);
    if (!dense && mtype < 6) {
      // The cube's negative eigenvalues are as many as its negative diagonal values: of rows 0 to
      // 2196, (2197 + 2) / 3 = 733 are divisible by 3. A dense matrix has random signs, so nothing
      // is expected of it.
      const int64_t negative = mtype < 0 ? (m.n + 2) / 3 : 0;
      EXPECT_EQ(solver.vazav[21], m.n - negative);
      EXPECT_EQ(solver.vazav[22], negative);
    }
    const auto b = random_vector<T>(3 * m.n);
    for (const int operation : {0, 1, 2}) {
      // This setting chooses which form of the matrix is solved with, without a new factorization.
      // operated builds that form, so that the residual is measured against the right one.
      solver.vazav[11] = I(operation);
      Vector<T> sides = b, x(b.size(), T(NAN));
      ASSERT_EQ(solver.call(33, m, 3, sides.data(), x.data()), 0);
      const auto solved = operated(m, operation);
      // Other processes than 0 skip the loop, as their x gets no solution.
      for (int64_t at = 0; at < 3 * m.n && process() == 0; at += m.n) {
        EXPECT_LE(solved.residual(&x[at], &b[at]), dense ? 1e4 : 30) << "operation " << operation;
      }
      // The comparison below is exact, so it makes sense only where phase 33 has added no
      // correction to what its three steps give.
      if (operation == 1 || solver.vazav[6] > 0) continue;  // the steps correct nothing
      Vector<T> forward = x, between = x, by_steps = x;
      // The output of each step is the input of the next: 331, 332 and 333 must run in this order
      // to end at the x of phase 33.
      ASSERT_EQ(solver.call(331, m, 3, sides.data(), forward.data()), 0);
      ASSERT_EQ(solver.call(332, m, 3, forward.data(), between.data()), 0);
      ASSERT_EQ(solver.call(333, m, 3, between.data(), by_steps.data()), 0);
      if (process() == 0) EXPECT_EQ(by_steps, x) << "operation " << operation;
    }
  });
}

TEST_F(DistributedSolverTest, SolvesWithMatricesOfAllSizes) {
  // Called with values whose types matter and not their contents.
  const auto check = [](auto value, auto index) {
    using T = decltype(value);
    using I = decltype(index);
    std::vector<SparseMatrix<T, I>> matrices{laplacian<T, I>(18, 3)};  // fronts of several tiles
    if (std::is_same_v<T, double>) {
      matrices.push_back(laplacian<T, I>(1, 1));    // one row for all processes
      matrices.push_back(laplacian<T, I>(300, 1));  // too little to share
      matrices.push_back(laplacian<T, I>(90, 2));
      matrices.push_back(dominant<T, I>(2000, SparseMatrix<T, I>::kSymmetric));
    }
    for (const auto& m : matrices) {
      SCOPED_TRACE(testing::Message() << m.n << " rows, " << sizeof(T) << " bytes");
      // One solver does everything in a single call and the other one phase at a time. The second
      // also solves twice with one factor, which must outlast the first solution.
      Solver<T, I> solver, by_phases;
      expect_solution(solver, 13, m, 3);
      // These matrices are definite, so all n eigenvalues count as positive.
      EXPECT_EQ(solver.vazav[21], m.n);
      EXPECT_EQ(by_phases.phase(11, m), 0);
      EXPECT_EQ(by_phases.phase(22, m), 0);
      expect_solution(by_phases, 33, m, 1);
      expect_solution(by_phases, 33, m, 67);  // more than are solved at a time
    }
  };
  check(double(), int64_t());
  check(float(), int32_t());
  check(std::complex<double>(), int32_t());
}

// Couples the nodes of a cube: most are pairs of rows whose diagonal is and stays zero, but for
// every 97th.
HardMatrix pairs(int64_t nodes) {
  const int64_t count = nodes * nodes * nodes;
  // The first row of a node. Nodes take two rows each, less one for every multiple of 97 before
  // them, which (node + 96) / 97 counts. Node 1 starts at row 2 - 1 = 1, node 97 at 194 - 1 = 193,
  // and node 98 at 196 - 2 = 194, because node 97 has a single row. For node = count this is the
  // number of rows.
  const auto row = [](int64_t node) { return 2 * node - (node + 96) / 97; };
  const auto single = [](int64_t node) { return node % 97 == 0; };
  HardMatrix m{row(count)};
  std::mt19937_64 random(nodes);
  m.add_diagonal([](int64_t) { return 0; });
  for (int64_t i = 0; i < count; ++i) {
    // A single row has its 6 on the diagonal. A pair has it between its two rows, which gives
    // eigenvalues of both signs, 6 and -6.
    m.add(row(i), single(i) ? row(i) : row(i) + 1, 6);
    for (int64_t d = 0, step = 1; d < 3; ++d, step *= nodes) {
      if (i / step % nodes + 1 == nodes) continue;
      const double link = random_value<double>(random);
      if (single(i) || single(i + step)) {
        // The link is weak because eliminating a single row leaves about -(1e-4 * link)^2 / 6 on
        // the diagonal of the pair it touches. A full link would put a usable pivot there.
        m.add(row(i), row(i + step), 1e-4 * link);
      } else {
        // First rows are linked to second rows alone. Eliminating a pair therefore adds nothing to
        // the zeros on the diagonals of its neighbours, and no pivot turns up there later.
        m.add(row(i), row(i + step) + 1, link);
        m.add(row(i) + 1, row(i + step), link);
      }
    }
  }
  return m;
}

// Pairs of rows, or rows in disorder, have what the diagonal lacks.
TEST_F(DistributedSolverTest, BringsLargeEntriesToTheDiagonal) {
  const auto check = []<class T, class I>(int mtype, const SparseMatrix<T, I>& m,
                                          int64_t negative) {
    SCOPED_TRACE(mtype);
    Solver<T, I> solver(mtype);
    ASSERT_EQ(solver.phase(12, m), 0);
    EXPECT_EQ(solver.vazav[13], 0);
    // Signs are counted for symmetric matrices. For type 11 the argument is ignored.
    if (mtype < 0) EXPECT_EQ(solver.vazav[22], negative);
    for (const int operation : {0, 2}) {
      solver.vazav[11] = I(operation);
      const auto b = random_vector<T>(m.n);
      Vector<T> sides = b, x(b.size(), T(NAN)), y = x;
      ASSERT_EQ(solver.call(33, m, 1, sides.data(), x.data()), 0);
      if (process() == 0) EXPECT_LE(operated(m, operation).residual(&x[0], &b[0]), 100);
      // The steps pass their results back and forth between y and sides. That overwrites the right
      // side, which is drawn anew for the next operation.
      ASSERT_EQ(solver.call(331, m, 1, sides.data(), y.data()), 0);
      ASSERT_EQ(solver.call(332, m, 1, y.data(), sides.data()), 0);
      ASSERT_EQ(solver.call(333, m, 1, sides.data(), y.data()), 0);
      if (process() == 0) EXPECT_EQ(y, x);
    }
  };
  check(-2, stokes<double>(60), 3600);
  check(-4, stokes<std::complex<double>, int32_t>(40), 1600);
  // Each pair has one negative eigenvalue and a single row has none. Of the 14 * 14 * 14 = 2744
  // nodes, (2743 + 97) / 97 = 29 are single, which leaves 2715.
  check(-2, matrix_of<double>(pairs(14), -2), 14 * 14 * 14 - 29);
  // A cube whose rows go round, in units of their own.
  const auto cube = matrix_of<double>(cube_or_dense(13, false, 11), 11);
  // The row starts begin with 1, because ia and ja count from 1.
  SparseMatrix<double> mixed{cube.n, cube.kWhole, {1}, {}, {}};
  for (int64_t i = 0; i < cube.n; ++i) {
    // 7 has no factor in common with 2197 = 13 * 13 * 13, so every row of the cube is taken
    // exactly once: row 0 becomes row 3 of the cube, row 1 its row 10, and row 314 its row 4. The
    // columns stay, which moves the large elements off the diagonal.
    const int64_t from = (i * 7 + 3) % cube.n;
    for (int64_t k = cube.ia[from] - 1; k < cube.ia[from + 1] - 1; ++k) {
      mixed.ja.push_back(cube.ja[k]);
      // Row i is multiplied by a power of two from 2^-20 to 2^19. Such a factor changes the
      // exponent and rounds nothing.
      mixed.a.push_back(std::ldexp(cube.a[k], int(i % 40) - 20));
    }
    mixed.ia.push_back(int64_t(mixed.ja.size()) + 1);
  }
  check(11, mixed, 0);
}

// The eigenvalues of a cube's Laplacian are known. Shifted, it needs its pivots.
TEST_F(DistributedSolverTest, CountsEigenvaluesAroundAShift) {
  const int64_t nodes = 14;
  for (const double shift : {3.3, 5.1}) {
    auto m = laplacian<double>(nodes, 3);
    int64_t negative = 0;
    for (int64_t i = 0; i < m.n; ++i) {
      // The first element of a row is its diagonal one, since only the upper triangle is stored.
      // Subtracting the shift there moves every eigenvalue down by as much.
      m.a[m.ia[i] - 1] -= shift;
      double eigenvalue = 0;
      // Here i isn't a row but numbers an eigenvalue by its three waves, one along each axis. For
      // i = 0 all three are k = 0, and the sum is 3 * (2 - 2 * cos(pi / 15)), about 0.13, which
      // lies below both shifts.
      for (const int64_t k : {i % nodes, i / nodes % nodes, i / nodes / nodes}) {
        eigenvalue += 2 - 2 * std::cos(M_PI * double(k + 1) / double(nodes + 1));
      }
      // An eigenvalue below the shift becomes negative, and the factor has as many negative pivots
      // as the matrix has negative eigenvalues.
      negative += eigenvalue < shift;
    }
    Solver<double> solver(-2);
    ASSERT_EQ(solver.phase(12, m), 0);
    EXPECT_EQ(solver.vazav[22], negative);
    EXPECT_EQ(solver.vazav[21], m.n - negative);
  }
}

// The solution of one call.
template <class T, class I>
Vector<T> solve(Solver<T, I>& solver, int phase, const SparseMatrix<T, I>& m, Vector<T> b) {
  // Elements that the call doesn't write stay -1, also on the processes that get no solution.
  // SolvesForMarkedRowsAlone expects this value in the rows left out.
  Vector<T> x(b.size(), T(-1));
  // The number of right sides follows from the length of b, which must be a multiple of the number
  // of rows.
  EXPECT_EQ(solver.call(phase, m, int(int64_t(b.size()) / m.n), b.data(), x.data()), 0)
      << "phase " << phase;
  return x;
}

// Every third row of a cube is marked: more than one tile of them.
TEST_F(DistributedSolverTest, GivesTheSchurComplementOfMarkedRows) {
  const auto check = []<class T>(int mtype, T) {
    SCOPED_TRACE(mtype);
    const int shape = mtype == 2 || mtype == 4 ? -mtype : mtype;
    const auto m = matrix_of<T>(cube_or_dense(8, false, mtype), shape);
    std::vector<int64_t> marks(m.n), marked;
    // Of the 512 rows, 0, 3, up to 510 are marked, which makes 171.
    for (int64_t i = 0; i < m.n; i += 3) marks[i] = 1, marked.push_back(i);
    const int64_t order = int64_t(marked.size());
    // i * 7 % 49 is a multiple of 7 from 0 to 42, so the units are powers of two from 2^-24 to
    // 2^18. Row 1 has 2^-17. They scale without rounding.
    const auto unit = [](int64_t i) { return std::ldexp(1.0, int(i * 7 % 49) - 24); };
    // The units of the other rows don't change their complement.
    const auto other_units = in_units(m, [&](int64_t i) { return marks[i] ? 1.0 : unit(i); });
    const auto b = random_vector<T>(m.n);
    Solver<T> plain(mtype);
    const auto x = solve(plain, 13, m, b);
    for (const int64_t in_file : {0, 1}) {
      Solver<T> solver(mtype);
      solver.perm = marks;
      solver.vazav[59] = in_file;
      // With 1 the complement is handed out and the caller solves for the marked rows. With 2 the
      // solver factorizes it as well and can do every step itself.
      for (const int64_t setting : {1, 2}) {
        solver.vazav[35] = setting;
        Vector<T> schur(order * order, T(NAN)), same = schur;
        // The complement comes in the place of the solution, as a full square of order * order
        // values.
        ASSERT_EQ(solver.call(12, other_units, 1, nullptr, same.data()), 0);
        ASSERT_EQ(solver.call(12, m, 1, nullptr, schur.data()), 0);
        if (process() == 0) EXPECT_LT(max_difference(same, schur), 1e-12);
        auto y = solve(solver, 331, m, b);
        if (process() == 0) {
          // Without the other rows, the complement is what the marked ones are solved with.
          double error = 0;
          for (int64_t i = 0; i < order; ++i) {
            // After phase 331 the marked rows of y hold the right side of the complement's own
            // system. The row times the known solution, minus that right side, must then be zero.
            T sum = -y[marked[i]];
            for (int64_t j = 0; j < order; ++j) sum += schur[i * order + j] * x[marked[j]];
            error = std::max(error, double(std::abs(sum)));
          }
          EXPECT_LT(error, 1e-12);
        }
        if (setting == 1) {
          // The refused call names y as its output but has to leave it alone, because phase 333
          // still needs its other rows.
          EXPECT_EQ(solver.call(33, m, 1, y.data(), y.data()), -1);
          // Plays the caller's part: the marked rows get the values that solving with the
          // complement would give.
          for (const int64_t i : marked) y[i] = x[i];
        } else {
          y = solve(solver, 332, m, y);
          // The complement's pivots are counted too, so the signs add up to those of the whole
          // matrix.
          EXPECT_EQ(solver.vazav[21], plain.vazav[21]);
          EXPECT_EQ(solver.vazav[22], plain.vazav[22]);
        }
        y = solve(solver, 333, m, y);
        if (process() == 0) EXPECT_LE(m.residual(&y[0], &b[0]), 30);
      }
      // The setting is still 2 from the last turn, without which phase 33 would be refused.
      auto y = solve(solver, 33, m, b);
      if (process() == 0) EXPECT_LE(m.residual(&y[0], &b[0]), 30);

      // Nor do those of the marked ones change how well it is factorized.
      const auto all_other = in_units(m, unit);
      y = b;
      // in_units scales rows and columns alike. The right side is therefore multiplied by the
      // units before the solution and the result once more after it, which gives the solution of m
      // again.
      for (int64_t i = 0; i < m.n; ++i) y[i] *= unit(i);
      ASSERT_EQ(solver.phase(12, all_other), 0);
      EXPECT_EQ(solver.vazav[13], 0);
      for (const int phase : {331, 332, 333}) y = solve(solver, phase, all_other, y);
      for (int64_t i = 0; i < m.n; ++i) y[i] *= unit(i);
      if (process() == 0) EXPECT_LE(m.residual(&y[0], &b[0]), 30);
    }
  };
  check(2, double());
  check(-2, double());
  check(11, double());
  check(-4, std::complex<double>());
  check(6, std::complex<double>());
  check(13, std::complex<double>());
}

// The other rows have no diagonal and need each other's pivots. Without the rows 5 and 77 the
// matrix is singular.
TEST_F(DistributedSolverTest, GivesSchurComplementsWithoutADiagonal) {
  for (const int mtype : {-2, 11}) {
    const auto m = matrix_of<double>(lattice(20, 21, 1, 0), mtype);
    const auto b = random_vector<double>(m.n);
    Solver<double> solver(mtype);
    solver.vazav[35] = 2;
    solver.perm.assign(m.n, 0);
    solver.perm[5] = solver.perm[84] = 1;
    // Two marked rows have a complement of 2 * 2 values.
    std::vector<double> schur(4);
    ASSERT_EQ(solver.call(12, m, 1, nullptr, schur.data()), 0);
    // The innermost call runs first, so the steps are 331, 332 and 333.
    const auto x = solve(solver, 333, m, solve(solver, 332, m, solve(solver, 331, m, b)));
    if (process() == 0) {
      EXPECT_LT(max_difference(schur, std::vector<double>{0, -1, -1, 0}), 1e-12);
      EXPECT_LE(m.residual(&x[0], &b[0]), 1000);
    }
    // The second mark moves from row 84 to row 77. The rows that are left can't be factorized
    // without it, which is error -3.
    std::swap(solver.perm[77], solver.perm[84]);
    EXPECT_EQ(solver.phase(12, m), -3);
  }
}

TEST_F(DistributedSolverTest, SolvesForMarkedRowsAlone) {
  const auto m = matrix_of<double>(cube_or_dense(8, false, 11), 11);
  Solver<double> solver(11);
  for (int64_t i = 0; i < m.n; ++i) solver.perm.push_back(i % 5 == 2);
  const auto given = random_vector<double>(2 * m.n);
  auto some = given;
  // Keeps the right side in the marked rows and has zeros elsewhere. The index wraps because there
  // are two columns.
  for (int64_t i = 0; i < 2 * m.n; ++i) some[i] *= double(solver.perm[i % m.n]);
  // The analysis already runs with this setting on. The turns below then change it without another
  // factorization.
  solver.vazav[30] = 1;
  ASSERT_EQ(solver.phase(12, m), 0);
  for (const int part : {1, 2, 3}) {
    solver.vazav[30] = 0;
    // Parts 1 and 2 take the right side as zero outside the marked rows, though they are given all
    // of it, and parts 1 and 3 write the marked rows of the solution alone. The expected values
    // come from an ordinary solution, so the two must agree to the last bit.
    auto expected = solve(solver, 33, m, part == 3 ? given : some);
    for (int64_t i = 0; i < 2 * m.n && part != 2; ++i) {
      if (!solver.perm[i % m.n]) expected[i] = -1;
    }
    solver.vazav[30] = part;
    const auto x = solve(solver, 33, m, given);
    if (process() == 0) EXPECT_EQ(x, expected) << part;
  }
  // Marks that are all zero pass the factorization, but there is nothing a partial solution could
  // give, and that call is refused.
  solver.perm.assign(m.n, 0);
  EXPECT_EQ(solver.phase(12, m), 0);
  std::vector<double> x = given;
  EXPECT_EQ(solver.call(33, m, 1, some.data(), x.data()), -1);
}

TEST_F(DistributedSolverTest, KeepsFactorsInFiles) {
  const auto check = []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    SCOPED_TRACE(mtype);
    Solver<T, I> solver(mtype);
    const auto b = random_vector<T>(2 * m.n);
    // The factor is in memory here, as vazav[59] is still 0. The turns below factorize into a
    // file, back into memory and into a file again, and each must give the same bits.
    const auto expected = solve(solver, 13, m, b);
    for (const I in_file : {1, 0, 1}) {
      solver.vazav[59] = in_file;
      EXPECT_EQ(solver.phase(22, m), 0);
      EXPECT_EQ(solve(solver, 33, m, b), expected) << in_file;
    }
  };
  check(2, laplacian<double>(18, 3));
  check(-4, stokes<std::complex<double>, int32_t>(40));
  check(11, matrix_of<double>(cube_or_dense(13, false, 11), 11));
}

// One process has no folder for its files, or can't read them any more.
TEST_F(DistributedSolverTest, TellsAllOfFailingFiles) {
  const auto m = laplacian<double>(16, 3);
  const bool last = process() == process_count() - 1;
  const auto all = std::vector<int>(process_count(), -11);
  Solver<double> solver;
  solver.vazav[59] = 1;
  if (last) setenv("TMPDIR", "/nowhere", 1);
  // from_all collects the results of all processes, so every process has to call it. One failure
  // must reach the others as the same -11.
  EXPECT_EQ(from_all(solver.phase(12, m)), all);
  unsetenv("TMPDIR");
  // The analysis has outlived the failure, so factorizing alone is enough.
  ASSERT_EQ(solver.phase(22, m), 0);
  auto b = random_vector<double>(m.n), x = b;
  // False on every process but the last, which alone fails to read.
  refuses_to_read = last;
  EXPECT_EQ(from_all(solver.call(33, m, 1, b.data(), x.data())), all);
  refuses_to_read = false;
  // A failed read must not cost the factor: the same files serve once they can be read again.
  expect_solution(solver, 33, m, 2);
}

// A matrix without any zeros is one front for all processes.
SparseMatrix<double> dense_matrix(int64_t n) {
  SparseMatrix<double> m;
  m.n = n;
  m.shape = m.kSymmetric;
  std::mt19937_64 random(n);
  for (int64_t i = 0; i < n; ++i) {
    // Each row stores its start, counted from 1, before its elements from the diagonal on. The
    // push after the loop closes the last row.
    m.ia.push_back(int64_t(m.a.size()) + 1);
    for (int64_t j = i; j < n; ++j) {
      m.ja.push_back(j + 1);
      m.a.push_back(i == j ? 2 * n : random_value<double>(random));
    }
  }
  m.ia.push_back(int64_t(m.a.size()) + 1);
  return m;
}

TEST_F(DistributedSolverTest, SharesADenseMatrix) {
  Solver<double> solver;
  expect_solution(solver, 13, dense_matrix(900), 2);
}

// A callback hears of all that its process does, and one of them can stop everybody.
TEST_F(DistributedSolverTest, ReportsProgressAndStops) {
  // Static, because the callback is a plain function pointer and its lambda can't capture
  // anything.
  static std::vector<int64_t> reports;
  for (const auto& m : {laplacian<double>(16, 3), dense_matrix(1500)}) {
    Solver<double> solver;
    // The analysis runs before the callback is set, so the reports are those of the factorization.
    ASSERT_EQ(solver.phase(11, m), 0);
    reports.clear();
    dod_serv_set_progress([](const int64_t*, const int64_t* percent, const char*, int32_t) {
      reports.push_back(*percent);
      return 0;
    });
    EXPECT_EQ(solver.phase(22, m), 0);
    EXPECT_TRUE(std::is_sorted(reports.begin(), reports.end()));
    EXPECT_EQ(reports.back(), 100);
    if (m.n == 1500 && process_count() > 1) EXPECT_GT(reports.size(), 10);

    // Any result but 0 asks to stop. The last process alone returns 1, yet all of them must end
    // with -13.
    dod_serv_set_progress([](const int64_t*, const int64_t*, const char*, int32_t) -> int32_t {
      return process() == process_count() - 1;
    });
    EXPECT_EQ(from_all(solver.phase(22, m)), std::vector<int>(process_count(), -13));
    // Without this the next factorization would be stopped as well. It starts at step 2, which
    // shows that the analysis is still usable.
    dod_serv_set_progress(nullptr);
    expect_solution(solver, 23, m, 1);
  }
}

TEST_F(DistributedSolverTest, FactorizesAgainAndKeepsSeveralFactors) {
  const auto first = laplacian<double>(16, 3);
  auto second = first;
  // Diagonal values grow from 6 to 42 and the others from -1 to -3. The matrix stays definite, but
  // its solution isn't a multiple of the first one's.
  for (size_t k = 0; k < second.a.size(); ++k) second.a[k] *= second.a[k] > 0 ? 7 : 3;
  Solver<double> solver;
  // Room for two factors of one analysis; mnum tells which of them a call uses.
  solver.maxfct = 2;
  ASSERT_EQ(solver.phase(12, first), 0);
  solver.mnum = 2;
  EXPECT_EQ(solver.phase(33, first), -1);  // has no factor yet
  expect_solution(solver, 23, second, 2);
  solver.mnum = 1;
  // The first factor must be untouched by the one made beside it. The next line then replaces it.
  expect_solution(solver, 33, first, 2);
  expect_solution(solver, 23, second, 2);

  Solver<double, int32_t> narrow;  // which can do nothing with that handle
  narrow.handle[0] = solver.handle[0];
  for (const int phase : {11, 33, -1}) EXPECT_EQ(narrow.phase(phase, {}), -1);
  // The handle belongs to solver. Cleared here, it isn't passed on by the destructor of narrow.
  narrow.handle[0] = nullptr;
  expect_solution(solver, 33, second, 2);
}

TEST_F(DistributedSolverTest, GivesAllProcessesTheSameError) {
  const auto good = laplacian<double>(16, 3);
  const auto all = [](int error) { return std::vector<int>(process_count(), error); };
  Solver<double> solver;
  ASSERT_EQ(solver.phase(11, good), 0);
  // Wherever the bad pivot is, only some processes meet it.
  for (const int64_t row : {int64_t(0), good.n / 3, good.n / 2, good.n - 1}) {
    auto bad = good;
    // A negative diagonal value contradicts the definite type, which is error -4.
    bad.a[bad.ia[row] - 1] = -1;
    EXPECT_EQ(from_all(solver.phase(22, bad)), all(-4)) << "row " << row;
    // The failed factorization leaves no factor, not even on processes that met no bad pivot.
    EXPECT_EQ(from_all(solver.phase(33, bad)), all(-1));
  }
  expect_solution(solver, 23, good, 1);

  if (process_count() == 1) return;
  auto other = good;
  // Process 1 claims one row less than the others. Below, it asks for another phase than they do.
  // Both times everybody must hear of it, and none may wait for the rest.
  other.n -= process() == 1;
  EXPECT_EQ(from_all(solver.phase(22, other)), all(-1));
  EXPECT_EQ(from_all(solver.phase(process() == 1 ? 22 : 33, good)), all(-1));
  expect_solution(solver, 23, good, 1);
}

TEST_F(DistributedSolverTest, SurvivesFailedAllocations) {
  const auto m = laplacian<double>(16, 3);
  const auto b = random_vector<double>(m.n);
  std::vector<double> sides = b, x(m.n);
  Solver<double> solver;
  for (const int failing : {0, process_count() - 1}) {
    int refused = 0;
    // The steps grow, because the analysis on process 0 has thousands of allocations.
    for (int turn = 1, again = 1; again; turn += 1 + turn / 3) {
      int error, failed = 0;
      if (process() == failing) {
        // Limited to this block, so that the collecting below can allocate.
        const FailingAllocation allocation(turn);
        error = solver.call(13, m, 1, sides.data(), x.data());
        failed = allocation.failed();
      } else {
        error = solver.call(13, m, 1, sides.data(), x.data());
      }
      const std::vector<int> errors = from_all(error);
      EXPECT_EQ(errors, std::vector<int>(errors.size(), errors[0])) << "allocation " << turn;
      // Only the failing process knows whether its allocation was reached. Everybody takes its
      // answer and leaves the loop in the same turn; otherwise from_all would wait for processes
      // that have gone on.
      again = from_all(failed)[failing];
      refused += errors[0] == -2;
      // Error -2 is accepted just where an allocation was really refused. Success is accepted even
      // then, as some allocations can be done without.
      EXPECT_TRUE(errors[0] == 0 || (again && errors[0] == -2)) << "allocation " << turn;
    }
    EXPECT_GT(refused, 5);
    expect_solution(solver, 13, m, 1);
  }
}

TEST_F(DistributedSolverTest, TellsWhoseMemoryIsShort) {
  const auto m = laplacian<double>(16, 3);
  const int last = process_count() - 1;
  Solver<double> solver;
  solver.msglvl = 1;
  const auto fail = [&](int phase, int allocation) {
    testing::internal::CaptureStdout();
    {
      // The block ends before the output is fetched, so the test's own strings aren't refused
      // memory.
      const FailingAllocation failing(process() == last ? allocation : 0);
      EXPECT_EQ(solver.phase(phase, m), -2);
    }
    const std::string said = testing::internal::GetCapturedStdout();
    char begin[64];
    std::snprintf(begin, sizeof begin, "RANK #%3d failed to allocate 0.0", last);
    // Process 0 speaks for the last one, with its message at the very start. The others print
    // nothing.
    EXPECT_EQ(said.find(begin), process() == 0 ? 0 : std::string::npos) << said;
    EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), process() == 0) << said;
  };
  fail(11, 20);  // the solver itself has been made then
  ASSERT_EQ(solver.phase(11, m), 0);
  fail(22, 1);
}

// The steps of a factorization, with other values than the analysis has seen.
TEST_F(DistributedSolverTest, FactorizesStepByStep) {
  const auto m = laplacian<double>(16, 3);
  auto other = m;
  // A definite matrix times -3 has negative eigenvalues alone, hence type -2 here and n negative
  // ones at the end.
  for (double& value : other.a) value *= -3;
  Solver<double> solver(-2);
  EXPECT_EQ(dod_cpds_fct_omp_driver_real(nullptr), -1);
  ASSERT_EQ(solver.phase(11, m), 0);
  // The second place of the handle holds the context that the single steps work on.
  auto* const context = static_cast<zazive_omp_ctx*>(solver.handle[1]);
  // As in Solver::call, process 0 alone has the values.
  context->a_values = process() == 0 ? other.a.data() : nullptr;
  EXPECT_EQ(dod_cpds_create_vbsr_omp(context), 0);
  EXPECT_EQ(dod_cpds_matrix2factor_omp(context), 0);
  EXPECT_EQ(dod_cpds_for_parallel_fct_omp(context), 0);
  EXPECT_EQ(dod_cpds_sp_copy_a2l_value_real(context), -1);  // has other elements
  // The values must be in the factor's place before the driver below factorizes them there.
  ASSERT_EQ(dod_cpds_copy_a2l_value_real(context), 0);
  context->msglvl = process() == 0;
  testing::internal::CaptureStdout();
  EXPECT_EQ(dod_cpds_fct_omp_driver_real(context), 0);
  const std::string said = testing::internal::GetCapturedStdout();
  for (int p = 0; p < process_count(); ++p) {
    // The tab ends the number, so the line of rank 1 isn't found in that of rank 10.
    const std::string line = "Memory allocated on phase  22 on Rank # " + std::to_string(p) + "\t";
    EXPECT_EQ(said.find(line) != std::string::npos, process() == 0) << said;
  }
  EXPECT_EQ(solver.vazav[22], m.n);
  // Solving with other and not with m shows that the values came from the context.
  expect_solution(solver, 33, other, 2);
}

TEST_F(DistributedSolverTest, WorksWithoutMpi) {
  Solver<double> solver;
  solver.comm = -1;
  // The sizes differ between processes, which would fail if they still worked together.
  expect_solution(solver, 13, laplacian<double>(10 + process(), 3), 2);
}

// Only some of the processes solve, while the others do something else. In the end their
// communicator has gone before the solver.
TEST_F(DistributedSolverTest, TakesPartsOfTheProcesses) {
  MPI_Comm part;
  // The negative key turns the order round: of four processes, 2 is rank 0 of the even part and 0
  // is its rank 1. So rank 0 of a part isn't simply the lowest process.
  MPI_Comm_split(MPI_COMM_WORLD, process() % 2, -process(), &part);
  int rank;
  MPI_Comm_rank(part, &rank);
  // The two parts have different matrices, of 12 or 13 nodes a side, and mustn't notice each
  // other.
  const auto m = laplacian<double>(12 + process() % 2, 3);
  const auto b = random_vector<double>(m.n);
  std::vector<double> x(m.n);
  void* handle[64] = {};
  int64_t vazav[64] = {}, error = -77;
  const int64_t one = 1, mtype = 2, quiet = 0;
  const int32_t comm = MPI_Comm_c2f(part);
  const auto call = [&](int64_t phase) {
    dod_cpds_zazive(handle, &one, &one, &mtype, &phase, &m.n, m.a.data(), m.ia.data(), m.ja.data(),
                    nullptr, &one, vazav, &quiet, const_cast<double*>(b.data()), x.data(), &error,
                    &comm);
    return error;
  };
  EXPECT_EQ(call(13), 0);
  if (rank == 0) EXPECT_LE(m.residual(x.data(), b.data()), 30);
  MPI_Comm_free(&part);
  EXPECT_EQ(call(33), -1);
  // Another one takes over its handle.
  MPI_Comm_split(MPI_COMM_WORLD, process() % 2, process(), &part);
  // The new communicator has the same number as the freed one, so the number alone can't tell them
  // apart. The solver must refuse it all the same.
  EXPECT_EQ(MPI_Comm_c2f(part), comm);
  EXPECT_EQ(call(33), -1);
  MPI_Comm_free(&part);
  // Releasing works though the communicator is gone.
  EXPECT_EQ(call(-1), 0);
  EXPECT_EQ(handle[0], nullptr);
}

TEST_F(DistributedSolverTest, FactorizesOnSeveralThreads) {
  const auto m = laplacian<double>(20, 3);
  Solver<double> solver;
  ASSERT_EQ(solver.phase(11, m), 0);
  EXPECT_TRUE(is_shared("dgemm", [&] { EXPECT_EQ(solver.phase(22, m), 0); }));
}

// MPI may have started the program without a word about threads.
FRESH_CASE(on_half_a_node) {
  const auto m = laplacian<double>(20, 3);
  void* handle[64] = {};
  int64_t vazav[64] = {}, error = -77;
  const int64_t one = 1, mtype = 2, quiet = 0;
  const int32_t alone = -1;
  const auto call = [&](int64_t phase) {
    dod_cpds_zazive(handle, &one, &one, &mtype, &phase, &m.n, m.a.data(), m.ia.data(), m.ja.data(),
                    nullptr, &one, vazav, &quiet, nullptr, nullptr, &error, &alone);
  };
  // The call is watched for running dgemm on more than one thread. What is printed next is what
  // TakesItsShareOfTheNode compares.
  const bool shared = is_shared("dgemm", [&] { call(12); });
  std::printf("error %d, shared %d", int(error), shared);
  call(-1);
}
TEST_F(DistributedSolverTest, TakesItsShareOfTheNode) {
  if (process() != 0) return;
  // The variable tells of two processes on this node, so each may take half of its cores. From
  // four cores on, that is two or more threads.
  const bool enough = dod_serv_get_ncpus() * dod_serv_get_ncorespercpu() >= 4;
  EXPECT_EQ(run_fresh("on_half_a_node", {{"OMPI_COMM_WORLD_LOCAL_SIZE", "2"}}).output,
            enough ? "error 0, shared 1" : "error 0, shared 0");
}

// Lets a fresh process start MPI as another job than the one that runs these tests.
void leave_job() {
  for (char** next = environ; *next;) {
    // A copy, because unsetenv changes the array that next points into.
    const std::string variable = *next;
    if (variable.starts_with("OMPI_") || variable.starts_with("PMIX_")) {
      // The later entries move down by one, so next already points to the following variable and
      // must not advance.
      unsetenv(variable.substr(0, variable.find('=')).c_str());
    } else {
      ++next;
    }
  }
  // These begin with OMPI_ too and would be removed if they were set before the loop. Open MPI's
  // launcher won't run as root without them.
  setenv("OMPI_ALLOW_RUN_AS_ROOT", "1", 1);
  setenv("OMPI_ALLOW_RUN_AS_ROOT_CONFIRM", "1", 1);
}

// A program brings a communicator before it has started MPI, and after it has ended it.
FRESH_CASE(without_mpi) {
  leave_job();
  const auto m = laplacian<double>(5, 1);
  void* handle[64] = {};
  int64_t vazav[64] = {}, error = -77;
  const int64_t one = 1, mtype = 2, quiet = 0;
  // Not -1, which would mean to work without MPI. In Open MPI, 0 is the Fortran number of
  // MPI_COMM_WORLD.
  const int32_t comm = 0;
  const auto call = [&](int64_t phase) {
    dod_cpds_zazive(handle, &one, &one, &mtype, &phase, &m.n, m.a.data(), m.ia.data(), m.ja.data(),
                    nullptr, &one, vazav, &quiet, nullptr, nullptr, &error, &comm);
    std::printf("%d ", int(error));
  };
  call(12);
  MPI_Init(nullptr, nullptr);
  call(12);
  MPI_Finalize();
  call(22);
  call(-1);
  std::printf("%p", handle[0]);
}
TEST_F(DistributedSolverTest, RefusesACommunicatorWithoutMpi) {
  // Refused before MPI starts, accepted while it runs, refused again after its end. The release
  // succeeds even then and leaves a null handle, which the C library prints as (nil).
  if (process() == 0) EXPECT_EQ(run_fresh("without_mpi").output, "-1 0 -1 0 (nil)");
}

// The library looks at communicators while MPI is told to return errors.
FRESH_CASE(on_threads) {
  leave_job();
  int granted;
  MPI_Init_thread(nullptr, nullptr, MPI_THREAD_MULTIPLE, &granted);
  // One communicator for each thread, so that no thread waits for another.
  std::vector<MPI_Comm> communicators(4);
  for (MPI_Comm& own : communicators) MPI_Comm_dup(MPI_COMM_SELF, &own);
  const auto use = [](MPI_Comm own) {
    void* handle[64] = {};
    int64_t vazav[64] = {}, error = -77;
    const int64_t one = 1, mtype = 2, quiet = 0, release = -1;
    const int32_t comm = MPI_Comm_c2f(own);
    // Releasing an empty handle is quick, so the threads look at their communicators often and at
    // the same time.
    for (int i = 0; i < 2000; ++i) {
      dod_cpds_zazive(handle, &one, &one, &mtype, &release, &one, nullptr, nullptr, nullptr,
                      nullptr, &one, vazav, &quiet, nullptr, nullptr, &error, &comm);
    }
  };
  std::vector<std::thread> threads;
  for (MPI_Comm own : communicators) threads.emplace_back(use, own);
  for (std::thread& thread : threads) thread.join();
  MPI_Errhandler now;
  // Read after all threads have ended. MPI starts with MPI_ERRORS_ARE_FATAL, and a thread that put
  // back what another had set for a while would leave something else.
  MPI_Comm_get_errhandler(MPI_COMM_WORLD, &now);
  std::printf("%s",
              granted != MPI_THREAD_MULTIPLE || now == MPI_ERRORS_ARE_FATAL ? "same" : "other");
  std::fflush(stdout);
  MPI_Finalize();
}
TEST_F(DistributedSolverTest, LeavesMpiItsErrorHandlerWhenThreadsSolve) {
  if (process() == 0) EXPECT_EQ(run_fresh("on_threads").output, "same");
}

}  // namespace
