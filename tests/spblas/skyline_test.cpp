// Products and solves with skylines of all lengths against a plain loop over triplets.
#include <dod/serv.h>
#include <dod/spblas.h>
#include <gtest/gtest.h>

#include "tests/spblas/matrix.hpp"

namespace {

using namespace test;

// Builds random triangles in skyline form along with the same elements as triplets, and holds the
// library's products and solves against a plain product over the triplets. Skyline fills both
// forms in one pass; meaning() rewrites the letters for the plain side alone, while the routines
// get them as they came. Solves begin with a known x, multiply it to get the right side, and must
// return alpha times x. The closing tests divide by a single diagonal element.
template <class T, class I>
struct Routines {
  static constexpr auto skymv = DOD_SPBLAS_ROUTINE(T, I, skymv);
  static constexpr auto skymm = DOD_SPBLAS_ROUTINE(T, I, skymm);
  static constexpr auto skysv = DOD_SPBLAS_ROUTINE(T, I, skysv);
  static constexpr auto skysm = DOD_SPBLAS_ROUTINE(T, I, skysm);
};

// One triangle, good to solve with: small beside the diagonal.
template <class T, class I>
struct Skyline {
  Triplets<T> triplets;
  Vector<T> val;
  std::vector<I> pntr;

  Skyline(int64_t rows, int64_t columns, bool lower, I base) : triplets{rows, columns, {}} {
    std::mt19937_64 random(1);
    pntr.push_back(base);
    for (int64_t i = 0; i < (lower ? rows : columns); ++i) {
      for (int64_t j = i - int64_t(random() % (i + 1)); j <= i; ++j) {
        val.push_back(j == i ? T(1.5 + i % 3) : random_value<T>(random) / Real<T>(64));
        const int64_t row = lower ? i : j, column = lower ? j : i;
        // Elements outside a rectangle stay in val and count in pntr, but not in the triplets.
        // With 110 rows and 90 columns, row 100 of a lower triangle can hold columns 90 to 100,
        // which a product must pass over.
        if (row < rows && column < columns) triplets.entries.push_back({row, column, val.back()});
      }
      pntr.push_back(I(base + val.size()));
    }
  }
};

// What the letters mean here, where nothing is conjugated and no matrix is general.
Letters meaning(Letters letters) {
  if (letters.transa == 'C') letters.transa = 'T';
  if (letters.matdescra[0] == 'H') letters.matdescra[0] = 'S';
  // Replaces all four letters at once. The argument is a copy, so the skyline and the routine
  // still use the original triangle and base.
  if (letters.matdescra[0] == 'G') letters.matdescra = "DUUF";
  return letters;
}

template <class K>
class SkylineTest : public testing::Test {
 protected:
  void SetUp() override { dod_serv_set_dynamic(0); }
};
TYPED_TEST_SUITE(SkylineTest, Kinds);

TYPED_TEST(SkylineTest, MultipliesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], beta = random_vector<T>(1, 6)[0], untouched = 77;
  for (const Letters& letters : all_letters()) {
    const bool is_square = std::string("SHA").find(letters.matdescra[0]) != std::string::npos;
    const bool lower = letters.matdescra[1] == 'L';
    for (const I m : {90, 60, 110}) {
      const I k = is_square ? m : 90;
      const Skyline<T, I> a(m, k, lower, letters.base());
      const auto op = operand(a.triplets, meaning(letters));
      for (const I n : {1, 13}) {
        const auto b = random_vector<T>(op.columns * n, 3), c = random_vector<T>(op.rows * n, 4);
        const auto expected = plain_product(op, n, alpha, b, beta, c);
        // Both leading dimensions leave gaps filled with 77, on the expected side too, so a write
        // between columns shows up as a difference.
        const I ldb = op.columns + 2, ldc = op.rows + 3;
        for (int threads : {1, 4}) {
          dod_serv_set_num_threads(threads);
          auto result = laid_out(c, op.rows, n, false, ldc, untouched);
          Routines<T, I>::skymm(&letters.transa, &m, &n, &k, &alpha, letters.first_three().data(),
                                a.val.data(), a.pntr.data(),
                                laid_out(b, op.columns, n, false, ldb, untouched).data(), &ldb,
                                &beta, result.data(), &ldc);
          ASSERT_LE(max_difference(result, laid_out(expected, op.rows, n, false, ldc, untouched)),
                    tolerance<T>(110))
              << letters.transa << letters.matdescra << " m " << m << " n " << n << " threads "
              << threads;
        }
        if (n > 1) continue;
        auto y = c;
        Routines<T, I>::skymv(&letters.transa, &m, &k, &alpha, letters.first_three().data(),
                              a.val.data(), a.pntr.data(), b.data(), &beta, y.data());
        ASSERT_LE(max_difference(y, expected), tolerance<T>(110))
            << letters.transa << letters.matdescra << " m " << m;
      }
    }
  }
}

TYPED_TEST(SkylineTest, SolvesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 120;
  const T alpha = random_vector<T>(1, 5)[0], untouched = 77;
  dod_serv_set_num_threads(4);
  for (const Letters& letters : all_letters()) {
    if (letters.matdescra[0] != 'T' && letters.matdescra[0] != 'D') continue;
    const Skyline<T, I> a(m, m, letters.matdescra[1] == 'L', letters.base());
    for (const I n : {1, 13}) {
      const auto x = random_vector<T>(m * n, 3);
      // With a factor of zero for the last vector this is op times x, so the exact solution is
      // known without solving: alpha times x.
      const auto b = plain_product(operand(a.triplets, meaning(letters)), n, T(1), x, T(), x);
      auto expected = x;
      for (T& element : expected) element *= alpha;
      const I ld = m + 2;
      auto c = laid_out(b, m, n, false, ld, untouched);
      // The right side and the solution share one array here; skysv below gets separate ones.
      Routines<T, I>::skysm(&letters.transa, &m, &n, &alpha, letters.first_three().data(),
                            a.val.data(), a.pntr.data(), c.data(), &ld, c.data(), &ld);
      ASSERT_LE(max_difference(c, laid_out(expected, m, n, false, ld, untouched)),
                4 * tolerance<T>(m))
          << letters.transa << letters.matdescra << " n " << n;
      if (n > 1) continue;
      // A result that made use of the old content of y would become NaN.
      Vector<T> y(m, T(NAN));
      Routines<T, I>::skysv(&letters.transa, &m, &alpha, letters.first_three().data(), a.val.data(),
                            a.pntr.data(), b.data(), y.data());
      ASSERT_LE(max_difference(y, expected), 4 * tolerance<T>(m))
          << letters.transa << letters.matdescra;
    }
  }
}

// A product with the inverse of 49 is something else.
TEST(Skyline, DividesByDiagonals) {
  const int64_t one = 1, pntr[] = {1, 2};
  const double alpha = 1, value = 49;
  double y;
  // The element is its own right side, so the quotient is exactly 1, while 49 * (1.0 / 49) rounds
  // to just below it.
  dod_spblas_dod_dskysv("N", &one, &alpha, "DLN", &value, pntr, &value, &y);
  EXPECT_EQ(y, 1);
}

// Neither the inverse of such an element nor its square is a number.
TEST(Skyline, DividesByExtremeDiagonals) {
  const int64_t one = 1, pntr[] = {1, 2};
  // 2e-310 / (1e-310 (1 + i)) is 2 / (1 + i) = 1 - i. The inverse alone has parts near 5e309, past
  // the range of a double, and the squares of the parts underflow to zero.
  const dod_complex_double alpha = 1, value = {1e-310, 1e-310}, x = {2e-310, 0};
  dod_complex_double y;
  dod_spblas_dod_zskysv("N", &one, &alpha, "DLN", &value, pntr, &x, &y);
  // Numbers this small are subnormal and keep fewer digits, with a relative spacing near 5e-14, so
  // the result can't be compared exactly.
  EXPECT_NEAR(y.real(), 1, 1e-12);
  EXPECT_NEAR(y.imag(), -1, 1e-12);
}

}  // namespace
