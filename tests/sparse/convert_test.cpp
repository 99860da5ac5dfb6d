// Handles in other formats, against the entries that they were made of.
#include <dlfcn.h>
#include <dod/serv.h>

#include <map>

#include "core/spblas/algebra.hpp"
#include "tests/kit/meeting.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/sparse/places.hpp"

// Converts handles between rows, columns, coordinates and blocks, and checks the exported entries
// against the triplets that they came from, with entries for one place added up. Convert gathers
// the routines for a value and an index type; Exported reads a handle's arrays and compares them
// with what places_of() gives. Some tests change or spoil the caller's arrays after a call, which
// shows whether the handle still reads them or has its own. The wrapped sort kernel reports to
// meeting before it works, and the last test asks meeting about it.
static test::Meeting meeting;

// Stands in front of the library's sort for doubles with 64-bit indices. A thread attends before
// it touches its rows, and then the real sort, found behind this definition by RTLD_NEXT, does the
// work.
void dod::dod_spblas_dcsr_sort(const Csr<double, int64_t>& a, const Range& rows, int64_t* indx,
                               double* val, const int64_t& elements) {
  static const auto real =
      reinterpret_cast<decltype(&dod_spblas_dcsr_sort)>(dlsym(RTLD_NEXT, "dod_spblas_dcsr_sort"));
  meeting.attend();
  real(a, rows, indx, val, elements);
}

namespace {

using namespace test;

template <class T, class I>
struct Convert {
  static constexpr auto csr = DOD_HANDLE_ROUTINE(I, convert_csr);
  static constexpr auto bsr = DOD_HANDLE_ROUTINE(I, convert_bsr);
  static constexpr auto order = DOD_HANDLE_ROUTINE(I, order);
  static constexpr auto copy = DOD_HANDLE_ROUTINE(I, copy_sparse_matrix);
  static constexpr auto transpose = DOD_HANDLE_ROUTINE(I, transposeMatrix);
  static constexpr auto coo_to_csr = DOD_SPARSE_ROUTINE(T, I, convert_coo_to_csr);
  static constexpr auto close_up = DOD_SPARSE_ROUTINE(T, I, convert_4arrays_format);
  static constexpr auto bsrbsr = DOD_SPARSE_ROUTINE(T, I, bsrbsr);
  static constexpr auto bsr_transpose = DOD_SPARSE_ROUTINE(T, I, convert_bsr_transpose);
  static constexpr auto csrbsr = DOD_SPARSE_ROUTINE(T, I, csrbsr);
  static constexpr auto mv = DOD_SPARSE_ROUTINE(T, I, mv);
};

template <class K>
class SparseConvertTest : public TeamTest<5> {};
TYPED_TEST_SUITE(SparseConvertTest, Kinds);

TYPED_TEST(SparseConvertTest, TakesShuffledEntriesThroughAllFormats) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  // Rows longer than a plain sort is good for, and places that come up to three times.
  Triplets<T> entries = random_triplets<T>(120, 150);
  // Entry 0 is added again for i = 0, 30, 60 and so on to 180, whose squares are multiples of 300.
  // There must be at least 300 entries to choose from. push_back() may be given an element of the
  // same vector, even when that has to grow.
  for (int64_t i = 0; i < 200; ++i) entries.entries.push_back(entries.entries[i * i % 300]);
  std::shuffle(entries.entries.begin(), entries.entries.end(), std::mt19937_64(3));
  std::vector<I> rows, columns;
  Vector<T> values;
  for (const auto& e : entries.entries) {
    rows.push_back(I(e.row + 1));
    columns.push_back(I(e.column + 1));
    values.push_back(e.value);
  }
  sparse_handle* handle = nullptr;
  ASSERT_EQ((Create<T, I>::coo(&handle, 1, 120, 150, I(rows.size()), rows.data(), columns.data(),
                               values.data())),
            0);
  const OwnedHandle<I> coo(handle);
  const auto csr = made<I, int32_t>(To::csr, coo.get(), kPlain);
  const Exported<T, I> by_rows(csr.get(), kPlain);
  by_rows.expect(places_of(entries, kPlain), 1);
  EXPECT_EQ(by_rows.sorted, 1);
  // The end of the last row, less the base, is the number of distinct places, so repeated entries
  // were added up and not just put side by side.
  EXPECT_EQ(by_rows.starts[120] - 1, int64_t(places_of(entries, kPlain).size()));

  Exported<T, I> arrays(nullptr, kPlain);  // for what another routine fills in
  // borrowed is 0 because coo_to_csr leaves its arrays to the caller, who has to free them, as
  // SortsAndAddsUpAVeryLongRow does by hand.
  arrays.rows = 120, arrays.columns = 150, arrays.borrowed = 0;
  dod_serv_set_num_threads(1);  // one thread has a way of its own
  arrays.status =
      To::coo_to_csr(coo.get(), &arrays.starts, &arrays.indices, &arrays.values, &arrays.sorted);
  dod_serv_set_num_threads(5);
  arrays.expect(places_of(entries, kPlain), 1);

  // 40 by 50 blocks of 3 become 20 by 25 blocks of 6 laid out by columns, then their conjugate
  // transpose with 150 rows, then blocks of 2. Conjugating and transposing once more in the last
  // export must give the first entries back.
  const auto threes = made<I, I, int32_t, int32_t>(To::bsr, csr.get(), 3, kByRows, kPlain);
  Exported<T, I>(threes.get(), kPlain).expect(places_of(entries, kPlain), 1);
  ASSERT_EQ((To::bsrbsr(threes.get(), 6, kByColumns, kPlain, &handle)), 0);
  const OwnedHandle<I> sixes(handle);
  Exported<T, I>(sixes.get(), kTransposed).expect(places_of(entries, kTransposed), 1);
  const auto turned =
      made<I, I, int32_t, int32_t>(To::bsr_transpose, sixes.get(), 0, 0, kConjugated);
  const Exported<T, I> result(turned.get(), kPlain);
  result.expect(places_of(entries, kConjugated), 1);
  EXPECT_EQ(result.rows, 150);
  ASSERT_EQ((To::bsrbsr(turned.get(), 2, kByRows, kPlain, &handle)), 0);
  const OwnedHandle<I> twos(handle);
  Exported<T, I>(twos.get(), kConjugated).expect(places_of(entries, kPlain), 1);
}

TYPED_TEST(SparseConvertTest, ExportsAndConvertsEveryFormat) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  const auto stored = random_triplets<T>(70, 101);
  for (const auto& [format, base, gap] :
       {std::tuple{'r', 0, 0}, {'r', 1, 2}, {'c', 1, 0}, {'c', 0, 3}, {'o', 0, 0}}) {
    for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
      SCOPED_TRACE(testing::Message() << format << base << ' ' << operation);
      const Stored<T, I> a(stored, format, base, gap);
      const auto expected = places_of(stored, operation);
      const auto csr = made<I, int32_t>(To::csr, a, operation);
      Exported<T, I>(csr.get(), kPlain).expect(expected, base);
      // Neither 70 nor 101 is a multiple of 4 or 80, so the last blocks reach past the edge: 70
      // rows take 18 blocks of 4, which is 72 rows.
      for (const auto& [size, layout] : {std::pair{1, kByRows}, {4, kByColumns}, {80, kByRows}}) {
        const auto bsr = made<I, I, int32_t, int32_t>(To::bsr, a, size, layout, operation);
        const Exported<T, I> blocks(bsr.get(), kPlain);
        blocks.expect(expected, base);
        EXPECT_EQ(blocks.rows % size, 0);
      }
      // The second time the handle has what it needs.
      for (int time : {1, 2}) {
        const Exported<T, I> exported(a, operation);
        exported.expect(expected, base);
        EXPECT_EQ(exported.rows, operation == kPlain ? 70 : 101) << time;
        EXPECT_EQ(exported.columns, operation == kPlain ? 101 : 70);
        // Coordinates have no row starts to lend, so an export makes arrays for them. For the
        // other formats the handle lends what it has, even when the export is transposed.
        EXPECT_EQ(exported.borrowed, format != 'o');
      }
      if (format == 'o') continue;
      ASSERT_EQ(To::order(a), 0);
      const Exported<T, I> ordered(a, operation);
      ordered.expect(expected, base);
      EXPECT_EQ(ordered.sorted, 1);
    }
  }
}

// That row ends lie in an array of their own is no reason to leave the caller's values.
TYPED_TEST(SparseConvertTest, FollowsValuesAfterAnExport) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  auto stored = random_triplets<T>(20, 30);
  Compressed<T, I> rows(stored, false, 1, 3);
  std::vector<I> ends(rows.ends(), rows.ends() + 20);
  sparse_handle* handle = nullptr;
  ASSERT_EQ((Create<T, I>::csr(&handle, 1, 20, 30, rows.pntrb.data(), ends.data(), rows.indx.data(),
                               rows.val.data())),
            0);
  const OwnedHandle<I> a(handle);
  // The rounds expect the first values once, twice and four times. They are doubled behind the
  // handle's back, so an export must not go on giving the values of an earlier one.
  for (int time = 0; time < 3; ++time) {
    Exported<T, I>(handle, kPlain).expect(places_of(stored, kPlain), 1);
    for (T& value : rows.val) value *= T(2);
    for (auto& entry : stored.entries) entry.value *= T(2);
  }
}

// Blocks in no order, told apart by their first element; the others follow it by rows.
TYPED_TEST(SparseConvertTest, OrdersBlocksAndDropsWhatWasKept) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  // The three block rows have 3, 0 and 1 blocks, the first with block columns 3, 1 and 2. Block k,
  // counted from 0, holds 10 k to 10 k + 3, so the values tell where it went.
  std::vector<I> starts = {1, 4, 4, 5}, indices = {3, 1, 2, 1};
  Vector<T> values(16);
  for (int i = 0; i < 16; ++i) values[i] = T(i / 4 * 10 + i % 4);
  sparse_handle* handle = nullptr;
  ASSERT_EQ((Create<T, I>::bsr(&handle, 1, kByRows, 3, 3, 2, starts.data(), starts.data() + 1,
                               indices.data(), values.data())),
            0);
  const OwnedHandle<I> a(handle);
  // Makes the handle keep a transpose of the unsorted blocks, which the ordering then outdates.
  ASSERT_EQ(To::transpose(a.get(), kConjugated), 0);
  ASSERT_EQ(To::order(a.get()), 0);
  // The ordering happens in the caller's own arrays: the blocks that begin with 10 and 20 move
  // before the one that begins with 0.
  EXPECT_EQ(indices, (std::vector<I>{1, 2, 3, 1}));
  EXPECT_EQ(values, (Vector<T>{10, 11, 12, 13, 20, 21, 22, 23, 0, 1, 2, 3, 30, 31, 32, 33}));
  const Exported<T, I> exported(a.get(), kPlain);
  EXPECT_EQ(exported.sorted, 1);
  // The first row runs through the top lines of its three blocks, 10 11, 20 21 and 0 1, and the
  // second through their lower lines.
  EXPECT_EQ(Vector<T>(exported.values, exported.values + 16),
            (Vector<T>{10, 11, 20, 21, 0, 1, 12, 13, 22, 23, 2, 3, 30, 31, 32, 33}));
  const auto turned = made<I, I, int32_t, int32_t>(To::bsr_transpose, a.get(), 0, 0, kTransposed);
  const Exported<T, I> columns(turned.get(), kPlain);
  EXPECT_EQ(Vector<T>(columns.values, columns.values + 8),
            (Vector<T>{10, 12, 30, 32, 11, 13, 31, 33}));
}

// Entries for one place add up, except in rows that were there before.
TYPED_TEST(SparseConvertTest, AddsUpWhatLiesInOnePlace) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  std::vector<I> starts = {0, 3, 4}, indices = {1, 0, 1, 0};
  for (const char format : {'r', 'c', 'b'}) {
    const int64_t size = format == 'b' ? 2 : 1, elements = size * size;
    Vector<T> values(4 * elements);
    Triplets<T> stored{2 * size, 2 * size, {}};
    for (int64_t i = 0; i < 4 * elements; ++i) {
      // Small powers of two add up exactly. For rows the four values are 1, 2, 4 and 8, and place
      // (0, 1) gets 1 + 4 = 5.
      values[i] = T(1 << i % 5);
      const int64_t entry = i / elements, line = entry / 3 * size + i / size % size,
                    place = indices[entry] * size + i % size;
      stored.entries.push_back(
          {format == 'c' ? place : line, format == 'c' ? line : place, values[i]});
    }
    sparse_handle* handle = nullptr;
    const auto create = [&](auto routine, auto... more) {
      return routine(&handle, 0, more..., starts.data(), starts.data() + 1, indices.data(),
                     values.data());
    };
    ASSERT_EQ(format == 'b'   ? create(Create<T, I>::bsr, kByRows, 2, 2, 2)
              : format == 'c' ? create(Create<T, I>::csc, 2, 2)
                              : create(Create<T, I>::csr, 2, 2),
              0);
    const OwnedHandle<I> a(handle);
    for (const int32_t operation : {kPlain, kTransposed, kConjugated}) {
      SCOPED_TRACE(testing::Message() << format << ' ' << operation);
      const auto places = places_of(stored, operation);
      const auto rows = made<I, int32_t>(To::csr, handle, operation);
      const Exported<T, I> exported(rows.get(), kPlain);
      exported.expect(places, 0);
      // Rows keep their 4 entries although two share a place; columns come to 3, and the 16
      // elements of the blocks to 12.
      EXPECT_EQ(exported.starts[exported.rows],
                I(format == 'r' ? stored.entries.size() : places.size()));
    }
  }
}

// Their rows have each column twice, which is no order.
TYPED_TEST(SparseConvertTest, OrdersRowsOfTwoBlocksInOnePlace) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  // Both blocks lie in block column 0, so a row reads columns 0, 1, 0, 1. Ordering whole blocks
  // cannot change that, and sorted has to stay 0.
  std::vector<I> starts = {0, 2}, indices = {0, 0};
  Vector<T> values = {T(1), T(2), T(3), T(4), T(5), T(6), T(7), T(8)};
  sparse_handle* handle = nullptr;
  ASSERT_EQ((Create<T, I>::bsr(&handle, 0, kByRows, 1, 1, 2, starts.data(), starts.data() + 1,
                               indices.data(), values.data())),
            0);
  const OwnedHandle<I> blocks(handle);
  ASSERT_EQ(To::order(blocks.get()), 0);
  const Exported<T, I> arrays(blocks.get(), kPlain);
  EXPECT_EQ(arrays.sorted, 0);
  // The second handle is made on arrays that the first has exported, so blocks and arrays must
  // outlive it.
  ASSERT_EQ((Create<T, I>::csr(&handle, 0, 2, 2, arrays.starts, arrays.starts + 1, arrays.indices,
                               arrays.values)),
            0);
  const OwnedHandle<I> rows(handle);
  ASSERT_EQ(To::order(rows.get()), 0);
  const Exported<T, I> exported(rows.get(), kPlain);
  EXPECT_EQ(exported.sorted, 1);
  EXPECT_EQ(std::vector<I>(exported.indices, exported.indices + 8),
            (std::vector<I>{0, 0, 1, 1, 0, 0, 1, 1}));
}

// Whoever has exported the handle's own arrays may read them for as long as it lives.
TYPED_TEST(SparseConvertTest, KeepsArraysThatItHasLent) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  const auto stored = random_triplets<T>(90, 90);
  const Stored<T, I> with_gaps(stored, 'r', 1, 2), plain(stored, 'r', 1);
  // Its row ends lie apart, so that only the positions become its own.
  std::vector<I> ends(plain.arrays.ends(), plain.arrays.ends() + 90);
  sparse_handle* handle = nullptr;
  ASSERT_EQ((Create<T, I>::csr(&handle, 1, 90, 90, const_cast<I*>(plain.arrays.pntrb.data()),
                               ends.data(), const_cast<I*>(plain.arrays.indx.data()),
                               const_cast<T*>(plain.arrays.val.data()))),
            0);
  const OwnedHandle<I> with_ends(handle);
  const auto converted = made<I, int32_t>(To::csr, plain, kPlain);
  for (sparse_handle* const a :
       {plain.handle.get(), with_gaps.handle.get(), handle, converted.get()}) {
    // Exported before the copy and checked after it: the handle goes over to new arrays, and those
    // lent earlier must still hold the same entries, the transposed ones included.
    const Exported<T, I> lent(a, kPlain), turned(a, kConjugated);
    ASSERT_EQ(To::copy(a), 0);
    lent.expect(places_of(stored, kPlain), 1);
    turned.expect(places_of(stored, kConjugated), 1);
  }
}

// The caller may change its arrays once the handle has its own, and what was kept follows them.
TYPED_TEST(SparseConvertTest, KeepsUpWithTheArrays) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  const auto stored = random_triplets<T>(90, 90);
  const auto expected = places_of(stored, kConjugated);
  for (const auto change : {To::copy, To::close_up, To::order}) {
    Stored<T, I> a(stored, 'r', 1, change == To::order ? 0 : 2);
    // The hint and optimize() come first, so that the handle may keep something for the conjugated
    // product, which the change must then carry along.
    ASSERT_EQ(ForAll<I>::set_mv(a, kConjugated, {kGeneral, 0, 0}, 1000), 0);
    ASSERT_EQ(ForAll<I>::optimize(a), 0);
    ASSERT_EQ(change(a), 0);
    // After copy and close_up the handle must not read the caller's values again; if it did, NaN
    // would get into its products. An ordering goes on working with the caller's arrays, so there
    // the values have to stay.
    if (change != To::order) std::fill(a.arrays.val.begin(), a.arrays.val.end(), T(NAN));
    Exported<T, I>(a, kConjugated).expect(expected, 1);
    const auto x = random_vector<T>(90);
    Vector<T> y(90);
    ASSERT_EQ((To::mv(kConjugated, T(1), a, {kGeneral, 0, 0}, x.data(), T(0), y.data())), 0);
    const auto product =
        plain_product(operand(stored, kConjugated, {kGeneral, 0, 0}), 1, T(1), x, T(0), x);
    EXPECT_LT(max_difference(y, product), tolerance<T>(90));

    // Also when there is nothing left to sort.
    if (change != To::order) continue;
    // The values double and the factor halves, so the product stays what it was. A transpose kept
    // from before would give half of it.
    for (T& value : a.arrays.val) value *= T(2);
    ASSERT_EQ(To::order(a), 0);
    ASSERT_EQ((To::mv(kConjugated, T(0.5), a, {kGeneral, 0, 0}, x.data(), T(0), y.data())), 0);
    EXPECT_LT(max_difference(y, product), tolerance<T>(90));
  }
}

// Products take the transpose that was made for them, conjugated or not, with its values.
TYPED_TEST(SparseConvertTest, MakesTheTransposeForLaterProducts) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  const auto stored = random_triplets<T>(90, 90);
  const auto x = random_vector<T>(90);
  // A transpose made with conjugation must also serve products without it, and the other way
  // round, so the four pairs are tried.
  for (const int32_t wanted : {kTransposed, kConjugated}) {
    const auto product =
        plain_product(operand(stored, wanted, {kGeneral, 0, 0}), 1, T(1), x, T(0), x);
    for (const int32_t made : {kTransposed, kConjugated}) {
      Stored<T, I> a(stored, 'r', 1);
      ASSERT_EQ(To::transpose(a, made), 0);
      // From here on the product can only be right if it takes its values from the transpose.
      std::fill(a.arrays.val.begin(), a.arrays.val.end(), T(NAN));
      Vector<T> y(90);
      ASSERT_EQ((To::mv(wanted, T(1), a, {kGeneral, 0, 0}, x.data(), T(0), y.data())), 0);
      EXPECT_LT(max_difference(y, product), tolerance<T>(90)) << wanted << ' ' << made;
    }
  }
}

// More block columns than block rows, room between the blocks, and two entries for one place.
TYPED_TEST(SparseConvertTest, ConvertsPlainArraysToBlocksAndBack) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto convert = Convert<T, I>::csrbsr;
  // Row 0 has columns 20, 2 and 20, row 1 has 19, row 2 is empty, and row 3 has 1 and 2. With size
  // 3, columns 19 and 20 fall into block column 7, and 1 and 2 into block column 1, which makes
  // three blocks.
  std::vector<I> pntr = {1, 4, 5, 5, 7}, indx = {20, 2, 20, 19, 1, 2};
  Vector<T> val = {1, 2, 3, 4, 5, 6};
  const I rows = 4, size = 3, stride = 10;
  for (const I by_columns : {0, 1}) {
    // One index and ten values more than three blocks need, so that writing too far shows.
    std::vector<I> block_pntr(3, -1), block_indx(4, -7);
    Vector<T> block_val(40, T(77));
    const auto to_blocks = [&](I mode, I stride) {
      const I job[] = {0, 1, by_columns, 0, 0, mode};
      return convert(job, &rows, &size, &stride, val.data(), indx.data(), pntr.data(),
                     block_val.data(), block_indx.data(), block_pntr.data());
    };
    // A block of 3 by 3 takes 9 places, so a stride of 8 is refused.
    EXPECT_EQ(to_blocks(-1, 8), 3);
    ASSERT_EQ(to_blocks(-1, stride), 0);
    // With mode -1 the first place gets the number of blocks, 3, where mode 1 then puts the first
    // start, 1. The other two are the same in both.
    EXPECT_EQ(block_pntr, (std::vector<I>{3, 3, 4}));
    ASSERT_EQ(to_blocks(1, stride), 0);
    EXPECT_EQ(block_pntr, (std::vector<I>{1, 3, 4}));
    EXPECT_EQ(block_indx, (std::vector<I>{1, 7, 1, -7}));
    Vector<T> expected(40, T(77));
    // Places of a block without an entry get zeros; the tenth place, up to the stride, keeps 77.
    for (int block : {0, 10, 20}) std::fill_n(&expected[block], 9, T(0));
    const auto at = [&](int block, int i, int j) -> T& {
      return expected[10 * block + (by_columns ? i + 3 * j : 3 * i + j)];
    };
    at(0, 0, 1) = 2;
    at(1, 0, 1) = 4;  // 1 + 3
    at(1, 1, 0) = 4;
    at(2, 0, 0) = 5;
    at(2, 0, 1) = 6;
    EXPECT_EQ(block_val, expected);

    // Two block rows give six rows, so the two past the first four come out empty. Zeros in the
    // blocks do not become entries, and the two entries for column 20 stay one, which leaves five.
    const I job[] = {1, 1, by_columns, 1, 0, 1}, block_rows = 2;
    std::vector<I> back_pntr(7), back_indx(6, -7);
    Vector<T> back_val(6, T(77));
    ASSERT_EQ(convert(job, &block_rows, &size, &stride, back_val.data(), back_indx.data(),
                      back_pntr.data(), block_val.data(), block_indx.data(), block_pntr.data()),
              0);
    EXPECT_EQ(back_pntr, (std::vector<I>{1, 3, 4, 4, 6, 6, 6}));
    EXPECT_EQ(back_indx, (std::vector<I>{2, 20, 19, 1, 2, -7}));
    EXPECT_EQ(back_val, (Vector<T>{2, 4, 4, 5, 6, 77}));
  }
}

TYPED_TEST(SparseConvertTest, MakesNothingWithoutMemory) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  const auto stored = random_triplets<T>(40, 60);
  const Stored<T, I> coo(stored, 'o', 0), csr(stored, 'r', 0, 1);
  const auto bsr = made<I, I, int32_t, int32_t>(To::bsr, csr, 2, kByRows, kPlain);
  using Handle = sparse_handle*;
  // bsrbsr reports failures as negative numbers; its sign is turned so that one check fits the
  // whole list.
  const std::function<int32_t(Handle*)> conversions[] = {
      [&](Handle* to) { return To::csr(coo, kConjugated, to); },
      [&](Handle* to) { return To::csr(csr, kPlain, to); },
      [&](Handle* to) { return To::csr(bsr.get(), kTransposed, to); },
      [&](Handle* to) { return To::bsr(coo, 3, kByColumns, kPlain, to); },
      [&](Handle* to) { return To::bsr_transpose(bsr.get(), 0, 0, kConjugated, to); },
      [&](Handle* to) { return -int32_t(To::bsrbsr(bsr.get(), 4, kByRows, kPlain, to)); },
  };
  for (const auto& convert : conversions) {
    bool failed = true;
    // Refuses one allocation after the other until a conversion meets no refusal. handle starts as
    // null in each round, so the check below sees whether this very call has set it.
    for (int n = 1; failed; ++n) {
      sparse_handle* handle = nullptr;
      int32_t status;
      {
        const FailingAllocation failing(n);
        status = convert(&handle);
        failed = failing.failed();
      }
      // A sort does without.
      ASSERT_TRUE(status == 0 || (failed && status == 2)) << n;
      ASSERT_EQ(handle != nullptr, status == 0);
      ForAll<I>::destroy(handle);
    }
  }
}

TYPED_TEST(SparseConvertTest, ConvertsMatricesWithoutEntries) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  sparse_handle* handle = nullptr;
  for (const auto create : {Create<T, I>::csr, Create<T, I>::csc}) {
    ASSERT_EQ(create(&handle, 1, 0, 0, nullptr, nullptr, nullptr, nullptr), 0);
    const OwnedHandle<I> none(handle);
    for (int32_t operation : {kPlain, kConjugated}) {
      Exported<T, I>(none.get(), operation).expect({}, 1);
      const auto blocks = made<I, I, int32_t, int32_t>(To::bsr, none.get(), 3, kByRows, operation);
      Exported<T, I>(blocks.get(), operation).expect({}, 1);
    }
  }
  // An empty std::vector gives null.
  I starts[] = {1, 1, 1, 1, 1}, column = 1;
  for (const char format : {'r', 'c', 'b'}) {
    for (I* const indices : {&column, static_cast<I*>(nullptr)}) {
      SCOPED_TRACE(testing::Message() << format << (indices != nullptr));
      const auto create = [&](auto routine, auto... more) {
        return routine(&handle, 1, more..., starts, starts + 1, indices, nullptr);
      };
      ASSERT_EQ(format == 'b'   ? create(Create<T, I>::bsr, kByRows, 4, 4, 2)
                : format == 'c' ? create(Create<T, I>::csc, 4, 4)
                                : create(Create<T, I>::csr, 4, 4),
                0);
      const OwnedHandle<I> empty(handle);
      for (const int32_t operation : {kPlain, kConjugated}) {
        Exported<T, I>(handle, operation).expect({}, 1);
        Exported<T, I>(made<I, int32_t>(To::csr, handle, operation).get(), operation).expect({}, 1);
      }
      EXPECT_EQ(To::transpose(handle, kTransposed), 0);
      EXPECT_EQ(To::order(handle), 0);
      EXPECT_EQ(To::copy(handle), 0);
    }
  }
  ASSERT_EQ((Create<T, I>::coo(&handle, 1, 4, 5, 0, nullptr, nullptr, nullptr)), 0);
  const OwnedHandle<I> coo(handle);
  const Exported<T, I> exported(coo.get(), kTransposed);
  exported.expect({}, 1);
  // Transposed, 4 by 5 has five rows, so starts has six places, and the last holds the base.
  EXPECT_EQ(exported.starts[5], 1);
}

// One of them, the others share entries.
TYPED_TEST(SparseConvertTest, TakesReversedRowsForEmptyOnes) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  // Row 0 is entries 0 to 2. Row 1 goes from 5 to 1 and counts as empty. Row 2 is entries 2 to 5
  // and shares entry 2 with row 0. That makes 3 + 0 + 4 = 7 entries from arrays of 6, so laid end
  // to end the rows need more room than the caller's arrays have. Place (2, 2) gets 3 + 6 = 9.
  I starts[] = {0, 5, 2}, ends[] = {3, 1, 6}, columns[] = {0, 1, 2, 0, 1, 2};
  T values[] = {1, 2, 3, 4, 5, 6};
  const Triplets<T> stored{
      3, 3, {{0, 0, 1}, {0, 1, 2}, {0, 2, 3}, {2, 2, 3}, {2, 0, 4}, {2, 1, 5}, {2, 2, 6}}};
  for (const auto change : {To::copy, To::close_up}) {
    for (const int32_t operation : {kPlain, kTransposed}) {
      sparse_handle* handle = nullptr;
      ASSERT_EQ((Create<T, I>::csr(&handle, 0, 3, 3, starts, ends, columns, values)), 0);
      const OwnedHandle<I> a(handle);
      Exported<T, I>(made<I, int32_t>(To::csr, handle, operation).get(), kPlain)
          .expect(places_of(stored, operation), 0);
      ASSERT_EQ(change(handle), 0);
      Exported<T, I>(handle, operation).expect(places_of(stored, operation), 0);
    }
  }
}

TYPED_TEST(SparseConvertTest, RefusesWhatItCannotConvert) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using To = Convert<T, I>;
  const auto stored = random_triplets<T>(9, 12);
  const Stored<T, I> coo(stored, 'o', 0), csr(stored, 'r', 0);
  const auto threes = made<I, I, int32_t, int32_t>(To::bsr, csr, 3, kByRows, kPlain);
  sparse_handle* handle = nullptr;
  // The matrix has 9 rows in blocks of 3. A size of 2 is neither a multiple nor a divisor of 3; 6
  // is a multiple of 3, but 9 rows do not divide by it.
  for (const auto& [size, layout, status] :
       {std::tuple{2, kByRows, -9}, {0, kByRows, -9}, {6, kByRows, -10}, {3, 100, -20}}) {
    EXPECT_EQ(To::bsrbsr(threes.get(), size, layout, kPlain, &handle), status);
  }
  EXPECT_EQ(To::bsrbsr(csr, 1, kByRows, kPlain, &handle), 5);
  EXPECT_EQ(To::csr(csr, 13, &handle), 3);
  EXPECT_EQ(To::csr(nullptr, kPlain, &handle), 1);
  EXPECT_EQ(To::bsr(csr, 0, kByRows, kPlain, &handle), 3);
  EXPECT_EQ(To::bsr(csr, 1, 103, kPlain, &handle), 3);
  // One block of this size is beyond memory, hence status 2, as for a refused allocation.
  EXPECT_EQ(To::bsr(csr, std::numeric_limits<I>::max(), kByRows, kPlain, &handle), 2);
  EXPECT_EQ(handle, nullptr);
  EXPECT_EQ(To::order(coo), 6);
  EXPECT_EQ(To::order(nullptr), 1);
  EXPECT_EQ(To::copy(nullptr), 5);
  EXPECT_EQ(To::transpose(coo, kTransposed), 6);
  I number, *indices;
  T* values;
  for (int missing = 0; missing < 7; ++missing) {
    const auto unless = [&](int which, auto* place) { return which == missing ? nullptr : place; };
    EXPECT_EQ((Export<T, I>::csr(csr, kPlain, unless(0, &number), unless(1, &number),
                                 unless(2, &number), unless(3, &indices), unless(4, &indices),
                                 unless(5, &values), unless(6, &number))),
              1);
  }
  // Entries outside a matrix of 3 rows and 4 columns, whose conversion would write there.
  for (const auto& [base, row, column] :
       {std::tuple{0, 3, 0}, {0, 0, 4}, {0, -1, 0}, {1, 0, 1}, {1, 1, 0}, {1, 4, 1}, {1, 1, 5}}) {
    // The first entry lies in the corner and is good, so the status must come from the second.
    I rows[] = {I(base), I(row)}, columns[] = {I(base), I(column)};
    T values[] = {T(1), T(1)};
    EXPECT_EQ((Create<T, I>::coo(&handle, base, 3, 4, 2, rows, columns, values)), 3)
        << base << ' ' << row << ' ' << column;
  }
  EXPECT_EQ(handle, nullptr);
}

TEST(SparseCooTest, SortsAndAddsUpAVeryLongRow) {
  constexpr int32_t kRow = 2, kColumns = 20'000'000, kEntries = 30'000;
  std::vector<int32_t> rows(kEntries, kRow), columns(kEntries);
  std::vector<double> values(kEntries);
  std::map<int32_t, double> sums;
  // The factor and 20,000,000 have no common divisor above 1, so 15,000 different columns come
  // out, and i and i + 15,000 share one. The product needs 64 bits: 14,999 times the factor is
  // about 1.1e11.
  for (int32_t i = 0; i < kEntries; ++i) {
    // Every column comes twice, far apart.
    columns[i] = int32_t(int64_t{i % (kEntries / 2)} * 7'654'321 % kColumns);
    // The inner assignment runs first: the value is stored and then added to its column. Sums such
    // as 2 i + 15,000 are whole numbers that double holds exactly, which allows the comparison
    // with ASSERT_EQ below.
    sums[columns[i]] += values[i] = i;
  }
  sparse_handle* coo = nullptr;
  ASSERT_EQ(dod_sparse_d_create_coo_i4(&coo, 0, 5, kColumns, kEntries, rows.data(), columns.data(),
                                       values.data()),
            0);
  int32_t *starts, *indices, sorted;
  double* sum;
  ASSERT_EQ(dod_sparse_d_convert_coo_to_csr_i4(coo, &starts, &indices, &sum, &sorted), 0);
  EXPECT_EQ(starts[kRow], 0);
  ASSERT_EQ(starts[kRow + 1], int32_t(sums.size()));
  int32_t at = 0;
  // std::map goes through its keys in ascending order, so this also checks that the indices are
  // sorted.
  for (const auto& [column, expected] : sums) {
    ASSERT_EQ(indices[at], column);
    ASSERT_EQ(sum[at++], expected);
  }
  dod_serv_free(starts);
  dod_serv_free(indices);
  dod_serv_free(sum);
  dod_sparse_destroy_i4(coo);
}

TEST(SparseOrderTest, SharesTheRows) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  // The types must be those of the wrapped sort, as nobody would attend the meeting from a sort
  // for others.
  const Stored<double, int64_t> a(random_triplets<double>(5000, 5000), 'r', 0);
  EXPECT_TRUE(meeting.takes_place([&] { EXPECT_EQ(dod_sparse_order_i8(a), 0); }));
}

}  // namespace
