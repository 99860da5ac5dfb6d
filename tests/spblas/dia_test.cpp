// Products and solves with diagonals in no order and NaN in the places that stand for nothing,
// against a plain loop over triplets.
#include <dod/serv.h>
#include <dod/spblas.h>
#include <gtest/gtest.h>

#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/spblas/matrix.hpp"

namespace {

using namespace test;

// Checks products and triangular solves with matrices stored by diagonals. Matrix fills the array
// of diagonals and a list of triplets from the same values, so that a routine reads the one while
// plain_product works from the other. Products are compared with that result directly; for most
// solves the tests first multiply a known x and then expect the routine to give it back, times
// alpha. NaN in the places of the array outside the matrix makes a stray read visible. Further
// tests build small cases by hand or make an allocation fail.
template <class T, class I>
struct Routines {
  static constexpr auto diamv = DOD_SPBLAS_ROUTINE(T, I, diamv);
  static constexpr auto diamm = DOD_SPBLAS_ROUTINE(T, I, diamm);
  static constexpr auto diasv = DOD_SPBLAS_ROUTINE(T, I, diasv);
  static constexpr auto diasm = DOD_SPBLAS_ROUTINE(T, I, diasm);
  static constexpr auto gemv = DOD_SPBLAS_ROUTINE(T, I, diagemv);
  static constexpr auto symv = DOD_SPBLAS_ROUTINE(T, I, diasymv);
  static constexpr auto trsv = DOD_SPBLAS_ROUTINE(T, I, diatrsv);
};

template <class T, class I>
struct Matrix {
  Triplets<T> triplets;
  std::vector<I> idiag;
  // Members are initialized in the order of declaration: ndiag needs idiag before it, and val
  // needs lval and ndiag. Moving them around would size val from values that aren't set yet.
  I m, k, lval, ndiag = idiag.size();
  Vector<T> val;

  // Good to solve with: small beside the diagonal.
  Matrix(I m, I k, std::vector<I> idiag = {3, -1, 100, 0, -80, 1, -2, 64, -64, 17, -3})
      : triplets{m, k, {}},
        idiag(std::move(idiag)),
        m(m),
        k(k),
        lval(m + 3),
        val(size_t(lval) * ndiag, T(NAN)) {
    std::mt19937_64 random(1);
    for (I d = 0; d < ndiag; ++d) {
      // The parameter idiag has been moved from and is empty by now, so this-> is needed to reach
      // the member.
      const I distance = this->idiag[d];
      for (I row = 0; row < m; ++row) {
        const I column = row + distance;
        // Leaves NaN where a diagonal runs outside the matrix. With 150 rows and columns, distance
        // -80 leaves rows 0 to 79 and distance 100 rows 50 to 149. In the 130 by 70 matrix the
        // diagonal at 100 has no element at all.
        if (column < 0 || column >= k) continue;
        // The main diagonal holds 1.5, 2.5 and 3.5 in turn. It is real, so the same matrix also
        // suits a Hermitian descriptor.
        const T value = distance ? random_value<T>(random) / Real<T>(16) : T(1.5 + row % 3);
        // A diagonal is a column of val indexed by the row of the matrix, not by its own first
        // element. lval is m + 3, so three unused elements follow.
        val[row + d * lval] = value;
        triplets.entries.push_back({row, column, value});
      }
    }
  }
};

template <class K>
class DiaTest : public TeamTest<4> {};
TYPED_TEST_SUITE(DiaTest, Kinds);

TYPED_TEST(DiaTest, MultipliesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], beta = random_vector<T>(1, 6)[0], untouched = 77;
  const Matrix<T, I> square(150, 150), wide(70, 130), tall(130, 70);
  for (const Letters& letters : all_letters()) {
    const bool is_square = std::string("SHA").find(letters.matdescra[0]) != std::string::npos;
    // S, H and A mirror a triangle and need a square matrix. The others get one that is wider than
    // high or higher than wide.
    const auto& a = is_square ? square : letters.matdescra[1] == 'L' ? wide : tall;
    const auto op = operand(a.triplets, letters);
    for (const I n : {1, 5}) {
      const auto b = random_vector<T>(op.columns * n, 3), c = random_vector<T>(op.rows * n, 4);
      const auto expected = plain_product(op, n, alpha, b, beta, c);
      const I ldb = op.columns + 2, ldc = op.rows + 3;
      // The comparison covers the padding as well, so a write between the columns of C is caught.
      auto result = laid_out(c, op.rows, n, false, ldc, untouched);
      Routines<T, I>::diamm(&letters.transa, &a.m, &n, &a.k, &alpha, letters.first_three().data(),
                            a.val.data(), &a.lval, a.idiag.data(), &a.ndiag,
                            laid_out(b, op.columns, n, false, ldb, untouched).data(), &ldb, &beta,
                            result.data(), &ldc);
      ASSERT_LE(max_difference(result, laid_out(expected, op.rows, n, false, ldc, untouched)),
                tolerance<T>(150))
          << letters.transa << letters.matdescra << " n " << n;
      // The vector routine repeats the case of a single column, for which expected is already
      // there.
      if (n > 1) continue;
      auto y = c;
      Routines<T, I>::diamv(&letters.transa, &a.m, &a.k, &alpha, letters.first_three().data(),
                            a.val.data(), &a.lval, a.idiag.data(), &a.ndiag, b.data(), &beta,
                            y.data());
      ASSERT_LE(max_difference(y, expected), tolerance<T>(150))
          << letters.transa << letters.matdescra;
    }
  }
}

TYPED_TEST(DiaTest, SolvesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], untouched = 77;
  const Matrix<T, I> a(210, 210);
  for (const Letters& letters : all_letters()) {
    if (letters.matdescra[0] != 'T' && letters.matdescra[0] != 'D') continue;
    for (const I n : {1, 5}) {
      const auto x = random_vector<T>(a.m * n, 3);
      // b is op(A) x with alpha 1, so solving with alpha must give alpha x. For a unit diagonal
      // op(A) has ones where val still holds 1.5 to 3.5, and a routine that used the stored ones
      // would miss x.
      const auto b = plain_product(operand(a.triplets, letters), n, T(1), x, T(), x);
      auto expected = x;
      for (T& element : expected) element *= alpha;
      const I ld = a.m + 2;
      auto c = laid_out(b, a.m, n, false, ld, untouched);
      // B and C are the same array, so the solve has to work in place. diasv below gets two
      // arrays, with NaN in the one for the result.
      Routines<T, I>::diasm(&letters.transa, &a.m, &n, &alpha, letters.first_three().data(),
                            a.val.data(), &a.lval, a.idiag.data(), &a.ndiag, c.data(), &ld,
                            c.data(), &ld);
      ASSERT_LE(max_difference(c, laid_out(expected, a.m, n, false, ld, untouched)),
                4 * tolerance<T>(a.m))
          << letters.transa << letters.matdescra << " n " << n;
      if (n > 1) continue;
      Vector<T> y(a.m, T(NAN));
      Routines<T, I>::diasv(&letters.transa, &a.m, &alpha, letters.first_three().data(),
                            a.val.data(), &a.lval, a.idiag.data(), &a.ndiag, b.data(), y.data());
      ASSERT_LE(max_difference(y, expected), 4 * tolerance<T>(a.m))
          << letters.transa << letters.matdescra;
    }
  }
}

TYPED_TEST(DiaTest, TakesSquareMatricesWithoutDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  std::vector<I> band;  // all its diagonals share most of their rows
  // 25 diagonals. Even the outermost two have 126 of the 150 rows in common, 12 to 137.
  for (I distance = -12; distance <= 12; ++distance) band.push_back(distance);
  for (const Matrix<T, I>& a : {Matrix<T, I>(150, 150), Matrix<T, I>(150, 150, band)}) {
    const auto x = random_vector<T>(a.m);
    const auto product = [&](const Letters& meaning) {
      return plain_product(operand(a.triplets, meaning), 1, T(1), x, T(), x);
    };
    // None of these routines takes a beta. Only the first call finds NaN here; later ones find the
    // previous result and have to overwrite it.
    Vector<T> y(a.m, T(NAN));
    for (const char letter : {'N', 'T', 'C'}) {
      Routines<T, I>::gemv(&letter, &a.m, a.val.data(), &a.lval, a.idiag.data(), &a.ndiag, x.data(),
                           y.data());
      EXPECT_LE(max_difference(y, product({letter, "GLN"})), tolerance<T>(a.m)) << letter;
    }
    for (const char uplo : {'L', 'U'}) {
      Routines<T, I>::symv(&uplo, &a.m, a.val.data(), &a.lval, a.idiag.data(), &a.ndiag, x.data(),
                           y.data());
      EXPECT_LE(max_difference(y, product({'N', {'S', uplo, 'N'}})), tolerance<T>(a.m)) << uplo;
      // Solves with the conjugate transpose and a unit diagonal. The right side is that same
      // operator times x, so y must come out as x.
      Routines<T, I>::trsv(&uplo, "C", "U", &a.m, a.val.data(), &a.lval, a.idiag.data(), &a.ndiag,
                           product({'C', {'T', uplo, 'U'}}).data(), y.data());
      EXPECT_LE(max_difference(y, x), 4 * tolerance<T>(a.m)) << uplo;
    }
  }
}

// Diagonals given more than once, and more of them than rows in a block.
TEST(Dia, AddsUpRepeatedDiagonals) {
  const int64_t m = 100, ndiag = 81, n = 1;
  // 80 copies of the diagonal below the main one, each 1/80, add up to ones. If a single copy
  // counted, y[1] would be 1 - 1/80 = 0.9875 instead of 0. The main diagonal holds 1/80 too, which
  // the U in TLU makes irrelevant.
  std::vector<int64_t> idiag(ndiag, -1);
  idiag[40] = 0;
  const std::vector<double> val(m * ndiag, 1.0 / 80), x(m, 1);
  const double one = 1;
  std::vector<double> y(m);
  dod_spblas_dod_ddiasm("N", &m, &n, &one, "TLU", val.data(), &m, idiag.data(), &ndiag, x.data(),
                        &m, y.data(), &m);
  // y(i) + y(i - 1) = 1
  for (int64_t i = 0; i < m; ++i) EXPECT_NEAR(y[i], i % 2 ? 0 : 1, 1e-12) << i;
}

// Rows that no diagonal leads to from an infinite one stay finite.
TEST(Dia, KeepsInfinityToTheRowsThatMeetIt) {
  const int64_t m = 100, ndiag = 2, one = 1;
  const double alpha = 1;
  const std::vector<double> val(m * ndiag, 0.5);
  for (const int64_t reach : {1, 5, 20}) {
    const int64_t idiag[] = {0, -reach};
    for (const char* matdescra : {"TLNF", "TLUF", "DLNF", "DLUF"}) {
      std::vector<double> x(m, 1), y(m, NAN);
      x[40] = INFINITY;
      dod_spblas_dod_ddiasm("N", &m, &one, &alpha, matdescra, val.data(), &m, idiag, &ndiag,
                            x.data(), &m, y.data(), &m);
      for (int64_t i = 0; i < m; ++i) {
        // In the triangular solve row i needs row i - reach, so with reach 20 the infinity moves
        // from row 40 to 60 and 80 only. A diagonal matrix keeps it in row 40. Multiplying it by a
        // zero that stands for an absent element would put NaN into other rows.
        const bool meets = i == 40 || (*matdescra == 'T' && i > 40 && (i - 40) % reach == 0);
        EXPECT_EQ(std::isfinite(y[i]), !meets) << matdescra << " reach " << reach << " row " << i;
      }
    }
  }
}

TEST(Dia, SolvesWithoutMemory) {
  // With 20 rows the default diagonals at 100, -80, 64 and -64 have no element, and the one at 17
  // has three.
  const Matrix<double, int64_t> a(20, 20);
  const double one = 1;
  const auto x = random_vector<double>(a.m);
  for (const Letters& letters : {Letters{'N', "TLNF"}, {'T', "TLNF"}, {'N', "TUUF"}}) {
    const auto b = plain_product(operand(a.triplets, letters), 1, one, x, 0.0, x);
    std::vector<double> y(a.m);
    // The routine has to ask for memory, be refused and still solve. Without the check of failed()
    // the test would also pass if it never asked.
    const FailingAllocation failing(1, true);
    dod_spblas_dod_ddiasv(&letters.transa, &a.m, &one, letters.first_three().data(), a.val.data(),
                          &a.lval, a.idiag.data(), &a.ndiag, b.data(), y.data());
    EXPECT_TRUE(failing.failed());
    EXPECT_LE(max_difference(y, x), 1e-13) << letters.transa << letters.matdescra;
  }
}

TEST(Dia, OnlyScalesForUnknownType) {
  const int64_t one = 1, zero = 0;
  const double value = 5, x = 1, beta = 2;
  double y = 3;
  // A known type would add 5 * 5 * 1 to y. Here the product is left out while beta still applies,
  // so 3 * 2 = 6 remains.
  dod_spblas_dod_ddiamv("N", &one, &one, &value, "XLNF", &value, &one, &zero, &one, &x, &beta, &y);
  EXPECT_EQ(y, 6);
}

}  // namespace
