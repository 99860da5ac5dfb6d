// The elementwise vector routines: every element once, whatever the increments, on as many threads as the
// length deserves.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"

namespace {

using namespace test;

template <class T>
struct Axpy;
// kernel is the name under which the kit counts calls, glued together from the type's letter.
#define ROUTINES(p, T)                                          \
  template <>                                                   \
  struct Axpy<T> {                                              \
    static constexpr auto* run = dod_blas_##p##axpy;            \
    static constexpr const char* kernel = #p "axpy";            \
  };
DOD_FOR_EACH_TYPE(ROUTINES)

template <class T>
class AxpyTest : public testing::Test {
 protected:
  // A fixed count of 8 with dynamic adjustment off: the largest thread count expected below
  // depends on it.
  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(8);
  }
};
using Types = testing::Types<float, double, dod_complex_float, dod_complex_double>;
TYPED_TEST_SUITE(AxpyTest, Types);

TYPED_TEST(AxpyTest, EqualsPlainLoop) {
  using T = TypeParam;
  // 8192 floats or 4096 doubles, twice the chunk of the next test. The lengths around it lie on
  // both sides of the change from one thread to several.
  const int64_t threshold = 32768 / sizeof(T);
  for (int64_t n : {int64_t{0}, int64_t{1}, threshold - 1, threshold, threshold + 1, int64_t{100003}}) {
    for (auto [incx, incy] : {std::pair{1, 1}, {1, -1}, {-3, 2}, {0, 1}, {2, 0}}) {
      const T alpha = random_vector<T>(1, 7)[0];
      const auto x = random_vector<T>(span(n, incx));
      auto y = random_vector<T>(span(n, incy), 2), expected = y;
      for (int64_t i = 0; i < n; ++i) {
        // With incy = 0 each step reads what the previous one wrote, so the loop also gives the
        // sum expected there.
        T& out = expected[position(i, n, incy)];
        out = T(widen(alpha) * widen(x[position(i, n, incx)]) + widen(out));
      }
      const int64_t ix = incx, iy = incy;
      Axpy<T>::run(&n, &alpha, x.data(), &ix, y.data(), &iy);
      // With incy = 0 all n products meet in one element.
      EXPECT_LE(max_difference(y, expected), tolerance<T>() * (incy ? 1 : std::sqrt(double(n + 1))))
          << "n " << n << " increments " << incx << " " << incy;
    }
  }
}

TYPED_TEST(AxpyTest, TakesOneThreadForEachChunk) {
  using T = TypeParam;
  // From two chunks on, a started chunk counts as a thread: 2 * chunk + 1 elements take three. A
  // hundred chunks stop at the 8 set above, and a zero incy keeps one thread, since all additions
  // meet in one element.
  const int64_t chunk = 16384 / sizeof(T), one = 1, zero = 0;
  struct Case {
    int64_t n, incy;
    int threads;
  };
  for (const Case& c : {Case{2 * chunk - 1, one, 1}, {2 * chunk, one, 2}, {2 * chunk + 1, one, 3},
                        {100 * chunk, one, 8}, {100 * chunk, zero, 1}}) {
    const auto x = random_vector<T>(c.n);
    auto y = random_vector<T>(c.n);
    const T alpha = 2;
    reset_kernel_calls();
    Axpy<T>::run(&c.n, &alpha, x.data(), &one, y.data(), &c.incy);
    // Equal counts mean that each thread calls the kernel exactly once.
    EXPECT_EQ(kernel_calls(Axpy<T>::kernel).count, c.threads) << c.n;
    EXPECT_EQ(kernel_calls(Axpy<T>::kernel).threads, c.threads) << c.n;
  }
}

}  // namespace
