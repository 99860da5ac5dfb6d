// Solves from the caller's right-hand sides to his solution with a factor given by its arrays, and
// how vectors go to the factor's order of rows and back.
#include <dod/roz_dispatch.h>

#include <array>

#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/solution.hpp"

namespace {

using namespace test;

// Runs the exported solve, and the exported moves of vectors, on data whose right answer can be
// checked here. Request turns the arrays of a factor into the arguments of one call: outside()
// makes the caller's right-hand sides from values in the factor's order, run() solves, and
// inside() brings the solution back, so that residual() sees both in the factor's order. A Request
// keeps its params and controls from one run to the next, so a test that changes the stage or the
// scatter mode must set it back before a run that needs the old one. The tests of vectors alone
// call gather and scatter directly, with small tables of results and one long permutation.
template <class R, class I>
struct Dispatcher;
// Specialised by real type and integer alone: real and complex elements share one entry, and
// params.real_flag tells them apart.
#define DISPATCHER(p, I, R)                                        \
  template <>                                                      \
  struct Dispatcher<R, I> {                                        \
    static constexpr auto* solve = dod_roz_##p##sssslv_thr_zazive; \
  };
DOD_ROZ_FOR_EACH_PRECISION(DISPATCHER)

int64_t matrix_type(Method method, Shape shape, bool complex) {
  if (method == Method::kLu) return complex ? 13 : 11;
  if (method == Method::kCholesky) return complex ? 4 : 2;
  // Both symmetric methods with pivots come here and get the same type; only pivot_variant in
  // Request separates Bunch-Kaufman from diagonal pivots.
  return !complex ? -2 : shape == Shape::kHermitian ? -4 : 6;
}

// One call with a factor, for a caller who has the blocks of rows in their own order.
template <class T, class I>
struct Request {
  // A reference, so the factor must outlive the request. Requests may share one factor, but each
  // has its own params, controls and flags.
  FactorArrays<T, I>& f;
  bool lu;
  zazive_solve_params params{};
  // All zero at first. The tests set only the last two: 59 chooses which vectors are short, 60
  // says how many blocks of rows count.
  std::vector<int64_t> controls = std::vector<int64_t>(61);
  std::vector<I> block_start{1};  // in the caller's order
  // Both count from 1. row gives the caller's row for each row of the factor; interchanged gives
  // the place that a caller's row moved to.
  std::vector<I> row, interchanged;
  // Empty without scaling, otherwise twice the order: factors of columns first, then those of
  // rows, which only LU fills.
  std::vector<Real<T>> scale;
  // Written by the solve: the first entry tells whether it ran serially on request, the second
  // repeats the mode of short vectors.
  Guarded<I> flags = Guarded<I>(2);

  Request(FactorArrays<T, I>& f, Method method, Operation operation = kPlain)
      : f(f), lu(method == Method::kLu) {
    const bool fixed = f.options.layout == Layout::kFixed;
    params.n = f.blocks;
    params.real_flag = !is_complex<T>;
    params.scatter_mode = 1;
    params.mtype = matrix_type(method, f.options.shape, is_complex<T>);
    params.num_threads = 8;
    params.nsuper = f.structure.nsuper;
    // Neither 0 nor an error that the tests expect, so a solve that forgets to report cannot pass
    // for a success.
    params.solve_status = 5;
    params.solve_error = 5;
    params.pivot_variant = method == Method::kBunchKaufman;
    params.scaling = f.options.scaled;
    params.transpose = operation;
    params.block_size = fixed ? f.bs : 1;
    params.variable_blocks = f.options.layout == Layout::kVariable;

    std::vector<I> size(f.blocks);
    // perm leads from the factor's blocks to the caller's, so sizes are put in his order before
    // they are summed. With sizes 1, 2, 3 and perm 3, 1, 2, his sizes are 2, 3, 1, block_start is
    // 1, 3, 6, 7 and row becomes 6, 1, 2, 3, 4, 5.
    for (int64_t i = 0; i < f.blocks; ++i) size[f.perm[i] - 1] = I(f.size(i));
    for (const I s : size) block_start.push_back(block_start.back() + s);
    for (int64_t i = 0; i < f.blocks; ++i) {
      for (I k = 0; k < I(f.size(i)); ++k) row.push_back(block_start[f.perm[i] - 1] + k);
    }
    // A scaled unsymmetric matrix had each row in the next one's place.
    const int64_t n = f.order;
    // For three rows this is 2, 3, 1. No row stays in its place if there is more than one, so an
    // interchange that is left out or applied backwards changes the result.
    for (int64_t i = 0; i < n; ++i) interchanged.push_back(I((i + 1) % n + 1));
    if (!f.options.scaled) return;
    // For symmetric factors the second half stays NaN, so a solve that used it would spoil its
    // solution.
    scale.assign(2 * n, Real<T>(NAN));
    for (int64_t i = 0; i < f.blocks; ++i) {
      for (int64_t k = f.start(i); k < f.start(i + 1); ++k) {
        scale[row[k] - 1] = f.scale[f.perm[i] - 1];
        // The factor of a row is stored at the place the row was moved to, not where the caller's
        // block order has it. each() looks it up through the same interchange.
        if (lu) scale[n + interchanged[row[k] - 1] - 1] = f.scale[f.blocks + f.perm[i] - 1];
      }
    }
  }

  // Calls entry(place in the factor, place in the caller's vector, its scale).
  template <class Entry>
  void each(bool solution, const Entry& entry) const {
    // Only rows were interchanged, and they index the right-hand sides of a plain solve but the
    // solutions of a transposed one. The other vector belongs to the columns, which have the first
    // half of scale and no interchange.
    const bool of_rows = lu && f.options.scaled && solution == (params.transpose != 0);
    for (int64_t k = 0; k < f.order; ++k) {
      const int64_t to = of_rows ? interchanged[row[k] - 1] - 1 : row[k] - 1;
      // The same index serves both halves of scale; for rows it is moved on by the order.
      entry(k, to, scale.empty() ? Real<T>(1) : scale[(of_rows ? f.order : 0) + to]);
    }
  }
  // Right-hand sides that the factor's triangles see as b, and the other way round for solutions.
  Guarded<T> outside(const Vector<T>& b) const {
    Guarded<T> result(b.size());
    for (size_t column = 0; column < b.size(); column += f.order) {
      each(false, [&](int64_t k, int64_t to, Real<T> factor) {
        // The solve multiplies right-hand sides by their scale, so dividing here makes it start
        // from exactly b, up to rounding.
        result[column + to] = b[column + k] / factor;
      });
    }
    return result;
  }
  Vector<T> inside(const Guarded<T>& x) const {
    Vector<T> result(x.size());
    for (size_t column = 0; column < x.size(); column += f.order) {
      each(true, [&](int64_t k, int64_t to, Real<T> factor) {
        // The scaled system's solution is the caller's divided by the scale of its rows: the solve
        // has multiplied by it on the way out.
        result[column + k] = x[column + to] / factor;
      });
    }
    return result;
  }

  // Solves and returns the status. The solution replaces b, or comes to x.
  int64_t run(Guarded<T>& b, Guarded<T>& x) {
    const auto view = f.view();
    const I count = I(b.size() / f.order);
    // One column of workspace goes with mode 0, where the solution comes to x. Otherwise it has no
    // elements, since the solve is to do without it.
    Guarded<T> work(params.scatter_mode == 0 ? f.order : 0);
    Dispatcher<Real<T>, I>::solve(
        &count, x.data(), b.data(), f.perm.data(), nullptr, view.xsuper, view.xlindx, view.lindx,
        view.xlnz, view.lnz, view.xunz, view.unz, f.snode.data(), view.ipiv, view.jpiv, &params,
        controls.data(), work.data(), interchanged.data(), scale.data(), nullptr, flags.data(),
        f.xlnzv.data(), f.lindx_off.data(), f.xblk.data(), block_start.data());
    return params.solve_error;
  }
  int64_t run(Guarded<T>& b) {
    // x is thrown away, so this form is only of use while scatter_mode is 1 and the solution
    // replaces b.
    Guarded<T> x(b.size());
    return run(b, x);
  }
};

template <class Types>
class DispatchTest : public ThreadedTest {};
TYPED_TEST_SUITE(DispatchTest, Pairs);

TYPED_TEST(DispatchTest, SolvesWithEveryFactorInOneCallAndInSteps) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  each_solve<T, I>([](auto& f, Method method, Operation operation, int64_t count) {
    Request<T, I> request(f, method, operation);
    const auto inside = random_vector<T>(f.order * count);
    const auto b = request.outside(inside);
    // Three copies, since a run may overwrite its right-hand sides and all ways must start from
    // the same values.
    auto in_b = b, in_steps = b, unchanged = b;
    ASSERT_EQ(request.run(in_b), 0);
    EXPECT_LT(residual(f, operation, request.inside(in_b), inside), 100);
    Guarded<T> in_x(b.size());
    request.params.scatter_mode = 0;
    ASSERT_EQ(request.run(unchanged, in_x), 0);
    // Equal to the last bit: where the solution goes must not change how it is computed.
    EXPECT_TRUE(in_x == in_b);
    EXPECT_TRUE(unchanged == b);
    request.params.scatter_mode = 1;
    // The stages hand their intermediate results on in in_steps, so they must run in this order on
    // the same vector, without resetting it. Together they must give the same bits as the single
    // call, which has stage 0.
    for (const int64_t stage : {1, 2, 3}) {
      request.params.stage = stage;
      ASSERT_EQ(request.run(in_steps), 0);
    }
    EXPECT_TRUE(in_steps == in_b);
  });
}

using DispatchRoadTest = ThreadedTest;

struct Factorized {
  Method method;
  FactorOptions options;
};
// Twelve kinds, four for each layout. Cholesky gets a dominant positive diagonal; the others get a
// negative dominance, which makes every third diagonal element negative. Diagonal pivots and LU
// are also scaled.
std::vector<Factorized> some_factors() {
  std::vector<Factorized> all;
  for (const Layout layout : {Layout::kScalar, Layout::kFixed, Layout::kVariable}) {
    all.push_back({Method::kCholesky, {Shape::kSymmetric, layout, 2}});
    all.push_back({Method::kDiagonalPivots, {Shape::kSymmetric, layout, -1.2, false, true}});
    all.push_back({Method::kBunchKaufman, {Shape::kSymmetric, layout, -1.2}});
    all.push_back({Method::kLu, {Shape::kUnsymmetric, layout, -1.2, false, true}});
  }
  return all;
}

TEST_F(DispatchRoadTest, LeavesASchurComplementToTheSecondStep) {
  for (const Factorized& kind : some_factors()) {
    const Method method = kind.method;
    const FactorOptions& options = kind.options;
    FactorArrays<double, int64_t> f(laplacian<double>(9, 2), options);
    ASSERT_EQ((Factorization<double, int64_t>{f, method}.run()), 0);
    const auto inside = random_vector<double>(f.order * 2);
    Request<double, int64_t> request(f, method);
    request.params.trailing_block = 1;
    // xsuper counts from 1, so this covers all blocks from the first of the middle supernode to
    // the end. With 81 blocks and a supernode that starts at 50, it is 32 blocks, 50 to 81.
    request.params.trailing_rows = f.blocks + 1 - f.structure.xsuper[f.structure.nsuper / 2];
    for (const std::vector<int64_t>& stages : {std::vector<int64_t>{0}, {1, 2, 3}}) {
      // Made anew for each way of staging, because the run before left its solution there.
      auto b = request.outside(inside);
      for (const int64_t stage : stages) {
        request.params.stage = stage;
        ASSERT_EQ(request.run(b), 0);
      }
      EXPECT_LT(residual(f, kPlain, request.inside(b), inside), 100)
          << int(method) << " " << int(options.layout) << " " << stages.size();
    }
  }
}

TEST_F(DispatchRoadTest, TakesAndGivesTheLastRowsAlone) {
  for (const Factorized& kind : some_factors()) {
    const Method method = kind.method;
    const FactorOptions& options = kind.options;
    FactorArrays<double, int64_t> f(laplacian<double>(9, 2), options);
    ASSERT_EQ((Factorization<double, int64_t>{f, method}.run()), 0);
    constexpr int64_t kWindow = 20;
    // The window is counted in blocks but the vectors in single rows, so its first row depends on
    // the sizes of the blocks.
    const int64_t first = f.start(f.blocks - kWindow);
    for (const int64_t mode : {1, 2, 3}) {
      // Mode 1 shortens both vectors, mode 2 only the right-hand sides and mode 3 only the
      // solution.
      const bool short_b = mode != 3, short_x = mode != 2;
      auto inside = random_vector<double>(f.order * 2);
      // Rows outside a short right-hand side count as zero, so the reference solve over all rows
      // gets real zeros there.
      for (int64_t i = 0; short_b && i < first; ++i) inside[i] = inside[f.order + i] = 0;
      Request<double, int64_t> request(f, method);
      auto whole = request.outside(inside);
      ASSERT_EQ(request.run(whole), 0);

      // What doesn't count is not a number.
      for (int64_t i = 0; short_b && i < first; ++i) inside[i] = inside[f.order + i] = NAN;
      auto b = request.outside(inside);
      const auto before = b;
      request.controls[59] = mode;
      request.controls[60] = kWindow;
      ASSERT_EQ(request.run(b), 0);
      EXPECT_EQ(request.flags[1], mode);
      request.each(true, [&](int64_t k, int64_t to, double) {
        for (const int64_t i : {to, f.order + to}) {
          // Rows outside a short solution must keep what b held before the call. That can be NaN,
          // which equals nothing, so the check below also accepts NaN on both sides.
          const double expected = !short_x || k >= first ? whole[i] : before[i];
          ASSERT_TRUE(b[i] == expected || (b[i] != b[i] && expected != expected))
              << int(method) << " " << int(options.layout) << " " << mode << " " << k;
        }
      });

      // In steps, whose pivots mix rows of both sides, and also with a Schur complement.
      const int64_t schur = f.blocks + 1 - f.structure.xsuper[f.structure.nsuper / 2];
      for (const int64_t trailing : {int64_t(0), schur}) {
        // The run before overwrote b. The window in controls stays set through all stages.
        b = before;
        request.params.trailing_block = trailing > 0;
        request.params.trailing_rows = trailing;
        for (const int64_t stage : {1, 2, 3}) {
          request.params.stage = stage;
          ASSERT_EQ(request.run(b), 0);
        }
        request.each(true, [&](int64_t k, int64_t to, double) {
          // Between steps the rows before the window may hold intermediate values, so only those
          // of the window are compared.
          if (short_x && k < first) return;
          ASSERT_TRUE(b[to] == whole[to] && b[f.order + to] == whole[f.order + to])
              << int(method) << " " << int(options.layout) << " " << mode << " " << k << " "
              << trailing;
        });
      }
    }
  }
}

TEST_F(DispatchRoadTest, SharesLargeSolvesUnlessToldOtherwise) {
  FactorArrays<double, int64_t> f(laplacian<double>(46, 2), {});
  ASSERT_EQ((Factorization<double, int64_t>{f, Method::kCholesky}.run()), 0);
  const auto inside = random_vector<double>(f.order);
  Request<double, int64_t> request(f, Method::kCholesky);
  const auto b = request.outside(inside);
  auto expected = b;
  EXPECT_TRUE(is_shared("dgemv", [&] { request.run(expected); }));
  EXPECT_LT(residual(f, kPlain, request.inside(expected), inside), 100);

  // Several callers at once, each with a team of many threads or alone in theirs.
  const auto solves = [&](int threads) {
    Request<double, int64_t> again(f, Method::kCholesky);
    again.params.num_threads = threads;
    auto x = b;
    return again.run(x) == 0 && x == expected;
  };
  int right = 0;
#pragma omp parallel num_threads(3) reduction(+ : right)
  // Each of the three threads adds 1 if its own solve was right, and the reduction sums them to 3.
  right += solves(48);
  EXPECT_EQ(right, 3);
  EXPECT_TRUE(solves(48));

  struct Serial {
    int64_t solve, kernels, flag;
  };
  // Any of the three settings must keep dgemv on one thread, but the flag is raised only for
  // serial_solve 1 and for serial_kernels, not for serial_solve 2.
  for (const auto& [solve, kernels, flag] : {Serial{1, 0, 1}, {2, 0, 0}, {0, 1, 1}}) {
    request.params.serial_solve = solve;
    request.params.serial_kernels = kernels;
    auto x = b;
    // Counts from earlier solves, which did use several threads, would otherwise spoil the check.
    reset_kernel_calls();
    request.run(x);
    EXPECT_EQ(kernel_calls("dgemv").threads, 1) << solve << " " << kernels;
    EXPECT_EQ(request.flags[0], flag);
    EXPECT_TRUE(x == expected);
  }
}

TEST_F(DispatchRoadTest, ReportsFailuresAndLeavesTheRightHandSides) {
  FactorArrays<double, int32_t> f(laplacian<double>(9, 2), {Shape::kSymmetric, Layout::kFixed});
  ASSERT_EQ((Factorization<double, int32_t>{f, Method::kCholesky}.run()), 0);
  Request<double, int32_t> request(f, Method::kCholesky);
  const auto b = request.outside(random_vector<double>(f.order));
  auto x = b;
  // The factor is real and positive definite, which is type 2. Type 4 belongs to complex elements,
  // and matrix_type never gives 1 or 0.
  for (const int64_t mtype : {1, 4, 0}) {
    request.params.mtype = mtype;
    // Cleared each time, so that the -1 below comes from this run and not from the last.
    request.params.solve_status = 0;
    EXPECT_EQ(request.run(x), -1) << mtype;
    EXPECT_EQ(request.params.solve_status, -1);
    EXPECT_TRUE(x == b);
  }
  request.params.mtype = 2;
  const int64_t nsuper = std::exchange(request.params.nsuper, -1);
  EXPECT_EQ(request.run(x), -1);
  request.params.nsuper = nsuper;
  // Lets the first allocation fail, then the second, and so on, until a run ends before its n-th
  // one. That run must succeed, and n above 2 proves that at least two different allocations were
  // made to fail.
  for (int n = 1;; ++n) {
    request.params.solve_status = 0;
    const FailingAllocation failing(n);
    const int64_t error = request.run(x);
    if (!failing.failed()) {
      EXPECT_GT(n, 2);
      EXPECT_EQ(error, 0);
      EXPECT_EQ(request.params.solve_status, 0);
      break;
    }
    // Running out of memory gives 1, unlike the -1 of wrong arguments, while solve_status is -1
    // for both.
    EXPECT_EQ(error, 1);
    EXPECT_EQ(request.params.solve_status, -1);
    EXPECT_TRUE(x == b);
  }
  // The last run succeeded, so its solution has replaced the right-hand sides. This also shows
  // that the comparisons above could have failed.
  EXPECT_FALSE(x == b);
}

// ---- Vectors alone

template <class T, class I>
struct VectorExports;
#define VECTOR_EXPORTS(p, I, R, T)                                            \
  template <>                                                                 \
  struct VectorExports<T, I> {                                                \
    static constexpr auto* gather = dod_roz_##p##psol_fwgath_zazive;          \
    static constexpr auto* gather_zel = dod_roz_##p##psol_fwgath_zazive_zel;  \
    static constexpr auto* scatter = dod_roz_##p##psol_bwscat_zazive;         \
    static constexpr auto* scatter_zel = dod_roz_##p##psol_bwscat_zazive_zel; \
  };
DOD_ROZ_FOR_EACH_VECTOR(VECTOR_EXPORTS)

struct Move {
  // of_columns goes to gather as first_half but to scatter as second_half, so the same 1 chooses
  // opposite halves of scale.
  int mtype, scaling, divide, of_columns, first_row;
  std::array<double, 3> expected;
};

// Two columns of (10, 20, 30), of which complex ones also have as imaginary parts the doubles.
template <class T>
Guarded<T> columns_of(const std::array<double, 3>& values) {
  Guarded<T> columns;
  columns.reserve(6);
  for (int j = 0; j < 2; ++j) {
    for (const double value : values) {
      if constexpr (is_complex<T>) {
        // Scales are real and act on both parts alike, so one table of expected values serves real
        // and complex elements.
        columns.push_back({Real<T>(value), Real<T>(2 * value)});
      } else {
        columns.push_back(T(value));
      }
    }
  }
  return columns;
}

TYPED_TEST(DispatchTest, MovesAndScalesVectors) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  using Exports = VectorExports<T, I>;
  const I n = 3, count = 2, cap = 5, perm[] = {2, 3, 1}, perm2[] = {2, 3, 1};
  // The first three belong to columns, the last three to rows, which are also interchanged by
  // perm2.
  const Real<T> scale[] = {2, 4, 5, 1, 10, 100};
  const auto given = columns_of<T>({10, 20, 30});

  // gather sets x[i] from place perm[i], so 10, 20, 30 become 20, 30, 10. Dividing by the first
  // half gives 20/4, 30/5, 10/2. Types 10 and 11 multiply even if divide is set. With the second
  // half, places go through perm2 as well: row 1 takes place perm2[2] = 3, so 30 * 100 = 3000.
  // Rows before first_row keep their 7, and a first_row of 4, behind the last row, moves nothing.
  for (const Move& m : {Move{13, 0, 1, 0, 1, {20, 30, 10}},
                        {-2, 1, 1, 0, 1, {5, 6, 5}},
                        {10, 1, 0, 0, 1, {80, 150, 20}},
                        {11, 1, 1, 1, 1, {80, 150, 20}},
                        {11, 1, 0, 0, 1, {3000, 10, 200}},
                        {2, 0, 0, 0, 3, {7, 7, 10}},
                        {2, 0, 0, 0, 4, {7, 7, 7}}}) {
    for (auto* const gather : {Exports::gather, Exports::gather_zel}) {
      const I threads = 8, mtype = m.mtype, scaling = m.scaling, divide = m.divide;
      const I first_row = m.first_row, first_half = m.of_columns;
      auto x = columns_of<T>({7, 7, 7});
      gather(&threads, &n, &mtype, &count, x.data(), given.data(), perm, perm2, scale, &scaling,
             &divide, &first_row, &first_half);
      EXPECT_EQ(x, columns_of<T>(m.expected)) << m.mtype << " " << m.scaling << " " << m.first_row;
    }
  }

  // What no row comes to stays as it is; in place, that is 20.
  for (const Move& m : {Move{13, 0, 1, 1, 1, {30, 10, 20}},
                        {2, 1, 1, 1, 1, {15, 2.5, 4}},
                        {11, 1, 0, 1, 1, {20, 300, 1000}},
                        {13, 1, 0, 0, 1, {60, 40, 100}},
                        {2, 0, 0, 0, 2, {30, 20, 20}},
                        {2, 0, 0, 0, 4, {10, 20, 30}}}) {
    for (const bool zel : {false, true}) {
      // Mode 0 changes x in place by way of work, mode 1 changes b, and mode 2 leaves both as they
      // are.
      for (const I mode : {0, 1, 2}) {
        const I mtype = m.mtype, scaling = m.scaling, divide = m.divide;
        const I first_row = m.first_row, second_half = m.of_columns;
        I threads = 8;
        auto x = given, b = given;
        Guarded<T> work(mode == 0 ? 3 : 0);
        (zel ? Exports::scatter_zel : Exports::scatter)(
            &mode, &threads, &n, &mtype, &count, x.data(), b.data(), work.data(), perm, scale,
            perm2, &cap, &scaling, &divide, &first_row, &second_half);
        const auto expected = columns_of<T>(m.expected);
        EXPECT_EQ(x, mode == 0 ? expected : given) << m.mtype << " " << m.scaling;
        EXPECT_EQ(b, mode == 1 ? expected : given) << m.mtype << " " << m.scaling;
        // The plain export writes back a smaller number of threads, here 2 for two columns; the
        // other leaves the caller's 8.
        EXPECT_EQ(threads, zel ? 8 : 2);
      }
    }
  }
}

TEST_F(DispatchRoadTest, MovesLongVectorsInPlace) {
  const int64_t n = 200000, count = 3, threads = 8, mtype = 2, one = 1, none = 0;
  std::vector<int64_t> perm(n);
  std::iota(perm.begin(), perm.end(), 1);
  std::shuffle(perm.begin(), perm.end(), std::mt19937_64(1));
  const auto given = random_vector<double>(n * count), scale = random_vector<double>(n, 2);
  Guarded<double> x(n * count), work(n);
  dod_roz_psol_fwgath_zazive(&threads, &n, &mtype, &count, x.data(), given.data(), perm.data(),
                             nullptr, nullptr, &none, &none, &one, &none);
  // i / n * n is where the column of i starts; perm applies within each column.
  for (int64_t i = 0; i < n * count; ++i) {
    ASSERT_EQ(x[i], given[i / n * n + perm[i % n] - 1]) << i;
  }
  // A copy that may be written to, since scatter takes its number of threads by a pointer that is
  // not const.
  int64_t offered = threads;
  dod_roz_psol_bwscat_zazive_zel(&none, &offered, &n, &mtype, &count, x.data(), nullptr,
                                 work.data(), perm.data(), scale.data(), nullptr, &count, &one,
                                 &none, &one, &none);
  // Scattering undoes the gathering, so only the scale of the caller's row remains. One
  // multiplication for each element makes an exact comparison possible.
  for (int64_t i = 0; i < n * count; ++i) ASSERT_EQ(x[i], given[i] * scale[i % n]) << i;
}

}  // namespace
