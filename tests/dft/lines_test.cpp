// Complex lines of every length, wherever they lie, against their defining sums, for every
// instruction set.
#include "core/dft/lines.hpp"

#include <gtest/gtest.h>

#include <numeric>

#include "tests/dft/sums.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using dod::kBackward;
using dod::kForward;

// Carries packed lines through a transform and back. transformed() spreads lines that lie one
// after the other into the source layout, makes a plan, runs it with scale 0.5 and gathers the
// results into packed lines again, so that one expected vector serves for different layouts.
// Callers therefore compare with half of the defining sums. A test that picks an instruction set
// calls pretend() first, because the plan is made inside transformed().
template <class T>
class DftLines : public test::ThreadedTest {
 protected:
  using R = test::Real<T>;

  // Transforms lines of x from one layout into another, in place where these are the same.
  test::Vector<T> transformed(const test::Vector<T>& x, int64_t n, int64_t lines,
                              dod::Direction way, dod::Lines<const T> from, dod::Lines<T> to) {
    // Three times the elements is enough for the widest layout used here: with gaps the last index
    // is lines * (2n + 1) - 3, and 2n + 1 is at most 3n.
    test::Vector<T> input(lines * n * 3), output;
    for (int64_t l = 0; l < lines; ++l) {
      for (int64_t j = 0; j < n; ++j) input[l * from.distance + j * from.stride] = x[l * n + j];
    }
    output = input;
    // Equal layouts mean in place: both pointers then go to output, which already holds a copy of
    // the input.
    const bool in_place = from.stride == to.stride && from.distance == to.distance;
    from.first = in_place ? output.data() : input.data();
    to.first = output.data();
    const dod::PlanPointer plan = dod::plan_lines<R>(n);
    EXPECT_EQ(dod::core::transform(*plan, way, R(0.5), lines, from, to), 0);
    test::Vector<T> y(lines * n);
    for (int64_t l = 0; l < lines; ++l) {
      for (int64_t j = 0; j < n; ++j) y[l * n + j] = output[l * to.distance + j * to.stride];
    }
    return y;
  }
};
TYPED_TEST_SUITE(DftLines, test::ComplexPrecisions);

TYPED_TEST(DftLines, AgreeWithSumsAtEveryLength) {
  using T = TypeParam;
  constexpr int64_t kLines = 19;  // a register full, and some
  std::vector<int64_t> lengths(302);
  std::iota(lengths.begin(), lengths.end(), 1);
  // iota filled 1 to 302, so this replaces 301 and 302; the lengths are 1 to 300, then 360 and
  // 512.
  lengths[300] = 360, lengths[301] = 512;  // the longest ones that stay in registers
  for (const int64_t n : lengths) {
    const test::Vector<T> x = test::random_vector<T>(kLines * n, n);
    test::Vector<T> forward = x, backward(x.size());
    for (int64_t l = 0; l < kLines; ++l) {
      test::transform_line(&forward[l * n], {n, 1}, -1);
      for (int64_t k = 0; k < n; ++k) {
        forward[l * n + k] *= 0.5;
        // The backward sum at -k has the same terms as the forward sum at k, so one slow sum
        // serves both ways. For n = 5, element 2 goes to 3; the outer remainder keeps element 0 at
        // 0 instead of 5.
        backward[l * n + (n - k) % n] = forward[l * n + k];
      }
    }
    // Side by side, one after the other, and with gaps.
    const dod::Lines<T> columns = {nullptr, kLines, 1}, rows = {nullptr, 1, n},
                        gaps = {nullptr, 2, 2 * n + 1};
    const auto constant = [](dod::Lines<T> lines) {
      return dod::Lines<const T>{nullptr, lines.stride, lines.distance};
    };
    for (const int32_t path : {dod::kAvx512, dod::kAvx2, dod::kBaseline}) {
      this->pretend(path);
      const double tolerance = test::tolerance<T>(n);
      // The first two pairs run in place, the third from one layout into another.
      for (const auto& [from, to] : {std::pair(columns, columns), {rows, rows}, {gaps, rows}}) {
        EXPECT_LT(test::max_difference(
                      this->transformed(x, n, kLines, kForward, constant(from), to), forward),
                  tolerance)
            << n << " path " << path << " stride " << from.stride;
        EXPECT_LT(test::max_difference(
                      this->transformed(x, n, kLines, kBackward, constant(from), to), backward),
                  tolerance)
            << n << " path " << path << " stride " << from.stride;
      }
      // A single line takes another way.
      const test::Vector<T> line(x.begin(), x.begin() + n);
      for (const auto& [way, all] : {std::pair(kForward, &forward), {kBackward, &backward}}) {
        const test::Vector<T> expected(all->begin(), all->begin() + n);
        for (const dod::Lines<T>& to : {rows, gaps}) {
          EXPECT_LT(test::max_difference(this->transformed(line, n, 1, way, constant(rows), to),
                                         expected),
                    tolerance)
              << n << " path " << path << " alone, direction " << way << " stride " << to.stride;
        }
      }
    }
  }
}

// Powers, products, primes; a few results of each.
TYPED_TEST(DftLines, AgreeWithSumsAtGreatLengths) {
  using T = TypeParam;
  using Wide = test::Wide<T>;
  // A full set of sums would take n * n steps, so only five results of each length are summed, at
  // n steps each.
  for (const int64_t n : {1 << 12, 1 << 17, 60'060, 3 * 50'653, 1009, 65'537, 50 * 1009}) {
    const test::Vector<T> x = test::random_vector<T>(n, n);
    const test::Vector<T> y =
        this->transformed(x, n, 1, kForward, {nullptr, 1, n}, {nullptr, 1, n});
    for (const int64_t k : {int64_t(0), int64_t(1), n / 3, n / 2, n - 1}) {
      Wide sum = 0;
      for (int64_t j = 0; j < n; ++j) {
        using Real = typename Wide::value_type;
        // The product is reduced to less than one turn before it becomes an angle, which keeps its
        // digits. For n = 4096 and j = k = 4095 the remainder is 1, not some four thousand turns.
        const Real angle = -2 * std::numbers::pi_v<Real> * (__int128(j) * k % n) / n;
        sum += Wide(x[j]) * std::polar<Real>(1, angle);
      }
      EXPECT_LT(std::abs(Wide(y[k]) - sum / Wide(2)), test::tolerance<T>(n)) << n << " at " << k;
    }
  }
}

TYPED_TEST(DftLines, TellWhenMemoryIsShort) {
  using T = TypeParam;
  for (const int64_t n : {4096, 1009, 7 * 211}) {
    bool failed = true;
    // Each round lets a later allocation fail. The loop ends with the first round in which
    // planning needed fewer than nth allocations, and that round must give a plan.
    for (int nth = 1; failed; ++nth) {
      const test::FailingAllocation failing(nth);
      const dod::PlanPointer plan = dod::plan_lines<test::Real<T>>(n);
      failed = failing.failed();
      EXPECT_EQ(plan == nullptr, failed) << n << " allocation " << nth;
    }
    // This plan is made before the failure is armed, so that the failure meets the transform and
    // not the planning.
    const dod::PlanPointer plan = dod::plan_lines<test::Real<T>>(n);
    test::Vector<T> x(n * 64);
    const test::FailingAllocation failing(1);
    EXPECT_EQ(dod::core::transform(*plan, kForward, 1, 64, {x.data(), 64, 1}, {x.data(), 64, 1}),
              1);
  }
}

}  // namespace
