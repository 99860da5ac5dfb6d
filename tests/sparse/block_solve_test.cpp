// Solves with blocks and with many columns: for a chosen X and B = op(A) X from the triplets they
// return X.
#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/sparse_solve.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "core/spblas/bsr.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/sparse/blocks.hpp"
#include "tests/sparse/natural_order.hpp"

namespace {

// Solves triangular and diagonal systems through sparse handles and compares the answers with
// solutions chosen beforehand. System draws X, multiplies it by op(A) to get B, and expect() has
// the library solve for 2 X. The replaced operator new lets the memory test refuse one chosen
// allocation through a counter. The wrapped kernel counts its calls before it passes them on,
// which tells a test which way a solve went. Both counters belong to the whole program, so a test
// sets them just before the calls that it watches.
std::atomic<int> objects_left;  // until one is refused, counted from 1; 0: none is

// With objects_left at 3, three allocations see 3, 2 and 1; the third throws and leaves 0, from
// where nothing more is refused. The exchange hands a value to one thread only, so of several
// threads that allocate at once just one is refused.
void* object(size_t alignment, size_t bytes) {
  int left = objects_left;
  while (left > 0 && !objects_left.compare_exchange_weak(left, left - 1)) {
  }
  if (left == 1) throw std::bad_alloc();
  // aligned_alloc wants a multiple of the alignment. This takes the next one above bytes, so with
  // an alignment of 16 a request for 0 gets 16 and one for 16 gets 32, and the size is never zero.
  void* const block = std::aligned_alloc(alignment, (bytes + alignment) / alignment * alignment);
  return block ? block : throw std::bad_alloc();
}

}  // namespace

// The library's containers find these before those of the standard library. ThreadSanitizer's
// own take their place, and then nothing is refused.
#define WEAK __attribute__((weak))
WEAK void* operator new(size_t bytes) { return object(16, bytes); }
WEAK void* operator new(size_t bytes, std::align_val_t alignment) {
  return object(size_t(alignment), bytes);
}
WEAK void operator delete(void* block) noexcept { std::free(block); }
WEAK void operator delete(void* block, size_t) noexcept { std::free(block); }
WEAK void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
WEAK void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }
#undef WEAK

// Takes the calls meant for the library's kernel of the same name. RTLD_NEXT looks behind this
// definition for the real one; an ordinary lookup could find this function again and recurse
// without end.
bool dod::dod_spblas_lp64_dbsr_solve(const Bsr<double, int32_t>& a, const Variant& variant,
                                     const Dense<double>& x, const BlockFactors<double>& factors) {
  ++in_natural_order;
  static const auto kernel = reinterpret_cast<decltype(&dod_spblas_lp64_dbsr_solve)>(
      dlsym(RTLD_NEXT, "dod_spblas_lp64_dbsr_solve"));
  return kernel(a, variant, x, factors);
}

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto trsv = DOD_SPARSE_ROUTINE(T, I, trsv);
  static constexpr auto trsm = DOD_SPARSE_ROUTINE(T, I, trsm);
};

template <class I>
struct Analysis {
  static constexpr auto set_sv = DOD_HANDLE_ROUTINE(I, set_sv_hint);
  static constexpr auto set_sm = DOD_HANDLE_ROUTINE(I, set_sm_hint);
  static constexpr auto bsr_trsv = DOD_HANDLE_ROUTINE(I, optimize_bsr_trsv);
  static constexpr auto bsr_trsm = DOD_HANDLE_ROUTINE(I, optimize_bsr_trsm);
};

constexpr int64_t kSize = 3;  // of the blocks

template <class K>
class BlockSolveTest : public TeamTest<8> {};
TYPED_TEST_SUITE(BlockSolveTest, Kinds);

// A system with some known solutions.
template <class T>
struct System {
  int64_t order;
  Vector<T> x, b;

  // Members are initialised in the order of their declaration, which this relies on: x needs
  // order, and b needs x. Both lie column after column, order elements apiece, so a system with
  // 400 columns also serves solves with its first 1 or 7.
  System(const Triplets<Wide<T>>& op, int64_t columns)
      : order(op.rows),
        x(random_vector<T>(order * columns, 3)),
        b(plain_product(op, columns, T(1), x, T(), x)) {}

  // Solves for 2 x with some columns, in place or not.
  template <class I>
  void expect(const sparse_handle* a, int32_t operation, const sparse_descr& descr, int32_t layout,
              int64_t columns, bool in_place) const {
    const bool by_rows = layout == kByRows;
    // Two places more than a line needs: with order 60 and 7 columns, 9 by rows and 62 by columns.
    // The places in between hold 77 and are part of the comparison below, so a solve that writes
    // there is noticed.
    const int64_t leading = (by_rows ? columns : order) + 2;
    const auto given = laid_out(b, order, columns, by_rows, leading, T(77));
    Vector<T> y(given);
    const T* const from = in_place ? y.data() : given.data();
    // The factor 2 must reach the result: op(A) Y = 2 B gives Y = 2 X. On a failure ASSERT leaves
    // just this function, and the caller goes on with its next case.
    ASSERT_EQ((Routines<T, I>::trsm(operation, T(2), a, descr, layout, from, columns, leading,
                                    y.data(), leading)),
              0);
    Vector<T> twice(x);
    for (T& element : twice) element *= T(2);
    ASSERT_LT(max_difference(y, laid_out(twice, order, columns, by_rows, leading, T(77))),
              100 * tolerance<T>(order))
        << "layout " << layout << ", columns " << columns;
  }
};

std::vector<sparse_descr> solvable_descriptors() {
  std::vector<sparse_descr> all;
  for (uint32_t type : {kTriangular, kDiagonal, kBlockTriangular, kBlockDiagonal}) {
    for (uint32_t fill : {kLower, kUpper}) {
      for (uint32_t diag : {kStored, kUnit}) all.push_back({type, fill, diag});
    }
  }
  return all;
}

TYPED_TEST(BlockSolveTest, SolvesForEveryFormatOperationAndDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = solvable_triplets<T>(20 * kSize);
  Blocks<T, I> from_0(stored, kSize, 0, true, 1), from_1(stored, kSize, 1, false);
  const Stored<T, I> rows(stored, 'r', 0), columns(stored, 'c', 1), places(stored, 'o', 1);
  const OwnedHandle<I> by_rows = with_blocks(from_0, 0, true),
                       by_columns = with_blocks(from_1, 1, false);
  for (const sparse_descr& descr : solvable_descriptors()) {
    for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
      SCOPED_TRACE(testing::Message()
                   << descr.type << ' ' << descr.fill << ' ' << descr.diag << ' ' << operation);
      // Block types count whole blocks here. The system further down is made by operand() instead,
      // for the formats that have no blocks.
      const System<T> in_blocks(block_operand(stored, kSize, operation, descr), 400);
      for (const auto* a : {by_rows.get(), by_columns.get()}) {
        Vector<T> y(in_blocks.b.begin(), in_blocks.b.begin() + stored.rows);
        ASSERT_EQ((Routines<T, I>::trsv(operation, T(1), a, descr, y.data(), y.data())), 0);
        const Vector<T> first(in_blocks.x.begin(), in_blocks.x.begin() + stored.rows);
        ASSERT_LT(max_difference(y, first), 10 * tolerance<T>(stored.rows));
        for (int64_t n : {1, 7, 400}) {
          for (int32_t layout : {kByRows, kByColumns}) {
            in_blocks.template expect<I>(a, operation, descr, layout, n, n == 7);
          }
        }
      }
      const System<T> single(operand(stored, operation, descr), 7);
      for (const sparse_handle* a :
           {rows.handle.get(), columns.handle.get(), places.handle.get()}) {
        for (int32_t layout : {kByRows, kByColumns}) {
          single.template expect<I>(a, operation, descr, layout, 7, layout == kByRows);
        }
      }
    }
  }
}

// Full blocks on the diagonal, and some a while before and after them, so that levels are wide.
template <class T>
Triplets<T> layered(int64_t block_rows, int64_t size) {
  std::mt19937_64 random(7);
  const int64_t order = block_rows * size;
  Triplets<T> made{order, order, {}};
  for (int64_t row = 0; row < order; ++row) {
    const int64_t block = row / size;
    // For block 200 of 600 these are blocks 29, 50, 200, 350 and 369; block 0 has just 0, 150 and
    // 169. The first 150 block rows have nothing before the diagonal, so a lower solve can begin
    // with them side by side.
    for (const int64_t offset : {-171, -150, 0, 150, 169}) {
      if (block + offset < 0 || block + offset >= block_rows) continue;
      for (int64_t i = 0; i < size; ++i) {
        const int64_t column = (block + offset) * size + i;
        // Divided by the size, the sum over a row of a block does not grow with larger blocks,
        // next to the 4 on the diagonal.
        const T value = random_value<T>(random) / Real<T>(size);
        made.entries.push_back({row, column, row == column ? T(4) : value});
      }
    }
  }
  return made;
}

// Analysed on 8 threads, solved on 8, on 3, on 1 and inside a parallel region.
TYPED_TEST(BlockSolveTest, SolvesOnAnyNumberOfThreadsOnceAnalysed) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for (const auto& [size, by_rows] : {std::pair{3, true}, {5, false}}) {
    const auto stored = layered<T>(600, size);
    Blocks<T, I> blocks(stored, size, 1, by_rows);
    for (const sparse_descr& descr : {sparse_descr{kTriangular, kLower, kStored},
                                      {kTriangular, kUpper, kUnit},
                                      {kBlockTriangular, kLower, kStored},
                                      {kBlockTriangular, kUpper, kStored},
                                      {kBlockTriangular, kUpper, kUnit}}) {
      for (int32_t operation : {kPlain, kTransposed, kConjugated}) {
        SCOPED_TRACE(testing::Message() << size << ' ' << descr.type << ' ' << descr.fill << ' '
                                        << descr.diag << ' ' << operation);
        const Stored<T, I> rows(stored, 'r', 1);
        const OwnedHandle<I> block_rows = with_blocks(blocks, 1, by_rows);
        for (const bool has_blocks : {true, false}) {
          sparse_handle* const a = has_blocks ? block_rows.get() : rows.handle.get();
          dod_serv_set_num_threads(8);
          // The hint names 7 columns laid out by rows, while the solves below also bring 3 and 1
          // laid out by columns: the analysis must not tie the handle to the case that it was made
          // for.
          ASSERT_EQ(Analysis<I>::set_sm(a, operation, descr, kByRows, 7, 100), 0);
          ASSERT_EQ(ForAll<I>::optimize(a), 0);
          const System<T> system(has_blocks ? block_operand(stored, size, operation, descr)
                                            : operand(stored, operation, descr),
                                 7);
          // Reset after the analysis, so that just the solves count. On 8 and on 3 threads none of
          // them may take the kernel in natural order.
          in_natural_order = 0;
          system.template expect<I>(a, operation, descr, kByRows, 7, false);
          system.template expect<I>(a, operation, descr, kByColumns, 3, true);
          system.template expect<I>(a, operation, descr, kByColumns, 1, true);
          dod_serv_set_num_threads(3);
          system.template expect<I>(a, operation, descr, kByRows, 7, true);
          EXPECT_EQ(in_natural_order, 0);
          dod_serv_set_num_threads(1);
          system.template expect<I>(a, operation, descr, kByRows, 7, true);
          // One thread is expected to go in natural order. The wrapper above counts for doubles
          // with 32-bit indices, and for the other kinds the count has to stay 0.
          EXPECT_EQ(in_natural_order > 0, (std::is_same_v<TypeParam, Kind<double, int32_t>>));
          dod_serv_set_num_threads(8);
#pragma omp parallel num_threads(2)
          // Two threads solve with one handle at the same time, which works only if neither
          // disturbs what the other reads there. Their vectors are their own, as expect() makes
          // them afresh.
          system.template expect<I>(a, operation, descr, kByRows, 7, true);
        }
      }
    }
  }
}

// Two of three blocks on the diagonal are nearly singular, as a whole or in the triangle that
// counts. Products with their inverses would leave much of a B whose X is small.
TYPED_TEST(BlockSolveTest, LeavesLittleOfBWithNearlySingularBlocks) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for (const auto& [size, by_rows] : {std::pair{3, true}, {5, false}}) {
    for (const uint32_t type : {kTriangular, kBlockTriangular}) {
      auto stored = layered<T>(600, size);
      for (auto& e : stored.entries) {
        const int64_t block = e.row / size, i = e.row % size, j = e.column % size;
        if (e.column / size != block || block % 3 == 0) continue;
        // Whole blocks become Hilbert matrices, with 1, 1/2, 1/3 in the first row, whose columns
        // are almost dependent. For a triangle, 0.02 on the diagonal beside ones is enough: with
        // size 3 the first column of the lower one's inverse is 50, -2500, 122500.
        e.value = type == kBlockTriangular ? T(1) / T(i + j + 1) : T(i == j ? 0.02 : 1);
      }
      Blocks<T, I> blocks(stored, size, 0, by_rows);
      constexpr int64_t kColumns = 3;
      for (const uint32_t fill : {kLower, kUpper}) {
        for (const int32_t operation : {kPlain, kTransposed, kConjugated}) {
          SCOPED_TRACE(testing::Message()
                       << size << ' ' << type << ' ' << fill << ' ' << operation);
          const sparse_descr descr{type, fill, kStored};
          const auto op = block_operand(stored, size, operation, descr);
          const Vector<T> b = System<T>(op, kColumns).b;
          const OwnedHandle<I> a = with_blocks(blocks, 0, by_rows);
          ASSERT_EQ(Analysis<I>::set_sm(a.get(), operation, descr, kByColumns, kColumns, 100), 0);
          ASSERT_EQ(ForAll<I>::optimize(a.get()), 0);
          Vector<T> x(b.size());
          ASSERT_EQ((Routines<T, I>::trsm(operation, T(1), a.get(), descr, kByColumns, b.data(),
                                          kColumns, stored.rows, x.data(), stored.rows)),
                    0);
          // Gathers B - op(A) X, and beside it the sum of the absolute products of the same row. X
          // is not compared with the chosen one, because near a singular block a tiny change of B
          // moves X far although the equations still hold well.
          std::vector<Wide<T>> left(b.begin(), b.end());
          std::vector<double> sizes(b.size());
          for (const auto& e : op.entries) {
            for (int64_t start = 0; start < stored.rows * kColumns; start += stored.rows) {
              // Widened before the product, so that the rounding of this check does not drown that
              // of the solve.
              const Wide<T> product = e.value * widen(x[start + e.column]);
              left[start + e.row] -= product;
              sizes[start + e.row] += double(std::abs(product));
            }
          }
          double most = 0;
          for (size_t i = 0; i < b.size(); ++i) {
            // Measured against the terms that were added up in that row; for double the limit of
            // 200 epsilon is about 4.4e-14.
            most = std::max(most, double(std::abs(left[i])) / sizes[i]);
          }
          EXPECT_LT(most, 200 * std::numeric_limits<Real<T>>::epsilon());
        }
      }
    }
  }
}

// Wherever memory runs out, the analysis or the solve says so, or has done its work.
TYPED_TEST(BlockSolveTest, NeverGivesWrongResultsWithoutMemory) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = layered<T>(400, kSize);
  Blocks<T, I> blocks(stored, kSize, 0, true);
  for (const sparse_descr& descr :
       {sparse_descr{kBlockTriangular, kLower, kStored}, {kTriangular, kUpper, kStored}}) {
    const System<T> system(block_operand(stored, kSize, kConjugated, descr), 1);
    const auto solve = [&](const sparse_handle* a) {
      Vector<T> y(system.b);
      const int32_t status =
          Routines<T, I>::trsv(kConjugated, T(1), a, descr, system.b.data(), y.data());
      if (status == 0) EXPECT_LT(max_difference(y, system.x), 100 * tolerance<T>(system.order));
      return status;
    };
    // Those of the library's own buffers first, then those of its containers.
    for (const bool buffers : {true, false}) {
      bool failed = true;
      const auto without = [&](int n, const auto& call) {
        const FailingAllocation failing(buffers ? n : 0);
        objects_left = buffers ? 0 : n;
        const int32_t status = call();
        // A counter at 0 means that the n-th allocation was reached and refused. If the call
        // needed fewer, something is left and the loops end. It is read before the reset, which
        // keeps later allocations of the test itself from being refused.
        failed = buffers ? failing.failed() : objects_left == 0;
        objects_left = 0;
        return status;
      };
      // Refuses the first allocation, then the second, and so on until a run meets no refusal: a
      // call with four allocations takes five rounds. The handle is new in each, so nothing from
      // an earlier round helps.
      for (int n = 1; failed; ++n) {
        const OwnedHandle<I> a = with_blocks(blocks, 0, true);
        ASSERT_EQ(Analysis<I>::set_sv(a.get(), kConjugated, descr, 100), 0);
        ASSERT_EQ(without(n, [&] { return ForAll<I>::optimize(a.get()); }), failed ? 2 : 0) << n;
        // Memory is back by now, and a handle whose analysis failed must still solve.
        ASSERT_EQ(solve(a.get()), 0) << n;
      }
      for (const bool analysed : {false, true}) {
        failed = true;
        for (int n = 1; failed; ++n) {
          const OwnedHandle<I> a = with_blocks(blocks, 0, true);
          ASSERT_EQ(Analysis<I>::set_sv(a.get(), kConjugated, descr, 100), 0);
          if (analysed) ASSERT_EQ(ForAll<I>::optimize(a.get()), 0);
          // Made before the refusal starts, so that the count falls on the solve and not on these.
          const Vector<T> b(system.b);
          Vector<T> y(b.size());
          const int32_t status = without(n, [&] {
            return Routines<T, I>::trsv(kConjugated, T(1), a.get(), descr, b.data(), y.data());
          });
          // A solve may do without the refused memory and succeed; status 2 is accepted only if
          // something was refused.
          ASSERT_TRUE(status == 0 || (status == 2 && failed)) << n;
          if (status == 0) ASSERT_LT(max_difference(y, system.x), 100 * tolerance<T>(b.size()));
        }
      }
    }
  }
}

TYPED_TEST(BlockSolveTest, RefusesWhatItCannotSolve) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // Two blocks on the diagonal: regular although its elements there are zero, and another one.
  const auto with = [](const std::vector<Triplet<T>>& second) {
    Triplets<T> made{4, 4, {{0, 1, T(1)}, {1, 0, T(1)}}};
    made.entries.insert(made.entries.end(), second.begin(), second.end());
    return made;
  };
  // Both diagonal blocks merely swap two elements, so this solves by blocks, but as a plain
  // triangle it has zeros on its diagonal and gets status 3.
  const auto regular = with({{2, 3, T(1)}, {3, 2, T(1)}});
  const auto singular = with({{2, 2, T(1)}, {2, 3, T(1)}, {3, 2, T(1)}, {3, 3, T(1)}});
  const auto zero = with({{2, 2, T(0)}});
  const auto missing = with({{2, 0, T(1)}});
  const Vector<T> x(8, T(1)), untouched(8, T(7));
  // Singular or absent diagonal blocks are refused where kStored makes them count. With kUnit the
  // identity stands in for them, and the singular and the missing case have a solution.
  for (const auto& [stored, descr, status] :
       {std::tuple{&regular, sparse_descr{kBlockTriangular, kLower, kStored}, 0},
        {&regular, {kBlockDiagonal, 0, kStored}, 0},
        {&regular, {kTriangular, kLower, kStored}, 3},
        {&regular, {kGeneral, kLower, kStored}, 6},
        {&regular, {kSymmetric, kLower, kStored}, 6},
        {&regular, {kBlockTriangular, kAll, kStored}, 3},
        {&regular, {25, 40, 52}, 3},
        {&singular, {kBlockTriangular, kLower, kStored}, 3},
        {&singular, {kBlockDiagonal, 0, kStored}, 3},
        {&singular, {kBlockTriangular, kLower, kUnit}, 0},
        {&zero, {kBlockTriangular, kUpper, kStored}, 3},
        {&missing, {kBlockTriangular, kLower, kStored}, 3},
        {&missing, {kBlockDiagonal, 0, kUnit}, 0}}) {
    SCOPED_TRACE(testing::Message() << descr.type << ' ' << descr.fill << ' ' << descr.diag);
    Blocks<T, I> blocks(*stored, 2, 0, true);
    const OwnedHandle<I> a = with_blocks(blocks, 0, true);
    Vector<T> y(untouched);
    EXPECT_EQ((Routines<T, I>::trsv(kPlain, T(1), a.get(), descr, x.data(), y.data())), status);
    EXPECT_EQ((Routines<T, I>::trsm(kTransposed, T(1), a.get(), descr, kByColumns, x.data(), 2, 4,
                                    y.data(), 4)),
              status);
    // A refused solve leaves the result alone. Where the status is 0 the solutions consist of
    // ones, which cannot be taken for the 7s.
    EXPECT_EQ(y == untouched, status != 0);
    if (descr.type < kTriangular || descr.fill == kAll || descr.diag == 52) continue;
    const sparse_hint hint{kPlain, descr, 100, kByColumns, 2};
    // The analysis already reports the status that the solve gives, singular blocks included.
    EXPECT_EQ(Analysis<I>::bsr_trsv(a.get(), &hint, nullptr), status);
    EXPECT_EQ(Analysis<I>::bsr_trsm(a.get(), &hint), status);
  }
  Blocks<T, I> blocks(regular, 2, 0, true);
  const OwnedHandle<I> a = with_blocks(blocks, 0, true);
  Vector<T> y(untouched);
  const auto trsm = [&](int32_t operation, int32_t layout, I columns, I ldx) {
    return Routines<T, I>::trsm(operation, T(1), a.get(), {kBlockTriangular, kLower, kStored},
                                layout, x.data(), columns, ldx, y.data(), 4);
  };
  EXPECT_EQ(trsm(13, kByRows, 2, 2), 3);
  EXPECT_EQ(trsm(kPlain, 103, 2, 2), 3);
  EXPECT_EQ(trsm(kPlain, kByRows, 0, 2), 3);
  EXPECT_EQ(trsm(kPlain, kByRows, 2, -1), 3);
  const sparse_hint hint{kPlain, {kBlockTriangular, kLower, kStored}, 100, kByColumns, 2};
  const Stored<T, I> rows(regular, 'r', 0);
  EXPECT_EQ(Analysis<I>::bsr_trsv(rows, &hint, nullptr), 6);
  EXPECT_EQ(Analysis<I>::bsr_trsv(a.get(), nullptr, nullptr), 1);
}

}  // namespace
