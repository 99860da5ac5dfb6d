// The symmetric matrix-vector product and the rank-1 and rank-2 updates: one triangle serves for
// both, and the other one is never touched.
#include "src/blas/threaded.hpp"
#include "tests/kit/gemv.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Threaded;

template <class T>
class SymmetricTest : public ThreadedTest {};
TYPED_TEST_SUITE(SymmetricTest, RealPrecisions);

bool is_stored(char uplo, int64_t i, int64_t j) {
  // The diagonal belongs to both triangles. Any letter but U or u counts as lower, as the tests
  // with 'X' expect.
  return uplo == 'U' || uplo == 'u' ? i <= j : i >= j;
}

template <class T>
void expect_plain_product(char uplo, int64_t n, int64_t incx, int64_t incy, T alpha, T beta) {
  const int64_t lda = n + 3;
  auto a = random_vector<T>(lda * n);
  Vector<T> whole(n * n);
  for (int64_t j = 0; j < n; ++j) {
    // Runs to lda and not to n, so that the 3 rows below the matrix become NaN too.
    for (int64_t i = 0; i < lda; ++i) {
      if (i < n && is_stored(uplo, i, j)) {
        // Each stored element goes to both places of the full matrix, which has no rows to spare.
        whole[i + j * n] = whole[j + i * n] = a[i + j * lda];
      } else {
        a[i + j * lda] = NAN;
      }
    }
  }
  const auto x = random_vector<T>(span(n, incx), 2);
  auto y = random_vector<T>(span(n, incy), 3);
  // With beta = 0 the old y must be overwritten, as scaling would keep the NaN.
  if (beta == T{}) std::fill(y.begin(), y.end(), T(NAN));
  auto expected = y;
  // The reference takes the full matrix and knows nothing of triangles, so a mirrored or skipped
  // element shows as a difference.
  plain_gemv('N', n, n, alpha, whole, n, x, incx, beta, expected, incy);
  Threaded<T>::symv(uplo, n, alpha, a.data(), lda, x.data(), incx, beta, y.data(), incy);
  EXPECT_LE(max_difference(y, expected), 2 * tolerance<T>(n))
      << uplo << " " << n << " increments " << incx << " " << incy << " beta " << beta;
}

TYPED_TEST(SymmetricTest, ProductEqualsPlainLoop) {
  using T = TypeParam;
  for (int64_t n : {1, 143, 144, 256, 1021}) {
    expect_plain_product<T>('U', n, 1, 1, 0.75, 0);
    expect_plain_product<T>('l', n, 1, 1, 0.75, 2);
    expect_plain_product<T>('u', n, -2, 3, -1, 1);
    expect_plain_product<T>('L', n, 3, -1, 1, -1);
    expect_plain_product<T>('X', n, 0, 2, 1, 1);  // what is not U means L
  }
  // With incy = 0 all results fall on a single element of y.
  expect_plain_product<T>('U', 100, 1, 0, 1, 1);
  // With alpha = 0 only the scaling by beta is left.
  expect_plain_product<T>('L', 300, 1, 1, 0, 2);
  for (int32_t code_path : {dod::kSse4, dod::kAvx2}) {
    this->pretend(code_path);
    for (char uplo : {'U', 'L'}) expect_plain_product<T>(uplo, 301, 1, 1, 0.75, 2);
  }
  // One thread goes through strided vectors in blocks.
  dod_serv_set_num_threads(1);
  for (char uplo : {'U', 'L'}) expect_plain_product<T>(uplo, 2100, 2, -1, 0.75, 2);
}

TYPED_TEST(SymmetricTest, MultipliesWithoutMemoryForPartialVectors) {
  const FailingAllocation failing(1);
  expect_plain_product<TypeParam>('U', 500, 2, 1, 1, 2);
  // Makes sure that an allocation was really refused; otherwise the test would pass without having
  // tried that road.
  EXPECT_TRUE(failing.failed());
}

TYPED_TEST(SymmetricTest, UpdatesEqualPlainLoops) {
  using T = TypeParam;
  for (auto [n, threads, code_path] : {std::tuple{int64_t{1}, 8, dod::kAvx512},
                                       {101, 1, dod::kSse4},
                                       {207, 8, dod::kAvx2},
                                       {1501, 8, dod::kAvx512},
                                       {2100, 1, dod::kAvx512}}) {
    this->pretend(code_path);
    dod_serv_set_num_threads(threads);
    // Includes vectors read backwards, and with 'X' an x whose one element stands for all.
    for (auto [uplo, incx, incy] :
         {std::tuple{'U', 1, 1}, {'L', 1, 1}, {'u', -1, 2}, {'X', 0, -1}}) {
      const int64_t lda = n + 3;
      const T alpha = 0.75;
      const auto x = random_vector<T>(span(n, incx), 2), y = random_vector<T>(span(n, incy), 3);
      // All four start equal and the other triangle holds ordinary numbers, so a write outside the
      // named triangle shows as a difference from the expected copy.
      auto once = random_vector<T>(lda * n), twice = once, expected_once = once,
           expected_twice = once;
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < n; ++i) {
          if (!is_stored(uplo, i, j)) continue;
          // The products are formed in the wider type and rounded once, when they are added.
          const auto xi = widen(x[position(i, n, incx)]), xj = widen(x[position(j, n, incx)]);
          const auto yi = widen(y[position(i, n, incy)]), yj = widen(y[position(j, n, incy)]);
          expected_once[i + j * lda] += T(alpha * xi * xj);
          // With x = 2, y = 1 at i and x = 4, y = 3 at j, syr2 adds 0.75 * (2 * 3 + 1 * 4) = 7.5,
          // and syr above adds 0.75 * 2 * 4 = 6.
          expected_twice[i + j * lda] += T(alpha * (xi * yj + yi * xj));
        }
      }
      Threaded<T>::syr(uplo, n, alpha, x.data(), incx, once.data(), lda);
      Threaded<T>::syr2(uplo, n, alpha, x.data(), incx, y.data(), incy, twice.data(), lda);
      // The margin does not grow with n, as each element receives just one update.
      EXPECT_LE(max_difference(once, expected_once), tolerance<T>()) << "syr " << uplo << " " << n;
      EXPECT_LE(max_difference(twice, expected_twice), tolerance<T>())
          << "syr2 " << uplo << " " << n;
    }
  }
}

using SymmetricThreads = ThreadedTest;

TEST_F(SymmetricThreads, FollowTheTriangle) {
  // 0 threads means that the column kernel is not called at all: 127 goes another way, and from
  // 128 on all eight take part.
  for (auto [threads, n] : {std::pair{0, 127}, {8, 128}, {8, 1500}}) {
    // All zeros, as only the kernel calls are looked at. The counters are reset for each size, and
    // the three routines count under separate names.
    std::vector<double> a(n * n), x(n), y(n);
    reset_kernel_calls();
    Threaded<double>::symv('U', n, 1, a.data(), n, x.data(), 1, 1, y.data(), 1);
    Threaded<double>::syr('L', n, 1, x.data(), 1, a.data(), n);
    Threaded<double>::syr2('L', n, 1, x.data(), 1, y.data(), 1, a.data(), n);
    EXPECT_EQ(kernel_calls("dsymv_columns").threads, threads) << n;
    EXPECT_EQ(kernel_calls("dsyr_columns").threads, threads) << n;
    EXPECT_EQ(kernel_calls("dsyr2_columns").threads, threads) << n;
  }
}

}  // namespace
