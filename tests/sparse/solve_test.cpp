// Solves with a handle: for a chosen x and b = op(A) x from the triplets they return x.
#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/sparse.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "core/sparse/relaxation.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/sparse/handle.hpp"
#include "tests/sparse/natural_order.hpp"

static std::atomic<int> relaxed_parts;

void dod::dod_sparse_d_relax_i4(const Slices<double, int32_t>& a, const Range& rows,
                                const bool* singly, const Relaxation<double>& task) {
  ++relaxed_parts;
  static const auto kernel =
      reinterpret_cast<decltype(&dod_sparse_d_relax_i4)>(dlsym(RTLD_NEXT, "dod_sparse_d_relax_i4"));
  kernel(a, rows, singly, task);
}

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto trsv = DOD_SPARSE_ROUTINE(T, I, trsv);
};

template <class I>
struct Analysis {
  static constexpr auto set_sv = DOD_HANDLE_ROUTINE(I, set_sv_hint);
  static constexpr auto one = DOD_HANDLE_ROUTINE(I, optimize_csr_trsv);
  static constexpr auto to_blocks = DOD_HANDLE_ROUTINE(I, convert_bsr);
};

template <class K>
class SparseSolveTest : public testing::Test {};
TYPED_TEST_SUITE(SparseSolveTest, Kinds);

TYPED_TEST(SparseSolveTest, ReturnsWhatTheProductWasMadeOf) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = solvable_triplets<T>(150);
  const auto x = random_vector<T>(150, 3);
  Vector<T> expected = x;
  for (T& element : expected) element *= T(2);
  for (const auto& [format, base, gap] :
       {std::tuple{'r', 0, 0}, {'r', 1, 3}, {'c', 1, 0}, {'c', 0, 2}, {'o', 1, 0}}) {
    const Stored<T, I> a(stored, format, base, gap);
    for (uint32_t type : {kTriangular, kDiagonal, kBlockTriangular, kBlockDiagonal}) {
      for (uint32_t fill : {kLower, kUpper}) {
        for (uint32_t diag : {kStored, kUnit}) {
          for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
            SCOPED_TRACE(testing::Message() << format << ' ' << type << ' ' << fill << ' ' << diag
                                            << ' ' << operation);
            const sparse_descr descr{type, fill, diag};
            const auto op = operand(stored, operation, descr);
            auto y = plain_product(op, 1, T(1), x, T(), x);
            const Vector<T> b(y.begin(), y.end());
            Vector<T> result(150);
            ASSERT_EQ((Routines<T, I>::trsv(operation, T(2), a, descr, b.data(), result.data())),
                      0);
            ASSERT_LT(max_difference(result, expected), 10 * tolerance<T>(150));
          }
        }
      }
    }
  }
}

// Rows that read some of those a while before and after them, so that levels are wide.
template <class T>
Triplets<T> layered(int64_t rows) {
  std::mt19937_64 random(7);
  Triplets<T> made{rows, rows, {}};
  for (int64_t row = 0; row < rows; ++row) {
    made.entries.push_back({row, row, T(4) + random_value<T>(random)});
    for (const int64_t offset : {-1511, -1400, 1400, 1523}) {
      const int64_t column = row + offset;
      if (column < 0 || column >= rows) continue;
      made.entries.push_back({row, column, random_value<T>(random)});
    }
  }
  return made;
}

// Analysed on 8 threads, solved on 8, on 3, on 1 and inside a parallel region.
TYPED_TEST(SparseSolveTest, SolvesOnAnyNumberOfThreadsOnceAnalysed) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  constexpr int64_t kRows = 8000;
  const auto stored = layered<T>(kRows);
  const auto x = random_vector<T>(kRows, 3);
  Vector<T> expected = x;
  for (T& element : expected) element *= T(2);
  dod_serv_set_dynamic(0);
  for (char format : {'r', 'c', 'o'}) {
    for (const sparse_descr& descr : {sparse_descr{kTriangular, kLower, kStored},
                                      {kTriangular, kUpper, kStored},
                                      {kBlockTriangular, kLower, kUnit},
                                      {kHermitian, kUpper, kStored}}) {
      for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
        SCOPED_TRACE(testing::Message() << format << ' ' << descr.type << ' ' << operation);
        const Stored<T, I> a(stored, format, 1);
        dod_serv_set_num_threads(8);
        ASSERT_EQ(Analysis<I>::set_sv(a, operation, descr, 100), 0);
        ASSERT_EQ(ForAll<I>::optimize(a), 0);
        const auto op = operand(stored, operation, {kTriangular, descr.fill, descr.diag});
        const auto product = plain_product(op, 1, T(1), x, T(), x);
        const Vector<T> b(product.begin(), product.end());
        const auto solve = [&] {
          Vector<T> y = b;  // in place
          EXPECT_EQ((Routines<T, I>::trsv(operation, T(2), a, descr, y.data(), y.data())), 0);
          EXPECT_LT(max_difference(y, expected), 100 * tolerance<T>(kRows));
        };
        for (int threads : {8, 3, 1}) {
          dod_serv_set_num_threads(threads);
          solve();
        }
        dod_serv_set_num_threads(8);
#pragma omp parallel num_threads(2)
        solve();
      }
    }
  }
}

// The inverse of such an element is infinite, the quotient is not.
TYPED_TEST(SparseSolveTest, DividesByTinyElementsOnceAnalysed) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  auto stored = layered<T>(8000);
  auto x = random_vector<T>(8000, 3);
  const int64_t tiny = 100;
  for (auto& e : stored.entries) {
    if (e.row == tiny && e.column == tiny) e.value = std::numeric_limits<Real<T>>::min() / 64;
  }
  x[tiny] = 64;
  const sparse_descr lower{kTriangular, kLower, kStored};
  Vector<T> y = plain_product(operand(stored, kPlain, lower), 1, T(1), x, T(), x);
  const Stored<T, I> a(stored, 'r', 0);
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  ASSERT_EQ(Analysis<I>::set_sv(a, kPlain, lower, 100), 0);
  ASSERT_EQ(ForAll<I>::optimize(a), 0);
  ASSERT_EQ((Routines<T, I>::trsv(kPlain, T(1), a, lower, y.data(), y.data())), 0);
  EXPECT_LT(max_difference(y, x), 100 * tolerance<T>(8000));
}

// A chain has nothing to share out. Threads that come after the analysis find their work too.
// Solves with a matrix by diagonals relax their rows, each thread some at a time.
TEST(SparseScheduleTest, ServesWhereThreadsCanShareTheWork) {
  dod_serv_set_dynamic(0);
  const auto wide = layered<double>(20000);
  Triplets<double> chain{20000, 20000, {}};
  for (int64_t row = 1; row < chain.rows; ++row) chain.entries.push_back({row, row - 1, 1.0});
  const std::vector<double> x(20000, 1.0);
  for (const bool is_chain : {false, true}) {
    for (const int threads : {8, 1}) {
      const Stored<double, int32_t> a(is_chain ? chain : wide, 'r', 0);
      dod_serv_set_num_threads(threads);
      ASSERT_EQ(Analysis<int32_t>::set_sv(a, kPlain, {kTriangular, kLower, kUnit}, 100), 0);
      ASSERT_EQ(ForAll<int32_t>::optimize(a), 0);
      dod_serv_set_num_threads(8);
      relaxed_parts = 0;
      std::vector<double> y(x);
      ASSERT_EQ((Routines<double, int32_t>::trsv(kPlain, 1.0, a, {kTriangular, kLower, kUnit},
                                                 x.data(), y.data())),
                0);
      EXPECT_EQ(relaxed_parts == 1, is_chain) << threads << ' ' << relaxed_parts;
    }
  }
}

// Prepares every kind of call.
void optimize(int64_t rows) {
  const Stored<double, int32_t> a(layered<double>(rows), 'r', 0);
  const sparse_descr general{kGeneral, 0, kStored};
  dod_sparse_set_mv_hint_i4(a, kPlain, general, 100);
  dod_sparse_set_mm_hint_i4(a, kTransposed, general, kByColumns, 8, 100);
  dod_sparse_set_sv_hint_i4(a, kPlain, {kTriangular, kLower, kStored}, 100);
  dod_sparse_set_symgs_hint_i4(a, kPlain, {kSymmetric, kAll, kStored}, 100);
  dod_sparse_set_sorv_hint_i4(a, DOD_SPARSE_FORWARD, general, 100);
  dod_sparse_set_lu_smoother_hint_i4(a, kPlain, general, 100);
  std::printf("%d ", dod_sparse_optimize_i4(a));
}

// The runtime keeps those that it has started.
void print_threads() {
  std::printf("%td ", std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

FRESH_CASE(optimize_on_one_thread) {
  for (const int64_t rows : {100, 20000}) {
    optimize(rows);
    print_threads();
  }
}

FRESH_CASE(optimize_in_a_region) {
  for (const bool optimizes : {false, true}) {
#pragma omp parallel num_threads(3)
    if (optimizes) optimize(20000);
    print_threads();
  }
}

// What may later run on more threads is analysed on those that the caller is allowed.
TEST(SparseScheduleTest, IsMadeOnNoMoreThreadsThanAllowed) {
  EXPECT_EQ(run_fresh("optimize_on_one_thread", {{"DOD_NUM_THREADS", "1"}}).output, "0 1 0 1 ");
  // The region itself has three, and a sanitizer one of its own.
  const std::string output = run_fresh("optimize_in_a_region").output;
  EXPECT_EQ(output, output.substr(0, 2) + "0 0 0 " + output.substr(0, 2));
}

// Prepared again, the caller's new values count, and threads share the rows as before.
TEST(SparseScheduleTest, FollowsChangedValues) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  const std::vector<double> b(20000, 1.0);
  std::vector<double> before(b), after(b);
  Stored<double, int32_t> a(layered<double>(20000), 'r', 0);
  ASSERT_EQ(Analysis<int32_t>::set_sv(a, kPlain, {kTriangular, kLower, kStored}, 100), 0);
  ASSERT_EQ(ForAll<int32_t>::optimize(a), 0);
  const auto solve = [&](std::vector<double>& y) {
    return Routines<double, int32_t>::trsv(kPlain, 1.0, a, {kTriangular, kLower, kStored}, b.data(),
                                           y.data());
  };
  ASSERT_EQ(solve(before), 0);
  for (double& value : a.arrays.val) value *= 4;
  ASSERT_EQ(ForAll<int32_t>::optimize(a), 0);
  relaxed_parts = 0;
  ASSERT_EQ(solve(after), 0);
  EXPECT_GT(relaxed_parts, 1);
  for (double& value : after) value *= 4;
  EXPECT_EQ(after, before);
}

// Other programs take the processors away from a thread at any moment, also in the midst of a step.
TEST(SparseScheduleTest, SolvesBesideBusyPrograms) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  const auto stored = layered<double>(20000);
  const auto x = random_vector<double>(20000, 3);
  const sparse_descr lower{kTriangular, kLower, kStored};
  const auto product = plain_product(operand(stored, kPlain, lower), 1, 1.0, x, 0.0, x);
  const std::vector<double> b(product.begin(), product.end());
  const Stored<double, int32_t> a(stored, 'r', 0);
  ASSERT_EQ(Analysis<int32_t>::set_sv(a, kPlain, lower, 100), 0);
  ASSERT_EQ(ForAll<int32_t>::optimize(a), 0);
  std::atomic<bool> is_over = false;
  std::vector<std::thread> others;
  for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i) {
    others.emplace_back([&] {
      while (!is_over.load(std::memory_order_relaxed)) {
      }
    });
  }
  in_natural_order = 0;
  for (int time = 0; time < 20; ++time) {
    std::vector<double> y(b);
    EXPECT_EQ((Routines<double, int32_t>::trsv(kPlain, 1.0, a, lower, y.data(), y.data())), 0);
    EXPECT_LT(max_difference(y, x), 100 * tolerance<double>(20000));
  }
  EXPECT_EQ(in_natural_order, 0);
  is_over = true;
  for (std::thread& other : others) other.join();
}

TYPED_TEST(SparseSolveTest, SolvesWithElementsOfBlocks) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = solvable_triplets<T>(150);
  const auto x = random_vector<T>(150, 3);
  const Stored<T, I> a(stored, 'r', 1);
  for (int32_t layout : {kByRows, kByColumns}) {
    sparse_handle* made = nullptr;
    ASSERT_EQ(Analysis<I>::to_blocks(a, 3, layout, kPlain, &made), 0);
    const OwnedHandle<I> blocks(made);
    for (const sparse_descr& descr : {sparse_descr{kTriangular, kLower, kStored},
                                      {kTriangular, kUpper, kUnit},
                                      {kDiagonal, kLower, kStored},
                                      {kDiagonal, kLower, kUnit}}) {
      for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
        SCOPED_TRACE(testing::Message() << layout << ' ' << descr.type << ' ' << operation);
        const auto product = plain_product(operand(stored, operation, descr), 1, T(1), x, T(), x);
        Vector<T> y(product.begin(), product.end());
        ASSERT_EQ((Routines<T, I>::trsv(operation, T(1), made, descr, y.data(), y.data())), 0);
        ASSERT_LT(max_difference(y, x), 10 * tolerance<T>(150));
      }
    }
  }
}

// optimize says so, and the solves do without.
TYPED_TEST(SparseSolveTest, WorksWhenNothingCouldBePrepared) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = solvable_triplets<T>(150);
  const auto x = random_vector<T>(150, 3);
  const sparse_descr descr{kTriangular, kLower, kStored};
  const auto product = plain_product(operand(stored, kTransposed, descr), 1, T(1), x, T(), x);
  dod_serv_set_num_threads(8);
  bool failed = true;
  for (int n = 1; failed; ++n) {
    const Stored<T, I> a(stored, 'r', 0);
    ASSERT_EQ(Analysis<I>::set_sv(a, kTransposed, descr, 100), 0);
    {
      const FailingAllocation failing(n);
      const int32_t status = ForAll<I>::optimize(a);
      failed = failing.failed();
      ASSERT_EQ(status, failed ? 2 : 0) << n;
    }
    Vector<T> y(product.begin(), product.end());
    ASSERT_EQ((Routines<T, I>::trsv(kTransposed, T(1), a, descr, y.data(), y.data())), 0);
    ASSERT_LT(max_difference(y, x), 10 * tolerance<T>(150)) << n;
  }
}

TYPED_TEST(SparseSolveTest, RefusesWhatItCannotSolve) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const Vector<T> x(2, T(1));
  Vector<T> y(2, T(7));
  const auto run = [&](const Triplets<T>& stored, int32_t operation, sparse_descr descr) {
    const Stored<T, I> a(stored, 'r', 1);
    return Routines<T, I>::trsv(operation, T(1), a, descr, x.data(), y.data());
  };
  const Triplets<T> regular{2, 2, {{0, 0, T(1)}, {1, 1, T(1)}}};
  const Triplets<T> zero{2, 2, {{0, 0, T(1)}, {1, 1, T(0)}}};
  const Triplets<T> missing{2, 2, {{0, 0, T(1)}, {1, 0, T(1)}}};
  const Triplets<T> wide{2, 3, {{0, 0, T(1)}, {1, 1, T(1)}}};
  EXPECT_EQ(run(regular, 13, {kTriangular, kLower, kStored}), 3);
  EXPECT_EQ(run(regular, kPlain, {kGeneral, kLower, kStored}), 6);
  EXPECT_EQ(run(regular, kPlain, {kSymmetric, kLower, kStored}), 6);
  EXPECT_EQ(run(regular, kPlain, {kTriangular, kAll, kStored}), 3);
  EXPECT_EQ(run(regular, kPlain, {23, 40, 52}), 3);
  EXPECT_EQ(run(wide, kPlain, {kTriangular, kLower, kStored}), 3);
  EXPECT_EQ(run(zero, kPlain, {kTriangular, kLower, kStored}), 3);
  EXPECT_EQ(run(missing, kPlain, {kDiagonal, kLower, kStored}), 3);
  EXPECT_EQ(y, Vector<T>(2, T(7)));
  const auto analyse = [&](const Triplets<T>& stored, char format, sparse_descr descr) {
    const sparse_hint hint{kPlain, descr, 100, kByColumns, 1};
    return Analysis<I>::one(Stored<T, I>(stored, format, 1), &hint, nullptr);
  };
  EXPECT_EQ(analyse(regular, 'r', {kTriangular, kLower, kStored}), 0);
  EXPECT_EQ(analyse(regular, 'r', {kTriangular, kAll, kStored}), 6);
  EXPECT_EQ(analyse(regular, 'c', {kTriangular, kLower, kStored}), 6);
  EXPECT_EQ(analyse(zero, 'r', {kTriangular, kLower, kStored}), 3);
  sparse_handle* made = nullptr;
  ASSERT_EQ((Create<T, I>::csr(&made, 0, 0, 0, nullptr, nullptr, nullptr, nullptr)), 0);
  const OwnedHandle<I> empty(made);
  const sparse_hint hint{kPlain, {kSymmetric, kLower, kStored}, 100, kByColumns, 1};
  EXPECT_EQ(Analysis<I>::one(made, &hint, nullptr), 0);
  EXPECT_EQ((Routines<T, I>::trsv(kPlain, T(1), made, hint.descr, x.data(), y.data())), 0);

  EXPECT_EQ(run(missing, kPlain, {kTriangular, kLower, kUnit}), 0);
  EXPECT_EQ(y, (Vector<T>{T(1), T(0)}));
}

}  // namespace
