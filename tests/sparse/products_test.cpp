// Sums and products of sparse handles and arrays, against plain loops over places.
#include <dlfcn.h>
#include <dod/serv.h>

#include "core/spblas/algebra.hpp"
#include "tests/kit/meeting.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/sparse/places.hpp"

// Random matrices are built as sparse handles or arrays, added or multiplied, and the result is
// compared with a map from place to value that plain loops compute. The typed tests mostly follow
// one path: triplets become Formatted or Stored handles, the routine makes a handle, and Exported
// reads it back as rows and checks it within a tolerance. Others read dense results or raw arrays
// directly, or look just at statuses. The kernel defined here forwards to the next definition of
// the same symbol and reports to the shared meeting, by which the last test sees whether threads
// share the work.
static test::Meeting meeting;

void dod::dod_spblas_dbsr_multiply(const Bsr<double, int64_t>& a, const Bsr<double, int64_t>& b,
                                   const Range& rows, Pass pass,
                                   const CsrResult<double, int64_t>& c,
                                   const ColumnTable<int64_t>& table) {
  // RTLD_NEXT looks past this object, so the name resolves to the next definition and not back to
  // this function, which would recurse without end. The static is initialised once, even when
  // several threads arrive together.
  static const auto real = reinterpret_cast<decltype(&dod_spblas_dbsr_multiply)>(
      dlsym(RTLD_NEXT, "dod_spblas_dbsr_multiply"));
  // A thread whose share of the rows is empty does not attend, so being called is not enough to
  // count as taking part.
  if (rows.length > 0) meeting.attend();
  real(a, b, rows, pass, c, table);
}

namespace {

using namespace test;

// Some routines are chosen by index type alone, since a handle is passed without naming its value
// type; the others need both types.
template <class T, class I>
struct Routines {
  static constexpr auto to_csr = DOD_HANDLE_ROUTINE(I, convert_csr);
  static constexpr auto add = DOD_SPARSE_ROUTINE(T, I, add);
  static constexpr auto multiply = DOD_HANDLE_ROUTINE(I, spmm);
  static constexpr auto into_dense = DOD_SPARSE_ROUTINE(T, I, sp2md);
  static constexpr auto csr_into_dense = DOD_SPARSE_ROUTINE(T, I, csr_ng_n_spmmd);
  static constexpr auto csr_arrays = DOD_SPARSE_ROUTINE(T, I, csr__g_n_spmm);
};

template <class K>
class SparseProductsTest : public TeamTest<4> {};
TYPED_TEST_SUITE(SparseProductsTest, Kinds);

// The formats and bases of two matrices.
struct Pair {
  char left;
  int32_t left_base;
  char right;
  int32_t right_base;
  // The base a sum or product is expected to have: 1 only if both operands count from 1. Bases 1
  // and 0 give 1 & 0 = 0, bases 1 and 1 give 1.
  int32_t base() const { return left_base & right_base; }
};
// Both operands are rows, both columns, or both blocks of 3; bases and block layouts may differ
// within a pair. Matrix sizes used with these pairs are multiples of 3, so the blocks fit exactly.
constexpr Pair kPairs[] = {{'r', 0, 'r', 0}, {'r', 1, 'r', 0}, {'r', 1, 'r', 1}, {'c', 0, 'c', 1},
                           {'b', 0, 'b', 0}, {'b', 1, 'd', 1}, {'d', 1, 'b', 0}, {'d', 1, 'd', 1}};

TYPED_TEST(SparseProductsTest, MultipliesAndAddsHandles) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Call = Routines<T, I>;
  const T alpha = random_vector<T>(1, 5)[0];
  for (const int32_t operation : {kPlain, kTransposed, kConjugated}) {
    const bool turned = operation != kPlain;
    // The stored shape is swapped for the turned operations, so that the operand is 90 by 60
    // either way and fits both the 60 by 45 factor and the 90 by 60 summand.
    const auto stored = turned ? random_triplets<T>(60, 90) : random_triplets<T>(90, 60);
    const auto factor = random_triplets<T>(60, 45, 2), summand = random_triplets<T>(90, 60, 3);
    for (const Pair& pair : kPairs) {
      SCOPED_TRACE(testing::Message()
                   << operation << pair.left << pair.left_base << pair.right << pair.right_base);
      const Formatted<T, I> a(stored, pair.left, pair.left_base);
      const Formatted<T, I> b(factor, pair.right, pair.right_base);
      sparse_handle* handle = nullptr;
      ASSERT_EQ(Call::multiply(operation, a, b, &handle), 0);
      const OwnedHandle<I> c(handle);
      Exported<T, I>(handle, kPlain)
          .expect(product<T>(places_of(stored, operation), places_of(factor, kPlain)), pair.base());

      const Formatted<T, I> d(summand, pair.right, pair.right_base);
      // The product is already owned by c. Without the reset, a refused sum that left the pointer
      // alone would give the same handle a second owner.
      handle = nullptr;
      const int32_t status = Call::add(operation, a, alpha, d, &handle);
      const OwnedHandle<I> sum(handle);
      // A left operand stored by columns is refused with 6 in a sum, though the product above
      // takes it.
      ASSERT_EQ(status, pair.left == 'c' ? 6 : 0);
      if (status) continue;
      // The scalar applies to the first operand alone, after its operation. A place that only the
      // first operand has starts from zero in the map.
      Places<T> expected = places_of(summand, kPlain);
      for (const auto& [place, value] : places_of(stored, operation)) {
        expected[place] += widen(alpha) * value;
      }
      const Exported<T, I> exported(handle, kPlain);
      exported.expect(expected, pair.base());
      // Sums must come out with sorted rows. The product above is not held to that: its order is
      // checked only if it claims to be sorted.
      EXPECT_EQ(exported.sorted, 1);
    }
  }
}

TYPED_TEST(SparseProductsTest, MakesTripleProducts) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Call = Routines<T, I>;
  const auto stored = random_triplets<T>(70, 70), restriction = random_triplets<T>(20, 70, 2);
  const Stored<T, I> a(stored, 'r', 1), r(restriction, 'r', 1);
  // The last factor is the conjugated restriction made explicit, 70 by 20, so the whole product is
  // 20 by 70 times 70 by 70 times 70 by 20.
  const auto turned = made<I, int32_t>(Call::to_csr, r, kConjugated);
  sparse_handle* handle = nullptr;
  ASSERT_EQ(Call::multiply(kPlain, r, a, &handle), 0);
  const OwnedHandle<I> once(handle);
  // A handle that a product made serves here as an operand, so its rows must be usable in whatever
  // order the first product left them. The pointer can be reused because once already owns the
  // first result.
  ASSERT_EQ(Call::multiply(kPlain, once.get(), turned.get(), &handle), 0);
  const OwnedHandle<I> twice(handle);
  const auto places = product<T>(places_of(restriction, kPlain), places_of(stored, kPlain));
  Exported<T, I>(handle, kPlain).expect(product<T>(places, places_of(restriction, kConjugated)), 1);
}

TYPED_TEST(SparseProductsTest, MultipliesIntoDenseMatrices) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const sparse_descr general{kGeneral, kAll, kStored};
  const auto scalars = random_vector<T>(2, 5);
  for (const auto& [a_operation, b_operation] : {std::pair{kPlain, kPlain},
                                                 {kTransposed, kPlain},
                                                 {kPlain, kConjugated},
                                                 {kConjugated, kTransposed}}) {
    // Shapes are chosen before the operations, so that the operands are 33 by 48 and 48 by 21 in
    // every case and the result is 33 by 21.
    const auto left =
        a_operation == kPlain ? random_triplets<T>(33, 48) : random_triplets<T>(48, 33);
    const auto right =
        b_operation == kPlain ? random_triplets<T>(48, 21, 2) : random_triplets<T>(21, 48, 2);
    const auto places = product<T>(places_of(left, a_operation), places_of(right, b_operation));
    for (const Pair& pair : kPairs) {
      SCOPED_TRACE(testing::Message() << a_operation << b_operation << pair.left << pair.left_base
                                      << pair.right << pair.right_base);
      const Formatted<T, I> a(left, pair.left, pair.left_base);
      const Formatted<T, I> b(right, pair.right, pair.right_base);
      for (const auto& [layout, beta] :
           {std::pair{kByRows, scalars[1]}, {kByColumns, T(1)}, {kByColumns, T(0)}}) {
        // Both leading dimensions exceed what the result needs: 23 for 21 columns by rows, 34 for
        // 33 rows by columns. The rest is padding.
        const I ldc = layout == kByRows ? 23 : 34;
        const auto c = random_vector<T>(33 * 34, 7);
        // With beta zero the old contents must not be read: 0 times NaN is NaN, which would fail
        // the comparison below.
        auto result = beta == T(0) ? Vector<T>(33 * 34, T(NAN)) : c;
        const int32_t status =
            Routines<T, I>::into_dense(a_operation, general, a, b_operation, general, b, scalars[0],
                                       beta, result.data(), layout, ldc);
        // Blocks have one layout with each base.
        const auto refused = [](char format, int32_t base) { return format == (base ? 'b' : 'd'); };
        // Base 0 goes with blocks by rows and base 1 with blocks by columns. So the pair b1 and d1
        // is refused for its left operand, while d1 and b0 is served.
        if (refused(pair.left, pair.left_base) || refused(pair.right, pair.right_base)) {
          ASSERT_EQ(status, 6);
          continue;
        }
        ASSERT_EQ(status, 0);
        for (int64_t i = 0; i < 33; ++i) {
          for (int64_t j = 0; j < ldc && j < 21; ++j) {
            const int64_t at = layout == kByRows ? i * ldc + j : i + j * ldc;
            const auto found = places.find({i, j});
            // A place absent from the map is a zero of the product, but beta times the old value
            // still counts there.
            auto expected = found == places.end() ? Wide<T>(0) : widen(scalars[0]) * found->second;
            if (beta != T(0)) expected += widen(beta) * widen(c[at]);
            ASSERT_LE(std::abs(widen(result[at]) - expected), tolerance<T>(60)) << i << ' ' << j;
          }
        }
        // This element is padding: by rows, 22 is column 22 of row 0, past the 21 columns; by
        // columns, 33 is row 33 of column 0, past the 33 rows. It must keep its value. With beta
        // zero it holds NaN, which never equals itself, so the check is left out.
        if (beta != T(0))
          EXPECT_EQ(result[layout == kByRows ? 22 : 33], c[layout == kByRows ? 22 : 33]);
      }
    }
  }
}

// Products of large blocks are those of dense matrices.
TYPED_TEST(SparseProductsTest, MultipliesLargeBlocks) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // Five by five blocks of 17, so 85 rows and columns.
  constexpr I kSize = 17, kRows = 5 * kSize;
  const auto left = random_triplets<T>(kRows, kRows), right = random_triplets<T>(kRows, kRows, 2);
  const auto places = product<T>(places_of(left, kPlain), places_of(right, kPlain));
  const Stored<T, I> from_left(left, 'r', 0), from_right(right, 'r', 0);
  for (const auto& [a_layout, b_layout] : {std::pair{kByRows, kByRows},
                                           {kByRows, kByColumns},
                                           {kByColumns, kByRows},
                                           {kByColumns, kByColumns}}) {
    SCOPED_TRACE(testing::Message() << a_layout << b_layout);
    const auto blocks = [](const sparse_handle* from, int32_t layout) {
      return made<I, I, int32_t, int32_t>(to_bsr<I>, from, kSize, layout, kPlain);
    };
    const auto a = blocks(from_left, a_layout), b = blocks(from_right, b_layout);
    sparse_handle* handle = nullptr;
    ASSERT_EQ((Routines<T, I>::multiply(kPlain, a.get(), b.get(), &handle)), 0);
    const OwnedHandle<I> c(handle);
    // One place can sum up to 85 terms, so the tolerance is widened from the default of 20.
    Exported<T, I>(handle, kPlain).expect(places, 0, kRows);
    // These handles count from 0, a base with which the dense routine refuses blocks by columns.
    // Only the case with both layouts by rows goes on.
    if (a_layout == kByColumns || b_layout == kByColumns) continue;  // which count from 1
    for (const int32_t layout : {kByRows, kByColumns}) {
      Vector<T> dense(kRows * kRows, T(2));
      ASSERT_EQ((Routines<T, I>::into_dense(kPlain, {kGeneral, kAll, kStored}, a.get(), kPlain,
                                            {kGeneral, kAll, kStored}, b.get(), T(0.5), T(3),
                                            dense.data(), layout, kRows)),
                0);
      for (int64_t i = 0; i < kRows * kRows; ++i) {
        const int64_t row = layout == kByRows ? i / kRows : i % kRows;
        // Row and column are i / 85 and i % 85 in one order or the other, so their sum less the
        // row is the column. For i = 87 by rows, the row is 1 and the column 2 + 1 - 1 = 2.
        const auto found = places.find({row, i % kRows + i / kRows - row});
        const Wide<T> expected = found == places.end() ? 0 : found->second * Wide<T>(0.5);
        // The dense matrix started at 2 and beta is 3, so 6 is added everywhere to half the
        // product.
        ASSERT_LE(std::abs(expected + Wide<T>(6) - widen(dense[i])), tolerance<T>(kRows));
      }
    }
  }
}

// The arrays of a product in stages, for blocks of the size.
template <class T, class I>
struct Arrays {
  // Null until a stage fills them. They stay here between calls, so a later stage goes on from
  // what an earlier one left.
  T* values = nullptr;
  I *columns = nullptr, *starts = nullptr;

  int32_t multiply(int32_t stage, const Compressed<T, I>& a, const Compressed<T, I>& b, I rows,
                   I width) {
    // The bases are fixed: a must count from 1 and b from 0, and the result counts from 1.
    return Routines<T, I>::csr_arrays(rows, width, 1, a.val.data(), a.indx.data(), a.pntrb.data(),
                                      a.ends(), 0, b.val.data(), b.indx.data(), b.pntrb.data(),
                                      b.ends(), 1, &values, &columns, &starts, stage);
  }
  // An array put in by a test must come from dod_serv_malloc, since it is freed here with the
  // rest. A copy of this struct would free the arrays twice, so use it by pointer or reference.
  ~Arrays() {
    dod_serv_free(values);
    dod_serv_free(columns);
    dod_serv_free(starts);
  }
};

TYPED_TEST(SparseProductsTest, MultipliesInStages) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto left = random_triplets<T>(70, 50), right = random_triplets<T>(50, 80, 2);
  const Compressed<T, I> a(left, false, 1), b(right, false, 0, 3, 2);
  Arrays<T, I> whole, stepwise, pattern;
  ASSERT_EQ(whole.multiply(DOD_SPARSE_WHOLE, a, b, 70, 80), 0);
  const auto places = product<T>(places_of(left, kPlain), places_of(right, kPlain));
  const int64_t entries = whole.starts[70] - 1;
  // Starts count from 1, so the last one less 1 is the number of entries. Equality with the map
  // means that a place is not split into several entries.
  ASSERT_EQ(entries, int64_t(places.size()));

  ASSERT_EQ(stepwise.multiply(DOD_SPARSE_COUNTS, a, b, 70, 80), 0);
  EXPECT_EQ(stepwise.columns, nullptr);
  // Kept for three uses: to show that the next stage leaves the array in place, as the reference
  // for the other results, and as the given starts when memory fails.
  I* const starts = stepwise.starts;
  ASSERT_EQ(stepwise.multiply(DOD_SPARSE_REST, a, b, 70, 80), 0);
  EXPECT_EQ(stepwise.starts, starts);
  ASSERT_EQ(pattern.multiply(DOD_SPARSE_PATTERN, a, b, 70, 80), 0);
  EXPECT_EQ(pattern.values, nullptr);
  // Values for a known pattern, in the caller's order.
  for (int64_t row = 0; row < 70; ++row) {
    // Sorting may change the order the routine chose. The values computed next must follow the
    // columns as they now stand, and the lookup by column below would catch values left in the
    // former order.
    std::sort(&pattern.columns[pattern.starts[row] - 1],
              &pattern.columns[pattern.starts[row + 1] - 1]);
  }
  ASSERT_EQ(pattern.multiply(DOD_SPARSE_WHOLE, a, b, 70, 80), 0);
  for (const Arrays<T, I>* c : {&whole, &stepwise, &pattern}) {
    ASSERT_TRUE(std::equal(starts, starts + 71, c->starts));
    auto left = places;
    for (int64_t row = 0; row < 70; ++row) {
      for (int64_t i = c->starts[row] - 1; i < c->starts[row + 1] - 1; ++i) {
        const auto found = left.find({row, c->columns[i] - 1});
        ASSERT_NE(found, left.end());
        ASSERT_LE(std::abs(found->second - widen(c->values[i])), tolerance<T>(80));
        // A place is removed once seen, so a column repeated in a row fails the lookup. As the
        // number of entries equals the number of places, nothing can be left over.
        left.erase(found);
      }
    }
  }

  Vector<T> dense(70 * 80, T(2));
  ASSERT_EQ((Routines<T, I>::csr_into_dense(
                70, 80, 1, a.val.data(), a.indx.data(), a.pntrb.data(), a.ends(), 0, b.val.data(),
                b.indx.data(), b.pntrb.data(), b.ends(), dense.data(), kByRows, 80, T(1), T(-1))),
            0);
  for (int64_t i = 0; i < 70 * 80; ++i) {
    const auto found = places.find({i / 80, i % 80});
    const Wide<T> expected = found == places.end() ? 0 : found->second;
    // The old value 2 times the beta of -1 takes 2 from each product value.
    ASSERT_LE(std::abs(expected - Wide<T>(2) - widen(dense[i])), tolerance<T>(80));
  }

  // Without memory the caller keeps its arrays, and nothing else.
  for (int n = 1, failed = true; failed; ++n) {
    Arrays<T, I> some;
    some.starts = static_cast<I*>(dod_serv_malloc(71 * sizeof(I), 64));
    std::copy_n(starts, 71, some.starts);
    I* const given = some.starts;
    int32_t status;
    {
      // The guard covers the call alone; its outcome is read before it goes out of scope, and the
      // checks run with memory available again.
      const FailingAllocation failing(n);
      status = some.multiply(DOD_SPARSE_REST, a, b, 70, 80);
      failed = failing.failed();
    }
    ASSERT_EQ(status, failed ? 2 : 0);
    EXPECT_EQ(some.starts, given);
    EXPECT_EQ(some.values == nullptr, failed);
  }
  // Row pointers of a product with fewer entries, and of one with more.
  const Compressed<T, I> thin(random_triplets<T>(70, 4), false, 1);
  // The starts come from one product and the rest from another, first too small and then too large
  // for them. The call must notice, return 3 and leave the given starts alone.
  for (const auto& [counted, made] : {std::pair{&thin, &a}, {&a, &thin}}) {
    Arrays<T, I> changed;
    ASSERT_EQ(changed.multiply(DOD_SPARSE_COUNTS, *counted, b, 70, 80), 0);
    I* const given = changed.starts;
    EXPECT_EQ(changed.multiply(DOD_SPARSE_REST, *made, b, 70, 80), 3);
    EXPECT_EQ(changed.starts, given);
    EXPECT_EQ(changed.columns, nullptr);
  }
  Arrays<T, I> none;
  // The last stage needs starts from an earlier one, and 95 is no stage. A product without rows
  // still succeeds and has one start, equal to the base.
  EXPECT_EQ(none.multiply(DOD_SPARSE_REST, a, b, 70, 80), 3);
  EXPECT_EQ(none.multiply(95, a, b, 70, 80), 3);
  EXPECT_EQ(none.multiply(DOD_SPARSE_WHOLE, a, b, 0, 80), 0);
  EXPECT_EQ(none.starts[0], 1);
}

TYPED_TEST(SparseProductsTest, TakesMatricesWithoutEntriesOrArrays) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Call = Routines<T, I>;
  const auto stored = random_triplets<T>(90, 90);
  // All zeros, so each row begins and ends at 0 and the null column and value arrays hold nothing.
  // The 91 starts serve 90 rows as well as 30 rows of blocks.
  std::vector<I> starts(91);
  I* const from = starts.data();
  for (const char format : {'r', 'b'}) {
    const Formatted<T, I> a(stored, format, 0);
    sparse_handle *handle = nullptr, *made = nullptr;
    if (format == 'b') {
      Create<T, I>::bsr(&handle, 0, kByRows, 30, 30, 3, from, from + 1, nullptr, nullptr);
    } else {
      Create<T, I>::csr(&handle, 0, 90, 90, from, from + 1, nullptr, nullptr);
    }
    const OwnedHandle<I> empty(handle);
    for (const int32_t operation : {kPlain, kConjugated}) {
      SCOPED_TRACE(testing::Message() << format << ' ' << operation);
      const auto expect = [&](int32_t status, const Places<T>& places) {
        // The call that fills made runs while the arguments are evaluated, so the handle is there
        // by now. Taking it out frees it at the end and leaves null for the next call.
        const OwnedHandle<I> owned(std::exchange(made, nullptr));
        ASSERT_EQ(status, 0);
        Exported<T, I>(owned.get(), kPlain).expect(places, 0);
      };
      expect(Call::add(operation, a, T(1), handle, &made), places_of(stored, operation));
      // The operation applies to the empty first operand, so the second comes back unturned.
      expect(Call::add(operation, handle, T(1), a, &made), places_of(stored, kPlain));
      expect(Call::multiply(operation, a, handle, &made), {});
      expect(Call::multiply(operation, handle, a, &made), {});
    }
  }
}

TYPED_TEST(SparseProductsTest, RefusesWhatItCannotServe) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Call = Routines<T, I>;
  const auto stored = random_triplets<T>(9, 12);
  const Formatted<T, I> csr(stored, 'r', 0), csc(stored, 'c', 0), blocks(stored, 'b', 0);
  const auto fours = made<I, I, int32_t, int32_t>(to_bsr<I>, csr, 4, kByRows, kPlain);
  sparse_handle* c = nullptr;
  EXPECT_EQ(Call::add(kPlain, csr, T(1), csr, nullptr), 1);
  EXPECT_EQ(Call::add(13, csr, T(1), csr, &c), 3);
  EXPECT_EQ(Call::add(kPlain, csr, T(1), csc, &c), 6);
  // Both are blocks by rows, but of sizes 3 and 4, which cannot be added.
  EXPECT_EQ(Call::add(kPlain, blocks, T(1), fours.get(), &c), 6);
  // Transposed, the first is 12 by 9 and does not match the 9 by 12 second. The product below
  // fails likewise, as 12 columns meet 9 rows.
  EXPECT_EQ(Call::add(kTransposed, csr, T(1), csr, &c), 3);
  EXPECT_EQ(Call::multiply(kPlain, csr, csr, &c), 3);
  // The shapes do not match here either, yet the status is 6 and not 3: the difference of formats
  // is reported first.
  EXPECT_EQ(Call::multiply(kPlain, csr, blocks, &c), 6);
  EXPECT_EQ(c, nullptr);
  Vector<T> dense(144);
  const auto into_dense = [&](uint32_t type, int32_t layout, I ldc, sparse_handle* b) {
    // The first operand is transposed, so the valid call gives a 12 by 12 result, which fills the
    // 144 elements; the other calls each change one argument of it.
    return Call::into_dense(kTransposed, {type, kLower, kStored}, csr, kPlain,
                            {kGeneral, kAll, kStored}, b, T(1), T(0), dense.data(), layout, ldc);
  };
  EXPECT_EQ(into_dense(kGeneral, kByRows, 12, csr), 0);
  EXPECT_EQ(into_dense(kSymmetric, kByRows, 12, csr), 6);
  EXPECT_EQ(into_dense(kGeneral, 100, 12, csr), 3);
  EXPECT_EQ(into_dense(kGeneral, kByRows, -1, csr), 3);
  EXPECT_EQ(into_dense(kGeneral, kByRows, 12, csc), 6);
}

TYPED_TEST(SparseProductsTest, SaysWhenMemoryIsShort) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Call = Routines<T, I>;
  const auto stored = random_triplets<T>(30, 30);
  Vector<T> dense(900);
  for (int call = 0; call < 3; ++call) {
    for (int n = 1, failed = true; failed; ++n) {
      const Formatted<T, I> a(stored, 'r', 0);  // without a transpose
      sparse_handle* c = nullptr;
      int32_t status;
      {
        const FailingAllocation failing(n);
        status = call == 0   ? Call::add(kConjugated, a, T(1), a, &c)
                 : call == 1 ? Call::multiply(kConjugated, a, a, &c)
                             : Call::into_dense(kConjugated, {kGeneral, kAll, kStored}, a,
                                                kTransposed, {kGeneral, kAll, kStored}, a, T(1),
                                                T(0), dense.data(), kByRows, 30);
        failed = failing.failed();
      }
      // Owned before the assertions, which return from the test when they fail.
      const OwnedHandle<I> made(c);
      ASSERT_EQ(status, failed ? 2 : 0) << call << ' ' << n;
      // The pointer must stay null after a failure, and the dense routine, call 2, never sets it.
      ASSERT_EQ(c != nullptr, !failed && call < 2);
    }
  }
}

TEST(SparseProductTest, SharesTheRows) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  // The kernel defined above is the one for double with int64_t, so only that kind can show up at
  // the meeting.
  const Stored<double, int64_t> b(random_triplets<double>(5000, 5000), 'r', 0);
  for (const int64_t rows : {5000, 12}) {
    auto stored = random_triplets<double>(rows, 5000);
    // Twelve full rows hold 60000 entries, so the work is large though the rows are few, and it
    // must still be shared among the threads.
    if (rows < 5000) {  // full ones
      stored.entries.clear();
      for (int64_t i = 0; i < rows * 5000; ++i) stored.entries.push_back({i / 5000, i % 5000, 1.0});
    }
    const Stored<double, int64_t> a(stored, 'r', 0);
    sparse_handle* c = nullptr;
    EXPECT_TRUE(meeting.takes_place([&] { EXPECT_EQ(dod_sparse_spmm_i8(kPlain, a, b, &c), 0); }))
        << rows;
    const OwnedHandle<int64_t> made(c);
  }
}

}  // namespace
