// Every pair of a factorization and a solve by panels solves its system.
#include <dod/core/serv.h>
#include <dod/cpds_panels.h>

#include "tests/cpds/solver.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/arguments.hpp"
#include "tests/roz/hard_matrices.hpp"

namespace {

using namespace test;

// All functions for one type of elements and integers.
template <class T, class I>
struct Exports;
// Each use ties one pair of element and integer types to its functions: p is pasted into their
// names and kind ends them. each_pair hands over a factorization together with the solves for one
// and for several vectors that read its factor, so vbsr solves go only with the vbsr
// factorization. The function pointers can differ in type, so pair has to be generic.
#define EXPORTS(p, I, Context_, kind, T, R)                                         \
  template <>                                                                       \
  struct Exports<T, I> {                                                            \
    using Context = Context_;                                                       \
    static constexpr auto* to_factor = dod_cpds_##p##fwd_perm_sol_##kind;           \
    static constexpr auto* back = dod_cpds_##p##bwd_perm_sol_##kind;                \
    template <class Pair>                                                           \
    static void each_pair(const Pair& pair) {                                       \
      pair(dod_roz_##p##blkl_czazive_##kind, dod_roz_##p##slv_omp_##kind,           \
           dod_roz_##p##slv_omp_nrhs_##kind);                                       \
      pair(dod_roz_##p##blkl_czazive_vbsr_##kind, dod_roz_##p##slv_omp_vbsr_##kind, \
           dod_roz_##p##slv_omp_nrhs_vbsr_##kind);                                  \
    }                                                                               \
  };
DOD_ROZ_FOR_EACH(EXPORTS)

// What a factorization gives.
template <class I>
struct Result {
  std::vector<I> row_pivots, column_pivots;
  // The error starts at -77, which no check below accepts, so a factorization that doesn't write
  // it can't pass for a success. For the same reason positive starts at -1 and not at the 0 that
  // processes other than 0 must report.
  I replaced = -1, positive = -1, negative = -1, error = -77;

  // Runs the factorization on the context in handle[1], which an earlier phase of the solver must
  // have made. Each pair is the number of an argument and its address; mnum, the last, chooses
  // which factor is written.
  template <class T, class Factorize>
  Result(Solver<T, I>& solver, Factorize* factorize, const SparseMatrix<T, I>& m, I one_by_one = 0)
      : row_pivots(m.n, -1), column_pivots(m.n, -1) {
    // Values go in and pivots come out on process 0 alone. The others pass null, and their pivot
    // vectors keep the -1 they start with.
    const bool first = process() == 0;
    const I quiet = 0;
    call(factorize, {{1, solver.handle[1]},
                     {4, first ? m.a.data() : nullptr},
                     {22, first ? row_pivots.data() : nullptr},
                     {30, &quiet},
                     {31, &error},
                     {37, first ? column_pivots.data() : nullptr},
                     {38, &replaced},
                     {41, &one_by_one},
                     {43, &negative},
                     {44, &positive},
                     {56, &solver.mnum}});
  }
};

class DistributedPanelsTest : public TeamTest<2> {};

TEST_F(DistributedPanelsTest, SolveWithEveryPair) {
  const auto check = []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    using Functions = Exports<T, I>;
    const auto given = random_vector<T>(3 * m.n);
    // Other values than the analysis has seen.
    auto other = m;
    // The factor 3 is positive, so the pivots keep their signs, while a solve with the old values
    // would give a solution three times too large.
    for (T& value : other.a) value *= Real<T>(3);
    Functions::each_pair([&](auto* factorize, auto* solve_one, auto* solve) {
      SCOPED_TRACE(testing::Message() << "type " << mtype << ", " << sizeof(T) << sizeof(I));
      Solver<T, I> solver(mtype);
      // Room for two factors: phase 12 analyses and factorizes m as the first, then mnum = 2 sends
      // the factor by panels to the second place.
      solver.maxfct = 2;
      ASSERT_EQ(solver.phase(12, m), 0);
      solver.mnum = 2;
      const Result<I> result(solver, factorize, other);
      // from_all is collective, so each process has to come here, even one whose factorization
      // failed.
      ASSERT_EQ(from_all(int(result.error)), std::vector<int>(process_count(), 0));
      if (process() != 0) {
        EXPECT_EQ(result.positive, 0);
      } else if (mtype <= 4) {
        // Of the types below, 2, -2 and -4 come here. The two counts must cover all rows, and only
        // the matrices of the negative types have negative pivots.
        EXPECT_EQ(result.positive + result.negative, m.n);
        EXPECT_EQ(result.negative > 0, mtype < 0);
      }
      for (const I transposed : {0, 1, 2}) {
        // The solves number the operations otherwise than vazav[11] does: transposed 1 belongs to
        // setting 2, and 2 to setting 1. The residual is taken for the setting.
        const int setting = transposed == 1 ? 2 : transposed == 2 ? 1 : 0;
        const auto solved = operated(other, setting);
        for (const bool one : {true, false}) {
          for (const bool at_once : {true, false}) {
            const I count = one ? 1 : 3;
            Vector<T> b(given.begin(), given.begin() + count * m.n), x(b.size()), inside = x;
            auto& context = *static_cast<typename Functions::Context*>(solver.handle[1]);
            solver.vazav[11] = I(setting);
            context.nrhs = count;
            context.b = b.data();
            context.x = x.data();
            context.rhs = inside.data();
            // b goes through to_factor into inside, which the solve changes in place and back
            // turns into x. So the order is fixed, and parts 1, 2 and 3 hand on their results in
            // inside.
            ASSERT_EQ(Functions::to_factor(&context), 0);
            for (const I phase : at_once ? std::vector<I>{0} : std::vector<I>{1, 2, 3}) {
              I error = -77, returned;
              std::vector<Argument> arguments = {{1, &context}, {4, &count}};
              // The solve for one vector takes phase, operation and error as arguments 26, 27 and
              // 29, the one for several as 25, 26 and 28. Argument 16 comes before the extra one
              // and doesn't move.
              const int before = one ? 1 : 0;  // there is one argument more
              arguments.insert(arguments.end(), {{16, inside.data()},
                                                 {25 + before, &phase},
                                                 {26 + before, &transposed},
                                                 {28 + before, &error}});
              returned = one ? call(solve_one, arguments) : call(solve, arguments);
              EXPECT_EQ(error, 0);
              EXPECT_EQ(returned, 0);
            }
            ASSERT_EQ(Functions::back(&context), 0);
            // Only process 0 has the solution. Three vectors of 150 rows start at 0, 150 and 300.
            for (int64_t at = 0; at < int64_t(x.size()) && process() == 0; at += m.n) {
              EXPECT_LE(solved.residual(&x[at], &b[at]), 100) << "transposed " << transposed;
            }
          }
        }
      }
      // The first factor is still there.
      solver.mnum = 1;
      // The loops end with transposed 2, which left setting 1 here.
      solver.vazav[11] = 0;
      expect_solution(solver, 33, m, 1);
    });
  };
  const auto of_precision = [&]<class R, class I>(R, I) {
    using C = std::complex<R>;
    check(2, laplacian<R, I>(9, 3));
    check(-2, dominant<R, I>(150, SparseMatrix<R, I>::kSymmetric, 3));
    check(11, dominant<R, I>(150, SparseMatrix<R, I>::kWhole));
    check(-4, dominant<C, I>(150, SparseMatrix<C, I>::kHermitian, 3));
    check(6, dominant<C, I>(150, SparseMatrix<C, I>::kSymmetric));
    check(13, dominant<C, I>(150, SparseMatrix<C, I>::kWhole));
  };
  of_precision(double(), int64_t());
  of_precision(float(), int64_t());
  of_precision(double(), int32_t());
  of_precision(float(), int32_t());
}

// Wherever the bad pivot is, only some processes meet it.
TEST_F(DistributedPanelsTest, NameTheRowThatIsNotDefinite) {
  const auto m = laplacian<double>(16, 3);
  Solver<double> solver;
  ASSERT_EQ(solver.phase(11, m), 0);
  for (const int64_t row : {int64_t(0), m.n / 3, m.n / 2, m.n - 1}) {
    auto bad = m;
    // ia counts from 1, and a row of the upper triangle begins with its diagonal, which becomes
    // negative here. The error counts rows from 1 too: for row 0 it is 1, also on processes that
    // didn't meet the pivot.
    bad.a[bad.ia[row] - 1] = -1;
    const Result<int64_t> result(solver, dod_roz_blkl_czazive_real, bad);
    EXPECT_EQ(from_all(int(result.error)), std::vector<int>(process_count(), int(row + 1)));
  }
  // maxfct wasn't raised here, so a second factor has no place.
  solver.mnum = 2;
  EXPECT_EQ(Result<int64_t>(solver, dod_roz_blkl_czazive_real, m).error, -2);
}

// Rows without a diagonal are exchanged with others or, one by one, replaced.
TEST_F(DistributedPanelsTest, TellPivots) {
  const auto check = []<class T>(int mtype, const SparseMatrix<T>& m, auto* factorize) {
    Solver<T> solver(mtype);
    solver.vazav[12] = -1;
    ASSERT_EQ(solver.phase(11, m), 0);
    const Result<int64_t> result(solver, factorize, m);
    EXPECT_EQ(result.error, 0);
    if (process() != 0) return;
    EXPECT_EQ(std::count(result.row_pivots.begin(), result.row_pivots.end(), 0), 0);
    // A vector that was never written holds -1 throughout: it passes the line before and fails
    // here.
    EXPECT_GT(*std::max_element(result.row_pivots.begin(), result.row_pivots.end()), 1);
    // Each supernode's columns count from 1.
    for (int64_t k = 0; k < m.n && mtype == 11; ++k) {
      const int64_t column = result.column_pivots[k];
      EXPECT_TRUE(column == 1 || (k > 0 && column == result.column_pivots[k - 1] + 1)) << k;
    }
  };
  HardMatrix dense{300};
  std::mt19937_64 random(1);
  // The zeros on the diagonal are entries too, so an elimination that neither exchanges nor
  // replaces pivots would divide by 0 at once. The fixed seed gives each process the same matrix.
  for (int64_t i = 0; i < dense.n; ++i) {
    for (int64_t j = i; j < dense.n; ++j)
      dense.add(i, j, i == j ? 0 : random_value<double>(random));
  }
  check(-2, matrix_of<double>(dense, -2), dod_roz_blkl_czazive_real);
  check(11, matrix_of<double>(dense, 11), dod_roz_blkl_czazive_vbsr_real);
}

// Global because the callback is a plain function pointer, whose lambda can't capture. Each call
// replaces the text, so the last stage told remains.
std::string stage;

TEST_F(DistributedPanelsTest, TellTheProgressCallbackTheirStage) {
  const auto m = laplacian<double>(16, 3);
  Solver<double> solver;
  ASSERT_EQ(solver.phase(11, m), 0);
  dod_serv_set_progress([](const int64_t*, const int64_t*, const char* text, int32_t length) {
    stage.assign(text, length);
    return 0;
  });
  EXPECT_EQ(Result<int64_t>(solver, dod_roz_blkl_czazive_real, m).error, 0);
  // Taken away again, or later tests in this program would still call it.
  dod_serv_set_progress(nullptr);
  const char expected[] = "Zazive for Clusters: factorization phase";
  // With the zero at its end.
  if (process() == 0) EXPECT_EQ(stage, std::string(expected, sizeof expected));
}

}  // namespace
