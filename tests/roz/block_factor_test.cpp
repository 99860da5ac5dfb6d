// The factorization of supernodes given by their arrays: factors of every kind and layout multiply
// back to the matrix, and have the same bits for any number of threads.
#include <dod/core/serv.h>

#include <cstring>

#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/factorization.hpp"

namespace {

using namespace test;

// Stands for sparse input beside groups() and full(), whose dense parts give wide supernodes.
SparseMatrix<double> grid() { return laplacian<double>(9, 2); }

// Two dense groups of 40 rows that share the first two rows of the second one, and rows before them
// with scattered neighbours in both: their updates leave gaps in a supernode.
SparseMatrix<double> groups() {
  // Rows 0 to 15 are the single ones, 16 to 55 the first group and 56 to 95 the second, 96 in all.
  // The bounds below count from zero; only what goes into ia and ja counts from one.
  constexpr int64_t kSingle = 16, kGroup = 40, kSecond = kSingle + kGroup;
  SparseMatrix<double> m;
  m.shape = m.kSymmetric;
  m.n = kSecond + kGroup;
  // Since j starts at i, only the upper triangle is listed and the diagonal comes first in its
  // row. The values stay empty, as just the pattern is built here.
  for (int64_t i = 0; i < m.n; ++i) {
    m.ia.push_back(int64_t(m.ja.size()) + 1);
    for (int64_t j = i; j < m.n; ++j) {
      // The stride grows with the row, so neighbouring rows hit different columns: row 0 gets 20,
      // 25 and so on to 55, row 15 only 20 and 40. Column 56 is already in the second group; the
      // rows 2, 3 and 9 reach it, because their strides 7, 8 and 14 divide 56.
      const bool of_single = j == i || (j >= kSingle && j <= kSecond && j % (5 + i) == 0);
      // A row of the first group is dense up to column 57, the second shared one, and stops there.
      // Rows of the second group run to the end.
      const bool of_group = i >= kSecond || j < kSecond + 2;
      if (i < kSingle ? of_single : of_group) m.ja.push_back(j + 1);
    }
  }
  // The closing entry lets the last row be read like the others, as the range from ia[i] to ia[i +
  // 1].
  m.ia.push_back(int64_t(m.ja.size()) + 1);
  return m;
}

// Above the diagonal, symmetric factors hold what the products left there.
template <class T>
bool same_bits(const Vector<T>& a, const Vector<T>& b) {
  // Comparing bytes is stricter than ==: it tells 0 from -0, and a NaN equals itself. The length
  // is taken from a, so b must have at least as many elements.
  return std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
}

// Each member of Pairs names an Element type for the values and an Integer type for the index
// arrays.
template <class Types>
class BlockFactorTest : public ThreadedTest {};
TYPED_TEST_SUITE(BlockFactorTest, Pairs);

// Each combination is factorized twice on the same arrays, with scheduled off and then on. The
// error is measured after the second run only; as both runs must agree bit for bit, it holds for
// the first as well.
TYPED_TEST(BlockFactorTest, FactorsMultiplyBackToTheMatrix) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  // The options are filled by position: shape, layout, a number and two flags. What a case leaves
  // out keeps its default.
  struct Case {
    Method method;
    FactorOptions options;
  };
  // Cholesky needs a matrix that equals its conjugate transpose, so complex elements take the
  // Hermitian shape. The methods with a D are tried with both shapes below.
  const Shape one = is_complex<T> ? Shape::kHermitian : Shape::kSymmetric;
  for (const Layout layout : {Layout::kScalar, Layout::kFixed, Layout::kVariable}) {
    for (const Case& c : {Case{Method::kCholesky, {one, layout}},
                          {Method::kCholesky, {one, layout, 2, true}},
                          {Method::kDiagonalPivots, {Shape::kSymmetric, layout, -0.6}},
                          {Method::kDiagonalPivots, {Shape::kHermitian, layout, -0.6, true}},
                          {Method::kDiagonalPivots, {Shape::kSymmetric, layout, -1, false, true}},
                          {Method::kBunchKaufman, {Shape::kSymmetric, layout, 0}},
                          {Method::kBunchKaufman, {Shape::kHermitian, layout, 0}},
                          {Method::kLu, {Shape::kUnsymmetric, layout, 0}},
                          {Method::kLu, {Shape::kUnsymmetric, layout, 0.5, true}},
                          {Method::kLu, {Shape::kUnsymmetric, layout, 1, false, true}}}) {
      // In the block layouts an entry of the pattern stands for a whole block of values, so a
      // smaller dense pattern will do there.
      for (const auto& m : {grid(), groups(), full(layout == Layout::kScalar ? 150 : 51)}) {
        FactorArrays<T, I> f(m, c.options);
        Factorization<T, I> factorization{f, c.method};
        // These two methods put a D between the triangular factors, and the product in error() has
        // to include it.
        const bool has_d = c.method == Method::kDiagonalPivots || c.method == Method::kBunchKaufman;
        ASSERT_EQ(factorization.run(), 0);
        EXPECT_EQ(factorization.replaced, 0);
        // These have to be copies, because the next run writes its factor into the same arrays.
        const auto l = f.lnz, u = f.unz;
        factorization.scheduled = true;
        ASSERT_EQ(factorization.run(), 0);
        EXPECT_TRUE(same_bits(l, f.lnz) && same_bits(u, f.unz));
        // The second argument says how many supernodes take part in the product; here it is all of
        // them.
        EXPECT_LT(f.error(has_d, f.structure.nsuper), 4)
            << "method " << int(c.method) << " layout " << int(layout) << " shape "
            << int(c.options.shape) << " n " << m.n;
      }
    }
  }
}

// The panels have the matrix, and its rows keep their places.
TYPED_TEST(BlockFactorTest, FactorizesWithoutInterchangesInPlace) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  const Shape one = is_complex<T> ? Shape::kHermitian : Shape::kSymmetric;
  // All four methods have to accept a panel that is filled beforehand.
  for (const Method method :
       {Method::kCholesky, Method::kDiagonalPivots, Method::kBunchKaufman, Method::kLu}) {
    // One row has nothing below its pivot, two rows are the least that a pair of pivots needs, and
    // 75 gives a panel of some width.
    for (const int64_t n : {1, 2, 75}) {
      SCOPED_TRACE(testing::Message() << "method " << int(method) << ", " << n << " rows");
      const bool has_d = method == Method::kDiagonalPivots || method == Method::kBunchKaufman;
      FactorArrays<T, I> f(full(n), {method == Method::kLu ? Shape::kUnsymmetric : one,
                                     Layout::kScalar, method == Method::kCholesky ? 2.0 : -2.0});
      // The full matrix goes straight into the panel, where run() would otherwise bring the values
      // itself. lnz must have room for all of dense.
      std::copy(f.dense.begin(), f.dense.end(), f.lnz.begin());
      Factorization<T, I> factorization{f, method};
      // Both flags belong together here: is_filled says that the values are in the panel,
      // keeps_rows that no row may be exchanged.
      factorization.is_filled = factorization.keeps_rows = true;
      ASSERT_EQ(factorization.run(), 0);
      for (int64_t i = 0; i < n; ++i) {
        // The diagonal that is handed back has to be that of the matrix and not the pivots,
        // although the panel that held it has been overwritten.
        ASSERT_EQ(factorization.matrix_diagonal[i], f.at(i, i));
        // Row i + 1 in place i, counted from one, means no exchange. error() can then multiply the
        // factors as if pivoting had chosen each row where it stood.
        f.ipiv[i] = I(i + 1);
      }
      EXPECT_LT(f.error(has_d, f.structure.nsuper), 4);
    }
  }
}

// Whether the sign of pivots in a block of 2 shows up.
template <class T, class I>
bool has_pairs(const FactorArrays<T, I>& f) {
  // A negative entry in ipiv marks a row whose pivot belongs to a block of 2, while a single pivot
  // has a positive one.
  return std::any_of(f.ipiv.begin(), f.ipiv.end(), [](I p) { return p < 0; });
}

constexpr Method kMethods[] = {Method::kCholesky, Method::kDiagonalPivots, Method::kBunchKaufman,
                               Method::kLu};

// Only LU gets the unsymmetric shape. Cholesky needs a positive definite matrix and so has a
// number of its own; the others take a negative one, which brings negative diagonals among the
// positive.
FactorOptions options_for(Method method, Layout layout = Layout::kScalar) {
  return {method == Method::kLu ? Shape::kUnsymmetric : Shape::kHermitian, layout,
          method == Method::kCholesky ? 2.0 : -0.6};
}

using FactorRoadTest = ThreadedTest;

// One thread without scheduling gives the reference for each method. Every other run reuses the
// same arrays and must reproduce it.
TEST_F(FactorRoadTest, HasTheSameBitsForAnyNumberOfThreads) {
  for (const Method method : kMethods) {
    FactorArrays<dod_complex_double, int64_t> f(laplacian<double>(24, 2), options_for(method));
    Factorization<dod_complex_double, int64_t> factorization{f, method, 1};
    ASSERT_EQ(factorization.run(), 0);
    const auto l = f.lnz, u = f.unz;
    for (const bool scheduled : {false, true}) {
      factorization.scheduled = scheduled;
      // The counts include an odd one and one far above the 8 threads that tests have by default.
      for (const int threads : {2, 3, 8, 48}) {
        factorization.threads = threads;
        ASSERT_EQ(factorization.run(), 0);
        EXPECT_TRUE(same_bits(l, f.lnz) && same_bits(u, f.unz)) << threads << " " << scheduled;
      }
      // The start value is no success, so the check fails if the call inside the region never
      // stores its status.
      int64_t error = -1;
#pragma omp parallel num_threads(2)
#pragma omp single
      // Here run() is called by one thread of a team that is already active, with scheduled on and
      // 48 threads requested, as the loops have left them. The result may not depend on how many
      // threads it really gets.
      error = factorization.run();
      EXPECT_EQ(error, 0);
      EXPECT_TRUE(same_bits(l, f.lnz));
    }
  }
}

TEST_F(FactorRoadTest, LeavesASchurComplementAndFactorizesIt) {
  using T = dod_complex_double;
  for (const Method method : kMethods) {
    for (const Layout layout : {Layout::kScalar, Layout::kFixed, Layout::kVariable}) {
      // xsuper counts from one, so column is the first block column of the part that remains.
      // nschur, set below, counts block columns too.
      FactorArrays<T, int64_t> f(laplacian<double>(9, 2), options_for(method, layout));
      // All columns from one in the middle on.
      const int64_t first = f.structure.nsuper / 2, column = f.structure.xsuper[first] - 1;
      // From here on rows are meant, not blocks: with blocks of several rows, row and order are
      // larger than the block numbers that they come from.
      const int64_t row = f.start(column), order = f.order - row;
      const bool has_d = method == Method::kDiagonalPivots || method == Method::kBunchKaufman;
      Factorization<T, int64_t> factorization{f, method};
      factorization.nschur = f.blocks - column;
      // Mode 1 leaves the Schur complement without a factor, mode 2 also factorizes it. In both
      // the complement itself has to be handed back.
      for (const int64_t mode : {1, 2}) {
        factorization.schur_mode = mode;
        // The additional element lies right behind the square array and must keep its 77, or
        // something has been written past the end.
        factorization.schur.assign(order * order + 1, T(77));
        ASSERT_EQ(factorization.run(), 0);
        EXPECT_EQ(factorization.schur.back(), T(77));
        if (mode == 2) EXPECT_LT(f.error(has_d, f.structure.nsuper), 4);
        // This comes after the check of the whole factor, so that f.remainder holds what the first
        // supernodes alone leave of the matrix. The loop below depends on that order.
        EXPECT_LT(f.error(has_d, first), 4);
        double difference = 0, size = 0;
        for (int64_t i = 0; i < order; ++i) {
          for (int64_t j = 0; j < order; ++j) {
            // The remainder is stored by columns and schur by rows, hence the different places of
            // i and j. Mixing them up would conjugate a Hermitian complement.
            const Wide<T> expected = f.remainder[row + i + (row + j) * f.order];
            size = std::max(size, double(std::abs(expected)));
            difference =
                std::max(difference,
                         double(std::abs(expected - Wide<T>(factorization.schur[i * order + j]))));
          }
        }
        // The bound is relative to the largest element, since small elements of the complement
        // carry rounding errors of the large ones.
        EXPECT_LT(difference, size * tolerance<T>(100)) << int(method) << " " << int(layout);
        // The last supernode lies in the Schur complement, so it counts as done only if that has
        // been factorized.
        EXPECT_EQ(factorization.done.back(), mode == 2);
      }
    }
  }
}

TEST_F(FactorRoadTest, CountsEigenvaluesAndReplacesSmallPivots) {
  for (const Method method : {Method::kDiagonalPivots, Method::kBunchKaufman}) {
    // One row in three has a negative diagonal that outweighs the rest of it.
    FactorArrays<double, int64_t> f(full(200), {Shape::kSymmetric, Layout::kScalar, -1.5});
    Factorization<double, int64_t> factorization{f, method};
    ASSERT_EQ(factorization.run(), 0);
    // By Sylvester's law the signs of the pivots are those of the eigenvalues. Where each diagonal
    // outweighs its row, these have the signs of the diagonal: one in three of 200 rows makes 67
    // negative and 133 positive.
    EXPECT_EQ(factorization.negative, 67);
    EXPECT_EQ(factorization.positive, 133);
    for (int64_t i = 0; i < f.order; ++i) ASSERT_EQ(factorization.matrix_diagonal[i], f.at(i, i));
  }
  for (const Method method : {Method::kDiagonalPivots, Method::kBunchKaufman, Method::kLu}) {
    // Two rows that are not connected to any other, one of them zero.
    SparseMatrix<double> m{2, SparseMatrix<double>::kSymmetric, {1, 2, 3}, {1, 2}, {1, 1}};
    FactorArrays<double, int64_t> f(m, options_for(method));
    // The second row now has the pivot 0 and nothing beside it, so no exchange or pair can help.
    f.a[1] = 0;
    Factorization<double, int64_t> factorization{f, method};
    // Without a replacement value the zero pivot stops the run; afterwards the same object must be
    // able to start again.
    EXPECT_EQ(factorization.run(), -1);
    factorization.pivot_eps = 1e-8;
    ASSERT_EQ(factorization.run(), 0);
    EXPECT_EQ(factorization.replaced, 1);
    // No row updates another one here, so the pivots can be compared exactly: the good one is
    // untouched and the zero has become pivot_eps.
    EXPECT_EQ(factorization.pivots[0], f.a[0]);
    EXPECT_EQ(factorization.pivots[1], 1e-8);
  }
}

TEST_F(FactorRoadTest, BunchKaufmanTakesPairsWhereTheDiagonalIsZero) {
  FactorArrays<dod_complex_double, int64_t> f(full(140), {Shape::kHermitian, Layout::kScalar, 0});
  // Both places have to be cleared: the values that are factorized and the full matrix that
  // error() compares with. With nothing on the diagonal, the first pivot has to be a pair.
  for (int64_t i = 0; i < f.order; ++i) f.at(i, i) = f.on_diagonal(i) = 0;
  Factorization<dod_complex_double, int64_t> factorization{f, Method::kBunchKaufman};
  ASSERT_EQ(factorization.run(), 0);
  EXPECT_TRUE(has_pairs(f));
  EXPECT_LT(f.error(true, f.structure.nsuper), 4);
}

TEST_F(FactorRoadTest, ReadsNothingOfAnEmptyFactor) {
  // With no rows, there is neither a supernode nor a value to look at, and that counts as success
  // on both paths.
  FactorArrays<double, int64_t> f(full(0), {});
  for (const bool scheduled : {false, true}) {
    Factorization<double, int64_t> factorization{f, Method::kLu};
    factorization.scheduled = scheduled;
    EXPECT_EQ(factorization.run(), 0);
  }
}

TEST_F(FactorRoadTest, ReportsWhatStopsIt) {
  FactorArrays<double, int64_t> f(laplacian<double>(20, 2), options_for(Method::kCholesky));
  Factorization<double, int64_t> factorization{f, Method::kCholesky};
  for (const bool scheduled : {true, false}) {
    factorization.scheduled = scheduled;
    // It lasts to the end of the round, so the runs further down get their memory again.
    const FailingAllocation failing(1, true);
    EXPECT_EQ(factorization.run(), -2);
  }
  // The callback sees how far the factorization has come, and can stop it.
  static std::vector<int64_t> seen;
  // The progress callback is a plain function pointer, so its lambda can't capture anything; a
  // static vector can be used without that.
  seen.clear();
  // With one thread the calls come one after another, so push_back needs no lock and the order of
  // the percentages means something.
  factorization.threads = 1;
  // A result other than 0 asks for a stop. An unexpected stage name therefore shows up as a failed
  // run in the check below.
  dod_serv_set_progress([](const int64_t*, const int64_t* percent, const char* stage, int32_t) {
    seen.push_back(*percent);
    return int32_t(std::string(stage) != "Zazive: factorization phase");
  });
  EXPECT_EQ(factorization.run(), 0);
  EXPECT_TRUE(std::is_sorted(seen.begin(), seen.end()));
  EXPECT_EQ(seen.back(), 100);
  // This callback goes on up to 50 percent and stops the run at the first report above it, which
  // run() returns as -13.
  dod_serv_set_progress([](const int64_t*, const int64_t* percent, const char*, int32_t) {
    return int32_t(*percent > 50);
  });
  for (const int threads : {1, 8}) {
    factorization.threads = threads;
    const int64_t stopped = factorization.run();
    // With several threads the first may have no part in the second half.
    EXPECT_TRUE(stopped == -13 || (threads > 1 && stopped == 0)) << stopped;
  }
  // The callback is global and would also stop the next run and those of later tests.
  dod_serv_set_progress(nullptr);

  // The updates of a Cholesky factorization only lower a diagonal element, so this one is still
  // negative when its turn comes. The index 249 is reported as column 250, counted from one.
  f.on_diagonal(249) = -1;
  EXPECT_EQ(factorization.run(), 250);
}

// A column that spoils the factorization has its number in the caller's matrix.
TEST_F(FactorRoadTest, NamesTheColumnAmongBlocksOfAnySize) {
  for (const Layout layout : {Layout::kFixed, Layout::kVariable}) {
    FactorArrays<double, int32_t> f(laplacian<double>(9, 2),
                                    options_for(Method::kCholesky, layout));
    // The last row of the block is spoiled, so a result that names only the block or its first row
    // is wrong. The first entry of a block row is its diagonal block.
    const int64_t block = 30, row = f.size(block) - 1, entry = f.ia[block] - 1;
    // In a square block, neighbouring diagonal elements are size + 1 apart: with 3 rows, row 2 is
    // at 2 * 4 = 8, the last of 9.
    f.a[f.avoff[f.avpos[entry] - 1] + row * (f.size(block) + 1)] = -1;
    // The number counts single rows from one: those of all blocks that come before this one in the
    // caller's order, then the place within the block. With 40 rows before it and row 2, that
    // gives 43.
    int64_t expected = row + 1;
    for (int64_t other = 0; other < f.blocks; ++other) {
      if (f.perm[other] < f.perm[block]) expected += f.size(other);
    }
    EXPECT_EQ((Factorization<double, int32_t>{f, Method::kCholesky, 1}.run()), expected);
  }
}

TEST_F(FactorRoadTest, RefusesWhatHasNoFactor) {
  for (const Method method : kMethods) {
    for (const double wrong : {double(NAN), double(INFINITY)}) {
      FactorArrays<double, int64_t> f(full(9), options_for(method));
      // A replacement value for small pivots is set as well: it may not hide an element that is no
      // finite number.
      Factorization<double, int64_t> factorization{f, method, 1, 1e-8};
      f.a.back() = wrong;  // also as the last element of a block of 2
      // This is the element that couples the last two rows. Made this large, it can lead
      // Bunch-Kaufman to take them as a pair.
      f.a[f.a.size() - 2] *= 100;
      // Cholesky names the column, here the last of 9, while the other methods only say that they
      // failed.
      EXPECT_EQ(factorization.run(), method == Method::kCholesky ? 9 : -1)
          << int(method) << " " << wrong;
    }
  }
}

}  // namespace
