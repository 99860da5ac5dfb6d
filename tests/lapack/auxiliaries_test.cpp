// Row interchanges, copies and fills against plain loops, around the sizes where they take a team.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/reports.hpp"
#include "tests/kit/types.hpp"

// The counted name is "slaswp" where p is s. It has to agree with DOD_KERNEL_NAME in Routines, or
// the test that looks up the threads would find no calls.
#define COUNTED(p, T)                                                              \
  DOD_COUNT_KERNEL(dod_lapack_x##p##laswp, #p "laswp",                             \
                   (const int64_t* n, T* a, const int64_t* lda, const int64_t* k1, \
                    const int64_t* k2, const int64_t* ipiv, const int64_t* incx),  \
                   (n, a, lda, k1, k2, ipiv, incx))
DOD_FOR_EACH_TYPE(COUNTED)

namespace {

using namespace test;

template <class T>
struct Routines {
  static constexpr auto* interchange = DOD_ROUTINE(T, dod_lapack_, laswp);
  static constexpr auto* copy = DOD_ROUTINE(T, dod_lapack_, lacpy);
  static constexpr auto* set = DOD_ROUTINE(T, dod_lapack_, laset);
  static constexpr const char* kernel = DOD_KERNEL_NAME(T, laswp);
};

template <class T>
class AuxiliariesTest : public testing::Test {
 protected:
  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(4);
    reports.clear();
  }
};
TYPED_TEST_SUITE(AuxiliariesTest, Precisions);

TYPED_TEST(AuxiliariesTest, InterchangesRowsInTheOrderOfTheIncrement) {
  using T = TypeParam;
  const int64_t lda = 60, k1 = 3, k2 = 41;
  std::mt19937_64 random(5);
  for (int64_t n : {0, 1, 128, 129, 777}) {
    for (int64_t incx : {1, 2, -1, -3, 0}) {
      // The last pivot read is that of row k2. For an increment of -3 it has index 3 + 38 * 3 - 1
      // = 116, so 117 entries just suffice.
      std::vector<int64_t> pivots(k1 + (k2 - k1) * std::abs(incx));
      for (int64_t& row : pivots) row = 1 + random() % lda;
      auto a = random_vector<T>(lda * n + 1), expected = a;
      for (int64_t step = 0; incx != 0 && step <= k2 - k1; ++step) {
        // The sign only turns the order of the rows round; the pivot of row i has the same place
        // for 3 and -3. An increment of 0 is expected to change nothing.
        const int64_t i = incx > 0 ? k1 + step : k2 - step;
        const int64_t row = pivots[k1 + (i - k1) * std::abs(incx) - 1];
        for (int64_t j = 0; j < n; ++j)
          std::swap(expected[i - 1 + j * lda], expected[row - 1 + j * lda]);
      }
      Routines<T>::interchange(&n, a.data(), &lda, &k1, &k2, pivots.data(), &incx);
      // Interchanges move values without arithmetic, so the comparison can be exact. It also
      // covers the one element behind the matrix.
      EXPECT_EQ(a, expected) << n << " columns, increment " << incx;
    }
  }
  EXPECT_TRUE(reports.empty());
}

TYPED_TEST(AuxiliariesTest, ReportsAPivotOutsideTheMatrixOnce) {
  using T = TypeParam;
  const int64_t lda = 20, k1 = 1, k2 = 20, one = 1;
  for (auto [n, bad] : {std::pair<int64_t, int64_t>{400, 0}, {400, -5}, {400, lda + 1}, {3, 0}}) {
    // The other pivots name row 20, the last one, and are valid, so a single report is due for the
    // one at index 13.
    std::vector<int64_t> pivots(k2, lda);
    pivots[13] = bad;
    Vector<T> a(lda * n);
    reports.clear();
    Routines<T>::interchange(&n, a.data(), &lda, &k1, &k2, pivots.data(), &one);
    ASSERT_EQ(reports.size(), 1u);
    // Dropping the first character removes the letter of the element type. The pivots are the
    // sixth argument.
    EXPECT_EQ(reports[0].substr(1), "LASWP 6");
  }
}

TYPED_TEST(AuxiliariesTest, SharesTheInterchangesOfManyColumns) {
  using T = TypeParam;
  const int64_t n = 4000, lda = 64, k1 = 1, k2 = 64, one = 1;
  const std::vector<int64_t> pivots(k2, lda);
  Vector<T> a(lda * n);
  reset_kernel_calls();
  Routines<T>::interchange(&n, a.data(), &lda, &k1, &k2, pivots.data(), &one);
  EXPECT_EQ(kernel_calls(Routines<T>::kernel).threads, 4);
}

TYPED_TEST(AuxiliariesTest, CopiesAndSetsExactlyTheirPart) {
  using T = TypeParam;
  // Two seeds give two different values, so that a diagonal filled with alpha would show.
  const T alpha = random_vector<T>(1, 8)[0], beta = random_vector<T>(1, 9)[0];
  for (auto [m, n] : {std::pair<int64_t, int64_t>{0, 3},
                      {7, 5},
                      {300, 200},
                      {200, 300},
                      {20000, 1},
                      {1, 20000}}) {
    // The leading dimensions differ from each other and from m. The rows below the matrix must
    // keep their values from untouched, since whole arrays are compared.
    const int64_t lda = m + 3, ldb = m + 1;
    const auto a = random_vector<T>(lda * n + 1);
    const auto untouched = random_vector<T>(ldb * n + 1, 2);
    for (char uplo : {'U', 'l', 'A'}) {
      auto copied = untouched, set = untouched, expected_copy = untouched, expected_set = untouched;
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < m; ++i) {
          // The diagonal belongs to both triangles. 'A' names neither, so nothing is skipped and
          // the whole matrix is expected.
          if ((uplo == 'U' && i > j) || (uplo == 'l' && i < j)) continue;
          expected_copy[i + j * ldb] = a[i + j * lda];
          expected_set[i + j * ldb] = i == j ? beta : alpha;
        }
      }
      Routines<T>::copy(&uplo, &m, &n, a.data(), &lda, copied.data(), &ldb);
      Routines<T>::set(&uplo, &m, &n, &alpha, &beta, set.data(), &ldb);
      EXPECT_EQ(copied, expected_copy) << uplo << m << " x " << n;
      EXPECT_EQ(set, expected_set) << uplo << m << " x " << n;
    }
  }
}

// Moving a matrix down by a column in place only works in one order, that of the sequential kernel.
TYPED_TEST(AuxiliariesTest, CopiesOverlappingStorageInOrder) {
  using T = TypeParam;
  const int64_t m = 300, n = 300;
  auto a = random_vector<T>(m * (n + 1));
  // Taken before the call, which overwrites its own source: writing column j of the target
  // destroys column j - 1 of the source. Going from column 0 upwards, that one has already been
  // copied.
  const Vector<T> expected(a.begin() + m, a.end());
  Routines<T>::copy("A", &m, &n, a.data() + m, &m, a.data(), &m);
  EXPECT_TRUE(std::equal(expected.begin(), expected.end(), a.begin()));
}

}  // namespace
