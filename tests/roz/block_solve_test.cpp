// The solve with factors given by their arrays: small residuals for every kind, layout and
// operation, also with its steps apart, and the same bits for any number of threads.
#include <cstring>

#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/factorization.hpp"

namespace {

using namespace test;

template <class T, class I>
struct Exports;
#define EXPORTS(p, I, Context, kind, T, R)                            \
  template <>                                                         \
  struct Exports<T, I> {                                              \
    static constexpr auto* same_size = dod_roz_##p##blkslv_ll_##kind; \
    static constexpr auto* vary = dod_roz_##p##blkslv_ll_vbsr_##kind; \
  };
DOD_ROZ_FOR_EACH(EXPORTS)

enum Operation { kPlain, kTransposed, kConjugated };
enum Phase { kAll, kForward, kDiagonal, kBackward };

// One call of the solve.
template <class T, class I>
struct Solution {
  FactorArrays<T, I>& f;
  Method method;
  Operation operation = kPlain;
  int threads = 8;
  I first = 1, last = I(f.structure.nsuper), range_mode = 0;

  I run(std::vector<T>& x, Phase part = kAll, I forward_with_d = 0) const {
    const auto view = f.view();
    const I bs = I(f.bs), n = I(f.blocks), nthreads = threads, nrhs = I(x.size() / f.order);
    const I ldw = n, nsuper = I(view.nsuper), diagpiv = method != Method::kBunchKaufman;
    const I control[] = {0, range_mode}, unsym = method == Method::kLu;
    const I ftype = method == Method::kDiagonalPivots || method == Method::kBunchKaufman ? 2 : 0;
    const I symm = f.options.shape == Shape::kHermitian ? -1 : 1, phase = part, trans = operation;
    I status = -7;
    const auto call = [&](auto* routine, auto... more) {
      return routine(&bs, &n, &nthreads, &nrhs, &ldw, &nsuper, &first, &last, view.xsuper,
                     view.xlindx, view.lindx, view.xlnz, view.lnz, view.xunz, view.unz, view.ipiv,
                     view.jpiv, x.data(), &diagpiv, control, &ftype, &unsym, &symm, &phase, &trans,
                     &forward_with_d, &status, more...);
    };
    const I result = f.options.layout == Layout::kVariable
                         ? call(Exports<T, I>::vary, view.xlnzv, view.lindx_off, view.xblk)
                         : call(Exports<T, I>::same_size);
    EXPECT_EQ(result, status);
    return result;
  }
};

// The largest |op(A) x - b| in units of the rounding of the largest sum that it comes from.
template <class T, class I>
double residual(const FactorArrays<T, I>& f, Operation operation, const std::vector<T>& x,
                const std::vector<T>& b) {
  const int64_t n = f.order;
  double worst = 0, largest = 0;
  for (size_t column = 0; column < x.size(); column += n) {
    for (int64_t i = 0; i < n; ++i) {
      Wide<T> sum = -Wide<T>(b[column + i]);
      double size = double(std::abs(b[column + i]));
      for (int64_t j = 0; j < n; ++j) {
        const T a = operation == kPlain ? f.dense[i + j * n]
                                        : conj_if(operation == kConjugated, f.dense[j + i * n]);
        if (a == T(0)) continue;
        sum = multiply_add(sum, Wide<T>(a), Wide<T>(x[column + j]));
        size += double(std::abs(a)) * double(std::abs(x[column + j]));
      }
      const double error = double(std::abs(sum));
      worst = error <= worst ? worst : error;
      largest = std::max(largest, size);
    }
  }
  return worst / (largest * std::numeric_limits<Real<T>>::epsilon());
}

// Many small groups of rows that hang on the last rows, which are dense: trees for each thread, and
// supernodes that all of them share.
SparseMatrix<double> arrow() {
  constexpr int64_t kGroups = 100, kGroup = 3, kTail = 400, kStart = kGroups * kGroup;
  SparseMatrix<double> m;
  m.shape = m.kSymmetric;
  m.n = kStart + kTail;
  for (int64_t i = 0; i < m.n; ++i) {
    m.ia.push_back(int64_t(m.ja.size()) + 1);
    for (int64_t j = i; j < m.n; ++j) {
      const bool near = i >= kStart || j / kGroup == i / kGroup;
      if (near || (j >= kStart && (j - i / kGroup) % 97 == 0)) m.ja.push_back(j + 1);
    }
  }
  m.ia.push_back(int64_t(m.ja.size()) + 1);
  return m;
}

template <class Types>
class BlockSolveTest : public ThreadedTest {};
TYPED_TEST_SUITE(BlockSolveTest, Pairs);

TYPED_TEST(BlockSolveTest, SolvesWithEveryFactorInOneCallAndInSteps) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  struct Case {
    Method method;
    Shape shape;
    double dominance;
    bool dense = false;  // one supernode, where pivots can be chosen among all rows
  };
  const Shape one = is_complex<T> ? Shape::kHermitian : Shape::kSymmetric;
  for (const Layout layout : {Layout::kScalar, Layout::kFixed, Layout::kVariable}) {
    for (const Case& c : {Case{Method::kCholesky, one, 2},
                          {Method::kDiagonalPivots, Shape::kSymmetric, -1.2},
                          {Method::kDiagonalPivots, Shape::kHermitian, -1.2},
                          {Method::kBunchKaufman, Shape::kSymmetric, 0, true},
                          {Method::kBunchKaufman, Shape::kHermitian, 0, true},
                          {Method::kBunchKaufman, Shape::kHermitian, -1.2},
                          {Method::kLu, Shape::kUnsymmetric, 0, true},
                          {Method::kLu, Shape::kUnsymmetric, -1.2}}) {
      FactorArrays<T, I> f(c.dense ? full(31) : laplacian<double>(9, 2),
                           {c.shape, layout, c.dominance});
      ASSERT_EQ((Factorization<T, I>{f, c.method}.run()), 0);
      const auto l = f.lnz, u = f.unz;
      for (const Operation operation : {kPlain, kTransposed, kConjugated}) {
        for (const int64_t count : {1, 7}) {
          // Two threads: on a busy machine, larger teams wait long for each other in so many calls.
          const Solution<T, I> solution{f, c.method, operation, 2};
          const auto b = random_vector<T>(f.order * count);
          auto x = b, in_steps = b;
          ASSERT_EQ(solution.run(x), 0);
          EXPECT_LT(residual(f, operation, x, b), 100)
              << "method " << int(c.method) << " shape " << int(c.shape) << " layout "
              << int(layout) << " operation " << operation << " columns " << count;
          for (const Phase phase : {kForward, kDiagonal, kBackward}) {
            ASSERT_EQ(solution.run(in_steps, phase), 0);
          }
          EXPECT_TRUE(x == in_steps);
          in_steps = b;
          solution.run(in_steps, kForward, 1);
          solution.run(in_steps, kBackward);
          EXPECT_TRUE(x == in_steps);
        }
      }
      // Others may solve with the same factor at the same time.
      EXPECT_EQ(std::memcmp(l.data(), f.lnz.data(), l.size() * sizeof(T)), 0);
      EXPECT_EQ(std::memcmp(u.data(), f.unz.data(), u.size() * sizeof(T)), 0);
    }
  }
}

using SolveRoadTest = ThreadedTest;

constexpr Method kMethods[] = {Method::kCholesky, Method::kDiagonalPivots, Method::kBunchKaufman,
                               Method::kLu};

TEST_F(SolveRoadTest, HasTheSameBitsForAnyNumberOfThreads) {
  using T = dod_complex_double;
  for (const Method method : kMethods) {
    const Shape shape = method == Method::kLu ? Shape::kUnsymmetric : Shape::kHermitian;
    FactorArrays<T, int64_t> f(arrow(),
                               {shape, Layout::kScalar, method == Method::kCholesky ? 2.0 : -1.2});
    ASSERT_EQ((Factorization<T, int64_t>{f, method}.run()), 0);
    for (const int64_t count : {1, 70}) {
      Solution<T, int64_t> solution{f, method, kTransposed, 1};
      const auto b = random_vector<T>(f.order * count);
      auto expected = b;
      ASSERT_EQ(solution.run(expected), 0);
      EXPECT_LT(residual(f, kTransposed, expected, b), 100);
      for (const int threads : {2, 3, 8}) {
        solution.threads = threads;
        auto x = b;
        ASSERT_EQ(solution.run(x), 0);
        EXPECT_TRUE(x == expected) << "method " << int(method) << " threads " << threads;
      }
      auto x = b;
#pragma omp parallel num_threads(2)
#pragma omp single
      solution.run(x);
      EXPECT_TRUE(x == expected);
    }
  }
}

TEST_F(SolveRoadTest, SharesOneRightHandSide) {
  FactorArrays<double, int64_t> f(arrow(), {Shape::kSymmetric, Layout::kScalar, 2});
  ASSERT_EQ((Factorization<double, int64_t>{f, Method::kCholesky}.run()), 0);
  const Solution<double, int64_t> solution{f, Method::kCholesky};
  for (const Phase phase : {kForward, kBackward}) {
    auto x = random_vector<double>(f.order);
    EXPECT_TRUE(is_shared("dgemv", [&] { solution.run(x, phase); })) << phase;
  }
}

TEST_F(SolveRoadTest, KeepsTheOrderOfRowsBetweenSteps) {
  // D = (1, 4), whose larger pivot comes first.
  for (const Method method : {Method::kDiagonalPivots, Method::kBunchKaufman}) {
    FactorArrays<double, int64_t> f(full(2), {});
    f.a = {1, 0, 4};
    ASSERT_EQ((Factorization<double, int64_t>{f, method}.run()), 0);
    std::vector<double> x = {8, 8, 12, 12};
    const Solution<double, int64_t> solution{f, method};
    solution.run(x, kDiagonal);
    EXPECT_EQ(x, (std::vector<double>{8, 2, 12, 3})) << int(method);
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
  const int64_t first = f.structure.nsuper / 2, row = f.structure.xsuper[first] - 1;
  auto b = random_vector<double>(f.order * 2);
  for (int64_t i = 0; i < row; ++i) b[i] = b[f.order + i] = 0;
  auto whole = b;
  Solution<double, int64_t> solution{f, method};
  solution.run(whole);
  solution.first = first + 1;
  auto x = b;
  solution.range_mode = 2;
  solution.run(x);
  EXPECT_LT(residual(f, kPlain, x, b), 100);
  for (const int64_t mode : {0, 3}) {
    x = b;
    solution.range_mode = mode;
    solution.run(x);
    for (int64_t i = row; i < f.order; ++i) {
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
  for (int n = 1;; ++n) {
    auto x = b;
    const FailingAllocation failing(n);
    const int64_t status = Solution<double, int64_t>{f, Method::kCholesky}.run(x);
    if (!failing.failed()) break;
    EXPECT_EQ(status, 2);
    EXPECT_EQ(x, b);
    ++refused;
  }
  EXPECT_GT(refused, 0);
}

}  // namespace
