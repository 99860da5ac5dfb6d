// Products of a handle with a dense matrix, and with a vector where the handle has blocks, before
// and after optimize, against a plain loop over triplets.
#include <dod/serv.h>

#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/sparse/blocks.hpp"

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto mm = DOD_SPARSE_ROUTINE(T, I, mm);
  static constexpr auto mv = DOD_SPARSE_ROUTINE(T, I, mv);
};

constexpr int64_t kSize = 3;  // of the blocks

template <class K>
class SparseMmTest : public TeamTest<3> {};
TYPED_TEST_SUITE(SparseMmTest, Kinds);

std::vector<sparse_descr> all_descriptors() {
  std::vector<sparse_descr> all = {{kGeneral, 0, 0}};
  for (uint32_t type = kSymmetric; type <= kBlockDiagonal; ++type) {
    for (uint32_t fill : {kLower, kUpper}) {
      for (uint32_t diag : {kStored, kUnit}) all.push_back({type, fill, diag});
    }
  }
  all.push_back({kSymmetric, kAll, kStored});  // the upper triangle, too
  return all;
}

TYPED_TEST(SparseMmTest, MultipliesForEveryFormatOperationAndDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], beta = T(0.7), untouched = 77;
  const auto square = random_triplets<T>(60, 60), wide = random_triplets<T>(48, 96, 2);
  for (const sparse_descr& descr : all_descriptors()) {
    const bool is_square = descr.type == kSymmetric || descr.type == kHermitian;
    const auto& stored = is_square ? square : wide;
    const Stored<T, I> by_rows(stored, 'r', 1, 2), by_columns(stored, 'c', 0), coo(stored, 'o', 1);
    Blocks<T, I> from_0(stored, kSize, 0, true, 1), from_1(stored, kSize, 1, false),
        mixed(stored, kSize, 1, true);
    const auto bsr_0 = with_blocks(from_0, 0, true), bsr_1 = with_blocks(from_1, 1, false),
               bsr_mixed = with_blocks(mixed, 1, true);
    for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
      const auto op = operand(stored, operation, descr);
      const auto block_op = block_operand(stored, kSize, operation, descr);
      for (const I n : {1, 64}) {
        const auto b = random_vector<T>(op.columns * n, 3), c = random_vector<T>(op.rows * n, 4);
        const auto expected = plain_product(op, n, alpha, b, beta, c);
        const auto block_expected = plain_product(block_op, n, alpha, b, beta, c);
        for (bool optimized : {false, true}) {
          for (int format = 0; format < 6; ++format) {
            sparse_handle* const a = std::array<sparse_handle*, 6>{
                by_rows, by_columns, coo, bsr_0.get(), bsr_1.get(), bsr_mixed.get()}[format];
            const auto& wanted = format < 3 ? expected : block_expected;
            for (int32_t layout : {kByRows, kByColumns}) {
              SCOPED_TRACE(testing::Message()
                           << operation << ' ' << descr.type << ' ' << descr.fill << ' '
                           << descr.diag << " format " << format << " n " << n << " layout "
                           << layout << " optimized " << optimized);
              if (optimized) {
                ASSERT_EQ(ForAll<I>::set_mm(a, operation, descr, layout, n, 100), 0);
                ASSERT_EQ(ForAll<I>::optimize(a), 0);
              }
              const bool rowwise = layout == kByRows;
              const I ldb = (rowwise ? int64_t{n} : op.columns) + 2,
                      ldc = (rowwise ? int64_t{n} : op.rows) + 1;
              auto result = laid_out(c, op.rows, n, rowwise, ldc, untouched);
              const auto from = laid_out(b, op.columns, n, rowwise, ldb, untouched);
              ASSERT_EQ((Routines<T, I>::mm(operation, alpha, a, descr, layout, from.data(), n, ldb,
                                            beta, result.data(), ldc)),
                        0);
              ASSERT_LE(
                  max_difference(result, laid_out(wanted, op.rows, n, rowwise, ldc, untouched)),
                  tolerance<T>(96));
            }
            if (n > 1 || descr.fill == kAll) continue;
            auto y = c;
            ASSERT_EQ((Routines<T, I>::mv(operation, alpha, a, descr, b.data(), beta, y.data())),
                      0);
            ASSERT_LE(max_difference(y, wanted), tolerance<T>(96));
          }
        }
      }
    }
  }
}

// All entries of a symmetric matrix are stored, but its diagonal consists of ones.
TYPED_TEST(SparseMmTest, PutsOnesOnTheDiagonalOfBlocks) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = random_triplets<T>(30, 30);
  Triplets<T> with_ones{30, 30, {}};
  for (const auto& e : stored.entries) {
    if (e.row != e.column) with_ones.entries.push_back(e);
  }
  for (int64_t i = 0; i < 30; ++i) with_ones.entries.push_back({i, i, T(1)});
  Blocks<T, I> blocks(stored, kSize, 0, true);
  const auto a = with_blocks(blocks, 0, true);
  const auto x = random_vector<T>(30);
  Vector<T> y(30, T(NAN));
  ASSERT_EQ((Routines<T, I>::mv(kPlain, T(1), a.get(), {kSymmetric, kAll, kUnit}, x.data(), T(),
                                y.data())),
            0);
  EXPECT_LE(max_difference(
                y, plain_product(operand(with_ones, kPlain, {kGeneral, 0, 0}), 1, T(1), x, T(), x)),
            tolerance<T>(30));
}

TEST(SparseMm, RefusesWhatItCannotDo) {
  const auto stored = random_triplets<double>(4, 4);
  const Stored<double, int32_t> a(stored, 'r', 0);
  std::vector<double> b(8, 1), c(8, 5);
  const auto mm = [&](sparse_handle* a, const double* b, int operation, sparse_descr descr,
                      int layout, int columns, int ldb, int ldc) {
    return dod_sparse_d_mm_i4(operation, 1, a, descr, layout, b, columns, ldb, 0, c.data(), ldc);
  };
  const sparse_descr general{kGeneral, 0, 0};
  EXPECT_EQ(mm(nullptr, b.data(), 13, general, kByRows, 2, 2, 2), 1);
  EXPECT_EQ(mm(a, nullptr, 13, general, kByRows, 2, 2, 2), 1);
  EXPECT_EQ(mm(a, b.data(), 13, general, kByRows, 2, 2, 2), 3);
  EXPECT_EQ(mm(a, b.data(), kPlain, {27, 40, 50}, kByRows, 2, 2, 2), 3);
  EXPECT_EQ(mm(a, b.data(), kPlain, {25, 40, 52}, kByRows, 2, 2, 2), 3);
  EXPECT_EQ(mm(a, b.data(), kPlain, general, 100, 2, 2, 2), 3);
  EXPECT_EQ(mm(a, b.data(), kPlain, general, kByRows, 0, 2, 2), 3);
  EXPECT_EQ(mm(a, b.data(), kPlain, general, kByRows, 2, -1, 2), 3);
  EXPECT_EQ(mm(a, b.data(), kPlain, general, kByRows, 2, 2, -1), 3);
  EXPECT_EQ(c, std::vector<double>(8, 5));
  const sparse_hint hint{kTransposed, general, 10, kByRows, 2};
  EXPECT_EQ(dod_sparse_optimize_csr_mm_i4(a, nullptr), 1);
  EXPECT_EQ(dod_sparse_optimize_bsr_mm_i4(a, &hint), 6);
  EXPECT_EQ(dod_sparse_optimize_csr_mm_i8(a, &hint), 3);
  EXPECT_EQ(dod_sparse_optimize_csr_mm_i4(a, &hint), 0);
}

// An analysis that runs out of memory says so, and the product works without it.
TEST(SparseMm, WorksWhereTheAnalysisHasNoMemory) {
  const auto stored = random_triplets<double>(30, 30);
  const sparse_hint symmetric{kPlain, {kSymmetric, kLower, kStored}, 10, kByRows, 1};
  const auto op = operand(stored, kPlain, symmetric.descr);
  const auto x = random_vector<double>(30);
  const auto expected = plain_product(op, 1, 1.0, x, 0.0, x);
  Blocks<double, int32_t> blocks(stored, kSize, 0, true);
  for (int allocation = 1; allocation < 50; ++allocation) {
    const auto a = with_blocks(blocks, 0, true);
    const FailingAllocation failing(allocation);
    const int32_t status = dod_sparse_optimize_bsr_mm_i4(a.get(), &symmetric);
    EXPECT_EQ(status, failing.failed() ? 2 : 0) << allocation;
    std::vector<double> y(30);
    EXPECT_EQ(dod_sparse_d_mm_i4(kPlain, 1, a.get(), symmetric.descr, kByRows, x.data(), 1, 1, 0,
                                 y.data(), 1),
              0);
    EXPECT_LE(max_difference(y, expected), 1e-13);
    if (status == 0) {
      EXPECT_GT(allocation, 1);
      return;
    }
  }
  ADD_FAILURE() << "never had enough memory";
}

}  // namespace
