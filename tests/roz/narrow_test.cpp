// The kernels for narrow supernodes: what they solve and factor, multiplied back in a wider type,
// for each width and processor.
#include "core/roz/narrow.hpp"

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
  Vector<T> values = random_vector<T>(rows * width, uint64_t(rows* width));

  Columns(int64_t rows, int64_t width, T diagonal = T(8)) : rows(rows), width(width) {
    for (int64_t j = 0; j < width; ++j) values[j * (rows + 1)] += diagonal;
  }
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
    for (const int32_t code_path : {dod::kBaseline, dod::kAvx2}) {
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
  if (lower != (i > j)) return 0;
  return widen(transposed ? a(j, i) : a(i, j));
}

TYPED_TEST(NarrowTest, SolvesWithAVector) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    for (const int way : {0, 1, 2, 3, 4, 5, 6, 7}) {
      const bool lower = way & 1, transposed = way & 2, unit = way & 4;
      Columns<T> panel(width + below, width);
      const auto b = random_vector<T>(width, 2), given = random_vector<T>(below + 1, 3);
      auto x = b, values = given;
      const auto& kernels = narrow_kernels<T>();
      (lower ? kernels.forward : kernels.backward)[transposed][width - 1](
          {panel.top(), unit}, panel.below(), x.data(), values.data());
      double worst = 0;
      const auto compare = [&](Wide<T> a, Wide<T> b) {
        worst = std::max(worst, double(std::abs(a - b)));
      };
      for (int64_t i = 0; i < width; ++i) {
        Wide<T> sum = 0;
        for (int64_t j = 0; j < width; ++j) {
          sum += element(panel.top(), lower, transposed, unit, i, j) * widen(x[j]);
        }
        for (int64_t k = 0; k < below && !lower; ++k) {
          sum += widen(panel.below()(k, i)) * widen(given[k]);
        }
        compare(sum, widen(b[i]));
      }
      for (int64_t k = 0; k < below && lower; ++k) {
        Wide<T> sum = 0;
        for (int64_t j = 0; j < width; ++j) sum += widen(panel.below()(k, j)) * widen(x[j]);
        compare(sum, widen(values[k]));
      }
      // Ones on the diagonal let a solution grow.
      EXPECT_LE(worst, tolerance<T>() * (unit ? 200 : 1)) << width << " " << below << " " << way;
      EXPECT_TRUE(values[below] == given[below]);
    }
  });
}

TYPED_TEST(NarrowTest, FinishesRowsAndMultipliesThem) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    for (const int way : {0, 1, 2, 3, 4, 5, 6, 7}) {
      const bool transposed = way & 1, unit = way & 2, conjugated = way & 4;
      Columns<T> panel(width + below, width), before = panel;
      narrow_kernels<T>().finish_rows[transposed][width - 1]({panel.top(), unit, conjugated},
                                                             panel.below());
      double worst = 0;
      for (int64_t i = 0; i < below; ++i) {
        for (int64_t j = 0; j < width; ++j) {
          Wide<T> sum = 0;
          for (int64_t k = 0; k <= j; ++k) {
            const Wide<T> u = element(before.top(), false, transposed, unit, k, j);
            sum += widen(panel.below()(i, k)) * conj_if(conjugated, u);
          }
          worst = std::max(worst, double(std::abs(sum - widen(before.below()(i, j)))));
        }
      }
      EXPECT_LE(worst, tolerance<T>() * (unit ? 200 : 1)) << width << " " << below << " " << way;

      const Matrix<T> x = before.below(), y = before.top();
      const auto z = random_vector<T>(below * width, 4);
      auto product = z;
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

template <class Types>
class NarrowFactorTest : public NarrowTest<Types> {};
TYPED_TEST_SUITE(NarrowFactorTest, RealPrecisions);

TYPED_TEST(NarrowFactorTest, TakesTheLargestPivotOfEachColumn) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    if (below > 0) return;
    for (const T diagonal : {T(0), T(8)}) {
      Columns<T> a(width, width, diagonal);
      if (width > 1) std::fill_n(a.all().at(0, 1), width, T(0));  // there is no pivot
      Columns<T> expected = a;
      std::vector<int64_t> pivots(width);
      narrow_kernels<T>().factor[width - 1](a.all(), pivots.data());
      for (int64_t k = 0; k < width; ++k) {
        ASSERT_GE(pivots[k], k + 1);
        ASSERT_LE(pivots[k], width);
        for (int64_t j = 0; j < width; ++j) {
          std::swap(expected.all()(k, j), expected.all()(pivots[k] - 1, j));
        }
      }
      double worst = 0;
      for (int64_t i = 0; i < width; ++i) {
        for (int64_t j = 0; j < width; ++j) {
          if (i > j) EXPECT_LE(std::abs(a.all()(i, j)), 1);
          Wide<T> sum = 0;
          for (int64_t k = 0; k <= std::min(i, j); ++k) {
            sum += (i == k ? 1 : widen(a.all()(i, k))) * widen(a.all()(k, j));
          }
          worst = std::max(worst, double(std::abs(sum - widen(expected.all()(i, j)))));
        }
      }
      EXPECT_LE(worst, 4 * tolerance<T>()) << width << " " << diagonal;
    }
  });
}

TYPED_TEST(NarrowFactorTest, FactorsSymmetricBlocksOrLeavesThemAlone) {
  using T = TypeParam;
  this->each_shape([](int64_t width, int64_t below) {
    if (below > 0) return;
    for (const bool cholesky : {false, true}) {
      for (const T last : {T(8), T(-8), T(0)}) {  // the last pivot's sign
        Columns<T> a(width, width);
        a.values.back() = last;
        const Columns<T> before = a;
        const bool done =
            narrow_kernels<T>().factor_symmetric[width - 1](a.all(), T(0.6), cholesky);
        const bool possible = last > 0 || (last < 0 && !cholesky);
        if (width == 1 || last != 0) EXPECT_EQ(done, possible) << width << " " << last;
        if (!done) {
          EXPECT_TRUE(a.values == before.values);
          continue;
        }
        double worst = 0;
        for (int64_t i = 0; i < width; ++i) {
          for (int64_t j = 0; j <= i; ++j) {
            Wide<T> sum = 0;
            for (int64_t k = 0; k <= j; ++k) {
              const auto l = [&](int64_t i) {
                return i == k && !cholesky ? Wide<T>(1) : widen(a.all()(i, k));
              };
              sum += l(i) * l(j) * (cholesky ? Wide<T>(1) : widen(a.all()(k, k)));
            }
            worst = std::max(worst, double(std::abs(sum - widen(before.values[i + j * width]))));
          }
        }
        EXPECT_LE(worst, 4 * tolerance<T>()) << width << " " << cholesky;
      }
    }
  });
}

}  // namespace
