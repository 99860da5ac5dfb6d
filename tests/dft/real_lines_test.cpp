// Real lines of every length, and waves between fixed and level ends, against their defining sums.
#include "core/dft/real_lines.hpp"

#include <gtest/gtest.h>

#include "tests/dft/sums.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/types.hpp"

namespace {

using dod::kBackward;
using dod::kForward;

// Checks transforms between real lines and the first half of their waves, and sine and cosine
// sums, by comparing with slow sums and then returning to the input. The tests make a plan, run it
// over several layouts and scale the way back so that the start must reappear. Errors are measured
// against the size of each line, and failed allocations must be reported by planning and by
// running alike.
template <class R>
class DftRealLines : public testing::Test {};
TYPED_TEST_SUITE(DftRealLines, test::RealPrecisions);

TYPED_TEST(DftRealLines, AgreeWithSums) {
  using R = TypeParam;
  using T = std::complex<R>;
  // Steps by 1 up to 40, then by 13, which ends at 300 exactly.
  for (int64_t n = 1; n <= 300; n += n < 40 ? 1 : 13) {
    const dod::PlanPointer plan = dod::plan_real_lines<R>(n);
    const int64_t half = n / 2 + 1;
    for (const int64_t lines : {1, 19}) {
      // Each line is 1000 times as large as the one before it, up to the largest.
      std::vector<R> x = test::random_vector<R>(lines * n, n);
      const auto size = [](int64_t l) { return std::pow(R(1000), R(l % 5)); };
      for (int64_t i = 0; i < lines * n; ++i) x[i] *= size(i / n);
      test::Vector<T> expected(x.begin(), x.end());
      for (int64_t l = 0; l < lines; ++l) test::transform_line(&expected[l * n], {n, 1}, -1);
      // Rows with room for the complex result, columns, and lines with gaps; real and complex
      // strides are given apart because the two sides differ in length.
      struct {
        int64_t stride, distance, complex_stride, complex_distance;
      } layouts[] = {{1, 2 * half, 1, half}, {lines, 1, lines, 1}, {3, 3 * n + 1, 2, 2 * half + 1}};
      for (const auto& at : layouts) {
        std::vector<R> real(lines * (3 * n + 4));
        test::Vector<T> waves(lines * (2 * half + 2));
        for (int64_t l = 0; l < lines; ++l) {
          for (int64_t j = 0; j < n; ++j) real[l * at.distance + j * at.stride] = x[l * n + j];
        }
        const dod::Lines<T> complex = {waves.data(), at.complex_stride, at.complex_distance};
        ASSERT_EQ(dod::core::from_real(*plan, R(0.5), lines, {real.data(), at.stride, at.distance},
                                       complex),
                  0);
        double worst = 0;
        for (int64_t l = 0; l < lines; ++l) {
          for (int64_t k = 0; k < half; ++k) {
            T& wave = waves[l * at.complex_distance + k * at.complex_stride];
            worst =
                std::max(worst, double(std::abs(wave - R(0.5) * expected[l * n + k]) / size(l)));
            // What a real line cannot have must not count on the way back.
            if (k == 0 || 2 * k == n) wave += T(0, 7 * size(l));
          }
        }
        // Cleared so that the values compared below must come from to_real and not from the input
        // left there.
        std::fill(real.begin(), real.end(), R(0));
        // A way there and back multiplies by n, and the forward scale was 0.5; 2 / n undoes both.
        ASSERT_EQ(dod::core::to_real(*plan, R(2) / R(n), lines,
                                     {waves.data(), at.complex_stride, at.complex_distance},
                                     {real.data(), at.stride, at.distance}),
                  0);
        for (int64_t l = 0; l < lines; ++l) {
          for (int64_t j = 0; j < n; ++j) {
            const R back = real[l * at.distance + j * at.stride];
            worst = std::max(worst, double(std::abs(back - x[l * n + j]) / size(l)));
          }
        }
        EXPECT_LT(worst, test::tolerance<R>(n)) << n << ", " << lines << " lines " << at.stride;
      }
    }
  }
}

TYPED_TEST(DftRealLines, WavesAgreeWithSumsAndReturn) {
  using R = TypeParam;
  for (const dod::Wave wave : {dod::kSines, dod::kCosines, dod::kQuarterCosines}) {
    for (const int64_t n : {1, 2, 3, 4, 5, 8, 15, 64, 101, 130, 256}) {
      // Sines vanish at both ends and have n - 1 points, starting at 1. Cosines include both ends,
      // n + 1 points, and quarter cosines have n. For n = 4 that is 3, 5 and 4.
      const int64_t first = wave == dod::kSines, points = n - first + (wave == dod::kCosines);
      constexpr int64_t kLines = 5;
      const dod::PlanPointer plan = dod::plan_waves<R>(wave, n);
      // Sines of n = 1 have no points at all; the maximum keeps the vector from being empty, and
      // the calls must still return 0.
      const std::vector<R> x = test::random_vector<R>(std::max<int64_t>(points, 1) * kLines, n);
      for (const bool columns : {false, true}) {
        const int64_t stride = columns ? kLines : 1, distance = columns ? 1 : points;
        std::vector<R> y = x;
        // Backward comes first because it is the plain sum, without a scale, that the loops below
        // compute.
        ASSERT_EQ(
            dod::core::waves(*plan, kBackward, kLines, dod::Lines<R>{y.data(), stride, distance}),
            0);
        double worst = 0;
        for (int64_t l = 0; l < kLines; ++l) {
          for (int64_t i = 0; i < points; ++i) {
            long double sum = 0;
            for (int64_t k = 0; k < points; ++k) {
              // For sines of n = 4, point i = 0 and wave k = 1 give sin(pi / 4 * 2) = 1.
              const long double angle = std::numbers::pi_v<long double> * (i + first) / n;
              const long double value = wave == dod::kSines     ? std::sin(angle * (k + 1))
                                        : wave == dod::kCosines ? std::cos(angle * k)
                                                                : std::cos(angle * (k + 0.5L));
              sum += x[l * distance + k * stride] * value;
            }
            worst = std::max(worst, double(std::abs(y[l * distance + i * stride] - sum)));
          }
        }
        // Forward must undo backward without a further scale.
        ASSERT_EQ(
            dod::core::waves(*plan, kForward, kLines, dod::Lines<R>{y.data(), stride, distance}),
            0);
        EXPECT_LT(worst, 4 * test::tolerance<R>(n)) << "wave " << wave << " of " << n;
        EXPECT_LT(test::max_difference(y, x), 4 * test::tolerance<R>(n))
            << "wave " << wave << " of " << n;
      }
    }
  }
}

// No wave may be made of its neighbours: errors would add up along the line.
TYPED_TEST(DftRealLines, WavesOfLongLinesKeepTheirDigits) {
  using R = TypeParam;
  for (const dod::Wave wave : {dod::kSines, dod::kCosines, dod::kQuarterCosines}) {
    for (const int64_t n : {4095, 65536}) {
      const dod::PlanPointer plan = dod::plan_waves<R>(wave, n);
      // n + 1 elements hold the longest of the three kinds, the cosines. For the others the
      // elements past the last point are compared too, so they must keep their values.
      const std::vector<R> x = test::random_vector<R>(n + 1);
      std::vector<R> y = x;
      for (const dod::Direction way : {kBackward, kForward}) {
        ASSERT_EQ(dod::core::waves(*plan, way, 1, dod::Lines<R>{y.data(), 1, n + 1}), 0);
      }
      // The bound does not grow with n, unlike the tolerances above.
      EXPECT_LT(test::max_difference(y, x), 8 * std::numeric_limits<R>::epsilon())
          << "wave " << wave << " of " << n;
    }
  }
}

TYPED_TEST(DftRealLines, TellWhenMemoryIsShort) {
  using R = TypeParam;
  bool failed = true;
  // Fails one allocation after another until planning gets through without reaching the failing
  // one.
  for (int nth = 1; failed; ++nth) {
    const test::FailingAllocation failing(nth);
    const dod::PlanPointer plan = dod::plan_waves<R>(dod::kCosines, 64);
    failed = failing.failed();
    EXPECT_EQ(plan == nullptr, failed) << "allocation " << nth;
  }
  const dod::PlanPointer plan = dod::plan_waves<R>(dod::kCosines, 64);
  std::vector<R> x(65);
  // Armed only after the plan and x exist, so it is the run that must report it. Cosines of 64
  // have 65 points.
  const test::FailingAllocation failing(1);
  EXPECT_EQ(dod::core::waves(*plan, kForward, 1, dod::Lines<R>{x.data(), 1, 65}), 1);
}

}  // namespace
