// The symmetric matrix-vector product and the rank-1 and rank-2 updates: one triangle serves for
// both, and the other one is never touched.
#include <dod/blas.h>
#include <dod/core/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/gemv.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"

namespace {

using namespace test;

template <class T>
struct Symmetric;
#define ROUTINES(p, T)                                \
  template <>                                         \
  struct Symmetric<T> {                               \
    static constexpr auto* symv = dod_blas_##p##symv; \
    static constexpr auto* syr = dod_blas_##p##syr;   \
    static constexpr auto* syr2 = dod_blas_##p##syr2; \
    static constexpr char prefix[] = #p;              \
  };
DOD_FOR_EACH_REAL(ROUTINES)

template <class T>
class SymmetricTest : public ThreadedTest {};
using Types = testing::Types<float, double>;
TYPED_TEST_SUITE(SymmetricTest, Types);

bool is_stored(char uplo, int64_t i, int64_t j) {
  return uplo == 'U' || uplo == 'u' ? i <= j : i >= j;
}

template <class T>
void expect_plain_product(char uplo, int64_t n, int64_t incx, int64_t incy, T alpha, T beta) {
  const int64_t lda = n + 3;
  auto a = random_vector<T>(lda * n);
  std::vector<T> whole(n * n);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < lda; ++i) {
      if (i < n && is_stored(uplo, i, j)) {
        whole[i + j * n] = whole[j + i * n] = a[i + j * lda];
      } else {
        a[i + j * lda] = NAN;
      }
    }
  }
  const auto x = random_vector<T>(span(n, incx), 2);
  auto y = random_vector<T>(span(n, incy), 3);
  if (beta == T{}) std::fill(y.begin(), y.end(), T(NAN));
  auto expected = y;
  plain_gemv('N', n, n, alpha, whole, n, x, incx, beta, expected, incy);
  Symmetric<T>::symv(&uplo, &n, &alpha, a.data(), &lda, x.data(), &incx, &beta, y.data(), &incy);
  EXPECT_LE(max_difference(y, expected), tolerance<T>(n))
      << uplo << " " << n << " increments " << incx << " " << incy << " beta " << beta;
}

TYPED_TEST(SymmetricTest, ProductEqualsPlainLoop) {
  using T = TypeParam;
  for (int64_t n : {1, 143, 144, 256, 1021}) {
    expect_plain_product<T>('U', n, 1, 1, 0.75, 0);
    expect_plain_product<T>('l', n, 1, 1, 0.75, 2);
    expect_plain_product<T>('u', n, -2, 3, -1, 1);
    expect_plain_product<T>('L', n, 3, -1, 1, -1);
  }
  expect_plain_product<T>('L', 300, 1, 1, 0, 2);
  for (int32_t code_path : {dod::kSse4, dod::kAvx2}) {
    this->pretend(code_path);
    for (char uplo : {'U', 'L'}) expect_plain_product<T>(uplo, 301, 1, 1, 0.75, 2);
  }
}

TYPED_TEST(SymmetricTest, MultipliesWithoutMemoryForPartialVectors) {
  const FailingAllocation failing(1);
  expect_plain_product<TypeParam>('U', 500, 2, 1, 1, 2);
  EXPECT_TRUE(failing.failed());
}

TYPED_TEST(SymmetricTest, UpdatesEqualPlainLoops) {
  using T = TypeParam;
  for (auto [n, code_path] : {std::pair{int64_t{1}, dod::kAvx512},
                              {101, dod::kSse4},
                              {207, dod::kAvx2},
                              {1501, dod::kAvx512}}) {
    this->pretend(code_path);
    for (auto [uplo, incx, incy] :
         {std::tuple{'U', 1, 1}, {'L', 1, 1}, {'u', -1, 2}, {'l', 3, -1}}) {
      const int64_t lda = n + 3, ix = incx, iy = incy;
      const T alpha = 0.75;
      const auto x = random_vector<T>(span(n, incx), 2), y = random_vector<T>(span(n, incy), 3);
      auto once = random_vector<T>(lda * n), twice = once, expected_once = once,
           expected_twice = once;
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < n; ++i) {
          if (!is_stored(uplo, i, j)) continue;
          const auto xi = widen(x[position(i, n, incx)]), xj = widen(x[position(j, n, incx)]);
          const auto yi = widen(y[position(i, n, incy)]), yj = widen(y[position(j, n, incy)]);
          expected_once[i + j * lda] += T(alpha * xi * xj);
          expected_twice[i + j * lda] += T(alpha * (xi * yj + yi * xj));
        }
      }
      Symmetric<T>::syr(&uplo, &n, &alpha, x.data(), &ix, once.data(), &lda);
      Symmetric<T>::syr2(&uplo, &n, &alpha, x.data(), &ix, y.data(), &iy, twice.data(), &lda);
      EXPECT_LE(max_difference(once, expected_once), tolerance<T>()) << "syr " << uplo << " " << n;
      EXPECT_LE(max_difference(twice, expected_twice), tolerance<T>())
          << "syr2 " << uplo << " " << n;
    }
  }
}

TYPED_TEST(SymmetricTest, RunsOnThreadsFromTheirThresholds) {
  using T = TypeParam;
  const auto threads_of = [](const std::string& routine) {
    return kernel_calls(Symmetric<T>::prefix + routine + "_columns").threads;
  };
  const int64_t small = sizeof(T) == 4 ? 255 : 143, one = 1;
  const T scalar = 1;
  for (auto [n, threads] : {std::pair{small, 0},
                            {small + 1, int(std::min<int64_t>(8, (small + 1) / 32))},
                            {int64_t{1499}, 8}}) {
    const std::vector<T> a(n * n), x(n);
    std::vector<T> y(n);
    reset_kernel_calls();
    Symmetric<T>::symv("U", &n, &scalar, a.data(), &n, x.data(), &one, &scalar, y.data(), &one);
    EXPECT_EQ(threads_of("symv"), threads) << n;
  }
  for (auto [n, threads] : {std::pair{int64_t{1499}, 0}, {int64_t{1500}, 8}}) {
    const std::vector<T> x(n, 1);
    std::vector<T> a(n * n);
    reset_kernel_calls();
    Symmetric<T>::syr("L", &n, &scalar, x.data(), &one, a.data(), &n);
    EXPECT_EQ(threads_of("syr"), threads) << n;
    reset_kernel_calls();
    Symmetric<T>::syr2("L", &n, &scalar, x.data(), &one, x.data(), &one, a.data(), &n);
    EXPECT_EQ(threads_of("syr2"), threads) << n;
  }
}

}  // namespace
