// Every function for factors in files does what the solver does with a factor in memory.
#include <dod/roz_out_of_core.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>

#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/arguments.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

// The width of the integers alone settles which of the two context types handle[1] points to, so
// the helpers below can be templates over I.
template <class I>
using Context = std::conditional_t<sizeof(I) == 8, zazive_omp_ctx, zazive_omp_ctx_lp64>;
template <class T, class I>
Context<I>& context(Solver<T, I>& solver) {
  // The reference leads into the solver's own context, so a change through it reaches the solver.
  // The cast checks nothing: an analysis must have filled handle[1] before.
  return *static_cast<Context<I>*>(solver.handle[1]);
}
template <class T, class I>
int64_t* record(Solver<T, I>& solver) {
  // Test and exported functions talk through these words. A failing solve leaves its error in
  // words[10], which the tests read with std::exchange so that the next check begins at zero.
  // Words 34, 35 and 46 are set by the tests to change what a factorization does.
  return static_cast<int64_t*>(context(solver).ooc_record);
}

// Makes one overload of permute for an entry of the list, so that permuted can call them all by
// one name. The type of the context tells the integers apart, the unnamed T* the values; that
// pointer is not used otherwise.
#define PERMUTE(p, I, Context, kind, T, R)                     \
  void permute(Context& c, T*, bool back) {                    \
    EXPECT_EQ(back ? dod_roz_##p##roz_bwd_perm_sol_##kind(&c)  \
                   : dod_roz_##p##roz_fwd_perm_sol_##kind(&c), \
              0);                                              \
  }
DOD_ROZ_FOR_EACH(PERMUTE)

// Right-hand sides in the order of the factor, or solutions in that of the matrix.
template <class T, class I>
Vector<T> permuted(Solver<T, I>& solver, int setting, Vector<T> from, bool back) {
  // Both the settings and the context are copies made for this call. Operation, threads and
  // pointers can thus be set freely, while the solver keeps its own for the solves that follow.
  Vector<T> to(from.size());
  I settings[64] = {};
  settings[11] = I(setting);
  Context<I> c = context(solver);
  c.vazav = settings;
  c.nthreads = 3;
  // The length gives the number of right-hand sides: 1400 values for 200 rows are 7.
  c.nrhs = I(int64_t(from.size()) / c.n);
  c.b = c.rhs = from.data();
  c.x = to.data();
  // Forward, the result is wanted in rhs, so that has to point to the new vector as well.
  // Backward, rhs stays the input and the result goes to x.
  if (!back) c.rhs = to.data();
  permute(c, to.data(), back);
  return to;
}

// Where the lists differ.
struct Places {
  // Positions in the argument lists, as call() takes them. The step of a solve stands just before
  // its record, and the factorization's other places are counted from factorization_record.
  int record, operation, b;  // of the solve
  int factorization_record;
};
// For DEFINITE, a solve has its step at 18 and its record at 19, and a factorization has the
// record at 46 and the right-hand side at 49. The last numbers all differ, so factorize also uses
// them to tell the kinds apart.
constexpr Places DEFINITE = {19, 12, 14, 46}, INDEFINITE = {20, 12, 14, 53},
                 WHOLE = {21, 14, 16, 51}, UNSYMMETRIC = {22, 14, 17, 56};

// A pair of functions for one kind of matrix.
template <class T, class I, class Factorize, class Solve>
struct Kind {
  Factorize* factorization;
  Solve* solution;
  Places places;
  int mtype;

  // For real symmetric matrices the transposed system is the same one, so their solves have no
  // such argument, and places.operation is not used for them.
  bool has_operation() const { return is_complex<T> || mtype == 11; }

  // What a factorization gives.
  struct Result {
    // Everything starts with a value that a successful factorization should replace. None of the
    // tests expects the error -77, so an error that was never written can't pass for a result.
    std::vector<I> row_pivots, column_pivots;
    Vector<T> diagonal, pivots;
    I replaced = -1, positive = -1, negative = -1, error = -77;
  };
  Result factorize(int64_t* record, const SparseMatrix<T, I>& m, T* rhs = nullptr, I operation = 0,
                   I threads = 3, I one_by_one = 0) const {
    // The argument list holds addresses of these vectors, of the parameters and of locals, so all
    // of them have to live until call() has returned.
    Result r{std::vector<I>(m.n, -1), std::vector<I>(m.n, -1), Vector<T>(m.n, T(-1)),
             Vector<T>(m.n, T(-1))};
    const I quiet = 0, one = 1;
    const int at = places.factorization_record;
    std::vector<Argument> arguments = {
        {3, m.a.data()},       {5, &threads}, {30, &quiet},
        {31, &r.error},        {35, &one},    {33, r.diagonal.data()},
        {34, r.pivots.data()}, {at, record},  {at + 2, &one},
        {at + 3, rhs}};
    // Some arguments exist for certain kinds only. Definite factorizations (46) return no row
    // pivots, and positions 42 and 43 mean signs for 53 but column pivots and replaced ones for
    // 56, so adding them to the wrong kind would hand over the wrong pointers.
    if (has_operation()) arguments.push_back({13, &operation});
    if (at != 46) arguments.push_back({22, r.row_pivots.data()});
    if (at == 53) {
      arguments.insert(
          arguments.end(),
          {{37, &r.replaced}, {40, &one_by_one}, {42, &r.negative}, {43, &r.positive}});
    }
    if (at == 56) {
      arguments.insert(arguments.end(), {{42, r.column_pivots.data()}, {43, &r.replaced}});
    }
    call(factorization, arguments);
    return r;
  }

  // With some rows between the right-hand sides.
  void solve(int64_t* record, int64_t step, I operation, Vector<T>& x, int64_t n,
             I threads = 3) const {
    // Five more rows than needed separate the columns: with n = 200, column 1 begins at 205 and
    // rows 200 to 204 of each hold 3. A function that took n for the distance, or wrote past its
    // column, would be noticed.
    const I ldb = I(n + 5), nrhs = I(int64_t(x.size()) / n);
    Vector<T> b(ldb * nrhs, T(3));
    for (I j = 0; j < nrhs; ++j) std::copy_n(&x[j * n], n, &b[j * ldb]);
    std::vector<Argument> arguments = {{1, &ldb},
                                       {2, &nrhs},
                                       {4, &threads},
                                       {places.b, b.data()},
                                       {places.record - 1, &step},
                                       {places.record, record}};
    if (has_operation()) arguments.push_back({places.operation, &operation});
    call(solution, arguments);
    for (I j = 0; j < nrhs; ++j) {
      // This also happens after a refused solve. As b is then unchanged, the caller gets back what
      // it gave.
      std::copy_n(&b[j * ldb], n, &x[j * n]);
      EXPECT_EQ(b[j * ldb + n], T(3));
    }
  }
};

template <class T, class I, class Factorize, class Solve>
Kind<T, I, Factorize, Solve> kind_of(Factorize* factorization, Solve* solution, Places places,
                                     int mtype) {
  return {factorization, solution, places, mtype};
}

template <class T>
bool same_bits(const Vector<T>& a, const Vector<T>& b) {
  // Unlike ==, this tells 0 from -0 and finds equal NaNs equal, so nothing but the very same
  // result passes.
  return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
}

// The memory for a tenth of the factor.
template <class T, class I>
void limit_memory(Solver<T, I>& solver) {
  const Context<I>& c = context(solver);
  // Without a stored U, as for symmetric matrices, L is the whole factor. The limit is in units of
  // 2^20 bytes: 1,310,720 doubles are 10 of them, and the limit becomes 1.
  const int64_t values = c.l_ptr[c.n] + (c.store_u ? c.u_ptr[c.n] : 0);
  dod_roz_set_panel_memory(double(values * sizeof(T)) / 10 / (1 << 20));
}

class OutOfCoreExportsTest : public TeamTest<3> {
 protected:
  // The limit belongs to the process and not to a solver, so it would otherwise hold for the tests
  // that come after.
  ~OutOfCoreExportsTest() override { dod_roz_set_panel_memory(0); }
};

// One solver analyses and factorizes in memory and gives the expected values. The other only
// analyses; its factor comes from the exported function, which finds it through the record.
// Pivots, counts and then solutions are compared, the latter by their bits.
template <class T, class I, class Factorize, class Solve>
void expect_bits_of_memory(const Kind<T, I, Factorize, Solve>& kind, const SparseMatrix<T, I>& m,
                           I one_by_one) {
  Solver<T, I> in_memory(kind.mtype), from_file(kind.mtype);
  // The solver is told by a setting what the exported function is told by an argument, and both
  // have to agree or the pivots would differ.
  in_memory.vazav[20] = one_by_one ? 2 : 0;
  in_memory.vazav[12] = from_file.vazav[12] = -1;  // the analysis prepares for no pivots
  ASSERT_EQ(in_memory.phase(12, m), 0);
  ASSERT_EQ(from_file.phase(11, m), 0);
  limit_memory(from_file);
  int64_t* const words = record(from_file);
  const auto result = kind.factorize(words, m, nullptr, 0, 3, one_by_one);
  ASSERT_EQ(result.error, 0);

  const Context<I>& c = context(in_memory);
  const std::vector<I> row_pivots(c.ipiv_table[0], c.ipiv_table[0] + m.n);
  if (kind.mtype != 2 && kind.mtype != 4) EXPECT_EQ(result.row_pivots, row_pivots);
  const int at = kind.places.factorization_record;
  if (at >= 53) EXPECT_EQ(result.replaced, in_memory.vazav[13]);
  if (at == 53) {
    EXPECT_EQ(result.positive, in_memory.vazav[21]);
    EXPECT_EQ(result.negative, in_memory.vazav[22]);
  }
  for (int64_t j = 0; j < m.n; ++j) {
    // sn_of_col, sn_start and l_ptr count from one. The columns of a supernode all start at its
    // first row, so the diagonal lies j - first further down: in a supernode of columns 4 to 6,
    // that of column 6 is two below the start.
    const int64_t first = c.sn_start[c.sn_of_col[j] - 1] - 1;
    T pivot = static_cast<T*>(c.l_values_table[0])[c.l_ptr[j] - 1 + j - first];
    // A Cholesky factor has the roots of the pivots on its diagonal.
    if (at == 46) pivot *= pivot;
    // The solver's belongs to the scaled matrix.
    int exponent;
    // Scales are powers of two, which leave the fraction alone: 6 is 0.75 * 2^3 and 1.5 is 0.75 *
    // 2^1, so both count as the same pivot.
    ASSERT_EQ(std::frexp(std::real(result.pivots[j]), &exponent),
              std::frexp(std::real(pivot), &exponent));
    // Column pivots count from one within their supernode, and these say that no column has moved.
    if (at == 56) ASSERT_EQ(result.column_pivots[j], j - first + 1);
    if (m.shape != m.kWhole) ASSERT_EQ(result.diagonal[j], m.a[m.ia[c.perm[j]] - 1]);
  }

  for (const int64_t sides : {1, 7}) {
    const auto b = random_vector<T>(sides * m.n);
    for (const I operation : {0, 1, 2}) {
      if (operation != 0 && !kind.has_operation()) continue;
      SCOPED_TRACE(testing::Message() << sides << " sides, operation " << operation);
      // The functions and the solver number the two transposed operations the other way round:
      // operation 1 is setting 2, and operation 2 is setting 1.
      const int setting = operation == 0 ? 0 : 3 - operation;
      in_memory.vazav[11] = I(setting);
      const auto expected = in_memory.solve(33, m, b);
      const auto expect_solution = [&](const Vector<T>& x) {
        EXPECT_TRUE(same_bits(permuted(from_file, setting, x, true), expected));
      };
      auto whole = permuted(from_file, setting, b, false), steps = whole;
      kind.solve(words, 0, operation, whole, m.n);
      expect_solution(whole);
      // Every step goes on with what the one before has left in the vector, so their order
      // matters. Together they have to do what step 0 does alone.
      for (const int step : {1, 2, 3, 4, -1}) kind.solve(words, step, operation, steps, m.n);
      expect_solution(steps);

      // The factorization takes the first step for one right-hand side, unless it is told not to.
      if (sides > 1) continue;
      // With words[35] at 0 the factorization changes x, with 1 it leaves x alone. Either way the
      // same call for a whole solve has to finish the work, so it must not repeat a step that is
      // done. The words go back to 0 for the next operation.
      for (const int later : {0, 1}) {
        words[34] = 23;
        words[35] = later;
        auto x = permuted(from_file, setting, b, false);
        const auto before = x;
        EXPECT_EQ(kind.factorize(words, m, x.data(), operation, 3, one_by_one).error, 0);
        EXPECT_EQ(x == before, later == 1);
        kind.solve(words, 0, operation, x, m.n);
        expect_solution(x);
        words[34] = words[35] = 0;
      }
    }
  }
  EXPECT_EQ(words[10], 0);
}

TEST_F(OutOfCoreExportsTest, GiveTheBitsOfFactorsInMemory) {
  int functions = 0;
// Pairs run a second time with one_by_one where their argument list has a place for it. Functions
// are counted in the first run only, two for each pair, so 72 stands for 36 pairs.
#define EXPECT_BITS(factorization, solve, arguments, mtype, I, T)              \
  for (const I one_by_one : {0, 1}) {                                          \
    if (one_by_one && arguments.record != INDEFINITE.record) continue;         \
    SCOPED_TRACE(#factorization);                                              \
    const auto kind = kind_of<T, I>(factorization, solve, arguments, mtype);   \
    expect_bits_of_memory(kind, matrix_of_type<T, I>(200, mtype), one_by_one); \
    functions += one_by_one ? 0 : 2;                                           \
  }
  DOD_ROZ_FOR_EACH_IN_FILE(EXPECT_BITS)
  EXPECT_EQ(functions, 72);
}

// Rows without a good pivot find another place.
TEST_F(OutOfCoreExportsTest, FollowRowsToTheirPlaces) {
  const auto m = stokes<double>(9);
  Solver<double> solver(-2);
  solver.vazav[12] = -1;
  // The copy is needed because a later factorization may reorder the solver's own array.
  const auto order = [&](int phase) {
    EXPECT_EQ(solver.phase(phase, m), 0);
    return std::vector(context(solver).perm, context(solver).perm + m.n);
  };
  EXPECT_NE(order(11), order(22));
  expect_bits_of_memory(kind_of<double, int64_t>(dod_roz_blkldl_ooc_omp_zazive,
                                                 dod_roz_blkldlslvs_ooc_zazive, INDEFINITE, -2),
                        m, int64_t(0));
}

// Of each kind one: their product is the determinant, but for the sign where only rows change
// places.
TEST_F(OutOfCoreExportsTest, GivePivotsOfTheMatrixAsItIs) {
  const auto check = []<class T>(auto* factorization, auto* solution, Places places, int mtype,
                                 const SparseMatrix<T>& in_units) {
    auto m = in_units;  // with units of its own for each row
    for (int64_t i = 0; i < m.n; ++i) {
      for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
        // The exponent is the same for (i, j) and (j, i), so a symmetric matrix stays symmetric.
        // It runs from -6 to 6, and as powers of two the factors round nothing.
        m.a[k] *= std::ldexp(1, int(i % 7 + (m.ja[k] - 1) % 7) - 6);
      }
    }
    Vector<std::complex<long double>> dense(m.n * m.n);
    m.each([&](int64_t i, int64_t j, auto value) { dense[i + j * m.n] = value; });
    std::complex<long double> quotient = 1;
    for (int64_t k = 0; k < m.n; ++k) {  // the diagonal is large
      quotient *= dense[k * (m.n + 1)];
      // Plain elimination without exchanges, by columns. The factor is a copy, since the inner
      // loop begins at column k and overwrites the entry it came from.
      for (int64_t i = k + 1; i < m.n; ++i) {
        const auto factor = dense[i + k * m.n] / dense[k * (m.n + 1)];
        for (int64_t j = k; j < m.n; ++j) dense[i + j * m.n] -= factor * dense[k + j * m.n];
      }
    }
    Solver<T> solver(mtype);
    ASSERT_EQ(solver.phase(11, m), 0);
    const auto kind = kind_of<T, int64_t>(factorization, solution, places, mtype);
    const auto result = kind.factorize(record(solver), m, nullptr, 0, 3, 1);
    ASSERT_EQ(result.error, 0);
    // The quotient held the determinant; divided by all pivots it should be 1, whatever the size
    // of the determinant. That needs pivots that stand alone, hence one_by_one above.
    for (const T pivot : result.pivots) quotient /= pivot;
    if (mtype > 6 && std::real(quotient) < 0) quotient = -quotient;
    EXPECT_LT(std::abs(quotient - 1.L), 1e-12) << mtype;
  };
  const auto of_type = [](auto value, int mtype) {
    return matrix_of_type<decltype(value), int64_t>(60, mtype);
  };
  using C = std::complex<double>;
  check(dod_roz_blkl_ooc_omp_zazive, dod_roz_blkslvs_ooc_zazive, DEFINITE, 2, of_type(0., 2));
  check(dod_roz_blkldl_ooc_omp_zazive, dod_roz_blkldlslvs_ooc_zazive, INDEFINITE, -2,
        of_type(0., -2));
  check(dod_roz_c_blkl_ooc_omp_zazive, dod_roz_c_blkslvs_ooc_zazive, INDEFINITE, 6,
        of_type(C(), 6));
  check(dod_roz_blklu_ooc_omp_zazive, dod_roz_blkslv_ooc_zazive, WHOLE, 11, of_type(0., 11));
  check(dod_roz_c_blklu_unsym_ooc_omp_zazive, dod_roz_c_blkslv_unsym_ooc_zazive, UNSYMMETRIC, 13,
        of_type(C(), 13));
}

// A right-hand side whose solve a factorization begins follows its order and scale also when that
// fails.
TEST_F(OutOfCoreExportsTest, BeginASolveAgainAfterAFailure) {
  const auto m = stokes<double>(9);
  const auto kind = kind_of<double, int64_t>(dod_roz_blkldl_ooc_omp_zazive,
                                             dod_roz_blkldlslvs_ooc_zazive, INDEFINITE, -2);
  const auto b = random_vector<double>(m.n);
  auto broken = m;
  // A NaN in the middle makes the factorization fail after it has been given x, and the progress
  // function below stops the next one by returning 1. x is not made anew in between, so both must
  // leave it fit for the third.
  broken.a[m.a.size() / 2] = NAN;
  Solver<double> solver(-2);
  solver.vazav[12] = -1;
  ASSERT_EQ(solver.phase(12, m), 0);  // rows have left their places
  int64_t* const words = record(solver);
  words[34] = 13;
  auto x = permuted(solver, 0, b, false);
  EXPECT_EQ(kind.factorize(words, broken, x.data()).error, -3);
  dod_serv_set_progress([](const int64_t*, const int64_t*, const char*, int32_t) { return 1; });
  EXPECT_EQ(kind.factorize(words, m, x.data()).error, -13);
  // The function holds for the whole process and would stop every later factorization too.
  dod_serv_set_progress(nullptr);
  ASSERT_EQ(kind.factorize(words, m, x.data()).error, 0);
  kind.solve(words, 0, 0, x, m.n);
  EXPECT_LT(worst_residual(m, permuted(solver, 0, x, true), b), 1000);
}

const auto cholesky =
    kind_of<double, int64_t>(dod_roz_blkl_ooc_omp_zazive, dod_roz_blkslvs_ooc_zazive, DEFINITE, 2);

// The solution in the order of the factor.
std::vector<double> solve(int64_t* words, std::vector<double> b, int64_t threads = 3) {
  cholesky.solve(words, 0, 0, b, int64_t(b.size()), threads);
  return b;
}

template <class T, class I, class Factorize, class Solve>
void expect_refusal(const Kind<T, I, Factorize, Solve>& kind, int64_t* words) {
  // The matrix has 81 rows, like the caller's 9 by 9 grid, so it is the kind of the function and
  // not the size that has to be refused.
  const auto m = matrix_of_type<T, I>(81, kind.mtype);
  Vector<T> x(m.n, T(5));
  EXPECT_EQ(kind.factorize(words, m).error, -1);
  kind.solve(words, 0, 0, x, m.n);
  EXPECT_EQ(std::exchange(words[10], 0), -1);
  EXPECT_EQ(x, Vector<T>(m.n, T(5)));
}

TEST_F(OutOfCoreExportsTest, ReportWhatTheyCannotDo) {
  auto m = laplacian<double>(9, 2);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  ASSERT_EQ(solver.phase(11, m), 0);
  int64_t* const words = record(solver);
  const auto expect_no_solution = [&] {
    EXPECT_EQ(solve(words, b), b);
    EXPECT_EQ(std::exchange(words[10], 0), -1);
  };
  expect_no_solution();  // before the factorization
  for (const int64_t mode : {1, 4, -1}) {
    words[46] = mode;
    // The mode is looked at before anything is computed from it, and 3, unlike these, is accepted
    // below.
    EXPECT_EQ(cholesky.factorize(words, m).error, -1);
  }
  words[46] = 3;
  EXPECT_EQ(cholesky.factorize(words, m).error, 0);
  words[46] = 0;
  const auto expected = solve(words, b);
  EXPECT_NE(expected, b);

  // Functions for other matrices leave the factor as it is.
#define EXPECT_REFUSAL(factorization, solve, arguments, mtype, I, T)              \
  if (mtype != 2 || sizeof(T) != 8 || sizeof(I) != 8) {                           \
    SCOPED_TRACE(#factorization);                                                 \
    expect_refusal(kind_of<T, I>(factorization, solve, arguments, mtype), words); \
  }
  DOD_ROZ_FOR_EACH_IN_FILE(EXPECT_REFUSAL)
  EXPECT_EQ(solve(words, b), expected);

  // Row 41, counted from one, gets a negative diagonal, so the matrix is no longer definite. The
  // error names that row, and the good factor from before can't be used any more.
  m.a[m.ia[40] - 1] = -1;
  EXPECT_EQ(cholesky.factorize(words, m).error, 41);
  expect_no_solution();
}

// The file whose name is gone, as a factor's is.
std::filesystem::path file_of_factor() {
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code error;
    const auto target = std::filesystem::read_symlink(entry.path(), error).string();
    // Linux adds this word to the link of an open file whose name has been removed. The path under
    // /proc still reaches the file, which lets the test cut it.
    if (target.ends_with("(deleted)") && std::filesystem::file_size(entry.path(), error) > 0) {
      return entry.path();
    }
  }
  return {};
}

// The next calls work.
TEST_F(OutOfCoreExportsTest, ReportFailingFilesAndShortMemory) {
  const auto m = laplacian<double>(20, 2);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  ASSERT_EQ(solver.phase(11, m), 0);
  int64_t* const words = record(solver);
  const auto factorize = [&] { return cholesky.factorize(words, m).error; };
  setenv("TMPDIR", "/nowhere", 1);
  EXPECT_EQ(factorize(), -11);
  EXPECT_EQ(std::exchange(words[10], 0), -11);
  unsetenv("TMPDIR");
  ASSERT_EQ(factorize(), 0);
  const auto expected = solve(words, b);

  ASSERT_EQ(truncate(file_of_factor().c_str(), 100), 0);
  solve(words, b);
  EXPECT_EQ(std::exchange(words[10], 0), -11);
  EXPECT_EQ(factorize(), 0);
  EXPECT_EQ(solve(words, b), expected);

  for (const bool solves : {false, true}) {
    int nth = 1;
    // The first allocation fails, then the second and so on, until a run needs fewer than nth and
    // succeeds. After k failures nth ends at k + 2, so more than 3 means at least two of them.
    for (bool failed = true; failed; ++nth) {
      std::vector<double> x;
      int64_t error;
      {
        // The scope ends before the checks, so their own allocations can't be the ones that fail.
        const FailingAllocation failing(nth);
        if (solves) {
          x = solve(words, b);
          error = std::exchange(words[10], 0);
        } else {
          error = factorize();
        }
        failed = failing.failed();
      }
      ASSERT_EQ(error, failed ? -2 : 0) << (solves ? "solve" : "factorization") << nth;
      if (solves) EXPECT_EQ(x, failed ? b : expected);
    }
    EXPECT_GT(nth, 3);
  }
  EXPECT_EQ(words[10], 0);
}

TEST_F(OutOfCoreExportsTest, TakeSoManyThreads) {
  const auto m = laplacian<double>(15, 3);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  ASSERT_EQ(solver.phase(11, m), 0);
  int64_t* const words = record(solver);
  const auto factorize = [&](int64_t threads) {
    EXPECT_EQ(cholesky.factorize(words, m, nullptr, 0, threads).error, 0);
  };
  EXPECT_TRUE(is_shared("dgemm", [&] { factorize(2); }));
  EXPECT_TRUE(is_shared("dgemv", [&] { solve(words, b, 2); }));
  reset_kernel_calls();
  factorize(1);
  solve(words, b, 1);
  // In this mode the kernels run on one thread even though the factorization may take two.
  words[46] = 2;
  factorize(2);
  EXPECT_EQ(kernel_calls("dgemm").threads, 1);
  EXPECT_EQ(kernel_calls("dgemv").threads, 1);
  EXPECT_EQ(dod_serv_get_max_threads(), 3);
}

}  // namespace
