// The kernels for narrow supernodes: what they solve and factor, multiplied back in a wider type,
// for each width and processor.
#include "core/roz/narrow.hpp"

#include <cstring>
#include <numeric>

#include "tests/kit/data.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Matrix;
using dod::roz::kNarrow;
using dod::roz::narrow_kernels;

// Random columns whose diagonal is larger.
template <class T>
struct Columns {
  int64_t rows, width;
  // Declared after rows and width because its initializer reads both. The numbers depend on the
  // shape alone, so two objects of one shape differ only in what is added to the diagonal.
  Vector<T> values = random_vector<T>(rows * width, uint64_t(rows* width));

  Columns(int64_t rows, int64_t width, T diagonal = T(8)) : rows(rows), width(width) {
    for (int64_t j = 0; j < width; ++j) values[j * (rows + 1)] += diagonal;
  }
  // The three views point into values, stored column by column, and aren't const. A const copy is
  // therefore read through values, at i + j * rows.
  Matrix<T> all() { return {values.data(), rows, width, rows}; }
  Matrix<T> top() { return all().rows_of({0, width}); }
  Matrix<T> below() { return all().rows_of({width, rows - width}); }
};

template <class Types>
class NarrowTest : public ThreadedTest {
 protected:
  // Calls check(width, rows below) on each road.
  template <class Check>
  void each_shape(const Check& check) {
    for (const int32_t code_path : {dod::kBaseline, dod::kAvx2, dod::kAvx512}) {
      // Comes before the checks, which look the kernels up anew each time, so that none is carried
      // over from another road.
      pretend(code_path);
      for (int64_t width = 1; width <= kNarrow; ++width) {
        for (const int64_t below : {0, 1, 4, 11}) check(width, below);
      }
    }
  }
};
TYPED_TEST_SUITE(NarrowTest, Precisions);

// One element of a triangle, of which the other half doesn't count.
template <class T>
Wide<T> element(const Matrix<T>& a, bool lower, bool transposed, bool unit, int64_t i, int64_t j) {
  if (i == j) return unit ? Wide<T>(1) : widen(a(i, i));
  // The flag lower is meant after transposing. With lower false and transposed true, element (0,
  // 2) is read from a(2, 0), while (2, 0) gives 0.
  if (lower != (i > j)) return 0;
  return widen(transposed ? a(j, i) : a(i, j));
}

TYPED_TEST(NarrowTest, FinishesRowsAndMultipliesThem) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    for (const int way : {0, 1, 2, 3, 4, 5, 6, 7}) {
      const bool transposed = way & 1, unit = way & 2, conjugated = way & 4;
      Columns<T> panel(width + below, width), before = panel;
      // The tables begin with width 1, hence width - 1. The kernel overwrites the rows below with
      // X, where X U is what stood there and U is the upper triangle of the top, or its lower one
      // transposed.
      narrow_kernels<T>().finish_rows[transposed][width - 1]({panel.top(), unit, conjugated},
                                                             panel.below());
      double worst = 0;
      for (int64_t i = 0; i < below; ++i) {
        for (int64_t j = 0; j < width; ++j) {
          Wide<T> sum = 0;
          // U is upper triangular, so column j of the product takes only columns 0 to j of X.
          for (int64_t k = 0; k <= j; ++k) {
            const Wide<T> u = element(before.top(), false, transposed, unit, k, j);
            sum += widen(panel.below()(i, k)) * conj_if(conjugated, u);
          }
          worst = std::max(worst, double(std::abs(sum - widen(before.below()(i, j)))));
        }
      }
      // With unit the enlarged diagonal isn't used, so X can grow and its rounding errors with it.
      EXPECT_LE(worst, tolerance<T>() * (unit ? 200 : 1)) << width << " " << below << " " << way;

      const Matrix<T> x = before.below(), y = before.top();
      const auto z = random_vector<T>(below * width, 4);
      auto product = z;
      // Here unit chooses what becomes of the target: with it the product x y^T, or x y^H if
      // conjugated, is subtracted from z; without it the product replaces z, whose old numbers
      // must not show.
      narrow_kernels<T>().multiply[width - 1](x, y, conjugated, unit,
                                              {product.data(), below, width, below});
      worst = 0;
      for (int64_t i = 0; i < below; ++i) {
        for (int64_t j = 0; j < width; ++j) {
          Wide<T> sum = 0;
          for (int64_t k = 0; k < width; ++k) {
            sum += widen(x(i, k)) * conj_if(conjugated, widen(y(j, k)));
          }
          if (unit) sum = widen(z[i + j * below]) - sum;
          worst = std::max(worst, double(std::abs(sum - widen(product[i + j * below]))));
        }
      }
      EXPECT_LE(worst, 8 * tolerance<T>()) << width << " " << below << " " << way;
    }
  });
}

// Real types only, as the tests order pivots and entries by size and sign with < and >.
template <class Types>
class NarrowFactorTest : public NarrowTest<Types> {};
TYPED_TEST_SUITE(NarrowFactorTest, RealPrecisions);

// Numbers that a panel's own must come back to when they are multiplied.
template <class T>
void expect_equal(Wide<T> a, T b, double& worst) {
  // Only keeps the largest difference so far; the caller holds it against a tolerance after its
  // loops.
  worst = std::max(worst, double(std::abs(a - widen(b))));
}

TYPED_TEST(NarrowFactorTest, TakesTheLargestPivotOfEachColumn) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    // With nothing added to the diagonal, rows have to be interchanged; with 8 added, larger
    // pivots are mostly in place already.
    for (const T diagonal : {T(0), T(8)}) {
      Columns<T> l(width + below, width, diagonal), u(below + width, width, T(1));
      const Columns<T> before = l, u_before = u;
      dod::roz::NarrowPanel<T> panel{l.all(), u.below(), 0, 0, 0};
      std::vector<int64_t> pivots(width), order(width);
      ASSERT_TRUE(narrow_kernels<T>().factor[width - 1](panel, pivots.data()));
      std::iota(order.begin(), order.end(), 0);
      T smallest = INFINITY, largest = 0;
      for (int64_t k = 0; k < width; ++k) {
        ASSERT_GE(pivots[k], k + 1);
        ASSERT_LE(pivots[k], width);
        // Replays the interchanges in turn, so that order[i] is the former row now at i. Pivots
        // count from 1: for width 3, pivots 3, 3, 3 turn 0 1 2 into 2 1 0 and then 2 0 1.
        std::swap(order[k], order[pivots[k] - 1]);
        smallest = std::min(smallest, std::abs(l.all()(k, k)));
        largest = std::max(largest, std::abs(l.all()(k, k)));
      }
      // The panel came in with zeros, so the kernel has to set smallest, not just lower what it
      // finds there.
      EXPECT_EQ(panel.smallest, smallest);
      EXPECT_EQ(panel.largest, largest);

      // L has ones on its diagonal, which aren't stored, since the pivots of U take that place.
      const auto of_l = [&](int64_t i, int64_t k) {
        return i == k ? Wide<T>(1) : widen(l.all()(i, k));
      };
      double worst = 0;
      for (int64_t j = 0; j < width; ++j) {
        for (int64_t i = 0; i < width + below; ++i) {
          if (i > j && i < width) EXPECT_LE(std::abs(l.all()(i, j)), 1);
          Wide<T> sum = 0;
          for (int64_t k = 0; k <= std::min(i, j); ++k) sum += of_l(i, k) * widen(l.all()(k, j));
          // Only the top rows are interchanged, multipliers included; those below keep their
          // places.
          expect_equal(sum, before.values[(i < width ? order[i] : i) + j * before.rows], worst);
        }
        for (int64_t i = 0; i < below; ++i) {
          Wide<T> sum = 0;
          // The second panel holds its part of U transposed, a column for each pivot. An
          // interchange of rows in L is thus one of columns here, and L is applied from the right
          // as L^T.
          for (int64_t k = 0; k <= j; ++k) sum += of_l(j, k) * widen(u.below()(i, k));
          expect_equal(sum, u_before.values[width + i + order[j] * u.rows], worst);
        }
      }
      // Pivots near zero let the rows below grow.
      EXPECT_LE(worst, tolerance<T>() * (diagonal == 0 ? 1000 : 4)) << width << " " << below;
    }
  });
}

TYPED_TEST(NarrowFactorTest, LeavesPanelsWithoutGoodPivotsAlone) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    for (const T last : {T(0), T(0.5), T(INFINITY), T(NAN)}) {
      Columns<T> l(width + below, width), u = l;
      // Zeros before the last diagonal value leave nothing to subtract from it, so the last pivot
      // is exactly `last`, and a kernel may meet it only after working through the other columns.
      for (int64_t j = 0; j < width; ++j) l.all()(width - 1, j) = 0;
      l.all()(width - 1, width - 1) = last;
      const Columns<T> before = l;
      dod::roz::NarrowPanel<T> panel{l.all(), u.below(), 1, 0, 0};
      std::vector<int64_t> pivots(width);
      EXPECT_FALSE(narrow_kernels<T>().factor[width - 1](panel, pivots.data())) << width << last;
      // These calls get the same panel again, which works only because a refused factorization
      // leaves it as it was.
      for (const bool cholesky : {false, true}) {
        EXPECT_FALSE(narrow_kernels<T>().factor_symmetric[width - 1](panel, T(0.6), cholesky));
      }
      // Compares bytes, because a NaN in the panel would be unequal to itself.
      EXPECT_EQ(std::memcmp(l.values.data(), before.values.data(), l.values.size() * sizeof(T)), 0);
      // u was copied before the last row of l changed, so a fresh object of the same shape has its
      // numbers.
      EXPECT_TRUE(u.values == Columns<T>(width + below, width).values);
    }
  });
}

TYPED_TEST(NarrowFactorTest, FactorsSymmetricPanelsOrLeavesThemAlone) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    for (const bool cholesky : {false, true}) {
      for (const T last : {T(8), T(-8)}) {  // the last pivot's sign
        Columns<T> a(width + below, width);
        a.all()(width - 1, width - 1) = last;
        const Columns<T> before = a;
        dod::roz::NarrowPanel<T> panel{a.all(), {}, 0, 0, 0};
        const bool done = narrow_kernels<T>().factor_symmetric[width - 1](panel, T(0.6), cholesky);
        // Cholesky needs positive pivots, while L D L^T takes a negative one into D.
        EXPECT_EQ(done, last > 0 || !cholesky) << width << " " << last;
        if (!done) {
          EXPECT_TRUE(a.values == before.values);
          continue;
        }
        double worst = 0;
        for (int64_t i = 0; i < width + below; ++i) {
          // Only the lower triangle and the rows below count. Nothing is interchanged, so entries
          // are compared in place.
          for (int64_t j = 0; j <= std::min(i, width - 1); ++j) {
            Wide<T> sum = 0;
            for (int64_t k = 0; k <= j; ++k) {
              const auto l = [&](int64_t i) {
                return i == k && !cholesky ? Wide<T>(1) : widen(a.all()(i, k));
              };
              // Without Cholesky the diagonal holds D: entry (2, 1) is l(2,0) l(1,0) d(0) + l(2,1)
              // d(1). With it, the diagonal belongs to L and the factor d drops out.
              sum += l(i) * l(j) * (cholesky ? Wide<T>(1) : widen(a.all()(k, k)));
            }
            expect_equal(sum, before.values[i + j * a.rows], worst);
          }
        }
        EXPECT_LE(worst, 4 * tolerance<T>()) << width << " " << below << " " << cholesky;
      }
    }
  });
}

}  // namespace
