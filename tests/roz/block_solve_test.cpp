// The solve with factors given by their arrays: small residuals for every kind, layout and
// operation, also with its steps apart, and the same bits for any number of threads.
#include <cstring>

#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/solution.hpp"

namespace {

using namespace test;

// Many small groups of rows that hang on the last rows, which are dense: trees for each thread, and
// supernodes that all of them share.
SparseMatrix<double> arrow(int64_t tail = 400) {
  // The tail starts at row 300, so the default makes a matrix of 700 rows.
  constexpr int64_t kGroups = 100, kGroup = 3, kStart = kGroups * kGroup;
  SparseMatrix<double> m;
  m.shape = m.kSymmetric;
  m.n = kStart + tail;
  for (int64_t i = 0; i < m.n; ++i) {
    m.ia.push_back(int64_t(m.ja.size()) + 1);
    for (int64_t j = i; j < m.n; ++j) {
      // Two rows are near if the division by 3 gives the same group; rows of the tail are near to
      // all that follow them.
      const bool near = i >= kStart || j / kGroup == i / kGroup;
      // The column depends on the group and not on the row, so its three rows have the same
      // pattern. Group 5 gets 393, 490, 587 and 684 with a tail of 400. With a tail of 20, only
      // the groups 9 to 28 reach it, each with one column.
      if (near || (j >= kStart && (j - i / kGroup) % 97 == 0)) m.ja.push_back(j + 1);
    }
  }
  m.ia.push_back(int64_t(m.ja.size()) + 1);
  return m;
}

template <class Types>
class BlockSolveTest : public ThreadedTest {};
TYPED_TEST_SUITE(BlockSolveTest, Pairs);

// The solution of one call is the reference for all other ways to the same result, and each has to
// match it exactly, not just closely.
TYPED_TEST(BlockSolveTest, SolvesWithEveryFactorInOneCallAndInSteps) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  each_solve<T, I>([](auto& f, Method method, Operation operation, int64_t count) {
    // Kept to show at the end that solving has changed nothing in the factor.
    const auto l = f.lnz, u = f.unz;
    // Two threads: on a busy machine, larger teams wait long for each other in so many calls.
    Solution<T, I> solution{f, method, operation, 2};
    const auto b = random_vector<T>(f.order * count);
    auto x = b, in_steps = b;
    ASSERT_EQ(solution.run(x), 0);
    EXPECT_LT(residual(f, operation, x, b), 100);
    // From here on one thread repeats what two have done, so the comparisons below cover the
    // number of threads too.
    solution.threads = 1;
    for (const Phase phase : {kForward, kDiagonal, kBackward}) {
      ASSERT_EQ(solution.run(in_steps, phase), 0);
    }
    EXPECT_TRUE(x == in_steps);
    in_steps = b;
    // With 1 as the last argument the forward step does the diagonal as well. That is why no
    // diagonal step follows before the backward one.
    solution.run(in_steps, kForward, 1);
    solution.run(in_steps, kBackward);
    EXPECT_TRUE(x == in_steps);
    // The scheduled path is tried for a single right-hand side only.
    if (count == 1) {
      solution.scheduled = true;
      // Both vectors start again from b, since a solve overwrites its argument.
      auto again = in_steps = b;
      ASSERT_EQ(solution.run(again), 0);
      EXPECT_TRUE(x == again);
      for (const Phase phase : {kForward, kDiagonal, kBackward}) solution.run(in_steps, phase);
      EXPECT_TRUE(x == in_steps);
    }
    // Others may solve with the same factor at the same time.
    EXPECT_EQ(std::memcmp(l.data(), f.lnz.data(), l.size() * sizeof(T)), 0);
    EXPECT_EQ(std::memcmp(u.data(), f.unz.data(), u.size() * sizeof(T)), 0);
  });
}

TYPED_TEST(BlockSolveTest, SolvesWhereListsOfRowsDontNest) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  each_solve<T, I>([](auto& f, Method method, Operation operation, int64_t count) {
    // f comes by reference, so the change stays for later calls that get the same factor. The
    // condition keeps it from being made again for each operation and count.
    if (operation == kPlain && count == 1) {
      f.forget_rows(method == Method::kDiagonalPivots || method == Method::kBunchKaufman);
    }
    const auto b = random_vector<T>(f.order * count);
    // The lists of rows are followed both by one thread alone and by several that have to wait for
    // each other.
    for (const int threads : {1, 3}) {
      auto x = b;
      ASSERT_EQ((Solution<T, I>{f, method, operation, threads}.run(x)), 0);
      EXPECT_LT(residual(f, operation, x, b), 100);
    }
  });
}

TYPED_TEST(BlockSolveTest, SkipsSupernodesWithoutColumns) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  for (const Layout layout : {Layout::kScalar, Layout::kFixed, Layout::kVariable}) {
    for (const Method method : {Method::kCholesky, Method::kBunchKaufman, Method::kLu}) {
      // With this short tail most groups have no connection to it, so there are many separate
      // trees between which empty supernodes can lie.
      FactorArrays<T, I> f(arrow(20),
                           {method == Method::kLu ? Shape::kUnsymmetric : Shape::kHermitian, layout,
                            method == Method::kCholesky ? 2.0 : -1.2});
      // This has to come before the factorization, which must get over supernodes without columns
      // just as the solve does.
      f.insert_empty_supernodes();
      for (const int threads : {1, 3}) {
        SCOPED_TRACE(testing::Message() << "method " << int(method) << " layout " << int(layout)
                                        << " threads " << threads);
        ASSERT_EQ((Factorization<T, I>{f, method, threads}.run()), 0);
        // Two right-hand sides, so that the step from one to the next is used as well.
        const auto b = random_vector<T>(f.order * 2);
        for (const Operation operation : {kPlain, kTransposed}) {
          auto x = b;
          ASSERT_EQ((Solution<T, I>{f, method, operation, threads}.run(x)), 0);
          EXPECT_LT(residual(f, operation, x, b), 100);
        }
      }
    }
  }
}

using SolveRoadTest = ThreadedTest;

constexpr Method kMethods[] = {Method::kCholesky, Method::kDiagonalPivots, Method::kBunchKaufman,
                               Method::kLu};

// Threads share a small factor's right-hand sides, and a large factor.
TEST_F(SolveRoadTest, HasTheSameBitsForAnyNumberOfThreads) {
  using T = dod_complex_double;
  // A failed ASSERT leaves only this lambda; the calls for the other methods still run.
  const auto check = [](Method method, int64_t tail, std::initializer_list<int64_t> counts) {
    const Shape shape = method == Method::kLu ? Shape::kUnsymmetric : Shape::kHermitian;
    FactorArrays<T, int64_t> f(arrow(tail),
                               {shape, Layout::kScalar, method == Method::kCholesky ? 2.0 : -1.2});
    ASSERT_EQ((Factorization<T, int64_t>{f, method}.run()), 0);
    for (const int64_t count : counts) {
      // One thread gives the reference, and its residual is checked, as equal bits alone would
      // also accept results that are all wrong.
      Solution<T, int64_t> solution{f, method, kTransposed, 1};
      const auto b = random_vector<T>(f.order * count);
      auto expected = b;
      ASSERT_EQ(solution.run(expected), 0);
      EXPECT_LT(residual(f, kTransposed, expected, b), 100);
      for (const int threads : {2, 3, 8, 48}) {
        solution.threads = threads;
        // Scheduling is for one right-hand side only. Three threads go without it even then, so
        // both paths are compared with the same reference.
        solution.scheduled = count == 1 && threads != 3;
        auto x = b;
        ASSERT_EQ(solution.run(x), 0);
        EXPECT_TRUE(x == expected) << "method " << int(method) << " threads " << threads;
      }
      auto x = b;
#pragma omp parallel num_threads(2)
#pragma omp single
      // The call comes from within a team, with 48 threads still requested and scheduling on for a
      // single side.
      solution.run(x);
      EXPECT_TRUE(x == expected);
    }
  };
  // These factors have 700 rows; one side leaves only the factor to share, 70 sides can be shared
  // out themselves.
  for (const Method method : kMethods) check(method, 400, {1, 70});
  // With 1100 rows and an unsymmetric factor, there is enough work to share the factor even with
  // many sides.
  check(Method::kLu, 800, {70});
}

TEST_F(SolveRoadTest, SharesOneRightHandSide) {
  FactorArrays<double, int64_t> f(arrow(), {Shape::kSymmetric, Layout::kScalar, 2});
  ASSERT_EQ((Factorization<double, int64_t>{f, Method::kCholesky}.run()), 0);
  const Solution<double, int64_t> solution{f, Method::kCholesky};
  // Cholesky has no D, so these two steps are the whole solve. Each must spread its products over
  // threads by itself.
  for (const Phase phase : {kForward, kBackward}) {
    auto x = random_vector<double>(f.order);
    EXPECT_TRUE(is_shared("dgemv", [&] { solution.run(x, phase); })) << phase;
  }
}

TEST_F(SolveRoadTest, KeepsTheOrderOfRowsBetweenSteps) {
  // D = (1, 4), whose larger pivot comes first.
  for (const Method method : {Method::kDiagonalPivots, Method::kBunchKaufman}) {
    FactorArrays<double, int64_t> f(full(2), {});
    // The upper triangle by rows: 1 and 0 in the first, 4 in the second. It must be set before the
    // factorization reads it.
    f.a = {1, 0, 4};
    ASSERT_EQ((Factorization<double, int64_t>{f, method}.run()), 0);
    // Two right-hand sides one after the other, (8, 8) and (12, 12). Dividing by D gives (8, 2)
    // and (12, 3).
    std::vector<double> x = {8, 8, 12, 12};
    const Solution<double, int64_t> solution{f, method};
    solution.run(x, kDiagonal);
    // If the step left its result in the order of the pivots, the larger one first, 2 would come
    // before 8.
    EXPECT_EQ(x, (std::vector<double>{8, 2, 12, 3})) << int(method);
    // With a zero beside the diagonal, L is the identity, so both steps may change nothing, not
    // even the order of rows.
    solution.run(x, kForward);
    solution.run(x, kBackward);
    EXPECT_EQ(x, (std::vector<double>{8, 2, 12, 3})) << int(method);
  }
}

TEST_F(SolveRoadTest, RunsOnSomeSupernodes) {
  // With zeros in the first rows, the forward step can begin later; and the last rows of the
  // solution don't need the first ones.
  FactorArrays<double, int64_t> f(arrow(), {Shape::kSymmetric, Layout::kScalar, -1.2});
  const Method method = Method::kDiagonalPivots;
  ASSERT_EQ((Factorization<double, int64_t>{f, method}.run()), 0);
  // xsuper counts from one and row from zero: it is the first row of the supernode where the
  // shortened runs begin.
  const int64_t first = f.structure.nsuper / 2, row = f.structure.xsuper[first] - 1;
  auto b = random_vector<double>(f.order * 2);
  // Only with zeros before that row does the forward step have nothing to do there. Both
  // right-hand sides need them.
  for (int64_t i = 0; i < row; ++i) b[i] = b[f.order + i] = 0;
  auto whole = b;
  Solution<double, int64_t> solution{f, method};
  // The reference comes from a run before first is set, over all supernodes.
  solution.run(whole);
  // Here supernodes count from one.
  solution.first = first + 1;
  auto x = b;
  // In this mode the whole solution must come out, so the backward step still has to go through
  // the first supernodes.
  solution.range_mode = 2;
  solution.run(x);
  EXPECT_LT(residual(f, kPlain, x, b), 100);
  // These modes only promise the rows from the given supernode on. What is left in the earlier
  // rows isn't looked at.
  for (const int64_t mode : {0, 3}) {
    x = b;
    solution.range_mode = mode;
    solution.run(x);
    for (int64_t i = row; i < f.order; ++i) {
      // These rows go through the same operations as in the full run, so they can be compared
      // exactly.
      ASSERT_EQ(x[i], whole[i]) << i;
      ASSERT_EQ(x[f.order + i], whole[f.order + i]) << i;
    }
  }
}

TEST_F(SolveRoadTest, LeavesTheRightHandSideWhenMemoryIsShort) {
  FactorArrays<double, int64_t> f(laplacian<double>(9, 2), {});
  ASSERT_EQ((Factorization<double, int64_t>{f, Method::kCholesky}.run()), 0);
  const auto b = random_vector<double>(f.order);
  int refused = 0;
  // Each round lets a later allocation fail, until n is larger than the number that a solve makes.
  // Every point where memory can run out is passed that way.
  for (int n = 1;; ++n) {
    auto x = b;
    const FailingAllocation failing(n);
    const int64_t status = Solution<double, int64_t>{f, Method::kCholesky}.run(x);
    // Nothing has failed in this round, so the solve had all its memory and there are no further
    // cases.
    if (!failing.failed()) break;
    EXPECT_EQ(status, 2);
    // The caller can try again with the same vector only if no step has begun to overwrite it.
    EXPECT_EQ(x, b);
    ++refused;
  }
  // Without this the test would also pass if the very first round ended the loop.
  EXPECT_GT(refused, 0);
}

}  // namespace
