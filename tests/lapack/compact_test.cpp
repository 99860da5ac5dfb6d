// Factorizations of many small matrices in compact arrays: the factors of each multiply back to its
// matrix, on every processor and any team, and the first matrix that fails is reported.
#include "core/lapack/compact.hpp"

#include <dlfcn.h>
#include <dod/lapack.h>
#include <gtest/gtest.h>

#include "tests/kit/compact.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

using Factors = dod::CompactFactors<double>;
// ThreadsShareTheBlocks passes the same name, "factor_compact", to is_shared, so the two strings
// must change together. The parameter list has to match the kernel's own, because the counted call
// is passed on with these arguments.
DOD_COUNT_KERNEL(dod_lapack_xdfactor_compact, "factor_compact",
                 (const Factors* all, int64_t first, int64_t count, dod::CompactFailure* failure),
                 (all, first, count, failure))

namespace {

using namespace test;

template <class T>
struct Routines {
  static constexpr auto* getrfnp = DOD_ROUTINE(T, dod_lapack_, getrfnp_compact);
  static constexpr auto* getrinp = DOD_ROUTINE(T, dod_lapack_, getrinp_compact);
  static constexpr auto* potrf = DOD_ROUTINE(T, dod_lapack_, potrf_compact);
  static constexpr auto* geqrf = DOD_ROUTINE(T, dod_lapack_, geqrf_compact);
};

constexpr int32_t kUpper = 121, kLower = 122;
// Matrix i of an array equals matrix i % 5, so matrix 7 is a second copy of matrix 2. Both
// largest_error and the tests that change matrices[1] or matrices[2] count on this.
constexpr int64_t kDistinct = 5;

// What stands in the triangle that a routine neither reads nor writes.
template <class T>
constexpr T kForeign = T(-777);

template <class T>
class CompactFactorsTest : public ThreadedTest {
 protected:
  // Every format on every processor, and counts that fill a block, several or none; the last one is
  // enough for a team.
  template <class Check>
  void everywhere(Check check) {
    // Nothing in this loop sets the processor or the thread count back. The small counts of the
    // second and third formats therefore run with the last pretended path and eight threads.
    for (int32_t format : {181, 182, 183}) {
      for (int32_t layout : {kByColumns, kByRows}) {
        for (int64_t count : {0, 1, 21}) check(layout, format, count);
      }
      for (int32_t path : {dod::kBaseline, dod::kAvx2}) {
        pretend(path);
        check(kByRows, format, 9);
      }
      pretend(dod::kAvx512);
      for (int threads : {1, 3, 8}) {
        dod_serv_set_num_threads(threads);
        // 601 is 75 times eight and one more, so with eight lanes to a block the last block holds
        // a single matrix.
        check(kByColumns, format, 601);
      }
#pragma omp parallel num_threads(2)
#pragma omp single
      // One thread of a team of two makes this call, so the routine has to give the same results
      // when it is already inside a parallel region.
      check(kByColumns, format, 601);
    }
  }
};
TYPED_TEST_SUITE(CompactFactorsTest, Precisions);

// The largest error(i) of the results. A matrix that was given again must have the same one.
template <class T, class Error>
double largest_error(const CompactArray<T>& results, Error error) {
  double largest = 0;
  for (int64_t i = 0; i < results.shape.count; ++i) {
    // Only the first five matrices go through error(i), which may be costly. Each later one is
    // compared with the early matrix it repeats, 600 with 0 for example, which also shows a result
    // that depends on the lane or the thread. Without any matrices the answer is 0.
    const double own =
        i < kDistinct ? error(i) : max_difference(results.matrix(i), results.matrix(i % kDistinct));
    largest = std::max(largest, own);
  }
  return largest;
}

struct Size {
  int64_t m, n;
  int exponent = 0;  // of a factor for all elements
};

// Matrices with large diagonals, which need no pivots.
template <class T>
Matrices<T> dominant(int64_t m, int64_t n) {
  auto all = random_matrices<T>(kDistinct, m * n, 1);
  for (auto& matrix : all) {
    // The matrices are stored by columns with m rows, so i + i * m is the diagonal, which ends at
    // the shorter side. The LU and Cholesky tests widen their bounds by the same n + 2, since
    // errors grow with the elements.
    for (int64_t i = 0; i < std::min(m, n); ++i) matrix[i + i * m] += T(Real<T>(n + 2));
  }
  return all;
}

// The product of the triangles that a matrix of factors holds, the lower one with ones.
template <class T>
Vector<T> multiply_back(int64_t m, int64_t n, const Vector<T>& factors) {
  // The lower factor is m x k and the upper one k x n: a 9 x 6 matrix gives 9 x 6 and 6 x 6, a 3 x
  // 7 one gives 3 x 3 and 3 x 7. The tests i < k and j < k below keep the longer side from being
  // written outside the smaller factor.
  const int64_t k = std::min(m, n);
  Vector<T> lower(m * k), upper(k * n), product(m * n);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      const T x = factors[i + j * m];
      if (i <= j && i < k) upper[i + j * k] = x;
      if (i >= j && j < k) lower[i + j * m] = i == j ? T(1) : x;
    }
  }
  plain_gemm('N', 'N', m, n, k, T(1), lower, m, upper, k, T(0), product, m);
  return product;
}

TYPED_TEST(CompactFactorsTest, LuMultipliesBack) {
  using T = TypeParam;
  // Square, tall and wide shapes take different ways through the factorization. The one without
  // rows has nothing to factor and must still set info to 0.
  for (const Size& size : {Size{4, 4}, {11, 11}, {9, 6}, {3, 7}, {0, 3}}) {
    const int64_t m = size.m, n = size.n;
    const auto matrices = dominant<T>(m, n);
    this->everywhere([&](int32_t layout, int32_t format, int64_t count) {
      CompactArray<T> a({layout, format, m, n, count, 1}, matrices);
      // No test expects -77, so a routine that returns without writing info is noticed.
      int64_t info = -77;
      Routines<T>::getrfnp(layout, m, n, a.data.data(), a.shape.ld(), &info, format, count);
      EXPECT_EQ(info, 0) << a.shape.name();
      const double error = largest_error(a, [&](int64_t i) {
        return max_difference(multiply_back(m, n, a.matrix(i)), matrices[i]);
      });
      EXPECT_LE(error, tolerance<T>(n) * double(n + 2)) << a.shape.name();
    });
  }
}

TYPED_TEST(CompactFactorsTest, PivotsNeedNoReciprocals) {
  using T = TypeParam;
  // The reciprocal of this number overflows to infinity, while three * tiny / tiny is exactly 3. A
  // factorization that multiplied by 1 / pivot would fail here.
  const T tiny = 100 * std::numeric_limits<Real<T>>::denorm_min(), three(3);
  // By columns this is the matrix with rows 2 0 and 6 5. Its multiplier is 6 / 2 = 3, and the
  // second pivot stays 5 - 3 * 0 = 5, so only element 1 differs between a matrix and its factors.
  Matrices<T> matrices(kDistinct, {T(2), T(6), T(0), T(5)}), expected = matrices;
  for (auto& factors : expected) factors[1] = three;
  matrices[1] = {tiny, three * tiny, T(0), tiny};
  expected[1] = {tiny, three, T(0), tiny};
  this->everywhere([&](int32_t layout, int32_t format, int64_t count) {
    CompactArray<T> a({layout, format, 2, 2, count}, matrices);
    int64_t info = -77;
    Routines<T>::getrfnp(layout, 2, 2, a.data.data(), 2, &info, format, count);
    EXPECT_EQ(info, 0);
    EXPECT_LE(a.distance(expected), tolerance<T>()) << a.shape.name();
  });
}

TYPED_TEST(CompactFactorsTest, InversesTimesMatricesAreOne) {
  using T = TypeParam;
  for (int64_t n : {1, 4, 7}) {
    const auto matrices = dominant<T>(n, n);
    Vector<T> one(n * n);
    for (int64_t i = 0; i < n; ++i) one[i * (n + 1)] = T(1);
    this->everywhere([&](int32_t layout, int32_t format, int64_t count) {
      // The last number is what the leading dimension has beyond n, so the calls below must pass n
      // + 1.
      CompactArray<T> a({layout, format, n, n, count, 1}, matrices);
      int64_t info = -77;
      Routines<T>::getrfnp(layout, n, n, a.data.data(), n + 1, &info, format, count);
      // A work array that is as long as the answer, and nothing behind it changes.
      T work[2] = {T(-77), T(-77)};
      // With a length of -1 the call only asks for the size of the work array. It must leave the
      // factors alone, as the next call inverts them in place.
      Routines<T>::getrinp(layout, n, a.data.data(), n + 1, work, -1, &info, format, count);
      EXPECT_EQ(work[0], T(1));
      Routines<T>::getrinp(layout, n, a.data.data(), n + 1, work, 1, &info, format, count);
      EXPECT_EQ(info, 0) << a.shape.name();
      EXPECT_EQ(work[1], T(-77));
      const double error = largest_error(a, [&](int64_t i) {
        Vector<T> product(n * n);
        plain_gemm('N', 'N', n, n, n, T(1), matrices[i], n, a.matrix(i), n, T(0), product, n);
        return max_difference(product, one);
      });
      EXPECT_LE(error, 4 * tolerance<T>(n)) << a.shape.name();
    });
  }
}

TYPED_TEST(CompactFactorsTest, CholeskyMultipliesBack) {
  using T = TypeParam;
  for (int64_t n : {1, 4, 11}) {
    for (int32_t uplo : {kUpper, kLower}) {
      const auto roots = dominant<T>(n, n);
      Matrices<T> whole, given;
      for (const auto& root : roots) {
        Vector<T> matrix(n * n);
        // The product of a matrix's conjugate transpose with itself is Hermitian and positive
        // definite, as potrf needs. Dividing by n + 2 brings the diagonal, roughly the square of n
        // + 2, back to about that size.
        plain_gemm('C', 'N', n, n, n, T(1) / T(Real<T>(n + 2)), root, n, root, n, T(0), matrix, n);
        whole.push_back(matrix);
        for (int64_t e = 0; e < n * n; ++e) {
          // e % n is the row and e / n the column. For the upper triangle with n = 4, element 1 is
          // in row 1 and column 0, below the diagonal, and becomes foreign. The complete matrix
          // was saved in `whole` before this.
          if (uplo == kUpper ? e % n > e / n : e % n < e / n) matrix[e] = kForeign<T>;
        }
        given.push_back(matrix);
      }
      this->everywhere([&](int32_t layout, int32_t format, int64_t count) {
        CompactArray<T> a({layout, format, n, n, count, 2}, given);
        int64_t info = -77;
        Routines<T>::potrf(layout, uplo, n, a.data.data(), n + 2, &info, format, count);
        EXPECT_EQ(info, 0) << a.shape.name();
        int64_t touched = 0;
        const double error = largest_error(a, [&](int64_t i) {
          auto factor = a.matrix(i), product = factor;
          for (int64_t e = 0; e < n * n; ++e) {
            // The foreign elements are in the same places in all the matrices, so the first one
            // serves as the mask. They are counted if changed and only then cleared, because the
            // product below takes the factor as a full square.
            if (given[0][e] != kForeign<T>) continue;
            touched += factor[e] != kForeign<T>;
            factor[e] = T{};
          }
          const bool upper = uplo == kUpper;
          plain_gemm(upper ? 'C' : 'N', upper ? 'N' : 'C', n, n, n, T(1), factor, n, factor, n,
                     T(0), product, n);
          return max_difference(product, whole[i]);
        });
        EXPECT_LE(error, tolerance<T>(n) * double(n + 2)) << a.shape.name() << " " << uplo;
        // The count is filled while largest_error runs, so this check has to come after it.
        EXPECT_EQ(touched, 0) << "the other triangle," << a.shape.name();
      });
    }
  }
}

// Applies the reflectors that a QR factorization stored to the matrix, which must become R.
// Infinite when one of them is no reflector.
template <class T>
double reflected_error(int64_t m, int64_t n, const Vector<T>& matrix, const Vector<T>& factors,
                       const Vector<T>& tau) {
  std::vector<Wide<T>> a(matrix.begin(), matrix.end());
  const auto conjugate = [](Wide<T> x) { return conj_if(true, x); };
  double error = 0;
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    std::vector<Wide<T>> v(m);
    Wide<T> length = 1;
    // The leading one of a reflector is not stored, since its place holds an element of R. The
    // elements above it are zero.
    v[k] = 1;
    for (int64_t i = k + 1; i < m; ++i) {
      v[i] = factors[i + k * m];
      length += conjugate(v[i]) * v[i];
    }
    const Wide<T> t = tau[k], twice = t + conjugate(t);
    // I - t v v^H is unitary exactly when 2 Re(t) equals |t|^2 times the squared length of v. With
    // v = (1, 1) and t = 1 both sides are 2, and t = 0, the identity, passes too. The negated
    // comparison also turns away NaN.
    if (!(std::abs(twice - t * conjugate(t) * length) <= 4 * tolerance<T>(m))) return INFINITY;
    // Columns before k are already reduced and v is zero in the rows above k, so only the
    // remaining corner changes. The conjugate of t applies H^H, which takes the matrix towards R.
    for (int64_t j = k; j < n; ++j) {
      Wide<T> sum = 0;
      for (int64_t i = k; i < m; ++i) sum += conjugate(v[i]) * a[i + j * m];
      for (int64_t i = k; i < m; ++i) a[i + j * m] -= conjugate(t) * sum * v[i];
    }
  }
  for (int64_t e = 0; e < m * n; ++e) {
    const Wide<T> r = e % m <= e / m ? Wide<T>(factors[e]) : Wide<T>(0);
    error = std::max(error, double(std::abs(a[e] - r)));
  }
  return error;
}

TYPED_TEST(CompactFactorsTest, ReflectorsMakeR) {
  using T = TypeParam;
  // The squares of the last ones would overflow or vanish.
  const int huge = std::numeric_limits<Real<T>>::max_exponent - 8;
  for (const Size& size : {Size{4, 4}, {9, 6}, {3, 8}, {1, 1}, {5, 5, huge}, {5, 5, -huge}}) {
    const int64_t m = size.m, n = size.n;
    const int exponent = size.exponent;
    const Real<T> scale = std::ldexp(Real<T>(1), exponent);
    auto matrices = random_matrices<T>(kDistinct, m * n, 1);
    // One has nothing below its corner, another is zero.
    for (int64_t i = 1; i < m; ++i) matrices[1][i] = T{};
    matrices[2].assign(m * n, T{});
    // The copy is taken after the special matrices are made, and `matrices` stays unscaled.
    // Scaling a matrix scales R but neither the reflectors nor tau, so the check divides only R by
    // the scale and compares at ordinary size.
    auto scaled = matrices;
    for (auto& matrix : scaled) {
      for (T& x : matrix) x *= scale;
    }
    this->everywhere([&](int32_t layout, int32_t format, int64_t count) {
      const int64_t k = std::min(m, n);
      CompactArray<T> a({layout, format, m, n, count, 1}, scaled);
      // The factors tau are k x 1 and stored by columns whichever layout the matrices have.
      CompactArray<T> tau({kByColumns, format, k, 1, count}, Matrices<T>(1, Vector<T>(k)));
      int64_t info = -77;
      T work[1];
      Routines<T>::geqrf(layout, m, n, a.data.data(), a.shape.ld(), tau.data.data(), work, 1, &info,
                         format, count);
      EXPECT_EQ(info, 0) << a.shape.name();
      const double error = largest_error(a, [&](int64_t i) {
        auto factors = a.matrix(i);
        for (int64_t e = 0; e < m * n; ++e) {
          if (e % m <= e / m) factors[e] /= scale;
        }
        return reflected_error(m, n, matrices[i], factors, tau.matrix(i));
      });
      // The error of the first five is given as 0 here because reflected_error has judged them.
      // What remains is that repeated matrices have exactly the same tau.
      EXPECT_EQ(largest_error(tau, [](int64_t) { return 0; }), 0) << a.shape.name();
      EXPECT_LE(error, 2 * tolerance<T>(m)) << a.shape.name() << " scale " << exponent;
    });
  }
}

// Of several matrices that fail the first counts, on any team, and the others have their factors.
TYPED_TEST(CompactFactorsTest, FirstFailureIsReported) {
  using T = TypeParam;
  const int64_t n = 6, count = 1000;
  Vector<T> diagonal(n * n);
  for (int64_t i = 0; i < n; ++i) diagonal[i * (n + 1)] = T(4);
  Matrices<T> matrices(count, diagonal);
  matrices[993][0] = T{};
  matrices[501][0] = T{};
  // Matrix 500 fails at its fourth and fifth pivots, while 501 and 993 fail at their first. The
  // answer must be 4, from the lowest matrix and its first zero pivot; a thread that reported 501
  // or 993 would give 1.
  matrices[500][3 * (n + 1)] = matrices[500][4 * (n + 1)] = T{};
  for (int threads : {1, 8}) {
    dod_serv_set_num_threads(threads);
    for (int32_t format : {181, 182, 183}) {
      int64_t info = -77;
      const CompactArray<T> given({kByColumns, format, n, n, count}, matrices);
      auto lu = given, cholesky = given;
      Routines<T>::getrfnp(102, n, n, lu.data.data(), n, &info, format, count);
      EXPECT_EQ(info, 4);
      // A diagonal matrix is its own LU factorization, so nothing may change, not even in the
      // matrices with zero pivots.
      EXPECT_EQ(lu.distance(matrices), 0);
      T work;
      Routines<T>::getrinp(102, n, lu.data.data(), n, &work, 1, &info, format, count);
      EXPECT_EQ(info, 4);
      // The matrices beside the failing ones must be finished: 1 / 4 in the inverse here, and the
      // root of 4 in the Cholesky factors below.
      EXPECT_EQ(lu.matrix(499)[0], T(Real<T>(0.25)));
      Routines<T>::potrf(102, kLower, n, cholesky.data.data(), n, &info, format, count);
      EXPECT_EQ(info, 4);
      EXPECT_EQ(cholesky.matrix(499)[0], T(2));
      EXPECT_EQ(cholesky.matrix(502)[0], T(2));
    }
  }
}

// It is no zero pivot either, and the other matrices know nothing of it.
TYPED_TEST(CompactFactorsTest, NanStaysInItsMatrix) {
  using T = TypeParam;
  const int64_t n = 3, count = 8;
  const T nan = std::numeric_limits<Real<T>>::quiet_NaN();
  Matrices<T> matrices(count, {T(4), T(1), T(0), T(1), T(4), T(1), T(0), T(1), T(4)});
  const auto check = [&](int64_t element, auto factor) {
    auto given = matrices;
    given[5][element] = nan;
    CompactArray<T> a({kByColumns, 182, n, n, count}, given);
    int64_t info = -77;
    factor(a.data.data(), &info);
    EXPECT_EQ(info, 0);
    for (int64_t i = 0; i < count; ++i) {
      // The last element depends on the whole first column. A NaN in element 2, for instance,
      // reaches it through the product with the zero in the first row, as NaN times zero is NaN.
      const T last = a.matrix(i)[n * n - 1];
      // Only NaN differs from itself, so this demands a NaN in matrix 5 and in no other.
      EXPECT_EQ(last == last, i != 5) << "matrix " << i << " element " << element;
    }
  };
  for (int64_t element : {0, 1, 2}) {
    check(element,
          [&](T* a, int64_t* info) { Routines<T>::getrfnp(102, n, n, a, n, info, 182, count); });
    check(element, [&](T* a, int64_t* info) {
      Vector<T> tau(n * count);
      Routines<T>::geqrf(102, n, n, a, n, tau.data(), nullptr, 0, info, 182, count);
    });
  }
}

// The lanes after the last matrix are nobody's.
TEST(CompactInfoTest, LanesAfterTheLastMatrixDoNotCount) {
  std::vector<double> a(8 * 4);  // one block, whose eight matrices are zero but for two
  // Element e of matrix i is at a[e * 8 + i]. Elements 0 and 3 are the diagonal, so the first two
  // matrices become the identity and the third, all zero, fails at pivot 1 once the count includes
  // it.
  for (int element : {0, 3}) a[element * 8] = a[element * 8 + 1] = 1;
  int64_t info = -77;
  dod_lapack_dgetrfnp_compact(102, 2, 2, a.data(), 2, &info, 183, 2);
  EXPECT_EQ(info, 0);
  dod_lapack_dgetrfnp_compact(102, 2, 2, a.data(), 2, &info, 183, 3);
  EXPECT_EQ(info, 1);
}

TEST(CompactInfoTest, InvalidArguments) {
  std::vector<double> a(64, 1), tau = a, work = a;
  const auto before = a;
  const auto lu = [&](int64_t m, int64_t n, int64_t ld, int32_t format, int64_t count) {
    int64_t info = -77;
    dod_lapack_dgetrfnp_compact(102, m, n, a.data(), ld, &info, format, count);
    return info;
  };
  // A negative info is the position of the bad argument: the layout is the first, m the second, n
  // the third, ld the fifth, the format the seventh and the count the eighth.
  EXPECT_EQ(lu(-1, 2, 2, 181, 2), -2);
  EXPECT_EQ(lu(2, -1, 2, 181, 2), -3);
  EXPECT_EQ(lu(2, 2, 1, 181, 2), -5);
  EXPECT_EQ(lu(2, 2, 2, 184, 2), -7);
  EXPECT_EQ(lu(2, 2, 2, 181, -1), -8);
  int64_t info[4];
  // The triangle is given as a number, and the letter is refused as argument 2. The other three
  // calls have a wrong format, whose position differs with each argument list.
  dod_lapack_dpotrf_compact(102, 'U', 2, a.data(), 2, &info[0], 181, 2);
  dod_lapack_dpotrf_compact(102, kUpper, 2, a.data(), 2, &info[1], 0, 2);
  dod_lapack_dgetrinp_compact(102, 2, a.data(), 2, work.data(), 64, &info[2], 0, 2);
  dod_lapack_dgeqrf_compact(102, 2, 2, a.data(), 2, tau.data(), work.data(), 64, &info[3], 0, 2);
  EXPECT_EQ(std::vector(info, info + 4), (std::vector<int64_t>{-2, -7, -8, -10}));
  EXPECT_EQ(a, before);
}

using CompactTeamTest = ThreadedTest;

TEST_F(CompactTeamTest, ThreadsShareTheBlocks) {
  CompactArray<double> a({kByColumns, 182, 8, 8, 3000}, dominant<double>(8, 8));
  EXPECT_TRUE(is_shared("factor_compact", [&] {
    int64_t info;
    dod_lapack_dgetrfnp_compact(102, 8, 8, a.data.data(), 8, &info, 182, 3000);
  }));
}

}  // namespace
