// Band and tridiagonal systems, factored and solved: the solutions satisfy the equations.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <dod/serv.h>
#include <gtest/gtest.h>
#include <omp.h>

#include "tests/kit/data.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Gives each element type the same names for its routines, so that a typed test is written once.
// product is a name and not a function, because is_shared takes it as text to tell which kernel to
// watch.
template <class T>
struct Routines {
  static constexpr auto* factor = DOD_ROUTINE(T, dod_lapack_, gbtrf);
  static constexpr auto* solve = DOD_ROUTINE(T, dod_lapack_, gbtrs);
  static constexpr auto* factor_tri = DOD_ROUTINE(T, dod_lapack_, gttrf);
  static constexpr auto* solve_tri = DOD_ROUTINE(T, dod_lapack_, gttrs);
  static constexpr auto* factor_definite = DOD_ROUTINE(T, dod_lapack_, pttrf);
  static constexpr auto* solve_definite = DOD_ROUTINE(T, dod_lapack_, pttrs);
  static constexpr auto* solve_plain = DOD_ROUTINE(T, dod_lapack_, dttrsb);
  static constexpr const char* product = DOD_KERNEL_NAME(T, gemm);
};

// A band matrix by its elements.
template <class T>
struct Band {
  int64_t m, n, kl, ku;
  Vector<T> elements;  // (kl + ku + 1) for each column

  // Fills the whole rectangle of (kl + ku + 1) * n elements, including the corners that belong to
  // no element of the matrix. Loops over the band must clip their rows so that these corners are
  // not taken for elements.
  Band(int64_t m, int64_t n, int64_t kl, int64_t ku, uint64_t seed = 3)
      : m(m), n(n), kl(kl), ku(ku), elements(random_vector<T>((kl + ku + 1) * n, seed)) {}

  // The diagonal lies at place ku of each column. With kl = 1 and ku = 2, at(3, 2) is elements[2 +
  // 1 + 2 * 4], the last of column 2. Nothing is checked: outside -ku <= i - j <= kl the index
  // runs into a neighbouring column.
  T& at(int64_t i, int64_t j) { return elements[ku + i - j + j * (kl + ku + 1)]; }

  // LAPACK's storage; what the routine has to clear itself holds junk.
  Vector<T> stored(int64_t ldab) {
    // The first kl rows of each column are room for the elements that interchanges add to U, so
    // ldab must be at least 2 * kl + ku + 1.
    Vector<T> ab(ldab * n, T(99));
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = std::max<int64_t>(0, j - ku); i < std::min(m, j + kl + 1); ++i) {
        // The same element sits kl places lower than in elements, below the room for fill-in.
        ab[kl + ku + i - j + j * ldab] = at(i, j);
      }
    }
    return ab;
  }
};

// The largest error of op(A) X = B, where columns are n long and ldb apart.
template <class T>
double equation_error(Band<T>& a, char trans, int64_t nrhs, const Vector<T>& x, const Vector<T>& b,
                      int64_t ldb) {
  // The scale starts at 1, so a small solution does not magnify the error. Dividing by the width
  // of the band allows for the number of products that each sum takes in.
  double error = 0, scale = 1;
  for (int64_t c = 0; c < nrhs; ++c) {
    std::vector<Wide<T>> sum(a.n);
    for (int64_t j = 0; j < a.n; ++j) {
      for (int64_t i = std::max<int64_t>(0, j - a.ku); i < std::min(a.n, j + a.kl + 1); ++i) {
        // An element (i, j) adds to equation i with x[j], or when transposed to equation j with
        // x[i]. Only the capital letters 'N' and 'C' are told apart here, and everything else
        // counts as a plain transpose, so callers have to pass capitals.
        const Wide<T> value = conj_if(trans == 'C', a.at(i, j));
        (trans == 'N' ? sum[i] : sum[j]) += value * Wide<T>(x[(trans == 'N' ? j : i) + c * ldb]);
      }
    }
    for (int64_t i = 0; i < a.n; ++i) {
      error = std::max(error, double(std::abs(sum[i] - Wide<T>(b[i + c * ldb]))));
      scale = std::max(scale, double(std::abs(x[i + c * ldb])));
    }
  }
  return error / scale / (a.kl + a.ku + 1);
}

template <class T>
class BandTest : public TeamTest<4> {};
TYPED_TEST_SUITE(BandTest, Precisions);

// The largest element of A - P1 L1 P2 L2 ... U, where the band holds the multipliers of each step
// as they were in that step; infinite when one of them shows that its pivot was not the largest.
template <class T>
double factor_error(Band<T>& a, const Vector<T>& factors, int64_t ldab,
                    const std::vector<int64_t>& pivots) {
  const auto [m, n, kl, ku, elements] = a;
  // Starts as U and is turned back into A in place. Keeping rows together makes the row operations
  // below run over neighbouring elements.
  std::vector<Wide<T>> rows(m * n);  // one after another
  for (int64_t j = 0; j < n; ++j) {
    // Interchanges can bring up rows that reach kl columns farther right, so U has up to kl + ku
    // diagonals above the main one, not just ku.
    for (int64_t i = std::max<int64_t>(0, j - kl - ku); i <= std::min(j, m - 1); ++i) {
      rows[i * n + j] = widen(factors[kl + ku + i - j + j * ldab]);
    }
  }
  // Undoes the elimination from its last step to its first. Each step had interchanged rows before
  // it subtracted multiples of the pivot row, so here the multiples are added back before the rows
  // change places.
  for (int64_t k = std::min(m, n) - 1; k >= 0; --k) {
    // One past the last column that row k of U can reach: with n = 40, kl = 3, ku = 2 and k = 10
    // it is 16, so columns 10 to 15 take part.
    const int64_t end = std::min(n, k + kl + ku + 1);
    for (int64_t i = k + 1; i < std::min(m, k + kl + 1); ++i) {
      const Wide<T> l = widen(factors[kl + ku + i - k + k * ldab]);
      // LAPACK picks complex pivots by |re| + |im|, so the modulus of a multiplier can reach the
      // square root of 2, about 1.41, and a bound of 1 would be too strict. The negated comparison
      // also catches NaN.
      if (!(std::abs(l) < 1.5)) return std::numeric_limits<double>::infinity();
      for (int64_t j = k; j < end; ++j) {
        rows[i * n + j] = multiply_add(rows[i * n + j], l, rows[k * n + j]);
      }
    }
    // Pivots count from 1. Columns before k are still zero in both rows, so swapping from column k
    // on is enough. For the last row the end can lie one past the vector, which is why it is
    // formed from a pointer and not with an index.
    std::swap_ranges(&rows[k * n + k], &rows[0] + k * n + end, &rows[(pivots[k] - 1) * n + k]);
  }
  double error = 0;
  for (int64_t i = 0; i < m; ++i) {
    for (int64_t j = 0; j < n; ++j) {
      // Outside the band the product has to come back as zero, which shows that the fill-in
      // cancels.
      const bool inside = -kl <= j - i && j - i <= ku;
      const Wide<T> expected = inside ? widen(a.at(i, j)) : Wide<T>{};
      error = std::max(error, double(std::abs(rows[i * n + j] - expected)));
    }
  }
  return error;
}

TYPED_TEST(BandTest, FactorsMultiplyBack) {
  using T = TypeParam;
  struct Shape {
    int64_t m, n, kl, ku;
  };
  // Square, tall and wide shapes, with either side of the band the wider one; 130 with 129 + 129
  // is a full matrix.
  for (const auto& [m, n, kl, ku] : {Shape{40, 40, 3, 2},
                                     {500, 500, 70, 33},
                                     {500, 500, 64, 130},
                                     {600, 400, 100, 80},
                                     {300, 600, 90, 200},
                                     {130, 130, 129, 129},
                                     {600, 600, 200, 64}}) {
    Band<T> a(m, n, kl, ku);
    // One row more than needed, 10 instead of 9 for 3 + 2, so that taking the height of the band
    // for the leading dimension would show.
    const int64_t ldab = 2 * kl + ku + 2;
    auto factors = a.stored(ldab);
    std::vector<int64_t> pivots(std::min(m, n));
    // Starts with a value that is not success, so a routine that never writes info fails the
    // check.
    int64_t info = -1;
    Routines<T>::factor(&m, &n, &kl, &ku, factors.data(), &ldab, pivots.data(), &info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(factor_error(a, factors, ldab, pivots), 10 * tolerance<T>(kl))
        << m << " x " << n << ", " << kl << " + " << ku;
  }
}

TYPED_TEST(BandTest, SolvesWithTheFactors) {
  using T = TypeParam;
  for (auto [n, kl, ku] :
       {std::tuple<int64_t, int64_t, int64_t>{1, 0, 0}, {90, 2, 3}, {600, 80, 40}}) {
    Band<T> a(n, n, kl, ku);
    const int64_t ldab = 2 * kl + ku + 1, ldb = n + 2;
    auto factors = a.stored(ldab);
    std::vector<int64_t> pivots(n);
    int64_t info = -1;
    Routines<T>::factor(&n, &n, &kl, &ku, factors.data(), &ldab, pivots.data(), &info);
    ASSERT_EQ(info, 0);
    for (int64_t nrhs : {1, 3, 21}) {
      const auto b = random_vector<T>(ldb * nrhs);
      // The small 't' checks that case does not matter to the routine; equation_error does
      // distinguish it and therefore gets the letter as a capital.
      for (char trans : {'N', 't', 'C'}) {
        // The solution replaces the right-hand sides, so b itself is kept for the check.
        auto x = b;
        Routines<T>::solve(&trans, &n, &kl, &ku, &nrhs, factors.data(), &ldab, pivots.data(),
                           x.data(), &ldb, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(equation_error(a, std::toupper(trans), nrhs, x, b, ldb), 100 * tolerance<T>(kl))
            << n << trans;
      }
    }
  }
}

TYPED_TEST(BandTest, FindsTheFirstZeroPivot) {
  using T = TypeParam;
  const int64_t n = 400, kl = 80, ku = 70, ldab = 2 * kl + ku + 1;
  Band<T> a(n, n, kl, ku);
  // Elimination only combines rows, so a column of zeros stays zero and gives a zero pivot. Column
  // 211 counted from 0 is 212 in info, and the later one at 300 must not replace it. Both lie far
  // enough from the edge for column - ku not to become negative.
  for (int64_t column : {211, 300}) {
    for (int64_t i = column - ku; i < std::min(n, column + kl + 1); ++i) a.at(i, column) = T{};
  }
  auto factors = a.stored(ldab);
  std::vector<int64_t> pivots(n);
  int64_t info = -1;
  Routines<T>::factor(&n, &n, &kl, &ku, factors.data(), &ldab, pivots.data(), &info);
  EXPECT_EQ(info, 212);
}

TYPED_TEST(BandTest, SharesTheUpdates) {
  using T = TypeParam;
  // A band this wide is meant to leave updates behind each panel that are large enough to go
  // through the product kernel and be divided among threads.
  const int64_t n = 800, kl = 200, ku = 200, ldab = 2 * kl + ku + 1;
  Band<T> a(n, n, kl, ku);
  std::vector<int64_t> pivots(n);
  auto factors = a.stored(ldab);
  int64_t info;
  EXPECT_TRUE(is_shared(Routines<T>::product, [&] {
    Routines<T>::factor(&n, &n, &kl, &ku, factors.data(), &ldab, pivots.data(), &info);
  }));
}

TYPED_TEST(BandTest, TridiagonalSolvesSatisfyTheEquations) {
  using T = TypeParam;
  // Order 1 has no off-diagonal elements at all, and order 2 has one on each side.
  for (int64_t n : {1, 2, 1000}) {
    const int64_t ldb = n + 1;
    Band<T> a(n, n, 1, 1), definite = a;
    // Copies one diagonal: offset -1 starts at element (1, 0), offset 1 at (0, 1).
    const auto diagonal = [&](Band<T>& of, int64_t offset) {
      Vector<T> values;
      for (int64_t i = 0; i + std::abs(offset) < n; ++i) {
        values.push_back(
            of.at(i + std::max<int64_t>(0, -offset), i + std::max<int64_t>(0, offset)));
      }
      // An off-diagonal has only n - 1 values; the padding gives the vector n elements, so that it
      // is not empty for n = 1.
      values.resize(n);
      return values;
    };
    for (int64_t i = 0; i < n; ++i) {
      definite.at(i, i) = Real<T>(3);
      // The conjugate of the element below the diagonal makes the matrix Hermitian, as the
      // definite factorization requires. The diagonal of 3 outweighs the two neighbours in a row
      // as long as their moduli sum to less.
      if (i > 0) definite.at(i - 1, i) = conj_if(true, definite.at(i, i - 1));
    }
    int64_t info = -1;

    // The factorization overwrites these copies, while a keeps the matrix for equation_error. du2
    // takes the second diagonal above the main one, which interchanges fill.
    auto dl = diagonal(a, -1), d = diagonal(a, 0), du = diagonal(a, 1);
    Vector<T> du2(n);
    std::vector<int64_t> pivots(n);
    Routines<T>::factor_tri(&n, dl.data(), d.data(), du.data(), du2.data(), pivots.data(), &info);
    ASSERT_EQ(info, 0);

    // L U without interchanges is stable for the definite matrix.
    auto lower = diagonal(definite, -1), middle = diagonal(definite, 0),
         upper = diagonal(definite, 1);
    for (int64_t i = 1; i < n; ++i) {
      // The multiplier has to be ready before it changes the next pivot. With pivots 3 and
      // off-diagonals 1 it is 1/3, and the next pivot becomes 3 - 1/3, about 2.67.
      lower[i - 1] /= middle[i - 1];
      middle[i] -= lower[i - 1] * upper[i - 1];
    }
    // A Hermitian matrix has a real diagonal, so this argument is real for complex T too.
    std::vector<Real<T>> real_diagonal(n, 3);
    auto e = diagonal(definite, -1);
    Routines<T>::factor_definite(&n, real_diagonal.data(), e.data(), &info);
    ASSERT_EQ(info, 0);

    for (int64_t nrhs : {1, 50}) {
      const auto b = random_vector<T>(ldb * nrhs);
      const double enough = 100 * tolerance<T>();
      for (char trans : {'N', 'T', 'C'}) {
        auto x = b;
        Routines<T>::solve_tri(&trans, &n, &nrhs, dl.data(), d.data(), du.data(), du2.data(),
                               pivots.data(), x.data(), &ldb, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(equation_error(a, trans, nrhs, x, b, ldb), enough) << n << trans;
        x = b;
        Routines<T>::solve_plain(&trans, &n, &nrhs, lower.data(), middle.data(), upper.data(),
                                 x.data(), &ldb, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(equation_error(definite, trans, nrhs, x, b, ldb), enough) << n << trans;
      }
      auto x = b;
      // The complex routine has one more argument, which says which off-diagonal e holds: "L"
      // fits, because e was taken from below the diagonal.
      if constexpr (is_complex<T>) {
        Routines<T>::solve_definite("L", &n, &nrhs, real_diagonal.data(), e.data(), x.data(), &ldb,
                                    &info);
      } else {
        Routines<T>::solve_definite(&n, &nrhs, real_diagonal.data(), e.data(), x.data(), &ldb,
                                    &info);
      }
      EXPECT_EQ(info, 0);
      EXPECT_LT(equation_error(definite, 'N', nrhs, x, b, ldb), enough) << n;
    }
  }
}

TEST(BandArgumentsTest, TheFirstInvalidOneCounts) {
  struct Factorization {
    int64_t m, n, kl, ku, ldab, info;
  };
  int64_t info;
  // The first case has two bad arguments and must name the earlier one. In the fifth, ldab is 5
  // where 2 * 2 + 1 + 1 = 6 is needed. The null arrays are fine because a call is refused or has
  // no rows before it would read them.
  for (const auto& [m, n, kl, ku, ldab, expected] : {Factorization{-1, 5, -1, 1, 9, -1},
                                                     {5, -1, 1, 1, 9, -2},
                                                     {5, 5, -1, 1, 9, -3},
                                                     {5, 5, 1, -1, 9, -4},
                                                     {5, 5, 2, 1, 5, -6},
                                                     {0, 5, 2, 1, 6, 0}}) {
    info = 77;
    dod_lapack_dgbtrf(&m, &n, &kl, &ku, nullptr, &ldab, nullptr, &info);
    EXPECT_EQ(info, expected);
  }
  const int64_t one = 1, none = 0, minus = -1, five = 5;
  dod_lapack_dgbtrs("X", &minus, &one, &one, &one, nullptr, &five, nullptr, nullptr, &five, &info);
  EXPECT_EQ(info, -1);
  // Here ldab is 1 where 2 * 1 + 1 + 1 = 4 is needed.
  dod_lapack_dgbtrs("t", &five, &one, &one, &one, nullptr, &one, nullptr, nullptr, &five, &info);
  EXPECT_EQ(info, -7);
  // Even with no equations ldb has to be at least 1; ddttrsb below accepts 0 in that case and
  // refuses only a negative one.
  dod_lapack_dgbtrs("c", &none, &one, &one, &one, nullptr, &five, nullptr, nullptr, &none, &info);
  EXPECT_EQ(info, -10);
  dod_lapack_dgttrs("N", &five, &minus, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &five,
                    &info);
  EXPECT_EQ(info, -3);
  dod_lapack_dpttrs(&five, &one, nullptr, nullptr, nullptr, &one, &info);
  EXPECT_EQ(info, -6);
  dod_lapack_zpttrs("N", &five, &one, nullptr, nullptr, nullptr, &one, &info);
  EXPECT_EQ(info, -1);
  dod_lapack_ddttrsb("N", &none, &one, nullptr, nullptr, nullptr, nullptr, &none, &info);
  EXPECT_EQ(info, 0);
  dod_lapack_ddttrsb("N", &none, &one, nullptr, nullptr, nullptr, nullptr, &minus, &info);
  EXPECT_EQ(info, -8);
}

// The callback sees every panel, and its wish to stop ends the factorization.
std::vector<int64_t> progress_steps;
// The step from which progress asks to stop. It is global, like the list of steps, because the
// callback has no argument to carry such state.
int64_t stop_at;
int32_t progress(const int64_t*, const int64_t* step, const char* stage, int32_t length) {
  // The length comes separately, so the text is not taken to end with a zero.
  EXPECT_EQ(std::string(stage, length), "DGBTRF");
  EXPECT_FALSE(omp_in_parallel());  // it may want a team of its own
  progress_steps.push_back(*step);
  return *step >= stop_at;
}

TEST(BandProgressTest, ReportsAndStops) {
  dod_serv_set_progress(progress);
  for (auto [threads, kl] : {std::pair<int, int64_t>{4, 5}, {4, 100}, {1, 100}}) {
    dod_serv_set_num_threads(threads);
    const int64_t n = 300, ku = kl, ldab = 3 * kl + 1;
    Band<double> a(n, n, kl, ku);
    std::vector<int64_t> pivots(n);
    int64_t info;
    // With n + 1 the limit is never reached and the run completes; with 1 the very first report
    // ends it.
    for (int64_t stop : {n + 1, int64_t{1}}) {
      // The matrix is stored afresh, because the run before has overwritten it.
      auto ab = a.stored(ldab);
      progress_steps.clear();
      stop_at = stop;
      dod_lapack_dgbtrf(&n, &n, &kl, &ku, ab.data(), &ldab, pivots.data(), &info);
      EXPECT_EQ(info, stop > n ? 0 : -1002);
      ASSERT_FALSE(progress_steps.empty());
      if (stop > n) {
        EXPECT_EQ(progress_steps.back(), n);
        // Only the wide band must report more than once; for kl = 5 the number of reports is left
        // open.
        if (kl == 100) EXPECT_GT(progress_steps.size(), 1u) << "on " << threads;
      } else {
        EXPECT_EQ(progress_steps.size(), 1u);
      }
    }
  }
  // The callback is process-wide, so it is taken out before other tests factor anything.
  dod_serv_set_progress(nullptr);
}

}  // namespace
