// Triangles in full, packed and band storage: what the routines return satisfies the equations,
// with and without threads and memory.
#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

template <class T>
struct Routines {
  // The name under which SharesTheWork asks is_shared about the triangular solves; the other
  // members are routines to call.
  static constexpr const char* triangular_kernel = DOD_KERNEL_NAME(T, trsm);
  static constexpr auto* invert = DOD_ROUTINE(T, dod_lapack_, trtri);
  static constexpr auto* pack = DOD_ROUTINE(T, dod_lapack_, tppack);
  static constexpr auto* unpack = DOD_ROUTINE(T, dod_lapack_, tpunpack);
  static constexpr auto* factor = DOD_ROUTINE(T, dod_lapack_, pptrf);
  static constexpr auto* solve = DOD_ROUTINE(T, dod_lapack_, pptrs);
  static constexpr auto* solve_packed = DOD_ROUTINE(T, dod_lapack_, tptrs);
  static constexpr auto* solve_band = DOD_ROUTINE(T, dod_lapack_, pbtrs);
  static constexpr auto* solve_band_triangle = DOD_ROUTINE(T, dod_lapack_, tbtrs);
};

// A well-conditioned triangle with kd diagonals beside the main one, in the caller's full storage;
// what does not belong to it is NaN.
template <class T>
struct Triangle {
  // The letters have to be capitals, since the comparisons below take any uplo other than U for a
  // lower triangle. A kd of n or more means the whole triangle.
  char uplo, diag;
  int64_t n, kd, lda = n + 2;
  Vector<T> a = random_vector<T>(lda * n + 1);

  Triangle(char uplo, char diag, int64_t n, int64_t kd) : uplo(uplo), diag(diag), n(n), kd(kd) {
    for (int64_t j = 0; j < n; ++j) {
      // Runs over the two spare rows as well, so a routine that reads outside its triangle, or
      // reads a unit diagonal, carries NaN into its result.
      for (int64_t i = 0; i < lda; ++i) {
        // Elements beside the diagonal shrink with their number: for kd = 2 they are divided by 3,
        // so the two in a column together stay below the largest random number, while the diagonal
        // is shifted by 2.
        const Real<T> spread = Real<T>(std::min(kd, n) + 1);
        at(i, j) = !stored(i, j) || (i == j && diag == 'U')
                       ? T(std::numeric_limits<Real<T>>::quiet_NaN())
                   : i == j ? T(2) + at(i, j)
                            : at(i, j) / spread;
      }
    }
  }

  T& at(int64_t i, int64_t j) { return a[i + j * lda]; }
  bool stored(int64_t i, int64_t j) const {
    // The distance from the diagonal towards the stored side. In a lower triangle with kd = 2, (5,
    // 3) is stored and (6, 3) is not; in an upper one (5, 3) has distance -2. The test i < n keeps
    // the spare rows out.
    const int64_t down = uplo == 'U' ? j - i : i - j;
    return i < n && down >= 0 && down <= kd;
  }
  // op of the matrix that is meant.
  Wide<T> element(char trans, int64_t i, int64_t j) const {
    // Indices are swapped before the lookup, so the places that hold NaN are found in the stored
    // orientation and answered with 0, or with 1 on a unit diagonal.
    if (trans != 'N') std::swap(i, j);
    if (!stored(i, j)) return {};
    return i == j && diag == 'U' ? Wide<T>(1) : conj_if(trans == 'C', widen(a[i + j * lda]));
  }
  // Columns of the triangle one after the other, n (n + 1) / 2 elements in total. Places outside a
  // narrow band are copied as NaN, so the solves use this only when kd reaches n.
  Vector<T> packed() const {
    Vector<T> ap;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        if (uplo == 'U' ? i <= j : i >= j) ap.push_back(a[i + j * lda]);
      }
    }
    return ap;
  }
  // A column of the triangle stays a column, moved so that the diagonal lies in row kd for an
  // upper triangle and in row 0 for a lower one. With kd = 2, the upper element (1, 3) goes to row
  // 1 - 3 + 2 = 0 of column 3. It needs ldab > kd; whatever is not filled stays NaN.
  Vector<T> band(int64_t ldab) const {
    Vector<T> ab(ldab * n, T(std::numeric_limits<Real<T>>::quiet_NaN()));
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        if (stored(i, j)) ab[i - j + (uplo == 'U' ? kd : 0) + j * ldab] = a[i + j * lda];
      }
    }
    return ab;
  }
};

// op(A) X for columns of n elements.
template <class T>
std::vector<Wide<T>> product(const Triangle<T>& a, char trans, const std::vector<Wide<T>>& x) {
  std::vector<Wide<T>> result(x.size());
  for (int64_t j = 0; j < a.n; ++j) {
    for (int64_t i = 0; i < a.n; ++i) {
      const Wide<T> e = a.element(trans, i, j);
      if (e == Wide<T>{}) continue;
      // x holds its columns back to back without padding, and c is where one of them begins.
      for (size_t c = 0; c < x.size(); c += a.n) {
        result[c + i] = multiply_add(result[c + i], e, x[c + j]);
      }
    }
  }
  return result;
}

// Solves for the right-hand sides that belong to a known x, in columns ldb apart, and returns the
// solution's largest error.
template <class T, class Solve>
double solution_error(const std::vector<Wide<T>>& x, const std::vector<Wide<T>>& b, int64_t n,
                      Solve solve) {
  // The number of sides follows from the length of x, which has to be a multiple of n.
  const int64_t nrhs = int64_t(x.size()) / n, ldb = n + 3;
  Vector<T> c(ldb * nrhs, T(7));
  // The three spare rows hold 7 in both arrays, so a solver that writes between the columns shows
  // up as an error.
  std::vector<Wide<T>> expected(c.begin(), c.end());
  for (int64_t j = 0; j < nrhs; ++j) {
    for (int64_t i = 0; i < n; ++i) {
      c[i + j * ldb] = T(b[i + j * n]);
      expected[i + j * ldb] = x[i + j * n];
    }
  }
  int64_t info = -77;
  solve(nrhs, c.data(), ldb, &info);
  EXPECT_EQ(info, 0);
  return max_difference(c, expected);
}

template <class T>
std::vector<Wide<T>> random_sides(int64_t n, int64_t nrhs) {
  const auto x = random_vector<T>(n * nrhs, 9);
  return {x.begin(), x.end()};
}

template <class T>
class TriangularTest : public ThreadedTest {
 protected:
  // Hides the function of the same name, hence the qualified call. Tests reach it through this->,
  // because their base class depends on the type.
  const double tolerance = 20 * test::tolerance<T>();

  // Runs check on several teams, without memory and inside a parallel region.
  template <class Check>
  void everywhere(Check check) {
    // The last round leaves eight threads set for the two runs below.
    for (int threads : {1, 3, 8}) {
      dod_serv_set_num_threads(threads);
      check();
    }
    {
      // From the first allocation on, each one fails until the scope ends, so the check has to
      // pass without any memory the routine asks for.
      FailingAllocation failing(1, true);
      check();
    }
#pragma omp parallel for num_threads(2)
    // Two threads run the same check at once, so it may only read what it captures and has to keep
    // its results in variables of its own.
    for (int i = 0; i < 2; ++i) check();
  }
};
TYPED_TEST_SUITE(TriangularTest, Precisions);

struct Shape {
  int64_t n, kd, nrhs;
};
// Shapes with kd >= n go through band and packed storage, the others through band storage only.
// The last one has more diagonals than the matrix has room for.
const Shape kShapes[] = {{1, 0, 1},   {33, 33, 5},   {150, 150, 40},
                         {150, 2, 9}, {150, 37, 40}, {40, 60, 7}};

TYPED_TEST(TriangularTest, SolvesWithPackedAndBandTriangles) {
  using T = TypeParam;
  for (const Shape& shape : kShapes) {
    const int64_t n = shape.n, kd = shape.kd, nrhs = shape.nrhs;
    const auto x = random_sides<T>(n, nrhs);
    // The letters are uplo, trans and diag. The lower-case set reaches the routines as it is, to
    // show that they accept it.
    for (const char* letters : {"UNN", "UTN", "UCU", "LNU", "LTU", "LCN", "lnn"}) {
      // Clearing bit 0x20 makes an ASCII letter a capital, which Triangle needs: l, 0x6c, becomes
      // L, 0x4c.
      const char uplo = letters[0] & ~0x20, trans = letters[1] & ~0x20, diag = letters[2] & ~0x20;
      const Triangle<T> a(uplo, diag, n, kd);
      const auto b = product(a, trans, x);
      const auto ap = a.packed();
      // One row more than the band needs, so a routine that takes kd + 1 for the leading dimension
      // reads the wrong elements.
      const int64_t ldab = kd + 2, order = n, width = kd;
      const auto ab = Triangle<T>(a).band(ldab);
      this->everywhere([&] {
        const auto by_band = [&](int64_t sides, T* c, int64_t ldb, int64_t* info) {
          Routines<T>::solve_band_triangle(letters, letters + 1, letters + 2, &order, &width,
                                           &sides, ab.data(), &ldab, c, &ldb, info);
        };
        EXPECT_LT(solution_error<T>(x, b, n, by_band), this->tolerance)
            << letters << n << "," << kd;
        // Packed storage of a narrow band would hold NaN at the places beyond it.
        if (kd < n) return;
        const auto by_packed = [&](int64_t sides, T* c, int64_t ldb, int64_t* info) {
          Routines<T>::solve_packed(letters, letters + 1, letters + 2, &order, &sides, ap.data(), c,
                                    &ldb, info);
        };
        EXPECT_LT(solution_error<T>(x, b, n, by_packed), this->tolerance) << letters << n;
      });
    }
  }
}

TYPED_TEST(TriangularTest, SolvesWithCholeskyFactors) {
  using T = TypeParam;
  for (const Shape& shape : kShapes) {
    const int64_t n = shape.n, kd = shape.kd, nrhs = shape.nrhs;
    const auto x = random_sides<T>(n, nrhs);
    for (const char uplo : {'U', 'L'}) {
      const Triangle<T> a(uplo, 'N', n, kd);
      // The matrix is U^H U or L L^H. The right-hand sides come from two triangular products, the
      // factor next to x first, so the matrix itself need not be formed.
      const auto b =
          uplo == 'U' ? product(a, 'C', product(a, 'N', x)) : product(a, 'N', product(a, 'C', x));
      const auto ap = a.packed();
      // Here the leading dimension is the smallest one that holds the band.
      const int64_t ldab = kd + 1, order = n, width = kd;
      const auto ab = Triangle<T>(a).band(ldab);
      this->everywhere([&] {
        const auto by_band = [&](int64_t sides, T* c, int64_t ldb, int64_t* info) {
          Routines<T>::solve_band(&uplo, &order, &width, &sides, ab.data(), &ldab, c, &ldb, info);
        };
        EXPECT_LT(solution_error<T>(x, b, n, by_band), this->tolerance) << uplo << n << "," << kd;
        if (kd < n) return;
        const auto by_packed = [&](int64_t sides, T* c, int64_t ldb, int64_t* info) {
          Routines<T>::solve(&uplo, &order, &sides, ap.data(), c, &ldb, info);
        };
        EXPECT_LT(solution_error<T>(x, b, n, by_packed), this->tolerance) << uplo << n;
      });
    }
  }
}

// A A^-1 x against x; everything but the triangle stays as it is.
TYPED_TEST(TriangularTest, Inverts) {
  using T = TypeParam;
  for (const int64_t n : {1, 65, 200, 700}) {
    const auto x = random_sides<T>(n, 1);
    for (const char* letters : {"UN", "UU", "LN", "LU"}) {
      // With kd = n the whole triangle is filled.
      const Triangle<T> a(letters[0], letters[1], n, n);
      for (int threads : {1, 3, 8}) {
        dod_serv_set_num_threads(threads);
        Triangle<T> inverse = a;
        int64_t info = -77;
        Routines<T>::invert(letters, letters + 1, &n, inverse.a.data(), &inverse.lda, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(max_difference(product(a, 'N', product(inverse, 'N', x)), x), this->tolerance)
            << letters << n << " on " << threads;
        for (int64_t j = 0; j < n; ++j) {
          for (int64_t i = 0; i < a.lda; ++i) {
            const T before = a.a[i + j * a.lda], after = inverse.a[i + j * a.lda];
            // Only NaN differs from itself. So places that held NaN, the spare rows, the other
            // triangle and a unit diagonal, have to hold it still, and no number may have turned
            // into one.
            ASSERT_EQ(before != before, after != after) << i << ", " << j;
          }
        }
      }
    }
  }
}

// L L^H of a known L gives L back. With a minor that fails, smaller ones are factored.
TYPED_TEST(TriangularTest, FactorsPackedMatrices) {
  using T = TypeParam;
  for (const int64_t n : {1, 20, 47, 48, 130, 300}) {
    for (const char uplo : {'U', 'L'}) {
      Triangle<T> l(uplo, 'N', n, n);
      // A Cholesky factor is unique only with a positive real diagonal; without this step the
      // routine could return a correct factor other than l.
      for (int64_t j = 0; j < n; ++j) l.at(j, j) = std::abs(l.at(j, j));
      Triangle<T> a = l;
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < n; ++i) {
          if (!a.stored(i, j)) continue;
          Wide<T> sum{};
          const char first = uplo == 'U' ? 'C' : 'N', second = uplo == 'U' ? 'N' : 'C';
          // Both triangular factors are zero beyond k = min(i, j), so the sum can end there. It
          // reads l and writes a, which is why the two are separate.
          for (int64_t k = 0; k <= std::min(i, j); ++k) {
            sum = multiply_add(sum, l.element(first, i, k), l.element(second, k, j));
          }
          a.at(i, j) = T(sum);
        }
      }
      const auto packed = a.packed(), factor = l.packed();
      this->everywhere([&] {
        auto ap = packed;
        int64_t info = -77;
        Routines<T>::factor(&uplo, &n, ap.data(), &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(max_difference(ap, factor), this->tolerance) << uplo << n;
      });
      // Counted from zero, while info counts from one: n = 20 gives 13 and info 14, and n = 1
      // gives 0 and info 1.
      const int64_t failing = n * 2 / 3;
      // With -1 on the diagonal, what remains after subtracting squares is negative. NaN fails no
      // test of the form x <= 0, so it has to be caught in another way.
      for (const Real<T> wrong : {Real<T>(-1), Real<T>(NAN)}) {
        a.at(failing, failing) = T(wrong);
        auto ap = a.packed();
        int64_t info = -77;
        Routines<T>::factor(&uplo, &n, ap.data(), &info);
        EXPECT_EQ(info, failing + 1) << uplo << n << ' ' << wrong;
        // The counter at follows the packed order. Only the leading block before the failing row
        // and column has to be factored; the rest is not looked at.
        for (int64_t j = 0, at = 0; j < n; ++j) {
          for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i, ++at) {
            if (std::max(i, j) < failing) ASSERT_LT(std::abs(ap[at] - factor[at]), this->tolerance);
          }
        }
      }
    }
  }
}

TYPED_TEST(TriangularTest, CopiesBlocksOfPackedTriangles) {
  using T = TypeParam;
  const int64_t n = 90;
  const struct {
    char uplo;
    // Rows and columns of the block's corner count from 1. The block at (3, 20) with 50 rows and
    // 25 columns spans rows 3 to 52 and columns 20 to 44, so it crosses the diagonal and only its
    // part in the triangle is copied. The last block has no rows and changes nothing.
    int64_t i, j, rows, cols;
  } blocks[] = {{'U', 1, 1, 90, 90},  {'L', 1, 1, 90, 90}, {'U', 3, 20, 50, 25},
                {'L', 30, 5, 61, 40}, {'u', 90, 90, 1, 1}, {'L', 7, 7, 0, 9}};
  for (const auto& [uplo, i, j, rows, cols] : blocks) {
    for (const char trans : {'N', 'T', 'C'}) {
      // A transposed block has cols rows in full storage.
      const int64_t lda = (trans == 'N' ? rows : cols) + 2;
      const auto a = random_vector<T>(lda * std::max(rows, cols), 3);
      const auto ap = random_vector<T>(n * (n + 1) / 2, 4);
      auto packed = ap, expected_packed = ap;
      auto full = a, expected_full = a;
      int64_t place = 0;
      // Walks through the whole packed triangle, with place as the position and p and q as row and
      // column from 1, so elements outside the block keep their old values in both expectations.
      for (int64_t q = 1; q <= n; ++q) {
        for (int64_t p = (uplo & ~0x20) == 'U' ? 1 : q; p <= ((uplo & ~0x20) == 'U' ? q : n);
             ++p, ++place) {
          if (p < i || p >= i + rows || q < j || q >= j + cols) continue;
          // In the block at (3, 20), the element (5, 21) lies at 2 + lda, or at 1 + 2 lda when
          // transposed.
          const int64_t at = trans == 'N' ? p - i + (q - j) * lda : q - j + (p - i) * lda;
          expected_packed[place] = conj_if(trans == 'C', a[at]);
          expected_full[at] = conj_if(trans == 'C', ap[place]);
        }
      }
      int64_t info = -77;
      Routines<T>::pack(&uplo, &trans, &n, packed.data(), &i, &j, &rows, &cols, a.data(), &lda,
                        &info);
      EXPECT_EQ(info, 0);
      // Copying does not round, so the arrays have to be equal and not just close.
      EXPECT_EQ(packed, expected_packed) << uplo << trans << rows;
      Routines<T>::unpack(&uplo, &trans, &n, ap.data(), &i, &j, &rows, &cols, full.data(), &lda,
                          &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(full, expected_full) << uplo << trans << rows;
    }
  }
}

// Without right-hand sides, too.
TYPED_TEST(TriangularTest, ReportsAZeroOnTheDiagonalAndChangesNothing) {
  using T = TypeParam;
  const int64_t n = 100, ldab = n + 1;
  for (const char uplo : {'U', 'L'}) {
    Triangle<T> a(uplo, 'N', n, n);
    // Of the two zeros the first has to be reported, counted from one: 71.
    a.at(70, 70) = a.at(90, 90) = T{};
    for (const int64_t nrhs : {0, 1, 12}) {
      const auto b = random_vector<T>(n * 12);
      auto c = b;
      int64_t info = 0;
      // The packed copy is a temporary that lives until the call has returned. The same goes for
      // the band below.
      Routines<T>::solve_packed(&uplo, "N", "N", &n, &nrhs, a.packed().data(), c.data(), &n, &info);
      EXPECT_EQ(info, 71);
      info = 0;
      Routines<T>::solve_band_triangle(&uplo, "N", "N", &n, &n, &nrhs, a.band(ldab).data(), &ldab,
                                       c.data(), &n, &info);
      EXPECT_EQ(info, 71);
      EXPECT_EQ(c, b);
    }
    auto inverse = a;
    int64_t info = 0;
    Routines<T>::invert(&uplo, "N", &n, inverse.a.data(), &a.lda, &info);
    EXPECT_EQ(info, 71);
    EXPECT_EQ(max_difference(inverse.a, a.a), 0);
  }
}

TYPED_TEST(TriangularTest, SharesTheWork) {
  using T = TypeParam;
  const int64_t n = 600, kd = 20, nrhs = 64, ldab = kd + 1;
  Triangle<T> a('L', 'N', n, n);
  const auto ap = a.packed(), ab = Triangle<T>('L', 'N', n, kd).band(ldab);
  auto b = random_vector<T>(n * nrhs);
  int64_t info;
  const std::string solve = Routines<T>::triangular_kernel;
  EXPECT_TRUE(is_shared(solve, [&] {
    // The inversion works on a copy, because a second run on its own result would be another
    // problem. The solves below overwrite b, whose values do not matter here.
    auto inverse = a;
    Routines<T>::invert("L", "N", &n, inverse.a.data(), &a.lda, &info);
  }));
  EXPECT_TRUE(is_shared(solve, [&] {
    Routines<T>::solve_packed("L", "N", "N", &n, &nrhs, ap.data(), b.data(), &n, &info);
  }));
  EXPECT_TRUE(is_shared(solve, [&] {
    Routines<T>::solve_band("L", &n, &kd, &nrhs, ab.data(), &ldab, b.data(), &n, &info);
  }));
}

TEST(TriangularArgumentsTest, AreChecked) {
  const int64_t minus = -1, none = 0, one = 1, four = 4, five = 5;
  int64_t info;
  double a[25] = {};
  // Reads info by reference, so each line calls the routine first and checks afterwards; the comma
  // operator keeps that order.
  const auto expect = [&](int64_t expected) { EXPECT_EQ(info, expected); };
  // A negative info is the position of the wrong argument. Even for order 0 a leading dimension
  // has to be at least 1, as the next line shows.
  dod_lapack_dtrtri("U", "N", &five, a, &four, &info), expect(-5);
  dod_lapack_dtrtri("U", "N", &none, a, &none, &info), expect(-5);
  // A 5 x 4 block needs a leading dimension of 4 when transposed but 5 when not, so the same
  // numbers pass here and fail in the next line.
  dod_lapack_dtppack("U", "T", &five, a, &one, &one, &five, &four, a, &four, &info), expect(0);
  dod_lapack_dtppack("U", "N", &five, a, &one, &one, &five, &four, a, &four, &info), expect(-10);
  // Row 4, column 5 lies above the diagonal of a lower triangle, and the column, argument 6, is
  // blamed.
  dod_lapack_dtpunpack("L", "N", &five, a, &four, &five, &one, &one, a, &one, &info), expect(-6);
  dod_lapack_dtpunpack("L", "N", &none, a, &one, &one, &none, &none, a, &one, &info), expect(-5);
  dod_lapack_dpptrf("X", &none, a, &info), expect(-1);
  dod_lapack_dpptrs("U", &five, &minus, a, a, &five, &info), expect(-3);
  dod_lapack_dtptrs("U", "N", "N", &none, &one, a, a, &none, &info), expect(-8);
  // One diagonal beside the main one takes two rows of band storage, so a leading dimension of 1
  // is too small, here and in the next line.
  dod_lapack_dpbtrs("U", &five, &one, &one, a, &one, a, &five, &info), expect(-6);
  dod_lapack_dtbtrs("U", "N", "N", &five, &one, &one, a, &one, a, &five, &info), expect(-8);
}

int32_t stop(const int64_t*, const int64_t*, const char* stage, int32_t length) {
  EXPECT_EQ(std::string(stage, length), "DPPTRF");
  // Asks to stop at the first report, which the factorization answers with info -1002.
  return 1;
}

TEST(PackedProgressTest, Stops) {
  const int64_t n = 200;
  int64_t info = 0;
  auto ap = Triangle<double>('L', 'N', n, n).packed();
  dod_serv_set_progress(stop);
  dod_lapack_dpptrf("L", &n, ap.data(), &info);
  // Taken back before the check, so that later tests run without the callback.
  dod_serv_set_progress(nullptr);
  EXPECT_EQ(info, -1002);
}

// ---- Shifted triangles

template <class T>
class ShiftedTest : public ThreadedTest {};
TYPED_TEST_SUITE(ShiftedTest, ComplexPrecisions);

template <class T>
struct Shifted;
// Gives each complex type its own routine, so the test can name it by type alone.
#define SHIFTED(p, T, R)                                        \
  template <>                                                   \
  struct Shifted<T> {                                           \
    static constexpr auto* solve = dod_lapack_##p##latrsm_uxny; \
  };
DOD_FOR_EACH_COMPLEX_AND_REAL(SHIFTED)

// tscal (A - w I) x against scale b, relative to x: for moderate numbers, for right-hand sides near
// overflow, for a diagonal so small that solutions would overflow, and for a singular one.
TYPED_TEST(ShiftedTest, SolvesWithoutOverflow) {
  using T = TypeParam;
  using R = Real<T>;
  const R big = std::numeric_limits<R>::max() / 4, tiny = std::numeric_limits<R>::min() * 16;
  const int64_t n = 60, ldx = n + 2;
  const struct {
    R tscal, sides, diagonal;
    // False where the scale is known in advance and compared exactly; true where the routine may
    // have to choose a smaller one.
    bool scaled;
  } cases[] = {{1, 1, 2, false},
               {R(0.5), 1, 2, false},
               {1, big, 2, true},
               {1, 1, tiny, true},
               {1, 1, 0, true}};
  for (const auto& [tscal, sides, diagonal, scaled] : cases) {
    for (const char trans : {'n', 'C'}) {
      for (const int64_t nrhs : {int64_t{7}, n, n + 2}) {
        Triangle<T> a('U', 'N', n, n);
        auto w = random_vector<T>(nrhs, 5);
        // A single element in the middle of the diagonal decides how hard the case is; the others
        // are 3.
        for (int64_t i = 0; i < n; ++i) a.at(i, i) = i == n / 2 ? T(diagonal) : T(3);
        // A shift would move the tiny or zero element away from the value under test.
        if (diagonal != R(2)) std::fill(w.begin(), w.end(), T{});
        // A scale of -1 shows where the routine has not written one.
        std::vector<R> cnorm(n, R(2)), scale(nrhs, R(-1));
        auto x = random_vector<T>(ldx * nrhs, 6);
        for (T& value : x) value *= sides;
        // The solutions overwrite x, so the right-hand sides are kept for the residual.
        const auto b = x;
        const R smin = 0;
        Shifted<T>::solve(&trans, &n, &nrhs, a.a.data(), &a.lda, x.data(), &ldx, scale.data(),
                          cnorm.data(), w.data(), &smin, &tscal);
        for (int64_t k = 0; k < nrhs; ++k) {
          const bool plain = trans == 'n';
          // Each column has a triangle of its own. For n = 60 and 7 sides, the plain case uses
          // leading triangles of order 54 to 60, the adjoint one trailing triangles from row k on,
          // of order 60 down to 54. With 62 sides some orders are zero or negative: nothing is
          // solved, but the scale is still set.
          const int64_t order = plain ? n - nrhs + k + 1 : n - k, corner = plain ? 0 : k;
          if (order <= 0) {
            EXPECT_EQ(scale[k], plain ? R(1) : 1 / tscal);
            continue;
          }
          if (!scaled) EXPECT_EQ(scale[k], plain ? R(1) : 1 / tscal);
          double error = 0, largest = 0;
          for (int64_t i = corner; i < corner + order; ++i) {
            // In the adjoint case tscal stands on both sides of the equation. With tscal = 0.5 the
            // expected scale is 2, so the right-hand side counts once.
            const R factor = plain ? scale[k] : scale[k] * tscal;
            Wide<T> sum = -Wide<T>(factor) * widen(b[i + k * ldx]);
            for (int64_t j = corner; j < corner + order; ++j) {
              Wide<T> e = a.element(plain ? 'N' : 'C', i, j);
              // The shift belongs to the diagonal and is conjugated together with the matrix.
              if (i == j) e -= conj_if(!plain, widen(w[k]));
              sum = multiply_add(sum, Wide<T>(tscal) * e, widen(x[j + k * ldx]));
            }
            largest = std::max<double>(largest, std::abs(x[i + k * ldx]));
            error = std::max<double>(error, std::abs(sum));
          }
          // A solution of zeros with a scale of zero would satisfy the equation too, so x has to
          // be nonzero. For a singular triangle, a scale of zero with a nonzero x that the
          // triangle maps to zero is accepted.
          ASSERT_TRUE(std::isfinite(largest) && largest > 0);
          ASSERT_LT(error / largest, 100 * tolerance<T>()) << trans << diagonal << " " << k;
        }
      }
    }
  }
}

}  // namespace
