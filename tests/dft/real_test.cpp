// Transforms of real numbers into complex and into packed ones, and back, against defining sums.
#include <dlfcn.h>
#include <dod/dft.h>

#include "core/dft/lines.hpp"
#include "core/dft/real_lines.hpp"
#include "tests/dft/sums.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

using dod::Lines;
using dod::Plan;

// Checks real transforms through the public descriptors, and which kernels and threads they use.
// The macros count calls of the library's kernels under names common to both precisions, so that
// typed tests can ask for "from_real" without regard to type. The helpers below describe layouts
// as lists of strides, compute expected sums over a whole batch, and say what each place of a
// packed line holds. The tests then run a descriptor forward, compare with these sums, and run it
// backward to regain the input.
#define COUNT(p, R)                                                                  \
  DOD_COUNT_FUNCTION(int32_t, dod_dft_##p##_from_real, "from_real",                  \
                     (const Plan& plan, const R& scale, const int64_t& count,        \
                      const Lines<const R>& from, const Lines<std::complex<R>>& to), \
                     (plan, scale, count, from, to))                                 \
  DOD_COUNT_FUNCTION(int32_t, dod_dft_##p##_to_real, "to_real",                      \
                     (const Plan& plan, const R& scale, const int64_t& count,        \
                      const Lines<const std::complex<R>>& from, const Lines<R>& to), \
                     (plan, scale, count, from, to))
COUNT(s, float)
COUNT(d, double)
#define COUNT_COMPLEX(p, T, R)                                                               \
  DOD_COUNT_FUNCTION(int32_t, dod_dft_##p##_transform, "transform",                          \
                     (const Plan& plan, const dod::Direction& way, const R& scale,           \
                      const int64_t& count, const Lines<const T>& from, const Lines<T>& to), \
                     (plan, way, scale, count, from, to))                                    \
  DOD_COUNT_FUNCTION(void, dod_dft_##p##_first_half, "first_half",                           \
                     (const dod::SharedLine& plan, const dod::Range& parts, const T* from,   \
                      void* work, void* scratch),                                            \
                     (plan, parts, from, work, scratch))
DOD_FOR_EACH_COMPLEX_AND_REAL(COUNT_COMPLEX)

namespace {

using Lengths = std::vector<int64_t>;

// Owns a descriptor for the length of a scope. The constructor creates, configures and commits it,
// in this order, and records a failure of each step; the conversion lets it be passed straight to
// the C functions.
template <class R>
struct Descriptor {
  dod_dft_descriptor* d = nullptr;

  Descriptor(const Lengths& lengths, const dod_dft_settings& settings) {
    const auto create =
        sizeof(R) == 4 ? dod_dft_dfticreatedescriptor_s_md : dod_dft_dfticreatedescriptor_d_md;
    EXPECT_EQ(create(&d, DOD_DFT_REAL, int32_t(lengths.size()), lengths.data()), 0);
    EXPECT_EQ(dod_dft_configure(d, &settings), 0);
    EXPECT_EQ(dod_dft_dfticommitdescriptor(d), 0);
  }
  ~Descriptor() { dod_dft_dftifreedescriptor(&d); }
  operator dod_dft_descriptor*() const { return d; }
};

// Gives 1 for an empty list. Given a batch, it counts the elements of all its transforms, given
// the lengths alone those of one.
int64_t product(const Lengths& lengths) {
  int64_t elements = 1;
  for (const int64_t n : lengths) elements *= n;
  return elements;
}

// Where elements lie: those of a batch of arrays with these extents, one after the other.
Lengths strides_of(const Lengths& extents) {
  // The first index runs fastest. The result has one entry more than the extents, and this last
  // one is the number of all elements: {15, 8, 12} gives {1, 15, 120, 1440}. Callers use it as the
  // size of a buffer.
  Lengths strides = {1};
  for (const int64_t n : extents) strides.push_back(strides.back() * n);
  return strides;
}

// Calls visit(indices) for all elements of an array.
template <class Visit>
void each_index(const Lengths& lengths, Visit visit) {
  // The first index runs fastest, the same order as strides_of(). With lengths {15, 8, 12}, step
  // 137 visits {2, 1, 1}, since 2 + 15 + 120 = 137. Callers rely on this order when they append or
  // count elements.
  for (int64_t i = 0; i < product(lengths); ++i) {
    Lengths index;
    int64_t rest = i;
    for (const int64_t n : lengths) {
      index.push_back(rest % n);
      rest /= n;
    }
    visit(index);
  }
}

// Goes by the length of index, so strides may have further entries, such as the total at the end
// of strides_of().
int64_t place(const Lengths& index, const Lengths& strides) {
  int64_t sum = 0;
  for (size_t d = 0; d < index.size(); ++d) sum += index[d] * strides[d];
  return sum;
}

// The transform of a batch, whose last length is the number of transforms.
template <class R>
test::Vector<std::complex<R>> sums_of(const std::vector<R>& x, const Lengths& batch) {
  test::Vector<std::complex<R>> sums(x.begin(), x.end());
  const Lengths strides = strides_of(batch);
  std::vector<test::Dimension> dimensions;
  // Transforms along each dimension but the last, which only counts the transforms and is passed
  // on as the batch.
  for (size_t d = 0; d + 1 < batch.size(); ++d) dimensions.push_back({batch[d], strides[d]});
  test::transform_by_sums(sums, dimensions, {batch.back(), strides[batch.size() - 1]}, -1);
  return sums;
}

// What a packed line holds: real or imaginary part of which element, or nothing.
struct Part {
  int64_t element;
  enum { kReal, kImaginary, kNothing } part;
  bool in_pair = false;
};
// Element 0, and element n / 2 of an even length, are real and take one number; the others up to
// the middle take two. For n = 6, writing r and i for the parts, packed is r0 r1 i1 r2 i2 r3,
// permuted is r0 r3 r1 i1 r2 i2, and padded is r0 - r1 i1 r2 i2 r3 -. For odd n packed and
// permuted are the same.
std::vector<Part> packed_line(int32_t code, int64_t n) {
  std::vector<Part> line = {{0, Part::kReal, false}};
  if (code == DOD_DFT_PADDED) line.push_back({0, Part::kNothing, false});
  if (code == DOD_DFT_PERMUTED && n % 2 == 0) line.push_back({n / 2, Part::kReal, false});
  // Stops short of the middle, so the real element n / 2 of an even length is not taken for a
  // pair.
  for (int64_t k = 1; 2 * k < n; ++k) {
    line.push_back({k, Part::kReal, true});
    line.push_back({k, Part::kImaginary, true});
  }
  if (code != DOD_DFT_PERMUTED && n % 2 == 0) line.push_back({n / 2, Part::kReal, false});
  if (code == DOD_DFT_PADDED && n % 2 == 0) line.push_back({n / 2, Part::kNothing, false});
  return line;
}

template <class R>
class DftReal : public test::ThreadedTest {};
TYPED_TEST_SUITE(DftReal, test::RealPrecisions);

// The last number is that of the transforms.
const Lengths kBatches[] = {{1, 3},         {60, 1},         {7, 100},          {128, 20},
                            {30, 21, 1},    {15, 8, 12},     {1, 9, 2},         {2, 6, 3},
                            {9, 1, 2},      {64, 64, 2},     {10, 12, 14, 1},   {8, 1, 5, 30},
                            {64, 9, 32, 1}, {6, 4, 5, 7, 3}, {3, 4, 2, 5, 3, 2}};

TYPED_TEST(DftReal, AgreesWithSumsInComplexNumbers) {
  using R = TypeParam;
  using T = std::complex<R>;
  for (const Lengths& batch : kBatches) {
    const Lengths lengths(batch.begin(), batch.end() - 1);
    Lengths halves = batch, padded = batch;
    // Only the first dimension is halved, the rest follows by symmetry. Each line then needs room
    // for two reals per complex element: a length of 7 has 4 complex elements and 8 reals.
    halves[0] = batch[0] / 2 + 1;
    padded[0] = 2 * halves[0];
    const std::vector<R> x = test::random_vector<R>(product(batch));
    const test::Vector<T> sums = sums_of(x, batch);
    test::Vector<T> expected;
    // Picks the stored half out of the full sums. The visiting order is that of a dense array with
    // extents halves, so the result can be compared with the output directly.
    each_index(halves,
               [&](const Lengths& k) { expected.push_back(sums[place(k, strides_of(batch))]); });
    const double tolerance = test::tolerance<R>(product(lengths));
    // Forward is not scaled, so the backward scale alone must undo the factor that a round trip
    // brings.
    const double scale = 1.0 / double(product(lengths));
    SCOPED_TRACE(testing::PrintToString(batch));

    const Descriptor<R> apart(
        lengths,
        {.transforms = batch.back(), .placement = DOD_DFT_OUT_OF_PLACE, .backward_scale = scale});
    test::Vector<T> waves(expected.size());
    std::vector<R> back(x.size());
    EXPECT_EQ(dod_dft_dfticomputeforward_out(apart, x.data(), waves.data()), 0);
    EXPECT_LT(test::max_difference(waves, expected), tolerance);
    // Backward starts from the reference values, so that an error of the forward transform cannot
    // hide one of its own.
    waves = expected;
    EXPECT_EQ(dod_dft_dfticomputebackward_out(apart, waves.data(), back.data()), 0);
    EXPECT_LT(test::max_difference(back, x), tolerance);
    EXPECT_EQ(waves, expected) << "input changed";

    // In place, with room for the complex numbers, and where these lie in another order.
    Lengths turned(lengths.size());
    int64_t elements = batch.back();
    // Builds strides in the opposite order: the transforms lie side by side at distance 1, and the
    // first dimension gets the largest stride. For {15, 8, 12} the halves are {8, 8, 12}, and the
    // strides become 96 and 12.
    for (size_t d = lengths.size(); d-- > 0; elements *= halves[d]) turned[d] = elements;
    for (const bool alike : {true, false}) {
      // The real side keeps the padded layout in both rounds, only the complex side changes.
      const Lengths real = strides_of(padded), complex = alike ? strides_of(halves) : turned;
      const Descriptor<R> in_place(lengths, {.transforms = batch.back(), .backward_scale = scale});
      // Names both layouts outright. The entry after the strides of the dimensions is the size of
      // one array, and so the distance between transforms.
      const Descriptor<R> forward(lengths,
                                  {.transforms = batch.back(),
                                   .input_strides = real.data(),
                                   .output_strides = complex.data(),
                                   .input_distance = real[lengths.size()],
                                   .output_distance = alike ? complex[lengths.size()] : 1});
      std::vector<R> data(product(padded));
      // Spreads the dense input into the padded lines; the room at the end of each line stays 0.
      each_index(batch,
                 [&](const Lengths& j) { data[place(j, real)] = x[place(j, strides_of(batch))]; });
      EXPECT_EQ(dod_dft_dfticomputeforward(alike ? in_place : forward, data.data()), 0);
      Lengths way = complex;
      // Fits the strides to the indices, which include the number of the transform. The dense list
      // loses its total at the end; the turned one gains an entry, set to 1 below.
      way.resize(batch.size());
      if (!alike) way.back() = 1;
      double worst = 0;
      size_t i = 0;
      each_index(halves, [&](const Lengths& k) {
        // Complex places count pairs of reals, hence the factor 2.
        const R* wave = &data[2 * place(k, way)];
        worst = std::max(worst, double(std::abs(T(wave[0], wave[1]) - expected[i++])));
      });
      EXPECT_LT(worst, tolerance) << alike;
      // The turned layout is tried forward only: its descriptor names the real side as input.
      if (!alike) continue;
      EXPECT_EQ(dod_dft_dfticomputebackward(in_place, data.data()), 0);
      worst = 0;
      each_index(batch, [&](const Lengths& j) {
        worst = std::max(worst,
                         double(std::abs(data[place(j, real)] - x[place(j, strides_of(batch))])));
      });
      EXPECT_LT(worst, tolerance);
    }
  }
}

TYPED_TEST(DftReal, AgreesWithSumsInPackedNumbers) {
  using R = TypeParam;
  for (const Lengths& batch : kBatches) {
    const Lengths lengths(batch.begin(), batch.end() - 1);
    const std::vector<R> x = test::random_vector<R>(product(batch));
    const auto sums = sums_of(x, batch);
    for (const int32_t code : {DOD_DFT_PADDED, DOD_DFT_PACKED, DOD_DFT_PERMUTED}) {
      for (const bool in_place : {false, true}) {
        SCOPED_TRACE(testing::PrintToString(batch) + " code " + std::to_string(code) +
                     (in_place ? " in place" : ""));
        Lengths extents = batch;
        std::vector<std::vector<Part>> lines;
        for (size_t d = 0; d < lengths.size(); ++d) {
          lines.push_back(packed_line(code, batch[d]));
          // Padding applies to each dimension: a length of 7 grows to 8 and one of 4 to 6. The
          // other codes need no more numbers than the input has.
          if (code == DOD_DFT_PADDED) extents[d] = 2 * (batch[d] / 2 + 1);
        }
        // In place the reals must already lie where the packed numbers will, so both sides share
        // the padded strides. Out of place the reals are dense.
        const Lengths packed = strides_of(extents), real = in_place ? packed : strides_of(batch);
        std::vector<R> input(real.back()), output(packed.back());
        each_index(batch, [&](const Lengths& j) {
          input[place(j, real)] = x[place(j, strides_of(batch))];
        });
        const Descriptor<R> d(lengths, {.transforms = batch.back(),
                                        .placement = in_place ? 0 : DOD_DFT_OUT_OF_PLACE,
                                        .storage_code = code,
                                        .backward_scale = 1.0 / double(product(lengths))});
        if (in_place) {
          output = input;
          EXPECT_EQ(dod_dft_dfticomputeforward(d, output.data()), 0);
        } else {
          EXPECT_EQ(dod_dft_dfticomputeforward_out(d, input.data(), output.data()), 0);
        }
        // Up to the first pair, dimensions are packed; across it, the others are complex.
        double worst = 0;
        // Finds out for each packed place which sum it holds. Take padded lengths {30, 21}: place
        // {3, 20} is the imaginary part of element {1, 20}, while place {0, 5} is real along the
        // first dimension, is packed along the second too, and holds the imaginary part of {0, 2}.
        each_index(extents, [&](const Lengths& p) {
          // Starts as a copy, so the number of the transform, and the dimensions across a pair,
          // keep their indices.
          Lengths element = p;
          auto part = Part::kReal;
          for (size_t e = 0; e < lengths.size(); ++e) {
            if (p[e] >= int64_t(lines[e].size())) return;
            const Part& here = lines[e][p[e]];
            // Padding carries no result, so its content is not checked.
            if (here.part == Part::kNothing) return;
            element[e] = here.element;
            part = here.part;
            // A real element leaves a real line in the next dimension, which is packed in its
            // turn.
            if (!here.in_pair) continue;
            for (size_t other = e + 1; other < lengths.size(); ++other) {
              // Across a pair the other dimensions hold complex numbers at their plain indices, so
              // places from the length up to the padded extent are unused.
              if (p[other] >= batch[other]) return;
            }
            break;
          }
          const std::complex<R> sum = sums[place(element, strides_of(batch))];
          const R expected = part == Part::kImaginary ? sum.imag() : sum.real();
          worst = std::max(worst, double(std::abs(output[place(p, packed)] - expected)));
        });
        EXPECT_LT(worst, test::tolerance<R>(product(lengths)));

        std::vector<R> back(real.back());
        if (in_place) {
          // Takes the packed output as the forward transform left it, so the padding may hold
          // whatever was written there.
          EXPECT_EQ(dod_dft_dfticomputebackward(d, output.data()), 0);
          back = output;
        } else {
          EXPECT_EQ(dod_dft_dfticomputebackward_out(d, output.data(), back.data()), 0);
        }
        worst = 0;
        each_index(batch, [&](const Lengths& j) {
          worst = std::max(worst,
                           double(std::abs(back[place(j, real)] - x[place(j, strides_of(batch))])));
        });
        EXPECT_LT(worst, test::tolerance<R>(product(lengths)));
      }
    }
  }
}

// Two transforms of length 2, on a descriptor whose output would be interleaved.
TYPED_TEST(DftReal, DrivesPackedNumbersInPlaceWhereTheyLie) {
  using R = TypeParam;
  const int64_t one = 1, two = 2;
  for (const int32_t code : {DOD_DFT_PADDED, DOD_DFT_PACKED, DOD_DFT_PERMUTED}) {
    // The output strides would place the results as 3, 30, -1, -10. The calls below pass no
    // output, so they run in place, and the results must lie as the input does.
    const Descriptor<R> d({2}, {.transforms = 2,
                                .placement = DOD_DFT_OUT_OF_PLACE,
                                .storage_code = code,
                                .backward_scale = 0.5,
                                .input_strides = &one,
                                .output_strides = &two,
                                .input_distance = 2,
                                .output_distance = 1});
    const std::vector<R> input = {1, 2, 10, 20}, output = {3, -1, 30, -10};
    std::vector<R> x = input;
    const int32_t status =
        DOD_REAL_ROUTINE(R, dod_dft_compute_forward_, _par)(d, x.data(), nullptr);
    // A padded line of length 2 takes 4 numbers, but the transforms are only 2 apart. The call
    // must refuse this and leave the data as they were.
    if (code == DOD_DFT_PADDED) {
      EXPECT_EQ(status, DOD_DFT_BAD_SETTINGS) << "no room";
      EXPECT_EQ(x, input);
      continue;
    }
    EXPECT_EQ(status, 0);
    EXPECT_EQ(x, output);
    // The scale of 0.5 undoes the factor 2 of the round trip.
    EXPECT_EQ(DOD_REAL_ROUTINE(R, dod_dft_compute_backward_, _par)(d, x.data(), nullptr), 0);
    EXPECT_EQ(x, input);
  }
}

// A wave of which one element is left, and back. Some lengths are cut by their factors, others
// become convolutions, also on one thread.
TYPED_TEST(DftReal, SharesLongLines) {
  using R = TypeParam;
  // A length, the kernel in which the work must be seen to be shared, and the thread limit; the
  // tests expect more than one thread for each limit but 1.
  struct Case {
    int64_t n;
    const char* kernel;
    int threads = 0;
  };
  for (const auto& [n, kernel, threads] :
       std::initializer_list<Case>{{1 << 18, "first_half"},
                                   {3 * 5 * 7 * 2048, "first_half"},
                                   {3 * 5 * 7 * 2047, "first_half"},
                                   {2 * 65'537, "transform"},
                                   {65'537, "transform"},
                                   {65'537, "transform", 1}}) {
    // The room is that of a padded line, the longest of the formats: n + 2 numbers for even n and
    // n + 1 for odd.
    const int64_t wave = n / 3, room = 2 * (n / 2 + 1);
    std::vector<R> x(room);
    for (int64_t j = 0; j < n; ++j) {
      // A cosine with phase 1 leaves half of e^i at element n / 3 after scaling by 1 / n; its
      // mirror image falls outside the stored half. The expected values are thus known without a
      // slow sum. The remainder is taken in integers so that the angle keeps its digits.
      x[j] = R(std::cos(2 * std::numbers::pi * double(wave * j % n) / double(n) + 1));
    }
    for (const int code : {0, int(DOD_DFT_PADDED), int(DOD_DFT_PACKED), int(DOD_DFT_PERMUTED)}) {
      std::vector<R> expected(room);
      const std::vector<Part> parts = code ? packed_line(code, n) : std::vector<Part>();
      for (int64_t p = 0; p < room; ++p) {
        // Without a code, places alternate between the real and imaginary parts of element p / 2.
        // Places past the end of a packed line count as nothing and expect 0.
        const Part part = code ? p < int64_t(parts.size()) ? parts[p] : Part{0, Part::kNothing}
                               : Part{p / 2, p % 2 ? Part::kImaginary : Part::kReal};
        if (part.element != wave) continue;
        expected[p] = R(part.part == Part::kReal ? 0.5 * std::cos(1) : 0.5 * std::sin(1));
      }
      for (const bool in_place : {false, true}) {
        SCOPED_TRACE(testing::Message() << n << " code " << code << " in place " << in_place);
        const Descriptor<R> d({n}, {.placement = in_place ? 0 : DOD_DFT_OUT_OF_PLACE,
                                    .storage_code = code,
                                    .forward_scale = 1.0 / double(n),
                                    .thread_limit = threads});
        std::vector<R> waves(room), back(room);
        // The counters start afresh for each case, so the check below sees this forward transform
        // alone.
        test::reset_kernel_calls();
        if (in_place) {
          waves = x;
          EXPECT_EQ(dod_dft_dfticomputeforward(d, waves.data()), 0);
        } else {
          EXPECT_EQ(dod_dft_dfticomputeforward_out(d, x.data(), waves.data()), 0);
        }
        // An equality of two conditions: more than one thread must take part unless the limit is
        // 1, and then no more than one may.
        EXPECT_EQ(test::kernel_calls(kernel).threads > 1, threads != 1);
        // In place, numbers of the input can remain behind the end of a packed line. They are no
        // result, so they are cleared to match the expected zeros.
        if (in_place && code) std::fill(waves.begin() + parts.size(), waves.end(), R(0));
        EXPECT_LT(test::max_difference(waves, expected), test::tolerance<R>());
        if (in_place) {
          EXPECT_EQ(dod_dft_dfticomputebackward(d, waves.data()), 0);
          // Only the first n numbers are the reals. The rest of back stays 0, as it is in x, since
          // the comparison covers the whole room.
          std::copy_n(waves.begin(), n, back.begin());
        } else {
          EXPECT_EQ(dod_dft_dfticomputebackward_out(d, waves.data(), back.data()), 0);
        }
        EXPECT_LT(test::max_difference(back, x), test::tolerance<R>(100));
      }
    }
  }
}

TYPED_TEST(DftReal, RunsOnThreadsAndTellsWhatIsWrong) {
  using R = TypeParam;
  for (const int32_t code : {0, int32_t(DOD_DFT_PACKED)}) {
    // Two dimensions, three dimensions, and a batch of 1000 single lines: work of different shapes
    // that must each be shared among threads.
    for (const Lengths& batch :
         {Lengths{256, 256, 1}, Lengths{64, 40, 64, 1}, Lengths{256, 1000}}) {
      SCOPED_TRACE(testing::PrintToString(batch));
      const Lengths lengths(batch.begin(), batch.end() - 1);
      const Descriptor<R> d(lengths, {.transforms = batch.back(),
                                      .placement = DOD_DFT_OUT_OF_PLACE,
                                      .storage_code = code,
                                      .backward_scale = 1.0 / double(product(lengths))});
      const std::vector<R> x = test::random_vector<R>(product(batch));
      // Twice the input is enough for the complex result too: 256 reals become 129 complex
      // elements, or 258 numbers, well within 512.
      std::vector<R> waves(2 * x.size()), back(x.size());
      test::reset_kernel_calls();
      EXPECT_EQ(dod_dft_dfticomputeforward_out(d, x.data(), waves.data()), 0);
      EXPECT_EQ(dod_dft_dfticomputebackward_out(d, waves.data(), back.data()), 0);
      // Counts are read after both transforms; from_real belongs to the forward one and to_real to
      // the backward one.
      EXPECT_GT(test::kernel_calls("from_real").threads, 1);
      EXPECT_GT(test::kernel_calls("to_real").threads, 1);
      EXPECT_LT(test::max_difference(back, x), test::tolerance<R>(256));

      EXPECT_EQ(dod_dft_dfticomputeforward_out(d, nullptr, waves.data()), DOD_DFT_NULL_DATA);
      // Armed after the vectors and the descriptor exist, so that the failure meets the transform
      // itself, which must return a status. It ends with the scope, before the next batch.
      const test::FailingAllocation failing(1, true);
      EXPECT_EQ(dod_dft_dfticomputebackward_out(d, waves.data(), back.data()), DOD_DFT_NO_MEMORY);
    }
  }
}

}  // namespace
