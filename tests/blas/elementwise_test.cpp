// The elementwise vector routines: every element once, whatever the increments, on as many threads
// as the length deserves.
#include <dod/blas.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"

namespace {

using namespace test;

template <class T>
struct Operation {
  const char* kernel;  // with its precision letters
  void (*run)(int64_t n, T* x, int64_t incx, T* y, int64_t incy);
  void (*plain)(Wide<T>& x, Wide<T>& y);  // what it does to a pair of elements
  int64_t chunk_bytes = 16384;            // of each vector for a thread
  bool one_vector = false;
};

// Scalars of size 1 or less, so that repeated products stay small.
template <class T>
T scalar(double re, double im) {
  if constexpr (is_complex<T>) {
    return {Real<T>(re), Real<T>(im)};
  } else {
    return T(re);
  }
}
template <class T>
const T kAlpha = scalar<T>(0.6, 0.3);
template <class T>
const T kBeta = scalar<T>(-0.4, 0.7);

// c is real; |c|^2 + |s|^2 = 1 where s is real.
template <class T, class S>
void plain_rot(Wide<T>& x, Wide<T>& y, S s) {
  const Wide<Real<T>> c = Real<T>(0.6);
  const Wide<T> turned = c * x + Wide<T>(s) * y;
  y = c * y - Wide<T>(conj_if(true, s)) * x;
  x = turned;
}

#define RUN(call) \
  [](int64_t n, T* x, int64_t incx, [[maybe_unused]] T* y, [[maybe_unused]] int64_t incy) { call; }
#define PLAIN(change) [](Wide<T>& x, [[maybe_unused]] Wide<T>& y) { change; }
#define SCAL(p, S)                                                 \
  {                                                                \
#p "scal", RUN(dod_blas_##p##scal(&n, &kAlpha <S>, x, &incx)), \
        PLAIN(x *= Wide <S>(kAlpha <S>)), 32768, true              \
  }
#define ROT(p, S)                                                     \
  {                                                                   \
#p "rot",                                                         \
        RUN(const Real <T> c = 0.6; const S s = scalar <S>(0.8, 0.2); \
            dod_blas_##p##rot(&n, x, &incx, y, &incy, &c, &s)),       \
        PLAIN((plain_rot <T>(x, y, scalar <S>(0.8, 0.2))))            \
  }

template <class T>
std::vector<Operation<T>> operations();

#define OPERATIONS(p, U, ...)                                                                     \
  template <>                                                                                     \
  std::vector<Operation<U>> operations() {                                                        \
    using T = U;                                                                                  \
    return {{#p "axpy", RUN(dod_blas_##p##axpy(&n, &kAlpha<T>, x, &incx, y, &incy)),              \
             PLAIN(y += widen(kAlpha<T>) * x)},                                                   \
            {#p "axpby", RUN(dod_blas_##p##axpby(&n, &kAlpha<T>, x, &incx, &kBeta<T>, y, &incy)), \
             PLAIN(y = widen(kAlpha<T>) * x + widen(kBeta<T>) * y)},                              \
            {#p "copy", RUN(dod_blas_##p##copy(&n, x, &incx, y, &incy)), PLAIN(y = x)},           \
            {#p "swap", RUN(dod_blas_##p##swap(&n, x, &incx, y, &incy)), PLAIN(std::swap(x, y))}, \
            SCAL(p, T),                                                                           \
            ROT(p, T),                                                                            \
            __VA_ARGS__};                                                                         \
  }

// The modified rotation reads of its matrix h what the flag before it does not imply.
template <class T>
constexpr T kFullMatrix[] = {-1, 0.5, -0.25, 0.75, 0.375};
template <class T>
constexpr T kUnitDiagonal[] = {0, 9, -0.25, 0.75, 9};
template <class T>
constexpr T kUnitAntidiagonal[] = {1, 0.5, 9, 9, 0.375};

#define ROTM(p, param, h11, h21, h12, h22)                                              \
  {                                                                                     \
#p "rotm", RUN(dod_blas_##p##rotm(&n, x, &incx, y, &incy, param <T>)),              \
        PLAIN(const auto turned = h11 * x + h12 * y; y = h21 * x + h22 * y; x = turned) \
  }
#define ROTMS(p)                                                                              \
  ROTM(p, kFullMatrix, 0.5, -0.25, 0.75, 0.375), ROTM(p, kUnitDiagonal, 1., -0.25, 0.75, 1.), \
      ROTM(p, kUnitAntidiagonal, 0.5, -1., 1., 0.375)

OPERATIONS(s, float, ROTMS(s))
OPERATIONS(d, double, ROTMS(d))
OPERATIONS(c, dod_complex_float, SCAL(cs, float), ROT(cs, float))
OPERATIONS(z, dod_complex_double, SCAL(zd, double), ROT(zd, double))

template <class T>
class ElementwiseTest : public ThreadedTest {};
using Types = testing::Types<float, double, dod_complex_float, dod_complex_double>;
TYPED_TEST_SUITE(ElementwiseTest, Types);

TYPED_TEST(ElementwiseTest, EqualsPlainLoop) {
  using T = TypeParam;
  for (const Operation<T>& operation : operations<T>()) {
    const int64_t threshold = 2 * operation.chunk_bytes / sizeof(T);
    for (int64_t n : {int64_t{1}, int64_t{9}, threshold - 1, threshold, 5 * threshold + 3}) {
      for (auto [incx, incy] : {std::pair{1, 1}, {1, -1}, {3, 2}, {-2, 3}, {0, 1}, {1, 0}}) {
        if (operation.one_vector && incx <= 0) continue;  // nothing to do, as in every BLAS
        if ((!incx || !incy) && n > 9) continue;  // one element takes all terms, and their rounding
        auto x = random_vector<T>(span(n, incx)), y = random_vector<T>(span(n, incy), 2);
        auto expected_x = x, expected_y = y;
        for (int64_t i = 0; i < n; ++i) {
          T &at_x = expected_x[position(i, n, incx)], &at_y = expected_y[position(i, n, incy)];
          Wide<T> wide_x = at_x, wide_y = at_y;
          operation.plain(wide_x, wide_y);
          at_x = T(wide_x);
          at_y = T(wide_y);
        }
        operation.run(n, x.data(), incx, y.data(), incy);
        EXPECT_LE(max_difference(x, expected_x), tolerance<T>())
            << operation.kernel << " n " << n << " increments " << incx << " " << incy;
        EXPECT_LE(max_difference(y, expected_y), tolerance<T>())
            << operation.kernel << " n " << n << " increments " << incx << " " << incy;
      }
    }
  }
}

TYPED_TEST(ElementwiseTest, TakesOneThreadForEachChunk) {
  using T = TypeParam;
  for (const Operation<T>& operation : operations<T>()) {
    const int64_t chunk = operation.chunk_bytes / sizeof(T);
    struct Case {
      int64_t n, incx, incy;
      int threads;
    };
    const bool broadcasts = std::string_view(operation.kernel).ends_with("copy");
    const Case cases[] = {{-1, 1, 1, 0},
                          {0, 1, 1, 0},
                          {2 * chunk - 1, 1, 1, 1},
                          {2 * chunk, 1, 1, 2},
                          {2 * chunk + 1, 1, 1, 3},
                          {20 * chunk, 1, 1, 8},
                          {20 * chunk, 0, 1, broadcasts ? 8 : 1},
                          {20 * chunk, 1, 0, operation.one_vector ? 8 : 1}};
    for (const Case& c : cases) {
      auto x = random_vector<T>(20 * chunk), y = x;
      reset_kernel_calls();
      operation.run(c.n, x.data(), c.incx, y.data(), c.incy);
      const KernelCalls calls = kernel_calls(operation.kernel);
      EXPECT_EQ(calls.count, c.threads)
          << operation.kernel << " " << c.n << " " << c.incx << " " << c.incy;
      EXPECT_EQ(calls.threads, c.threads)
          << operation.kernel << " " << c.n << " " << c.incx << " " << c.incy;
    }
  }
}

TYPED_TEST(ElementwiseTest, DoesNothingWhereNothingChanges) {
  using T = TypeParam;
  const T zero{}, one{1}, nan{std::numeric_limits<Real<T>>::quiet_NaN()};
  const auto run = [](T alpha, T beta) {
    const int64_t n = 10, inc = 1;
    std::vector<T> x(n, 1), y(n, 1);
    reset_kernel_calls();
#define CALL(p, U)                                                                   \
  if constexpr (std::is_same_v<T, U>) {                                              \
    dod_blas_##p##axpy(&n, &alpha, x.data(), &inc, y.data(), &inc);                  \
    dod_blas_##p##axpby(&n, &alpha, x.data(), &inc, &beta, y.data(), &inc);          \
    return std::pair{kernel_calls(#p "axpy").count, kernel_calls(#p "axpby").count}; \
  }
    DOD_FOR_EACH_TYPE(CALL)
  };
  EXPECT_EQ(run(zero, one), (std::pair<int64_t, int64_t>{0, 0}));
  EXPECT_EQ(run(zero, zero), (std::pair<int64_t, int64_t>{0, 1}));
  EXPECT_EQ(run(nan, one), (std::pair<int64_t, int64_t>{1, 1}));
  if constexpr (is_complex<T>) EXPECT_EQ(run(T(0, 1), one), (std::pair<int64_t, int64_t>{1, 1}));
}

TEST(Elementwise, IdentityRotationReadsNothing) {
  const int64_t n = 100000, inc = 1;
  const double identity = -2;
  dod_blas_drotm(&n, nullptr, &inc, nullptr, &inc, &identity);
}

}  // namespace
