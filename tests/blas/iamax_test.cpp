// The searches for the largest and the smallest magnitude: the first of equals, and a NaN before
// all, for every way in which a vector can be cut.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Compares the searches for the largest and smallest magnitude with a plain loop, for the types in
// Precisions. size_of defines the magnitude, first_extreme finds the expected position with it,
// and Search maps an element type to its two routines and the name of its kernel counter. The
// tests then cover ties and NaN at several lengths, arguments that must be answered without
// touching memory, and the lengths from which the kernel and the threads come in.
template <class T>
double size_of(T x) {
  const std::complex<double> value = x;
  return std::abs(value.real()) + std::abs(value.imag());
}

template <class T>
int64_t first_extreme(const Vector<T>& x, int64_t n, int64_t incx, bool largest) {
  // Needs at least one element and a positive step, as x[0] serves as the first candidate.
  int64_t chosen = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double value = size_of(x[i * incx]), best = size_of(x[chosen * incx]);
    // The first NaN ends the search. So the candidate is never a NaN, and the comparison below
    // stays meaningful.
    if (std::isnan(value)) return i + 1;
    // Strict comparison keeps the earlier of two equals. Positions are returned counted from 1.
    if (largest ? value > best : value < best) chosen = i;
  }
  return chosen + 1;
}

template <class T>
struct Search;
#define ROUTINES(p, T)                                     \
  template <>                                              \
  struct Search<T> {                                       \
    static constexpr auto* largest = dod_blas_i##p##amax;  \
    static constexpr auto* smallest = dod_blas_i##p##amin; \
    static constexpr const char* kernel = "i" #p "amax";   \
  };
DOD_FOR_EACH_TYPE(ROUTINES)

template <class T>
class IamaxTest : public ThreadedTest {};
TYPED_TEST_SUITE(IamaxTest, Precisions);

TYPED_TEST(IamaxTest, FindsTheFirst) {
  using T = TypeParam;
  constexpr auto kNan = std::numeric_limits<Real<T>>::quiet_NaN();
  // In elements: 8192 for double. The lengths around it lie on both sides of the step to several
  // threads.
  const int64_t threshold = 65536 / sizeof(T);
  for (int64_t n : {int64_t{2}, int64_t{20}, int64_t{21}, int64_t{700}, threshold - 1, threshold,
                    threshold + 1, int64_t{1000003}}) {
    for (int64_t incx : {1, 3}) {
      auto x = random_vector<T>(span(n, incx));
      // Captures x by reference and works out the expected positions anew, so each call judges x
      // as it has been changed up to then.
      const auto check = [&](const char* what) {
        const int64_t largest = first_extreme(x, n, incx, true),
                      smallest = first_extreme(x, n, incx, false);
        for (int32_t code_path : {dod::kBaseline, dod::kAvx2, dod::kAvx512}) {
          this->pretend(code_path);
          EXPECT_EQ(Search<T>::largest(&n, x.data(), &incx), largest)
              << what << " n " << n << " step " << incx;
          EXPECT_EQ(Search<T>::smallest(&n, x.data(), &incx), smallest)
              << what << " n " << n << " step " << incx;
        }
      };
      check("random");
      // For n = 20 these are 10, 13 and 19, so the first of equals is element 11. For n = 2 all
      // three are 1.
      const int64_t places[] = {n / 2, n - 1 - n / 3, n - 1};
      for (int64_t i : places) x[i * incx] = 7;
      check("equal largest");
      for (int64_t i : places) x[i * incx] = 0;
      check("equal smallest");
      // A largest value in front of the NaNs must not win: for n = 20 the answer is 11, not 1.
      x[0] = 7;
      for (int64_t i : places) x[i * incx] = kNan;
      check("NaN");
    }
  }
}

TYPED_TEST(IamaxTest, AnswersWithoutReading) {
  using T = TypeParam;
  struct Case {
    int64_t n, incx, answer;
  };
  // A null vector shows that nothing is read. A step of zero gives 0 even for one element, while
  // one element with step 1 is its own answer.
  for (const Case& c : {Case{0, 1, 0}, {-1, 1, 0}, {5, 0, 0}, {5, -1, 0}, {1, 0, 0}, {1, 1, 1}}) {
    EXPECT_EQ(Search<T>::largest(&c.n, nullptr, &c.incx), c.answer) << c.n << " " << c.incx;
    EXPECT_EQ(Search<T>::smallest(&c.n, nullptr, &c.incx), c.answer) << c.n << " " << c.incx;
  }
}

TYPED_TEST(IamaxTest, TakesThreadsFromTwoChunksOn) {
  using T = TypeParam;
  const int64_t chunk = 32768 / sizeof(T), one = 1;
  const auto x = random_vector<T>(50 * chunk);
  // For double a chunk is 4096 elements, so 8191 make one call and 8192 make eight. Up to 20
  // elements the kernel is not called.
  for (auto [n, threads] :
       {std::pair<int64_t, int>{20, 0}, {21, 1}, {2 * chunk - 1, 1}, {2 * chunk, 8}}) {
    reset_kernel_calls();
    Search<T>::largest(&n, x.data(), &one);
    EXPECT_EQ(kernel_calls(Search<T>::kernel).count, threads) << n;
    EXPECT_EQ(kernel_calls(Search<T>::kernel).threads, threads) << n;
  }
}

}  // namespace
