// Matrix norms against plain sums, at sizes where one thread and several compute them.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/lapack.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include <cfenv>
#include <functional>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/types.hpp"

// Compares the library's matrix norms with sums taken element by element in double. plain_norm()
// gets its elements through a callback, so it serves whole matrices as well as triangles that
// stand for them. The fixture asks for four threads and passes the workspace, and the macro here
// counts calls of the lange kernels for all precisions under one name, from which a test reads how
// many threads took part. Counts have to be reset before each call that is measured.
#define COUNTED(p, T, R)                                                                \
  DOD_COUNT_FUNCTION(R, dod_lapack_ps_x##p##lange, "lange",                             \
                     (const char* norm, const int64_t* m, const int64_t* n, const T* a, \
                      const int64_t* lda, R* work),                                     \
                     (norm, m, n, a, lda, work))
DOD_FOR_EACH_TYPE_AND_REAL(COUNTED)

namespace {

using namespace test;

// The norm of the m x n matrix with the given elements.
double plain_norm(char norm, int64_t m, int64_t n,
                  const std::function<double(int64_t, int64_t)>& modulus) {
  double largest = 0, squares = 0;
  // The row sums give norm 'I' and the column sums the default case, which is the one norm. All
  // four results are gathered in one pass.
  std::vector<double> rows(m), columns(n);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      const double x = modulus(i, j);
      largest = std::max(largest, x);
      rows[i] += x;
      columns[j] += x;
      squares += x * x;
    }
  }
  switch (norm) {
    case 'M':
      return largest;
    case 'I':
      return *std::max_element(rows.begin(), rows.end());
    case 'F':
      return std::sqrt(squares);
    default:
      return *std::max_element(columns.begin(), columns.end());
  }
}

template <class T>
struct Routines;
// The symmetric routine exists for every precision, so it belongs here. The Hermitian one exists
// for complex types only and is chosen where it is used.
#define ROUTINES(p, T, R)                                     \
  template <>                                                 \
  struct Routines<T> {                                        \
    static constexpr auto* general = dod_lapack_##p##lange;   \
    static constexpr auto* symmetric = dod_lapack_##p##lansy; \
  };
DOD_FOR_EACH_TYPE_AND_REAL(ROUTINES)

template <class T>
class NormsTest : public testing::Test {
 protected:
  void SetUp() override {
    // With dynamic adjustment on, fewer threads than asked for could run, and the test that
    // expects exactly 4 would depend on the machine.
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(4);
  }

  double general(char norm, int64_t m, int64_t n, const Vector<T>& a, int64_t lda) {
    // The infinity norm adds up rows, so the workspace needs one real number for each of the m
    // rows, whatever n is.
    std::vector<Real<T>> work(m);
    return Routines<T>::general(&norm, &m, &n, a.data(), &lda, work.data());
  }
  // Takes the routine as a parameter because symmetric and Hermitian norms have the same list of
  // arguments.
  template <class Routine>
  double triangle(Routine routine, char norm, char uplo, int64_t n, const Vector<T>& a,
                  int64_t lda) {
    std::vector<Real<T>> work(n);
    return routine(&norm, &uplo, &n, a.data(), &lda, work.data());
  }
};
TYPED_TEST_SUITE(NormsTest, Precisions);

// Each pair holds two letters for the same norm. The first is the one that plain_norm() knows, and
// the second checks that the library takes lower case, '1' for 'O' and 'e' for 'F'.
constexpr char kLetters[][2] = {{'M', 'm'}, {'O', '1'}, {'I', 'i'}, {'F', 'e'}};

TYPED_TEST(NormsTest, GeneralMatrixEqualsPlainSums) {
  using T = TypeParam;
  for (auto [m, n] : {std::pair<int64_t, int64_t>{1, 1},
                      {50, 127},
                      {700, 129},
                      {33, 1000},
                      {5, 40000},
                      {40000, 5}}) {
    // The two rows below the matrix hold random numbers as well, so a routine that takes lda for m
    // would count them.
    const int64_t lda = m + 2;
    const auto a = random_vector<T>(lda * n, n);
    for (const auto& [letter, other] : kLetters) {
      const double expected = plain_norm(
          letter, m, n, [&](int64_t i, int64_t j) { return double(std::abs(a[i + j * lda])); });
      const double error = tolerance<T>(std::max(m, n)) * expected;
      EXPECT_NEAR(this->general(letter, m, n, a, lda), expected, error)
          << letter << m << " x " << n;
      EXPECT_NEAR(this->general(other, m, n, a, lda), expected, error) << other << m << " x " << n;
    }
  }
}

TYPED_TEST(NormsTest, OneTriangleStandsForTheWholeMatrix) {
  using T = TypeParam;
  for (int64_t n : {1, 127, 350}) {
    const int64_t lda = n + 1;
    const auto a = random_vector<T>(lda * n, n);
    // The letter 'x' is treated as lower: only 'U' and 'u' select the upper triangle.
    for (char uplo : {'U', 'u', 'L', 'x'}) {
      const bool upper = uplo == 'U' || uplo == 'u';
      for (const auto& [letter, other] : kLetters) {
        for (bool hermitian : {false, true}) {
          if (hermitian && !is_complex<T>) continue;
          const double expected = plain_norm(letter, n, n, [&](int64_t i, int64_t j) {
            // An element outside the stored triangle is read at its mirrored place: for upper
            // storage, (5, 2) comes from (2, 5). Conjugation would not change its modulus.
            if (upper ? i > j : i < j) std::swap(i, j);
            const T x = a[i + j * lda];
            // The imaginary part of a Hermitian diagonal must not count, so 3 + 4i gives 3 there
            // instead of 5.
            return double(hermitian && i == j ? std::abs(std::real(x)) : std::abs(x));
          });
          double norm;
          if constexpr (is_complex<T>) {
            // The two routines have different types, so the choice has to be made at compile time.
            // A size of 8 bytes means a pair of floats.
            constexpr auto hermitian_norm = [] {
              if constexpr (sizeof(T) == 8)
                return dod_lapack_clanhe;
              else
                return dod_lapack_zlanhe;
            }();
            norm = hermitian ? this->triangle(hermitian_norm, other, uplo, n, a, lda)
                             : this->triangle(Routines<T>::symmetric, other, uplo, n, a, lda);
          } else {
            norm = this->triangle(Routines<T>::symmetric, other, uplo, n, a, lda);
          }
          EXPECT_NEAR(norm, expected, tolerance<T>(n) * expected)
              << other << uplo << n << hermitian;
        }
      }
    }
  }
}

TYPED_TEST(NormsTest, AreSharedByTheThreads) {
  using T = TypeParam;
  for (auto [m, n] : {std::pair<int64_t, int64_t>{600, 600}, {90000, 4}}) {
    // All elements are zero, as only the number of threads matters here.
    const Vector<T> a(m * n);
    for (const auto& [letter, other] : kLetters) {
      reset_kernel_calls();
      this->general(letter, m, n, a, m);
      EXPECT_EQ(kernel_calls("lange").threads, 4) << letter << m << " x " << n;
      // A tall matrix has no triangle to stand for it, so only the square one goes on to the
      // symmetric norm, whose work must reach the same lange kernels.
      if (m > n) continue;
      reset_kernel_calls();
      this->triangle(Routines<T>::symmetric, letter, 'L', n, a, n);
      EXPECT_EQ(kernel_calls("lange").threads, 4) << letter << n;
    }
  }
}

TYPED_TEST(NormsTest, NanAndInfinityComeThrough) {
  using T = TypeParam;
  const int64_t n = 300;
  auto a = random_vector<T>(n * n);
  // Both triangles hold them, and different threads meet them.
  for (int64_t at : {5 + 250 * n, 250 + 5 * n, 9 + 100 * n, 100 + 9 * n}) a[at] = INFINITY;
  for (const auto& [letter, other] : kLetters) {
    EXPECT_EQ(this->general(letter, n, n, a, n), INFINITY) << letter;
    EXPECT_EQ(this->triangle(Routines<T>::symmetric, letter, 'U', n, a, n), INFINITY) << letter;
    EXPECT_EQ(this->triangle(Routines<T>::symmetric, letter, 'L', n, a, n), INFINITY) << letter;
  }
  // The infinities are still there, so a NaN also has to win against them. It is unequal to
  // itself, which is why the checks below use isnan.
  for (int64_t at : {7 + 200 * n, 200 + 7 * n}) a[at] = NAN;
  for (const auto& [letter, other] : kLetters) {
    EXPECT_TRUE(std::isnan(this->general(letter, n, n, a, n))) << letter;
    EXPECT_TRUE(std::isnan(this->triangle(Routines<T>::symmetric, letter, 'U', n, a, n))) << letter;
    EXPECT_TRUE(std::isnan(this->triangle(Routines<T>::symmetric, letter, 'L', n, a, n))) << letter;
  }
}

// The squares of elements of very different size must neither overflow nor vanish on the way, and
// zeros between them are no invalid operands.
TYPED_TEST(NormsTest, LargeAndSmallElementsKeepTheirScale) {
  using T = TypeParam;
  for (int64_t n : {50, 300}) {
    // Both scales are representable, but their squares are not: in float, about 2^124 squared
    // overflows and 2^-122 squared becomes zero.
    for (const double scale : {double(std::numeric_limits<Real<T>>::max() / 16),
                               double(std::numeric_limits<Real<T>>::min() * 16)}) {
      Vector<T> a(n * n);
      // These are the elements (1, 0) and (0, 1), so the matrix is symmetric and each triangle
      // holds one of them. Every row and column has at most one, which makes all norms equal to
      // scale except 'F', with the square root of two.
      a[1] = a[n] = T(scale);
      std::feclearexcept(FE_INVALID);
      for (const auto& [letter, other] : kLetters) {
        const double expected = (letter == 'F' ? std::sqrt(2.0) : 1) * scale;
        // Dividing by the expected value turns the comparison into a relative one; an absolute
        // tolerance would accept anything at the small scale.
        EXPECT_NEAR(this->general(letter, n, n, a, n) / expected, 1, tolerance<T>()) << letter << n;
        for (char uplo : {'U', 'L'}) {
          EXPECT_NEAR(this->triangle(Routines<T>::symmetric, letter, uplo, n, a, n) / expected, 1,
                      tolerance<T>())
              << letter << uplo << n;
        }
      }
      // The flag was cleared before the first norm, so an invalid operation such as 0 / 0 in any
      // of the calls since then would show here even if the results are right.
      EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << n;
    }
  }
}

}  // namespace
