// Complex transforms of every rank, wherever their elements lie, against their defining sums; on
// threads where these pay.
#include <dlfcn.h>
#include <dod/dft.h>

#include "core/dft/lines.hpp"
#include "tests/dft/sums.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

using dod::Direction;
using dod::Lines;
using dod::Plan;
using dod::Range;
using dod::SharedLine;
using std::complex;

// Puts counting versions of two kernels in place, under names that don't depend on the precision.
// RunsOnThreads can so ask for "transform" or "first_half" whatever its type is. R is the real
// type that belongs to the letter p.
#define COUNT(p, R)                                                                       \
  DOD_COUNT_FUNCTION(                                                                     \
      int32_t, dod_dft_##p##_transform, "transform",                                      \
      (const Plan& plan, const Direction& way, const R& scale, const int64_t& count,      \
       const Lines<const complex<R>>& from, const Lines<complex<R>>& to),                 \
      (plan, way, scale, count, from, to))                                                \
  DOD_COUNT_FUNCTION(void, dod_dft_##p##_first_half, "first_half",                        \
                     (const SharedLine& plan, const Range& parts, const complex<R>* from, \
                      void* work, void* scratch),                                         \
                     (plan, parts, from, work, scratch))
COUNT(c, float)
COUNT(z, double)

namespace {

// A descriptor that frees itself.
template <class T>
struct Descriptor {
  // The creating call writes the descriptor here, and the destructor hands over the pointer's
  // address.
  dod_dft_descriptor* d = nullptr;

  // Creates, configures and commits, in this order, because settings count only once they are
  // committed.
  explicit Descriptor(const std::vector<int64_t>& lengths, dod_dft_settings settings = {}) {
    const auto create =
        sizeof(T) == 8 ? dod_dft_dfticreatedescriptor_s_md : dod_dft_dfticreatedescriptor_d_md;
    EXPECT_EQ(create(&d, DOD_DFT_COMPLEX, int32_t(lengths.size()), lengths.data()), 0);
    EXPECT_EQ(dod_dft_configure(d, &settings), 0);
    EXPECT_EQ(dod_dft_dfticommitdescriptor(d), 0);
  }
  ~Descriptor() { dod_dft_dftifreedescriptor(&d); }
  operator dod_dft_descriptor*() const { return d; }
};

// How an array of some dimensions and a batch lies in memory.
enum Order { kPacked, kInterleaved, kReversed };
// Holds strides, the distance between transforms and the number of elements they span, gaps
// included. check uses it both to set up a descriptor and to find each element.
struct Layout {
  std::vector<int64_t> strides;
  int64_t distance, elements = 1;
  bool follows = false;  // from the strides, how far transforms are apart

  // With gaps, each axis ends in an element that belongs to nobody.
  Layout(const std::vector<int64_t>& lengths, int64_t transforms, Order order, bool gaps)
      : strides(lengths.size()) {
    // Gives an axis all that is laid out so far as its stride, then lets the total grow. For
    // lengths 2 and 3, two transforms and gaps, the strides are 1 and 2 + 1 = 3, the distance is 3
    // * 3 + 1 = 10, and the total is 10 * 2 + 1 = 21.
    const auto take = [&](int64_t& stride, int64_t length) {
      stride = elements;
      elements = elements * length + gaps;
    };
    // Taken first, the batch gets distance 1 and its transforms lie element by element between
    // each other.
    if (order == kInterleaved) take(distance, transforms);
    for (size_t i = 0; i < lengths.size(); ++i) {
      // In reversed order the last dimension comes first and has stride 1.
      const size_t d = order == kReversed ? lengths.size() - 1 - i : i;
      take(strides[d], lengths[d]);
    }
    if (order != kInterleaved) take(distance, transforms);
  }

  // Calls work(place, number) for all elements, numbered as if they were packed.
  template <class Work>
  void each(const std::vector<int64_t>& lengths, int64_t transforms, Work work) const {
    // Axes go from the slowest to the fastest, so that number runs along the first dimension
    // first, as in the packed arrays of check.
    std::vector<test::Dimension> axes = {{transforms, distance}};
    for (size_t d = lengths.size(); d-- > 0;) axes.push_back({lengths[d], strides[d]});
    int64_t number = 0;
    test::each_line(axes, [&](int64_t place) { work(place, number++); });
  }
};

template <class T>
class DftComplex : public test::ThreadedTest {
 protected:
  static constexpr double kScale = 0.25;

  // Transforms random values in both directions and compares them with sums computed on a packed
  // copy. Layout::each carries the values to their places and back.
  void check(const std::vector<int64_t>& lengths, int64_t transforms, const Layout& in,
             const Layout& out, bool in_place) {
    int64_t size = 1;
    std::vector<test::Dimension> dimensions;
    for (const int64_t length : lengths) {
      // Packed strides: lengths 30 and 21 have 1 and 30.
      dimensions.push_back({length, size});
      size *= length;
    }
    const test::Vector<T> x = test::random_vector<T>(size * transforms);
    const Descriptor<T> d(lengths, {.transforms = transforms,
                                    .placement = in_place ? 0 : DOD_DFT_OUT_OF_PLACE,
                                    .forward_scale = kScale,
                                    .backward_scale = kScale,
                                    .input_strides = in.strides.data(),
                                    .output_strides = out.strides.data(),
                                    .input_distance = in.follows ? 0 : in.distance,
                                    .output_distance = out.follows ? 0 : out.distance});
    for (const int sign : {-1, 1}) {
      test::Vector<T> sums = x;
      test::transform_by_sums(sums, dimensions, {transforms, size}, sign);
      // Everything starts as 7, gaps too. Whole arrays are compared later, so a write into a gap
      // shows as well.
      test::Vector<T> input(in.elements, T(7)),
          output = in_place ? input : test::Vector<T>(out.elements, T(7));
      in.each(lengths, transforms, [&](int64_t place, int64_t i) { input[place] = x[i]; });
      test::Vector<T> expected = output, untouched = input;
      out.each(lengths, transforms, [&](int64_t place, int64_t i) {
        expected[place] = sums[i] * test::Real<T>(kScale);
      });
      if (in_place) {
        // The transform overwrites its data, so input is copied and remains for the other
        // direction's checks to rebuild.
        output = input;
        const auto compute = sign < 0 ? dod_dft_dfticomputeforward : dod_dft_dfticomputebackward;
        EXPECT_EQ(compute(d, output.data()), 0);
      } else {
        const auto compute =
            sign < 0 ? dod_dft_dfticomputeforward_out : dod_dft_dfticomputebackward_out;
        EXPECT_EQ(compute(d, input.data(), output.data()), 0);
        EXPECT_EQ(input, untouched);
        // The driver for a transform in place leaves the output's layout aside.
        const auto drive = test::by_type<T>(
            nullptr, nullptr,
            sign < 0 ? dod_dft_compute_forward_c_par : dod_dft_compute_backward_c_par,
            sign < 0 ? dod_dft_compute_forward_z_par : dod_dft_compute_backward_z_par);
        // Without an output the driver works within input, although the descriptor is for a
        // transform out of place. The values are lost with that, so the check for an unchanged
        // input has to come before it.
        EXPECT_EQ(drive(d, input.data(), nullptr), 0);
        in.each(lengths, transforms, [&](int64_t place, int64_t i) {
          // From here on, untouched holds the expected result in the input's layout, still with 7
          // in its gaps.
          untouched[place] = sums[i] * test::Real<T>(kScale);
        });
        EXPECT_LT(test::max_difference(input, untouched), test::tolerance<T>(size));
      }
      EXPECT_LT(test::max_difference(output, expected), test::tolerance<T>(size));
    }
  }
};
TYPED_TEST_SUITE(DftComplex, test::ComplexPrecisions);

TYPED_TEST(DftComplex, AgreesWithSums) {
  struct Case {
    std::vector<int64_t> lengths;
    int64_t transforms;
  };
  // Ranks from 1 to 8, with some lengths of 1, which have nothing to transform but still take a
  // stride.
  const Case cases[] = {
      {{1}, 3},
      {{60}, 1},
      {{7}, 1000},
      {{128}, 20},
      {{30, 21}, 1},
      {{16, 5}, 12},
      {{1, 9}, 2},
      {{64, 64}, 2},
      {{10, 12, 14}, 1},
      {{8, 1, 5}, 30},
      {{6, 4, 5, 7}, 3},
      {{3, 4, 2, 5, 3}, 2},
      {{2, 3, 4, 1, 3, 5}, 1},
      {{3, 2, 2, 3, 2, 3, 2}, 4},
      {{2, 2, 3, 2, 2, 3, 2, 2}, 2},
  };
  for (const auto& [lengths, transforms] : cases) {
    for (const Order order : {kPacked, kInterleaved, kReversed}) {
      for (const bool gaps : {false, true}) {
        SCOPED_TRACE(testing::PrintToString(lengths) + " x " + std::to_string(transforms) +
                     " order " + std::to_string(order) + (gaps ? " with gaps" : ""));
        const Layout layout(lengths, transforms, order, gaps);
        this->check(lengths, transforms, layout, layout, true);
        // The output is packed and has gaps just where the input has none, so the two layouts
        // differ in each of these calls.
        this->check(lengths, transforms, layout, Layout(lengths, transforms, kPacked, !gaps),
                    false);
      }
    }
  }
}

TYPED_TEST(DftComplex, FindsTheDistanceThatStridesLeave) {
  // The distance is the largest stride times its length: 10 * 8 = 80, 9 * 8 = 72 and 16 * 8 = 128.
  for (const auto& [strides, distance] :
       {std::pair(std::vector<int64_t>{1, 10}, 80), {{9, 1}, 72}, {{2, 16}, 128}}) {
    Layout layout({8, 8}, 2, kPacked, false);
    layout.strides = strides;
    layout.distance = distance;
    layout.elements = 2 * distance;
    layout.follows = true;
    this->check({8, 8}, 2, layout, layout, true);
    this->check({8, 8}, 2, layout, Layout({8, 8}, 2, kPacked, false), false);
  }
}

// Large enough for threads: by planes, by lines, by transforms, and within a single line. Each
// transforms a wave, of which one element is left.
TYPED_TEST(DftComplex, RunsOnThreads) {
  using T = TypeParam;
  struct Case {
    std::vector<int64_t> lengths;
    int64_t transforms;
    const char* kernel;
  };
  const Case cases[] = {{{64, 64, 64}, 1, "transform"},        {{1000, 300}, 1, "transform"},
                        {{1024}, 1000, "transform"},           {{1 << 18}, 2, "first_half"},
                        {{3 * 5 * 7 * 1024}, 1, "first_half"}, {{4 * 65'537}, 1, "transform"}};
  for (const auto& [lengths, transforms, kernel] : cases) {
    SCOPED_TRACE(testing::PrintToString(lengths));
    int64_t size = 1;
    for (const int64_t length : lengths) size *= length;
    test::Vector<T> x(size * transforms), expected(size * transforms);
    const int64_t wave = 5;  // along the first dimension
    for (int64_t i = 0; i < size * transforms; ++i) {
      // The product is reduced by the length before it becomes an angle, which keeps the angle
      // within one turn and exact enough. With length 1024, element 300 has 1500 % 1024 = 476
      // parts of a turn.
      const double angle = 2 * std::numbers::pi * (i % lengths[0] * wave % lengths[0]) / lengths[0];
      x[i] = T(std::polar(1.0, angle));
    }
    // The forward transform gathers each wave in element 5 of the first dimension, and the scale
    // of 1 / size makes it 1. The other elements cancel to 0.
    for (int64_t t = 0; t < transforms; ++t) expected[t * size + wave] = 1;
    const test::Vector<T> waves = x;
    // The backward scale isn't set and has to count as 1, since the backward transform must return
    // the waves as they were.
    const Descriptor<T> d(lengths, {.transforms = transforms, .forward_scale = 1.0 / size});
    // Counts just the forward transform below.
    test::reset_kernel_calls();
    EXPECT_EQ(dod_dft_dfticomputeforward(d, x.data()), 0);
    EXPECT_GT(test::kernel_calls(kernel).threads, 1);
    EXPECT_LT(test::max_difference(x, expected), test::tolerance<T>());
    EXPECT_EQ(dod_dft_dfticomputebackward(d, x.data()), 0);
    EXPECT_LT(test::max_difference(x, waves), test::tolerance<T>());
  }
}

TYPED_TEST(DftComplex, TellsWhatIsWrong) {
  using T = TypeParam;
  test::Vector<T> x(1 << 18);
  dod_dft_descriptor* none = nullptr;
  const int64_t bad[] = {4, 0};
  EXPECT_EQ(dod_dft_dfticreatedescriptor_d_md(&none, DOD_DFT_COMPLEX, 2, bad),
            DOD_DFT_BAD_SETTINGS);
  EXPECT_EQ(dod_dft_dfticreatedescriptor_d_1d(&none, 7, 4), DOD_DFT_BAD_SETTINGS);
  // A failed creation leaves the pointer null.
  EXPECT_EQ(none, nullptr);

  const Descriptor<T> d({1 << 18});
  EXPECT_EQ(dod_dft_dfticomputeforward(d, nullptr), DOD_DFT_NULL_DATA);
  // The descriptor is set up for a transform in place, so a separate output is refused.
  EXPECT_EQ(dod_dft_dfticomputeforward_out(d, x.data(), x.data()), DOD_DFT_BAD_SETTINGS);
  // A failed call leaves nothing locked.
  for (const int64_t length : {1 << 18, 1 << 12}) {
    const Descriptor<T> d({length, (1 << 18) / length});
    {
      const test::FailingAllocation failing(1, true);
      EXPECT_EQ(dod_dft_dfticomputeforward(d, x.data()), DOD_DFT_NO_MEMORY);
    }
    // The same descriptor must work again once there is memory.
    EXPECT_EQ(dod_dft_dfticomputeforward(d, x.data()), 0);
  }
  const dod_dft_settings settings = {};
  // Configuring takes back the commit, even with the settings that it had before.
  EXPECT_EQ(dod_dft_configure(d, &settings), 0);
  EXPECT_EQ(dod_dft_dfticomputeforward(d, x.data()), DOD_DFT_BAD_SETTINGS) << "not committed again";
  const auto drive = [&](const dod_dft_descriptor* any) {
    return test::by_type<T>(nullptr, nullptr, dod_dft_compute_forward_c_par,
                            dod_dft_compute_forward_z_par)(any, x.data(), nullptr);
  };
  EXPECT_EQ(drive(d), DOD_DFT_BAD_SETTINGS);
  using Other = std::conditional_t<sizeof(T) == 8, dod_complex_double, dod_complex_float>;
  // The temporary descriptor lives until the whole expression ends, so it is still there during
  // the call.
  EXPECT_EQ(drive(Descriptor<Other>({16})), DOD_DFT_BAD_SETTINGS) << "the other precision";
  dod_dft_descriptor* real;
  (sizeof(T) == 8 ? dod_dft_dfticreatedescriptor_s_1d : dod_dft_dfticreatedescriptor_d_1d)(
      &real, DOD_DFT_REAL, 16);
  // Committed, so that the refusal below is due to its real domain and not to a missing commit.
  EXPECT_EQ(dod_dft_dfticommitdescriptor(real), 0);
  EXPECT_EQ(drive(real), DOD_DFT_BAD_SETTINGS);
  dod_dft_dftifreedescriptor(&real);
}

}  // namespace
