// Products with a symmetric or Hermitian matrix: A expanded to full gives the same, for every side
// and triangle and on every road.
#include <dod/blas.h>
#include <gtest/gtest.h>

#include <tuple>

#include "tests/kit/combination.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"

namespace {

using namespace test;

// Binds an element type to its routine, so that one typed test covers symm and hemm. The general
// template is only declared: a pair without a specialization, such as a real Hermitian one, does
// not compile.
template <class T, bool kHermitian>
struct Symm;
#define SYMM(p, T)                                   \
  template <>                                        \
  struct Symm<T, false> {                            \
    using Type = T;                                  \
    static constexpr bool hermitian = false;         \
    static constexpr auto* run = dod_blas_##p##symm; \
  };
#define HEMM(p, T)                                   \
  template <>                                        \
  struct Symm<T, true> {                             \
    using Type = T;                                  \
    static constexpr bool hermitian = true;          \
    static constexpr auto* run = dod_blas_##p##hemm; \
  };
DOD_FOR_EACH_TYPE(SYMM)
DOD_FOR_EACH_COMPLEX(HEMM)

template <class Routine>
void expect_right(char side, char uplo, int64_t m, int64_t n, typename Routine::Type alpha,
                  typename Routine::Type beta) {
  using T = typename Routine::Type;
  const T nan = std::numeric_limits<Real<T>>::quiet_NaN();
  // The three leading dimensions exceed the rows by 3, 1 and 2, so one used in place of another
  // reads or writes the wrong elements.
  const int64_t order = side == 'L' ? m : n, lda = order + 3, ldb = m + 1, ldc = m + 2;
  auto a = repeating_vector<T>(lda * order), full = a;
  const auto b = repeating_vector<T>(ldb * n, 2);
  auto c = repeating_vector<T>(ldc * n, 3);
  // For beta = 0 the old C must not be read: 0 times NaN would still be NaN.
  if (beta == T{}) std::fill(c.begin(), c.end(), nan);
  for (int64_t j = 0; j < order; ++j) {
    for (int64_t i = 0; i < order; ++i) {
      const bool stored = uplo == 'U' ? i <= j : i >= j;
      // With 'U', element (2, 1) is not stored and gets the value of (1, 2), conjugated for a
      // Hermitian matrix.
      if (!stored) full[i + j * lda] = conj_if(Routine::hermitian, a[j + i * lda]);
    }
    if constexpr (Routine::hermitian) {
      // A Hermitian diagonal is real, so the full matrix has 0 where the stored one gets NaN.
      full[j * (lda + 1)].imag(0);
      a[j * (lda + 1)].imag(NAN);  // not read
    }
  }
  for (int64_t j = 0; j < order; ++j) {
    for (int64_t i = 0; i < order; ++i) {
      // Any use of the triangle that is not named now turns the result into NaN.
      if (uplo == 'U' ? i > j : i < j) a[i + j * lda] = nan;
    }
  }

  // The routine works on a copy, as the old C is still needed for the expected value.
  auto result = c;
  Routine::run(&side, &uplo, &m, &n, &alpha, a.data(), &lda, b.data(), &ldb, &beta, result.data(),
               &ldc);

  const int64_t count = side == 'L' ? n : m;
  // Instead of every vector of the product, one combination of them is checked: A times a
  // combination of columns of B equals the same combination of the columns of A B. That takes
  // order² steps instead of order² times count. On the right side, rows take the place of columns.
  const auto input = Vectors::beside(side, order, count, ldb).combine(b);
  // Only the leading dimension differs from the one above; B and C must be combined in the same
  // way for the comparison to hold.
  const auto vectors = Vectors::beside(side, order, count, ldc);
  // With beta = 0 the sum starts from zeros, since C holds NaN.
  auto expected = beta == T{} ? std::vector<Wide<T>>(order) : vectors.combine(c);
  for (auto& element : expected) element *= Wide<T>(beta);
  for (int64_t j = 0; j < order; ++j) {
    for (int64_t i = 0; i < order; ++i) {
      const auto element = Wide<T>(full[i + j * lda]) * Wide<T>(alpha);
      // From the left, element (i, j) carries input j to result i; from the right it carries input
      // i to result j.
      if (side == 'L') {
        expected[i] += element * input[j];
      } else {
        expected[j] += element * input[i];
      }
    }
  }
  EXPECT_LE(max_difference(vectors.combine(result), expected), 4 * tolerance<T>(vectors))
      << side << uplo << ' ' << m << " x " << n;
}

template <class Routine>
class SymmTest : public ThreadedTest {};
using Routines = testing::Types<Symm<float, false>, Symm<double, false>,
                                Symm<dod_complex_float, false>, Symm<dod_complex_double, false>,
                                Symm<dod_complex_float, true>, Symm<dod_complex_double, true>>;
TYPED_TEST_SUITE(SymmTest, Routines);

TYPED_TEST(SymmTest, EqualsProductWithFullMatrix) {
  using T = typename TypeParam::Type;
  for (auto code_path : {dod::kAvx512, dod::kManyCore}) {
    this->pretend(code_path);
    for (char side : {'L', 'R'}) {
      for (char uplo : {'U', 'L'}) {
        // 17 x 900 is a small A beside many vectors on the left and a large A beside few on the
        // right; 900 x 17 is the reverse.
        for (auto [m, n] : {std::pair{1, 1}, {17, 900}, {900, 17}, {1001, 1200}}) {
          expect_right<TypeParam>(side, uplo, m, n, T(2), T(0.5));
        }
        // Only here is beta 0, so that C starts out as NaN.
        expect_right<TypeParam>(side, uplo, 300, 200, T(1), T(0));
      }
    }
  }
}

TYPED_TEST(SymmTest, ScalesForZeroAlphaWithoutReadingAB) {
  using T = typename TypeParam::Type;
  const T nan = std::numeric_limits<Real<T>>::quiet_NaN(), zero{};
  const int64_t m = 40, n = 30, ldc = 43;
  // One array serves as A, 40 x 40, and as B, which needs only 30 of its columns.
  const Vector<T> unread(m * m, nan);
  for (T beta : {T(3), T(1), T(0)}) {
    auto c = random_vector<T>(ldc * n), expected = c;
    // Set after expected was copied: for beta = 0 the NaN has to be overwritten with 0, not
    // scaled.
    if (beta == zero) c[0] = nan;
    for (int64_t j = 0; j < n; ++j) {
      // Only m rows are scaled; the 3 rows below them in each column of C must come back
      // unchanged.
      for (int64_t i = 0; i < m; ++i) expected[i + j * ldc] *= beta;
    }
    TypeParam::run("L", "U", &m, &n, &zero, unread.data(), &m, unread.data(), &m, &beta, c.data(),
                   &ldc);
    EXPECT_EQ(max_difference(c, expected), 0);
  }
}

class SymmThreadsTest : public ThreadedTest {};

TEST_F(SymmThreadsTest, RunsOnAllThreadsFromSomeSizeOn) {
  // 16 x 16 stays on one thread, while the larger ones use all eight, even with only 80 vectors
  // beside an order of 800.
  for (auto [m, n, threads] : {std::tuple{16, 16, 1}, {300, 300, 8}, {800, 80, 8}}) {
    reset_kernel_calls();
    expect_right<Symm<double, false>>('L', 'U', m, n, 1, 1);
    EXPECT_EQ(kernel_calls("dsymm").threads, threads) << m;
  }
}

// Beside few vectors the threads share the order of A, but not where sums must be strictly
// reproducible.
TEST_F(SymmThreadsTest, GivesStrictlyTheSameOnAnyTeam) {
  // Added to the mode, so that its other bits stay as they are.
  dod::processor_profile().mode |= dod::kStrict;
  const int64_t m = 800, n = 80;
  const double alpha = 1, beta = 0;
  const auto a = random_vector<double>(m * m), b = random_vector<double>(m * n, 2);
  std::vector<double> on_eight(m * n), on_three(m * n);
  // The pointers let each team write its own result, and both outlive the loop.
  for (auto [threads, c] : {std::pair{8, &on_eight}, {3, &on_three}}) {
    dod_serv_set_num_threads(threads);
    dod_blas_dsymm("L", "U", &m, &n, &alpha, a.data(), &m, b.data(), &m, &beta, c->data(), &m);
  }
  // Equal to the last bit: a sum split differently by three threads could already round
  // differently.
  EXPECT_EQ(on_eight, on_three);
}

}  // namespace
