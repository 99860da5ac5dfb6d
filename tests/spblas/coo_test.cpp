// Products and solves with shuffled COO matrices, some entries of which stand for one place,
// against a plain loop over triplets.
#include <dod/serv.h>
#include <dod/spblas.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/kit/memory.hpp"
#include "tests/spblas/matrix.hpp"

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto coomv = DOD_SPBLAS_ROUTINE(T, I, coomv);
  static constexpr auto coomm = DOD_SPBLAS_ROUTINE(T, I, coomm);
  static constexpr auto coosv = DOD_SPBLAS_ROUTINE(T, I, coosv);
  static constexpr auto coosm = DOD_SPBLAS_ROUTINE(T, I, coosm);
  static constexpr auto gemv = DOD_SPBLAS_BY_BASE(T, I, coogemv);
  static constexpr auto symv = DOD_SPBLAS_BY_BASE(T, I, coosymv);
  static constexpr auto trsv = DOD_SPBLAS_BY_BASE(T, I, cootrsv);
};

enum Order { kNone, kByRows, kByColumns };

template <class T, class I>
struct Arrays {
  Vector<T> val;
  std::vector<I> rowind, colind;
  I nnz;

  Arrays(Triplets<T> a, int64_t base, Order order = kNone) : nnz(I(a.entries.size())) {
    std::shuffle(a.entries.begin(), a.entries.end(), std::mt19937_64(7));
    if (order == kByRows) std::ranges::sort(a.entries, {}, &Triplet<T>::row);
    if (order == kByColumns) std::ranges::sort(a.entries, {}, &Triplet<T>::column);
    for (const auto& e : a.entries) {
      val.push_back(e.value);
      rowind.push_back(I(e.row + base));
      colind.push_back(I(e.column + base));
    }
  }
};

template <class K>
class CooTest : public testing::Test {
 protected:
  void SetUp() override { dod_serv_set_dynamic(0); }
};
TYPED_TEST_SUITE(CooTest, Kinds);

TYPED_TEST(CooTest, MultipliesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], beta = random_vector<T>(1, 6)[0], untouched = 77;
  const auto square = random_triplets<T>(90, 90), wide = random_triplets<T>(70, 130, 2),
             tall = random_triplets<T>(130, 70, 3);
  int orders = 0;
  for (const Letters& letters : all_letters()) {
    const bool is_square = std::string("SHA").find(letters.matdescra[0]) != std::string::npos;
    const auto& stored = is_square ? square : letters.matdescra[1] == 'L' ? wide : tall;
    const Arrays<T, I> a(stored, letters.base(), Order(orders++ % 3));
    const I m = stored.rows, k = stored.columns;
    const auto op = operand(stored, letters);
    const bool by_rows = letters.base() == 0;
    for (const I n : {1, 3, 37}) {
      const auto b = random_vector<T>(op.columns * n, 3), c = random_vector<T>(op.rows * n, 4);
      const auto expected = plain_product(op, n, alpha, b, beta, c);
      const I ldb = (by_rows ? int64_t{n} : op.columns) + 2,
              ldc = (by_rows ? int64_t{n} : op.rows) + 3;
      for (int threads : {1, 4}) {
        dod_serv_set_num_threads(threads);
        auto result = laid_out(c, op.rows, n, by_rows, ldc, untouched);
        Routines<T, I>::coomm(&letters.transa, &m, &n, &k, &alpha, letters.matdescra.data(),
                              a.val.data(), a.rowind.data(), a.colind.data(), &a.nnz,
                              laid_out(b, op.columns, n, by_rows, ldb, untouched).data(), &ldb,
                              &beta, result.data(), &ldc);
        ASSERT_LE(max_difference(result, laid_out(expected, op.rows, n, by_rows, ldc, untouched)),
                  tolerance<T>(130))
            << letters.transa << letters.matdescra << " n " << n << " threads " << threads;
      }
      if (n > 1) continue;
      auto y = c;
      Routines<T, I>::coomv(&letters.transa, &m, &k, &alpha, letters.matdescra.data(), a.val.data(),
                            a.rowind.data(), a.colind.data(), &a.nnz, b.data(), &beta, y.data());
      ASSERT_LE(max_difference(y, expected), tolerance<T>(130))
          << letters.transa << letters.matdescra;
    }
  }
}

TYPED_TEST(CooTest, SolvesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 120;
  const T alpha = random_vector<T>(1, 5)[0], untouched = 77;
  const auto stored = solvable_triplets<T>(m);
  dod_serv_set_num_threads(4);
  int orders = 0;
  for (const Letters& letters : all_letters()) {
    if (letters.matdescra[0] != 'T' && letters.matdescra[0] != 'D') continue;
    const Arrays<T, I> a(stored, letters.base(), Order(orders++ % 3));
    const bool by_rows = letters.base() == 0;
    for (const I n : {1, 37}) {
      const auto x = random_vector<T>(m * n, 3);
      const auto b = plain_product(operand(stored, letters), n, T(1), x, T(), x);
      auto expected = x;
      for (T& element : expected) element *= alpha;
      const I ld = (by_rows ? n : m) + 2;
      auto c = laid_out(b, m, n, by_rows, ld, untouched);
      Routines<T, I>::coosm(&letters.transa, &m, &n, &alpha, letters.matdescra.data(), a.val.data(),
                            a.rowind.data(), a.colind.data(), &a.nnz, c.data(), &ld, c.data(), &ld);
      ASSERT_LE(max_difference(c, laid_out(expected, m, n, by_rows, ld, untouched)),
                4 * tolerance<T>(m))
          << letters.transa << letters.matdescra << " n " << n;
      if (n > 1) continue;
      Vector<T> y(m, T(NAN));
      Routines<T, I>::coosv(&letters.transa, &m, &alpha, letters.matdescra.data(), a.val.data(),
                            a.rowind.data(), a.colind.data(), &a.nnz, b.data(), y.data());
      ASSERT_LE(max_difference(y, expected), 4 * tolerance<T>(m))
          << letters.transa << letters.matdescra;
    }
  }
}

TYPED_TEST(CooTest, TakesSquareMatricesWithoutDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 100;
  const auto stored = solvable_triplets<T>(m);
  const auto x = random_vector<T>(m);
  for (int base : {0, 1}) {
    const Arrays<T, I> a(stored, base);
    const T* const val = a.val.data();
    const I *const rowind = a.rowind.data(), *const colind = a.colind.data();
    const auto product = [&](const Letters& meaning) {
      return plain_product(operand(stored, meaning), 1, T(1), x, T(), x);
    };
    Vector<T> y(m, T(NAN));
    for (const char letter : {'N', 'T', 'C'}) {
      Routines<T, I>::gemv[base](&letter, &m, val, rowind, colind, &a.nnz, x.data(), y.data());
      EXPECT_LE(max_difference(y, product({letter, "GLN"})), tolerance<T>(m)) << letter << base;
    }
    for (const char uplo : {'L', 'U'}) {
      Routines<T, I>::symv[base](&uplo, &m, val, rowind, colind, &a.nnz, x.data(), y.data());
      EXPECT_LE(max_difference(y, product({'N', {'S', uplo, 'N'}})), tolerance<T>(m))
          << uplo << base;
      Routines<T, I>::trsv[base](&uplo, "C", "U", &m, val, rowind, colind, &a.nnz,
                                 product({'C', {'T', uplo, 'U'}}).data(), y.data());
      EXPECT_LE(max_difference(y, x), 4 * tolerance<T>(m)) << uplo << base;
    }
  }
}

// Rows without entries lie in runs of up to 12, also at both ends, and between the shares of
// threads.
TEST(Coo, SolvesWithRowsWithoutEntriesAndNaNOutsideTheTriangle) {
  dod_serv_set_dynamic(0);
  const int64_t m = 100;
  const double one = 1;
  Triplets<double> stored{m, m, {}};
  std::vector<double> b(m), x;
  for (int64_t row = 0; row < m; ++row) {
    b[row] = double(row + 1);
    x.push_back(b[row]);
    if (row % 13 != 5) continue;
    for (int64_t column : {row - 5, row - 2, row - 5}) {
      stored.entries.push_back({row, column, 0.5});
      x[row] -= 0.5 * x[column];
    }
    stored.entries.push_back({row, row, NAN});  // stands where the ones are
    stored.entries.push_back({row, row + 3, NAN});
  }
  for (const Order order : {kNone, kByRows, kByColumns}) {
    const Arrays<double, int64_t> a(stored, 0, order);
    for (const int threads : {1, 3, 8, 40}) {
      dod_serv_set_num_threads(threads);
      std::vector<double> y(m, NAN);
      dod_spblas_dod_dcoosv("N", &m, &one, "TLUC", a.val.data(), a.rowind.data(), a.colind.data(),
                            &a.nnz, b.data(), y.data());
      EXPECT_LE(max_difference(y, x), 1e-12) << "order " << order << " threads " << threads;
    }
  }
}

TEST(Coo, ScalesVectorsButNotMatricesForUnknownType) {
  const int64_t one = 1, none = 0;
  const double value = 5, x = 1, beta = 2;
  double y = 3;
  dod_spblas_dod_dcoomv("N", &one, &one, &value, "XLNF", &value, &one, &one, &one, &x, &beta, &y);
  EXPECT_EQ(y, 6);
  dod_spblas_dod_dcoomm("N", &one, &one, &one, &value, "XLNF", &value, &one, &one, &one, &x, &one,
                        &beta, &y, &one);
  EXPECT_EQ(y, 6);
  dod_spblas_dod_dcoomv("N", &one, &one, &value, "GLNF", &value, &one, &one, &none, &x, &beta, &y);
  EXPECT_EQ(y, 12);
}

TEST(Coo, DoesNotTakeARightHandSideForItsSolutionWithoutMemory) {
  const int64_t m = 4;
  const double one = 1;
  const Arrays<double, int64_t> a(solvable_triplets<double>(m), 1);
  const std::vector<double> x(m, 1);
  for (int allocation = 1; allocation < 20; ++allocation) {
    std::vector<double> y(m);
    const FailingAllocation failing(allocation);
    dod_spblas_dod_dcoosv("N", &m, &one, "TLNF", a.val.data(), a.rowind.data(), a.colind.data(),
                          &a.nnz, x.data(), y.data());
    if (!failing.failed()) {
      EXPECT_GT(allocation, 1);
      return;
    }
    for (double element : y) EXPECT_TRUE(std::isnan(element)) << allocation;
  }
}

}  // namespace
