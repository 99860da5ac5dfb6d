// Products of a handle with a vector, before and after optimize, against a plain loop over
// triplets.
#include <dlfcn.h>
#include <dod/serv.h>

#include <atomic>
#include <thread>

#include "core/sparse/sliced.hpp"
#include "tests/kit/memory.hpp"
#include "tests/sparse/handle.hpp"

// The program defines the kernel itself, to see how a matrix is stored, and forwards.
namespace {
std::atomic<int> parts;  // into which the slices were cut
std::atomic<bool> by_diagonals;
}  // namespace
#define NOTED(w, I, p, T)                                                                 \
  void dod::dod_sparse_##p##_sliced_mv_##w(const Slices<T, I>& a, const Range& slices,    \
                                           bool conjugated, const T& alpha, const T* x,   \
                                           const T& beta, T* y) {                         \
    static const auto real = reinterpret_cast<decltype(&dod_sparse_##p##_sliced_mv_##w)>( \
        dlsym(RTLD_NEXT, "dod_sparse_" #p "_sliced_mv_" #w));                             \
    ++parts;                                                                              \
    by_diagonals = a.by_diagonals;                                                        \
    real(a, slices, conjugated, alpha, x, beta, y);                                       \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(NOTED)

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto mv = DOD_SPARSE_ROUTINE(T, I, mv);
  static constexpr auto dotmv = DOD_SPARSE_ROUTINE(T, I, dotmv);
};

template <class K>
class SparseMvTest : public testing::Test {
 protected:
  SparseMvTest() {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(8);
  }
};
TYPED_TEST_SUITE(SparseMvTest, Kinds);

std::vector<sparse_descr> all_descriptors() {
  std::vector<sparse_descr> all = {{kGeneral, 0, 0}};
  for (uint32_t type = kSymmetric; type <= kBlockDiagonal; ++type) {
    for (uint32_t fill : {kLower, kUpper, kAll}) {
      for (uint32_t diag : {kStored, kUnit}) all.push_back({type, fill, diag});
    }
  }
  return all;
}

// What the caller stores for a descriptor: everything where it says so.
template <class T>
Triplets<T> stored_for(const sparse_descr& descr, const Triplets<T>& wide,
                       const Triplets<T>& square) {
  if (descr.type == kGeneral) return wide;
  if (descr.fill != kAll || descr.type > kHermitian) return square;
  Triplets<T> made{square.rows, square.columns, {}};
  for (const auto& e : described(square, descr.type == kSymmetric ? "SUN" : "HUN").entries) {
    made.entries.push_back({e.row, e.column, T(e.value)});
  }
  return made;
}

TYPED_TEST(SparseMvTest, MultipliesForEveryOperationAndDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  dod_serv_set_num_threads(3);  // enough to share the rows, in thousands of calls
  const T alpha = random_vector<T>(1, 5)[0], beta = T(0.7);
  const auto square = random_triplets<T>(300, 300), wide = random_triplets<T>(250, 700, 2);
  for (const sparse_descr& descr : all_descriptors()) {
    const auto stored = stored_for(descr, wide, square);
    for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
      const auto op = operand(stored, operation, descr);
      const auto x = random_vector<T>(op.columns, 3), y = random_vector<T>(op.rows, 4);
      const auto expected = plain_product(op, 1, alpha, x, beta, y);
      // How the matrix is stored, and how many calls are announced: none, or a number that chooses
      // a second storage.
      for (const auto& [format, base, gap, calls] : {std::tuple{'r', 0, 0, 0},
                                                     {'r', 1, 3, 0},
                                                     {'c', 0, 2, 0},
                                                     {'c', 1, 0, 0},
                                                     {'o', 1, 0, 0},
                                                     {'r', 0, 0, DOD_SPARSE_IN_SLICES},
                                                     {'r', 1, 3, DOD_SPARSE_IN_DIAGONAL_SLICES},
                                                     {'c', 1, 0, DOD_SPARSE_IN_DIAGONAL_SLICES},
                                                     {'c', 0, 2, DOD_SPARSE_AS_IT_IS},
                                                     {'o', 0, 0, DOD_SPARSE_IN_SLICES},
                                                     {'r', 1, 0, 1000}}) {
        SCOPED_TRACE(testing::Message() << operation << ' ' << descr.type << ' ' << descr.fill
                                        << ' ' << descr.diag << ' ' << format << ' ' << calls);
        const Stored<T, I> a(stored, format, base, gap);
        if (calls) {
          ASSERT_EQ(ForAll<I>::set_mv(a, operation, descr, calls), 0);
          ASSERT_EQ(ForAll<I>::optimize(a), 0);
        }
        auto result = y;
        ASSERT_EQ((Routines<T, I>::mv(operation, alpha, a, descr, x.data(), beta, result.data())),
                  0);
        ASSERT_LT(max_difference(result, expected), tolerance<T>(op.columns));
      }
    }
  }
}

// Diagonals around the main one, the last one twice, so that its entries add up.
template <class T>
Triplets<T> banded(int64_t rows, int64_t columns) {
  std::mt19937_64 random(7);
  Triplets<T> made{rows, columns, {}};
  for (int64_t row = 0; row < rows; ++row) {
    for (const int64_t offset : {-3, -1, 0, 1, 9, 9}) {
      const int64_t column = row + offset;
      if (column >= 0 && column < columns)
        made.entries.push_back({row, column, random_value<T>(random)});
    }
  }
  return made;
}

// Also on other numbers of threads than at the analysis, with a dot product, and when other calls
// were announced before.
TYPED_TEST(SparseMvTest, StoresTheMatrixAsItIsReadFastest) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  enum { kNot, kInSlices, kInDiagonalSlices };
  const auto band = banded<T>(4003, 4005), scattered = random_triplets<T>(1003, 1005);
  Triplets<T> even{1003, 1005, {}};  // five entries in every row, far from each other
  for (int64_t i = 0; i < 5 * even.rows; ++i) {
    even.entries.push_back({i / 5, (i * 7919) % even.columns, T(1) / T(1 + i % 9)});
  }
  const Triplets<T>* const matrices[] = {&band, &scattered, &even};
  const Stored<T, I> handles[] = {{band, 'r', 1}, {scattered, 'r', 1}, {even, 'r', 1}};
  for (const auto& [matrix, calls, policy, slicing] :
       {std::tuple{0, 1000, DOD_SPARSE_MORE_COPIES, kInDiagonalSlices},
        {0, 1000, DOD_SPARSE_ONE_COPY, kNot},
        {0, DOD_SPARSE_IN_SLICES, DOD_SPARSE_MORE_COPIES, kInSlices},
        {0, 1000, DOD_SPARSE_MORE_COPIES, kInDiagonalSlices},
        {1, 1000, DOD_SPARSE_MORE_COPIES, kNot},
        {1, DOD_SPARSE_IN_DIAGONAL_SLICES, DOD_SPARSE_MORE_COPIES, kInDiagonalSlices},
        {1, DOD_SPARSE_IN_SLICES, DOD_SPARSE_MORE_COPIES, kInSlices},
        {1, DOD_SPARSE_AS_IT_IS, DOD_SPARSE_MORE_COPIES, kNot},
        {2, 1000, DOD_SPARSE_MORE_COPIES, kInSlices},
        {2, DOD_SPARSE_AS_IT_IS, DOD_SPARSE_MORE_COPIES, kNot}}) {
    SCOPED_TRACE(testing::Message() << matrix << ' ' << calls << ' ' << policy);
    const sparse_descr descr{kGeneral, 0, 0};
    const auto& stored = *matrices[matrix];
    sparse_handle* const a = handles[matrix];
    dod_serv_set_num_threads(calls == DOD_SPARSE_IN_SLICES ? 1 : 8);
    ASSERT_EQ(ForAll<I>::set_memory(a, policy), 0);
    ASSERT_EQ(ForAll<I>::set_dotmv(a, kPlain, descr, calls), 0);
    ASSERT_EQ(ForAll<I>::optimize(a), 0);
    const auto op = operand(stored, kPlain, descr);
    const auto x = random_vector<T>(op.columns, 3), y = random_vector<T>(op.rows, 4);
    const auto expected = plain_product(op, 1, T(2), x, T(3), y);
    Wide<T> expected_dot{};
    for (int64_t i = 0; i < op.rows; ++i)
      expected_dot += conj_if(true, widen(x[i])) * widen(expected[i]);
    for (int threads : {8, 3, 1}) {
      dod_serv_set_num_threads(threads);
      parts = 0;
      auto result = y;
      T dot{};
      ASSERT_EQ(
          (Routines<T, I>::dotmv(kPlain, T(2), a, descr, x.data(), T(3), result.data(), &dot)), 0);
      EXPECT_LT(max_difference(result, expected), 10 * tolerance<T>(op.columns));
      EXPECT_LT(double(std::abs(widen(dot) - expected_dot)), 10 * tolerance<T>(op.rows * 20));
      EXPECT_EQ(parts, slicing == kNot ? 0 : threads);
      if (slicing != kNot) EXPECT_EQ(by_diagonals, slicing == kInDiagonalSlices);
    }
  }
}

// Another storage for products takes none away from sweeps that were prepared before.
TYPED_TEST(SparseMvTest, LeavesSweepsTheirStorage) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const sparse_descr full{kSymmetric, kAll, kStored};
  Triplets<T> stored{4000, 4000, {}};
  for (int64_t i = 0; i < 4000; ++i) {
    if (i > 0) stored.entries.push_back({i, i - 1, T(1)});
    stored.entries.push_back({i, i, T(4)});
    if (i < 3999) stored.entries.push_back({i, i + 1, T(1)});
  }
  const Stored<T, I> a(stored, 'r', 0);
  const auto b = random_vector<T>(4000);
  Vector<T> x(4000, T(0)), y(x);
  ASSERT_EQ((DOD_HANDLE_ROUTINE(I, set_symgs_hint)(a, kPlain, full, 100)), 0);
  for (int time = 0; time < 2; ++time) {
    ASSERT_EQ(ForAll<I>::optimize(a), 0);
    parts = 0;
    ASSERT_EQ(
        (DOD_SPARSE_ROUTINE(T, I, symgs_mv)(kPlain, a, full, T(1), b.data(), x.data(), y.data())),
        0);
    EXPECT_TRUE(parts > 0 && by_diagonals) << time;
    ASSERT_EQ(ForAll<I>::set_mv(a, kPlain, full, DOD_SPARSE_IN_SLICES), 0);
  }
}

// Slices are filled up with zeros, which must not turn an infinity elsewhere in x into NaN.
TYPED_TEST(SparseMvTest, KeepsInfinitiesInTheirRows) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  Triplets<T> stored{
      20, 20, {{0, 0, T(1)}, {1, 1, T(1)}, {1, 2, T(1)}, {1, 9, T(1)}, {17, 17, T(1)}}};
  Vector<T> x(20, T(1));
  x[0] = x[3] = x[10] = T(INFINITY);
  for (int32_t calls : {DOD_SPARSE_IN_SLICES, DOD_SPARSE_IN_DIAGONAL_SLICES}) {
    const Stored<T, I> a(stored, 'r', 0);
    ASSERT_EQ(ForAll<I>::set_mv(a, kPlain, {kGeneral, 0, 0}, calls), 0);
    ASSERT_EQ(ForAll<I>::optimize(a), 0);
    Vector<T> y(20, T(NAN));
    ASSERT_EQ((Routines<T, I>::mv(kPlain, T(1), a, {kGeneral, 0, 0}, x.data(), T(0), y.data())), 0);
    EXPECT_FALSE(std::isfinite(std::real(y[0])));
    EXPECT_EQ(y[1], T(3));
    EXPECT_EQ(y[3], T(0));
    EXPECT_EQ(y[17], T(1));
  }
}

// More columns than rows, all stored, with a diagonal of ones whatever is there.
TYPED_TEST(SparseMvTest, TakesSymmetricMatricesWithFurtherColumns) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const sparse_descr descr{kSymmetric, kAll, kUnit};
  const Triplets<T> stored{
      2, 3, {{0, 0, T(NAN)}, {0, 1, T(2)}, {0, 2, T(3)}, {1, 0, T(2)}, {1, 1, T(NAN)}}};
  const Vector<T> x = {T(1), T(10), T(100)};
  for (int32_t calls : {0, int32_t{DOD_SPARSE_AS_IT_IS}}) {
    const Stored<T, I> a(stored, 'r', 1);
    if (calls) {
      ASSERT_EQ(ForAll<I>::set_mv(a, kPlain, descr, calls), 0);
      ASSERT_EQ(ForAll<I>::optimize(a), 0);
    }
    Vector<T> y(2);
    ASSERT_EQ((Routines<T, I>::mv(kPlain, T(1), a, descr, x.data(), T(0), y.data())), 0);
    EXPECT_EQ(y, (Vector<T>{T(321), T(12)}));
    // With one triangle stored, the further columns have no mirror.
    EXPECT_EQ((Routines<T, I>::mv(kPlain, T(1), a, {kSymmetric, kUpper, kStored}, x.data(), T(0),
                                  y.data())),
              3);
  }
}

// The first product makes a copy by rows, which all threads then share.
TYPED_TEST(SparseMvTest, ServesSeveralThreadsAtOnce) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = banded<T>(900, 900);
  const auto x = random_vector<T>(900);
  const auto expected =
      plain_product(operand(stored, kPlain, {kGeneral, 0, 0}), 1, T(1), x, T(0), x);
  const Stored<T, I> a(stored, 'o', 1);
  std::vector<Vector<T>> results(4, Vector<T>(900));
  std::vector<std::thread> callers;
  for (auto& y : results) {
    callers.emplace_back([&] {
      EXPECT_EQ((Routines<T, I>::mv(kPlain, T(1), a, {kGeneral, 0, 0}, x.data(), T(0), y.data())),
                0);
    });
  }
  for (auto& caller : callers) caller.join();
  for (const auto& y : results) EXPECT_LT(max_difference(y, expected), tolerance<T>(900));
}

// optimize says so, and the calls do without.
TYPED_TEST(SparseMvTest, WorksWhenNothingCouldBePrepared) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = banded<T>(500, 500);
  const auto x = random_vector<T>(500);
  for (const sparse_descr& descr : {sparse_descr{kGeneral, 0, 0}, {kSymmetric, kLower, kStored}}) {
    const auto expected = plain_product(operand(stored, kTransposed, descr), 1, T(1), x, T(0), x);
    for (int32_t calls :
         {DOD_SPARSE_IN_SLICES, DOD_SPARSE_IN_DIAGONAL_SLICES, DOD_SPARSE_AS_IT_IS}) {
      bool failed = true;
      for (int n = 1; failed; ++n) {
        const Stored<T, I> a(stored, 'r', 0);
        ASSERT_EQ(ForAll<I>::set_mv(a, kTransposed, descr, calls), 0);
        {
          const FailingAllocation failing(n);
          const int32_t status = ForAll<I>::optimize(a);
          failed = failing.failed();
          ASSERT_EQ(status, failed ? 2 : 0) << n;
        }
        Vector<T> y(500);
        ASSERT_EQ((Routines<T, I>::mv(kTransposed, T(1), a, descr, x.data(), T(0), y.data())), 0);
        ASSERT_LT(max_difference(y, expected), tolerance<T>(500)) << n;
      }
    }
  }
}

TYPED_TEST(SparseMvTest, RefusesWhatItCannotServe) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Other = std::conditional_t<sizeof(I) == 4, int64_t, int32_t>;
  const auto mv = Routines<T, I>::mv;
  const Stored<T, I> a(random_triplets<T>(9, 9), 'r', 0);
  const Vector<T> x(9, T(1));
  Vector<T> y(9, T(2));
  const auto run = [&](int32_t operation, sparse_descr descr) {
    return mv(operation, T(1), a, descr, x.data(), T(0), y.data());
  };
  // A missing array counts before a wrong code.
  EXPECT_EQ(mv(13, T(1), nullptr, {kGeneral, 0, 0}, x.data(), T(0), y.data()), 1);
  EXPECT_EQ(mv(13, T(1), a, {kGeneral, 0, 0}, nullptr, T(0), y.data()), 1);
  EXPECT_EQ(mv(13, T(1), a, {kGeneral, 0, 0}, x.data(), T(0), nullptr), 1);
  EXPECT_EQ(run(13, {kGeneral, 0, 0}), 3);
  for (const sparse_descr wrong : {sparse_descr{19, 40, 50},
                                   {27, 40, 50},
                                   {21, 43, 50},
                                   {23, 39, 50},
                                   {24, 40, 52},
                                   {26, 40, 49}}) {
    EXPECT_EQ(run(kPlain, wrong), 3) << wrong.type;
    EXPECT_EQ(ForAll<I>::set_mv(a, kPlain, wrong, 1), 3);
  }
  const auto other = Routines<T, Other>::mv;
  EXPECT_EQ(other(kPlain, T(1), a, {kGeneral, 0, 0}, x.data(), T(0), y.data()), 3);
  EXPECT_EQ(ForAll<Other>::optimize(a), 3);
  EXPECT_EQ(y, Vector<T>(9, T(2)));
  EXPECT_EQ(run(kPlain, {kDiagonal, 99, kStored}), 0);
}

TEST(SparseHandleTest, ChecksTheArrays) {
  std::vector<int32_t> starts = {0, 1, 2}, indices = {1, 0};
  std::vector<double> values = {1, 2};
  sparse_handle* a = nullptr;
  const auto create = [&](int32_t base, int32_t rows, int32_t* begin, int32_t* index) {
    return dod_sparse_d_create_csr_i4(&a, base, rows, 2, begin, begin ? begin + 1 : nullptr, index,
                                      values.data());
  };
  EXPECT_EQ(create(2, 2, starts.data(), indices.data()), 3);
  EXPECT_EQ(create(0, -1, starts.data(), indices.data()), 3);
  EXPECT_EQ(create(0, 2, nullptr, indices.data()), 1);
  EXPECT_EQ(create(0, 2, starts.data(), nullptr), 1);
  EXPECT_EQ(a, nullptr);
  EXPECT_EQ(create(0, 0, nullptr, nullptr), 0);
  EXPECT_EQ(dod_sparse_destroy_i4(a), 0);
  EXPECT_EQ(dod_sparse_destroy_i4(nullptr), 0);
}

}  // namespace
