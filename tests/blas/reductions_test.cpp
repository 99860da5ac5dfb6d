// Dot products, sums of magnitudes and norms: every element once, whatever the increments and the
// team.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"

namespace {

using namespace test;

// Small whole numbers: their sums are exact in any order, so one missing element shows.
template <class T>
Vector<T> whole_numbers(int64_t count, uint64_t seed) {
  // The same seed gives the same numbers on each run, so a failure can be repeated.
  std::mt19937_64 random(seed);
  // random() % 7 is 0 to 6, so the numbers run from -3 to 3. The cast to int comes before the
  // subtraction, as an unsigned 0 - 3 would wrap around.
  const auto number = [&] { return Real<T>(int(random() % 7) - 3); };
  Vector<T> values(count);
  for (T& value : values) {
    if constexpr (is_complex<T>) {
      value = {number(), number()};
    } else {
      value = number();
    }
  }
  return values;
}

// An odd length, so that blocks of any even width leave a remainder.
constexpr int64_t kLongest = 1000003;

template <class T>
std::vector<int64_t> sizes(int64_t chunk_bytes) {
  // Two chunks, counted in elements: with 16384 bytes that is 8192 floats or 4096 doubles. The
  // sizes returned lie just below, on and just above it, beside the empty and the one-element
  // vector.
  const int64_t threshold = 2 * chunk_bytes / sizeof(T);
  return {0, 1, threshold - 1, threshold, threshold + 1, kLongest};
}

using Reductions = ThreadedTest;

// run(n, x, incx, y, incy) returns the product.
template <class T, class Run>
void expect_dot(const char* name, bool conjugate, Run run) {
  // Both vectors have room for the largest increment used below, 3 in size; smaller increments
  // read only a part of them.
  const auto x = whole_numbers<T>(span(kLongest, 3), 1), y = whole_numbers<T>(span(kLongest, 3), 2);
  for (int64_t n : sizes<T>(16384)) {
    // With an increment of 0 the same element is taken n times, and with a negative one the vector
    // is walked from its far end.
    for (auto [incx, incy] :
         {std::pair<int64_t, int64_t>{1, 1}, {1, -1}, {-3, 3}, {0, 1}, {2, 0}}) {
      T expected{};
      for (int64_t i = 0; i < n; ++i) {
        // Real products are at most 9 in size, so even 1000003 of them stay below 9000027, under
        // the 2^24 up to which a float holds each whole number.
        expected += conj_if(conjugate, x[position(i, n, incx)]) * y[position(i, n, incy)];
      }
      // Nothing was rounded, so the results must be equal and not merely close.
      EXPECT_EQ(run(&n, x.data(), &incx, y.data(), &incy), expected)
          << name << " n " << n << " increments " << incx << " " << incy;
    }
  }
}

TEST_F(Reductions, DotEqualsPlainSum) {
  expect_dot<float>("sdot", false, dod_blas_sdot);
  expect_dot<float>("dsdot", false, dod_blas_dsdot);
  pretend(dod::kBaseline);
  expect_dot<float>("dsdot", false, dod_blas_dsdot);
  expect_dot<double>("ddot", false, dod_blas_ddot);
  // The complex routines store their product through a first pointer instead of returning it; this
  // wraps them into the form expect_dot calls. The result starts as x[0], which only supplies its
  // type, so for n = 0 the routine must store the 0 itself.
  const auto returned = [](auto routine) {
    return [=](const int64_t* n, auto* x, auto* incx, auto* y, auto* incy) {
      auto result = *x;
      routine(&result, n, x, incx, y, incy);
      return result;
    };
  };
  expect_dot<dod_complex_float>("cdotu", false, returned(dod_blas_cdotu));
  expect_dot<dod_complex_float>("cdotc", true, returned(dod_blas_cdotc));
  expect_dot<dod_complex_double>("zdotu", false, returned(dod_blas_zdotu));
  expect_dot<dod_complex_double>("zdotc", true, returned(dod_blas_zdotc));
}

TEST_F(Reductions, SdsdotAddsItsScalarOnceInDoublePrecision) {
  const float sb = 0.5f;
  const int64_t one = 1;
  // In single precision 2^24 would swallow every following 1.
  std::vector<float> x(100000, 1);
  x[0] = 16777216;
  const std::vector<float> y(x.size(), 1);
  for (int64_t n : {int64_t{0}, int64_t{1000}, int64_t(x.size())}) {
    // For n = 1000 this is 16777216 + 999 = 16778215, which a double holds and a float does not.
    const double sum = n ? 16777216.0 + (n - 1) : 0;
    EXPECT_EQ(dod_blas_dsdot(&n, x.data(), &one, y.data(), &one), sum) << n;
    // Only the final value is rounded to float: 16778215.5 becomes 16778216, as floats are 2 apart
    // there. With n = 0 the scalar alone is left.
    EXPECT_EQ(dod_blas_sdsdot(&n, &sb, x.data(), &one, y.data(), &one), float(0.5 + sum)) << n;
  }
}

template <class R, class T>
void expect_norm(const char* name, R (*run)(const int64_t*, const T*, const int64_t*),
                 bool euclidean) {
  const auto x = whole_numbers<T>(span(kLongest, 3), 3);
  for (int64_t n : sizes<T>(32768)) {
    for (int64_t incx : {1, 3, 0, -1}) {
      double expected = 0;
      // A norm has no direction; of a sum, other increments give 0 by convention.
      for (int64_t i = 0; i < n && (incx > 0 || euclidean); ++i) {
        // A real element becomes a complex one with imaginary part 0, so one formula serves both
        // kinds.
        const std::complex<double> value = x[i * std::abs(incx)];
        // std::norm is the squared magnitude. The sum takes both parts apart: 3 - 2i counts 5, not
        // its magnitude.
        expected += euclidean ? std::norm(value) : std::abs(value.real()) + std::abs(value.imag());
      }
      if (euclidean) expected = std::sqrt(expected);
      // Sums of whole numbers must match exactly. The norm's margin is relative, so an empty
      // vector must give exactly 0.
      EXPECT_NEAR(run(&n, x.data(), &incx), expected, euclidean ? expected * tolerance<R>() : 0)
          << name << " n " << n << " increment " << incx;
    }
  }
}

TEST_F(Reductions, SumsAndNormsEqualPlainOnes) {
// Only the routine's name is used; expect_norm deduces the result and element types from the
// function pointer.
#define EXPECT_SUM(R, routine, parameters, arguments) \
  expect_norm(#routine, dod_blas_##routine, false);
  DOD_SUMS(EXPECT_SUM)
  pretend(dod::kBaseline);
  DOD_SUMS(EXPECT_SUM)
#define EXPECT_NORM(R, routine, parameters, arguments) \
  expect_norm(#routine, dod_blas_##routine, true);
  DOD_NORMS(EXPECT_NORM)
}

// Added one by one, they would all be rounded the same way.
TEST_F(Reductions, KeepTheDigitsOfManyEqualNumbers) {
  const int64_t n = 1'000'000;
  const float x = 0.1f;
  // Increment 2 reaches index 2n - 2, hence twice the length.
  const Vector<float> real(2 * n, x);
  const Vector<dod_complex_float> complex(2 * n, {x, x});
  // On a team each thread would add up a shorter piece, and less error would build up.
  dod_serv_set_num_threads(1);
  for (const int64_t inc : {1, 2}) {
    dod_complex_float u, c;
    dod_blas_cdotu(&u, &n, complex.data(), &inc, complex.data(), &inc);
    dod_blas_cdotc(&c, &n, complex.data(), &inc, complex.data(), &inc);
    // The reference uses the float nearest to 0.1 widened to double, so that only errors of the
    // summation count. The square of x + xi is 2x²i and its product with its own conjugate is 2x²,
    // which is why the ratios below divide by twice the squares.
    const double sum = n * double(x), squares = sum * x;
    for (const double ratio : {dod_blas_sdot(&n, real.data(), &inc, real.data(), &inc) / squares,
                               u.imag() / (2 * squares), c.real() / (2 * squares),
                               dod_blas_sasum(&n, real.data(), &inc) / sum,
                               dod_blas_scasum(&n, complex.data(), &inc) / (2 * sum)}) {
      // A plain float loop over a million times 0.1f ends near 100958 instead of 100000, wrong by
      // almost 1e-2.
      EXPECT_NEAR(ratio, 1, 2e-5) << inc;
    }
  }
}

TEST_F(Reductions, NormSurvivesSquaresOutOfRange) {
  const int64_t n = 40000, one = 1;
  // Squared, 1e160 and 1e300 overflow, 1e-300 becomes 0 and 1e-160 keeps only a few digits as a
  // subnormal number.
  for (double size : {1e-300, 1e-160, 1e160, 1e300}) {
    const std::vector<double> x(n, size);
    // The root of 40000 equal squares is 200 times the element; dividing by the size brings each
    // case back to 200.
    EXPECT_NEAR(dod_blas_dnrm2(&n, x.data(), &one) / size, 200, 1e-9);
  }
}

TEST_F(Reductions, TakeThreadsFromTwoChunksOn) {
  struct Case {
    int64_t chunks, extra, increment;
    int threads;
  };
  // One element short of two chunks stays on one thread, two full chunks go to all eight, and an
  // increment of 0 keeps even fifty chunks on one.
  for (const Case& c : {Case{2, -1, 1, 1}, {2, 0, 1, 8}, {50, 0, 0, 1}}) {
    const auto x = random_vector<double>(50 * 4096);
    // A chunk is 2048 doubles for the product, which reads two vectors, and 4096 for the sum,
    // which reads one. The first case thus has 4095 and 8191 elements.
    const int64_t dot_size = c.chunks * 2048 + c.extra, sum_size = c.chunks * 4096 + c.extra;
    reset_kernel_calls();
    dod_blas_ddot(&dot_size, x.data(), &c.increment, x.data(), &c.increment);
    dod_blas_dasum(&sum_size, x.data(), &c.increment);
    for (const char* kernel : {"ddot", "dasum"}) {
      EXPECT_EQ(kernel_calls(kernel).count, c.threads)
          << kernel << " " << c.chunks << " " << c.extra;
      EXPECT_EQ(kernel_calls(kernel).threads, c.threads)
          << kernel << " " << c.chunks << " " << c.extra;
    }
  }
}

TEST_F(Reductions, AreRightWithinAnotherTeam) {
  const int64_t n = 100000, one = 1;
  const std::vector<double> x(n, 1);
  double results[2] = {};
#pragma omp parallel for num_threads(2)
  // Both calls come from inside a parallel region, and each writes its own slot. The checks wait
  // until the region has ended.
  for (int t = 0; t < 2; ++t) results[t] = dod_blas_ddot(&n, x.data(), &one, x.data(), &one);
  EXPECT_EQ(results[0], n);
  EXPECT_EQ(results[1], n);
}

TEST_F(Reductions, VeryLargeTeamsNeedMemoryOrRunAlone) {
  constexpr int kThreads = 600;
  // One chunk of 4096 doubles for each of the 600 threads.
  const int64_t n = 4096 * kThreads, one = 1;
  const std::vector<double> x(n, 1);
  dod_serv_set_num_threads(kThreads);

  reset_kernel_calls();
  testing::internal::CaptureStderr();
  {
    // The braces end the failure before the second call, which needs its memory.
    FailingAllocation failing(1);
    EXPECT_EQ(dod_blas_dasum(&n, x.data(), &one), n);
    EXPECT_TRUE(failing.failed());
  }
  // The failed allocation is reported under the routine's name, yet the sum above is right, from a
  // single kernel call.
  EXPECT_NE(testing::internal::GetCapturedStderr().find("dod_blas_dasum"), std::string::npos);
  EXPECT_EQ(kernel_calls("dasum").count, 1);

  EXPECT_EQ(dod_blas_dasum(&n, x.data(), &one), n);
  EXPECT_GT(kernel_calls("dasum").threads, 512);
}

}  // namespace
