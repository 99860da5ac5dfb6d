// The elementwise vector routines: every element once, whatever the increments, on as many threads
// as the length deserves.
#include <dod/serv.h>

#include "src/blas/threaded.hpp"
#include "tests/kit/data.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Threaded;

// One routine beside its plain counterpart. Both are bare function pointers, so the lambdas given
// for them must capture nothing. The tests derive from chunk_bytes the length at which a team must
// start.
template <class T>
struct Operation {
  const char* kernel;  // without its first letter
  void (*run)(int64_t n, T* x, int64_t incx, T* y, int64_t incy);
  void (*plain)(Wide<T>& x, Wide<T>& y);  // what it does to a pair of elements
  int64_t chunk_bytes = 16384;            // of each vector for a thread
  bool one_vector = false;
};

// Scalars of size 1 or less, so that repeated products stay small.
template <class T>
T scalar(double re, double im) {
  // A real type drops the imaginary part without notice: scalar<double>(0, 1) is 0. The tests with
  // zero and NaN factors below count on this.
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

// The cosine is real; |c|^2 + |s|^2 = 1 where the sine is real too.
template <class T>
constexpr Real<T> kCosine = 0.6;
template <class T>
const T kSine = scalar<T>(0.8, 0.2);

template <class T, class S>
void plain_rot(Wide<T>& x, Wide<T>& y, S s) {
  // The cosine is rounded to the tested precision first and widened after that, so the reference
  // uses the very number that the routine gets.
  const Wide<Real<T>> c = kCosine<T>;
  const Wide<T> turned = c * x + Wide<T>(s) * y;
  // Needs the old x, which is why the new one waits in turned until y is done.
  y = c * y - Wide<T>(conj_if(true, s)) * x;
  x = turned;
}

// The modified rotation reads of its matrix h what the flag before it does not imply.
template <class T>
struct Modified {
  T param[5];
  double h11, h21, h12, h22;
};
// The parameters are the flag, then h11, h21, h12 and h22. Flag 0 implies a diagonal of 1, flag 1
// implies h21 = -1 and h12 = 1. The 9s stand where the routine must not look; with flag 1, using
// them for h21 and h12 would give 9 in place of -1 and 1.
template <class T>
constexpr Modified<T> kModified[] = {{{-1, 0.5, -0.25, 0.75, 0.375}, 0.5, -0.25, 0.75, 0.375},
                                     {{0, 9, -0.25, 0.75, 9}, 1, -0.25, 0.75, 1},
                                     {{1, 0.5, 9, 9, 0.375}, 0.5, -1, 1, 0.375}};

template <class T, int kIndex>
Operation<T> rotm() {
  // Static, so that the lambdas can use it without a capture and still turn into function
  // pointers.
  static constexpr Modified<T> h = kModified<T>[kIndex];
  return {"rotm",
          [](int64_t n, T* x, int64_t incx, T* y, int64_t incy) {
            Threaded<T>::rotm(n, x, incx, y, incy, h.param);
          },
          [](Wide<T>& x, Wide<T>& y) {
            const Wide<T> old = x;
            x = h.h11 * old + h.h12 * y;
            y = h.h21 * old + h.h22 * y;
          }};
}

// Complex vectors scaled by a real and rotated by a real sine.
template <class T>
struct ByReals;
// Pastes the two letters into the routine names, so c and s give dod_blas_csscal and
// dod_blas_csrot. The kernel names keep only the second letter, as sscal, because Operation holds
// them without the first.
#define ROUTINES(p, r, T)                                                     \
  template <>                                                                 \
  struct ByReals<T> {                                                         \
    static constexpr dod::ByValue scal{dod_blas_##p##r##scal};                \
    static constexpr dod::ByValue rot{dod_blas_##p##r##rot};                  \
    static constexpr const char *scal_name = #r "scal", *rot_name = #r "rot"; \
  };
ROUTINES(c, s, dod_complex_float)
ROUTINES(z, d, dod_complex_double)

#define RUN(call) \
  [](int64_t n, T* x, int64_t incx, [[maybe_unused]] T* y, [[maybe_unused]] int64_t incy) { call; }
#define PLAIN(change) [](Wide<T>& x, [[maybe_unused]] Wide<T>& y) { change; }

template <class T>
std::vector<Operation<T>> operations() {
  std::vector<Operation<T>> all = {
      {"axpy", RUN(Threaded<T>::axpy(n, kAlpha<T>, x, incx, y, incy)),
       PLAIN(y += widen(kAlpha<T>) * x)},
      {"axpby", RUN(Threaded<T>::axpby(n, kAlpha<T>, x, incx, kBeta<T>, y, incy)),
       PLAIN(y = widen(kAlpha<T>) * x + widen(kBeta<T>) * y)},
      {"copy", RUN(Threaded<T>::copy(n, x, incx, y, incy)), PLAIN(y = x)},
      {"swap", RUN(Threaded<T>::swap(n, x, incx, y, incy)), PLAIN(std::swap(x, y))},
      {"scal", RUN(Threaded<T>::scal(n, kAlpha<T>, x, incx)), PLAIN(x *= widen(kAlpha<T>)), 32768,
       true},
      {"rot", RUN(Threaded<T>::rot(n, x, incx, y, incy, kCosine<T>, kSine<T>)),
       PLAIN(plain_rot<T>(x, y, kSine<T>))}};
  // ByReals is defined for the complex types only. The discarded branch is not instantiated, so
  // real types never ask for it.
  if constexpr (is_complex<T>) {
    using R = Real<T>;
    all.push_back({ByReals<T>::scal_name, RUN(ByReals<T>::scal(n, kAlpha<R>, x, incx)),
                   PLAIN(x *= widen(kAlpha<R>)), 32768, true});
    all.push_back({ByReals<T>::rot_name,
                   RUN(ByReals<T>::rot(n, x, incx, y, incy, kCosine<T>, kSine<R>)),
                   PLAIN(plain_rot<T>(x, y, kSine<R>))});
  } else {
    // One entry for each of the three flags, all counted under the same kernel name.
    all.insert(all.end(), {rotm<T, 0>(), rotm<T, 1>(), rotm<T, 2>()});
  }
  return all;
}

template <class T>
class ElementwiseTest : public ThreadedTest {};
TYPED_TEST_SUITE(ElementwiseTest, Precisions);

TYPED_TEST(ElementwiseTest, EqualsPlainLoop) {
  using T = TypeParam;
  for (const Operation<T>& operation : operations<T>()) {
    // Two chunks in elements: 4096 doubles for most routines, and 8192 for the scaling ones with
    // their larger chunk. The lengths below lie just under and on this border, and well above it
    // with an odd rest, 20483 for 4096.
    const int64_t threshold = 2 * operation.chunk_bytes / sizeof(T);
    for (int64_t n : {int64_t{1}, int64_t{9}, threshold - 1, threshold, 5 * threshold + 3}) {
      for (auto [incx, incy] : {std::pair{1, 1}, {1, -1}, {3, 2}, {-2, 3}, {0, 1}, {1, 0}}) {
        if (operation.one_vector && incx <= 0) continue;  // nothing to do, as in every BLAS
        if ((!incx || !incy) && n > 9) continue;  // one element takes all terms, and their rounding
        auto x = guarded(random_vector<T>(span(n, incx))),
             y = guarded(random_vector<T>(span(n, incy), 2));
        auto expected_x = x, expected_y = y;
        for (int64_t i = 0; i < n; ++i) {
          // With an increment of 0 every step meets the same element, so the loop must go in order
          // and take up what the step before has left.
          T &at_x = expected_x[position(i, n, incx)], &at_y = expected_y[position(i, n, incy)];
          Wide<T> wide_x = at_x, wide_y = at_y;
          operation.plain(wide_x, wide_y);
          // Rounded back after each pair, so that repeated updates of one element start from a
          // value of the tested precision, as they do in the routine.
          at_x = T(wide_x);
          at_y = T(wide_y);
        }
        operation.run(n, x.data(), incx, y.data(), incy);
        // The whole storage is compared, so a write between the elements of a vector with an
        // increment of 3 shows as well.
        EXPECT_LE(max_difference(x, expected_x), tolerance<T>())
            << operation.kernel << " n " << n << " increments " << incx << " " << incy;
        EXPECT_LE(max_difference(y, expected_y), tolerance<T>())
            << operation.kernel << " n " << n << " increments " << incx << " " << incy;
      }
    }
  }
}

TYPED_TEST(ElementwiseTest, TakesThreadsFromTwoChunksOn) {
  using T = TypeParam;
  for (const Operation<T>& operation : operations<T>()) {
    const int64_t chunk = operation.chunk_bytes / sizeof(T);
    struct Case {
      int64_t n, incx, incy;
      int threads;
    };
    // With an increment of 0 for x, a copy spreads one value over separate elements of y, which
    // threads can share. With 0 for y all pairs meet in one element and a single thread must do
    // them; scaling has no y and is shared even so.
    const bool broadcasts = std::string_view(operation.kernel).ends_with("copy");
    // For double and chunks of 2048 elements, 4095 make one call on one thread and 4096 already
    // occupy all eight. Lengths of -1 and 0 must not reach a kernel at all.
    const Case cases[] = {{-1, 1, 1, 0},
                          {0, 1, 1, 0},
                          {2 * chunk - 1, 1, 1, 1},
                          {2 * chunk, 1, 1, 8},
                          {20 * chunk, 1, 1, 8},
                          {20 * chunk, 0, 1, broadcasts ? 8 : 1},
                          {20 * chunk, 1, 0, operation.one_vector ? 8 : 1}};
    for (const Case& c : cases) {
      auto x = random_vector<T>(20 * chunk), y = x;
      // The counters go back to zero right before the call, so that they hold this operation
      // alone.
      reset_kernel_calls();
      operation.run(c.n, x.data(), c.incx, y.data(), c.incy);
      const KernelCalls calls = kernel_calls<T>(operation.kernel);
      EXPECT_EQ(calls.count, c.threads)
          << operation.kernel << " " << c.n << " " << c.incx << " " << c.incy;
      EXPECT_EQ(calls.threads, c.threads)
          << operation.kernel << " " << c.n << " " << c.incx << " " << c.incy;
    }
  }
}

TYPED_TEST(ElementwiseTest, DoesNothingWhereNothingChanges) {
  using T = TypeParam;
  const T nan{std::numeric_limits<Real<T>>::quiet_NaN()};
  struct Case {
    T alpha, beta;
    int axpy, axpby;  // calls
  };
  // With alpha 0 and beta 1 both routines leave y alone, but with beta 0 axpby has to write zeros.
  // The last factor is i for complex types and must not pass for 0 because its real part is; for
  // real types it is 0, hence no calls.
  for (const Case& c : {Case{0, 1, 0, 0},
                        {0, 0, 0, 1},
                        {nan, 1, 1, 1},
                        {scalar<T>(0, 1), 1, is_complex<T>, is_complex<T>}}) {
    Vector<T> x(10, 1), y(10, 1);
    reset_kernel_calls();
    Threaded<T>::axpy(10, c.alpha, x.data(), 1, y.data(), 1);
    Threaded<T>::axpby(10, c.alpha, x.data(), 1, c.beta, y.data(), 1);
    EXPECT_EQ(kernel_calls<T>("axpy").count, c.axpy) << c.alpha;
    EXPECT_EQ(kernel_calls<T>("axpby").count, c.axpby) << c.alpha << c.beta;
  }
}

// A factor that is not a number, or has a part that isn't, must not pass for 0: a norm that could
// not be computed would leave zeros. Nor may it reach the next element. Every processor has kernels
// of its own, and for some it counts where the vectors lie.
TYPED_TEST(ElementwiseTest, NanFactorsReachAllElementsAndNoOther) {
  using T = TypeParam;
  using R = Real<T>;
  constexpr R kNan = std::numeric_limits<R>::quiet_NaN();
  for (const char* branch : {"SSE2", "SSE4_2", "AVX", "AVX2", "AVX512", "OFF"}) {
    // A branch that cannot be set is passed over. OFF comes last, so that the loop does not end on
    // one of the named branches.
    if (!dod_serv_cbwr_set(branch)) continue;
    for (const int64_t n : {8, 9}) {
      const auto expect_nan = [&](auto change) {
        // The vector has one element more than the routine is told of. It must still be 1
        // afterwards, also where n is 9 and an odd element remains.
        Vector<T> x(n + 1, 1);
        change(x.data());
        // The absolute value of a complex number is NaN as soon as one part is NaN and the other
        // is finite, so one check serves all types.
        for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(std::isnan(std::abs(x[i]))) << branch << x[i];
        EXPECT_EQ(x[n], T(1)) << branch << n;
      };
      const Vector<T> ones(n + 1, 1);
      for (const T alpha : {scalar<T>(kNan, 0), scalar<T>(kNan, 1), scalar<T>(0, kNan)}) {
        if (alpha == alpha) continue;  // a real one without the imaginary part
        expect_nan([&](T* x) { Threaded<T>::scal(n, alpha, x, 1); });
        for (const int parts : {0, 1}) {
          // Moves the start by one real number, half an element for complex types, to change the
          // alignment. The n elements still fit, since ones has n + 1. Shifted complex ones read
          // as i, which a NaN factor must turn into NaN just the same.
          const auto* y = reinterpret_cast<const T*>(reinterpret_cast<const R*>(&ones[0]) + parts);
          expect_nan([&](T* x) { Threaded<T>::axpy(n, alpha, y, 1, x, 1); });
        }
      }
      if constexpr (is_complex<T>) expect_nan([&](T* x) { ByReals<T>::scal(n, kNan, x, 1); });
    }
  }
}

TEST(Elementwise, IdentityRotationReadsNothing) {
  const int64_t n = 100000, inc = 1;
  const double identity = -2;
  // Flag -2 means the identity. The length would be enough for a team, yet the vectors are null
  // and the parameters end after the flag, so the routine has to return before it touches either.
  dod_blas_drotm(&n, nullptr, &inc, nullptr, &inc, &identity);
}

}  // namespace
