// Pairs of matrices, reduced to Hessenberg and triangular form and on to triangles, multiply back
// to what they were.
#include <dod/core/serv.h>
#include <dod/lapack.h>

#include <string>

#include "core/blas/operations.hpp"
#include "tests/kit/data.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/reports.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Matrix;
using dod::OneThread;

template <class T>
struct Routines;
template <>
struct Routines<std::complex<float>> {
  static constexpr auto* gghrd = dod_lapack_cgghrd;
  static constexpr auto* hgeqz = dod_lapack_chgeqz;
};
template <>
struct Routines<std::complex<double>> {
  static constexpr auto* gghrd = dod_lapack_zgghrd;
  static constexpr auto* hgeqz = dod_lapack_zhgeqz;
};

template <class T>
struct Square {
  // Columns are ld apart, so a routine that takes n for the stride goes astray: for n = 2 element
  // (1, 1) is at 1 + 1 * 5 = 6. a is sized from ld and ld from n, so the three have to stay
  // declared in this order.
  int64_t n, ld = n + 3;
  Vector<T> a = Vector<T>(ld * n);

  T& operator()(int64_t i, int64_t j) { return a[i + j * ld]; }
  Matrix<T> view() { return {a.data(), n, n, ld}; }
};

// Q S Z^H.
template <class T>
Square<T> product(Square<T> q, Square<T> s, Square<T> z) {
  Square<T> qs{s.n}, result{s.n};
  OneThread::gemm(T(1), dod::Operand<T>(q.view()), s.view(), T(0), qs.view());
  OneThread::gemm(T(1), dod::Operand<T>(qs.view()), dod::conjugated(z.view()), T(0), result.view());
  return result;
}

// The largest element of X - Q S Z^H; infinite when one isn't a number.
template <class T>
double residual(Square<T> x, const Square<T>& q, const Square<T>& s, const Square<T>& z) {
  const Square<T> other = product(q, s, z);
  for (size_t i = 0; i < x.a.size(); ++i) x.a[i] -= other.a[i];
  double largest = 0;
  for (const T& element : x.a) {
    // std::max would keep the old value when compared with NaN, and the bad element would go
    // unnoticed.
    if (std::isnan(std::abs(element))) return std::numeric_limits<double>::infinity();
    largest = std::max(largest, double(std::abs(element)));
  }
  return largest;
}

template <class T>
Square<T> identity(int64_t n) {
  Square<T> x{n};
  // Only the diagonal is written: the rest relies on the storage of a new Square being zeros.
  for (int64_t i = 0; i < n; ++i) x(i, i) = T(1);
  return x;
}

// A pair as a balanced one comes: outside of rows ilo to ihi, from 1, both are triangles.
template <class T>
struct Pair {
  // a and b keep the pair to compare with, while s, t, q and z are what the routines work on. The
  // copies are made before the constructor's body fills a and b.
  int64_t n, ilo = 1, ihi = n;
  Square<T> a{n}, b{n}, s = a, t = b, q = a, z = a;

  explicit Pair(int64_t n, int64_t left_out = 0) : n(n), ilo(1 + left_out), ihi(n - left_out) {
    std::mt19937_64 random(n);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        // For n = 300 and left_out = 9, ilo is 10 and ihi 291: below the diagonal a is filled only
        // in columns from 9 and rows up to 290, counted from 0.
        const bool inside = j >= ilo - 1 && i < ihi;
        if (i <= j || inside) a(i, j) = random_value<T>(random);
        if (i <= j) b(i, j) = random_value<T>(random);
      }
      b(j, j) += T(3);
    }
  }

  int64_t reduce(char compq = 'I', char compz = 'I') {
    // Each call begins with the original pair again, but q and z are left as they are: with 'V'
    // the routine multiplies onto what the caller has put there.
    s = a, t = b;
    int64_t info = -77;
    Routines<T>::gghrd(&compq, &compz, &n, &ilo, &ihi, s.a.data(), &s.ld, t.a.data(), &t.ld,
                       q.a.data(), &q.ld, z.a.data(), &z.ld, &info);
    return info;
  }

  Guarded<T> alpha = Guarded<T>(n), beta = alpha;

  // Goes on in place with s and t, so either reduce() comes first or the test fills them itself.
  // With 'V' the new transformations are multiplied onto q and z, so error() can still compare
  // with a and b.
  int64_t iterate(char job = 'S', char compq = 'V', char compz = 'V') {
    Vector<T> work(n);
    std::vector<Real<T>> real(n);
    int64_t info = -77;
    Routines<T>::hgeqz(&job, &compq, &compz, &n, &ilo, &ihi, s.a.data(), &s.ld, t.a.data(), &t.ld,
                       alpha.data(), beta.data(), q.a.data(), &q.ld, z.a.data(), &z.ld, work.data(),
                       &n, real.data(), &info);
    return info;
  }

  // The worst of what the reduction left; infinite for an element that should be zero and isn't.
  double error(int64_t below_diagonal) {
    // t has to be a triangle after either step. For s, below_diagonal is 1 after the reduction, so
    // s(2, 1) may be anything while s(3, 1) must be exactly zero; after the iteration it is 0 and
    // s(2, 1) must be zero too.
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = j + 1; i < n; ++i) {
        if (t(i, j) != T{} || (i > j + below_diagonal && s(i, j) != T{})) {
          return std::numeric_limits<double>::infinity();
        }
      }
    }
    const Square<T> one = identity<T>(n);
    return std::max({residual(a, q, s, z), residual(b, q, t, z), residual(one, q, one, q),
                     residual(one, z, one, z)});
  }
};

template <class T>
double allowed(int64_t n) {
  return 5 * tolerance<T>(n * n);
}

template <class T>
class PairsTest : public ThreadedTest {};
TYPED_TEST_SUITE(PairsTest, ComplexPrecisions);

// Both steps, with infinite eigenvalues between the others.
template <class T>
void expect_triangles(Pair<T> pair) {
  // A zero on the diagonal of B makes an eigenvalue infinite. For n = 17 the places are 8, 5 and
  // 16, for n = 1 all three are the same. With 9 rows left out of 300, place 299 is outside of ilo
  // to ihi.
  for (const int64_t place : {pair.n / 2, pair.n / 3, pair.n - 1}) pair.b(place, place) = 0;
  const std::string what = "order " + std::to_string(pair.n);
  ASSERT_EQ(pair.reduce(), 0) << what;
  EXPECT_LE(pair.error(1), allowed<T>(pair.n)) << what;
  ASSERT_EQ(pair.iterate(), 0) << what;
  EXPECT_LE(pair.error(0), allowed<T>(pair.n)) << what;
  for (int64_t i = 0; i < pair.n; ++i) {
    // Equal to the last bit: alpha and beta are the diagonals themselves, scaled so that beta is
    // real and not negative.
    ASSERT_TRUE(pair.alpha[i] == pair.s(i, i) && pair.beta[i] == pair.t(i, i)) << what;
    ASSERT_TRUE(std::real(pair.beta[i]) >= 0 && std::imag(pair.beta[i]) == 0) << what;
  }
}

TYPED_TEST(PairsTest, BecomeTrianglesThatMultiplyBack) {
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const int64_t n : {1, 2, 17, 100, 450}) expect_triangles(Pair<TypeParam>(n));
    expect_triangles(Pair<TypeParam>(300, 9));
  }
}

TEST(PairsThreadsTest, ShareTheProducts) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  Pair<dod_complex_double> pair(450);
  EXPECT_TRUE(is_shared("zgemm", [&] { pair.reduce(); }));
  EXPECT_TRUE(is_shared("zgemm", [&] { pair.iterate(); }));
}

TYPED_TEST(PairsTest, BecomeTrianglesInsideAParallelRegion) {
#pragma omp parallel for num_threads(3)
  // An ASSERT returns from expect_triangles alone, so nothing jumps out of the parallel loop. Each
  // iteration has a Pair of its own.
  for (int i = 0; i < 3; ++i) expect_triangles(Pair<TypeParam>(260 + i));
}

// The first failing allocations differ, later ones are of the same kinds.
template <class T, class Step>
void expect_without_memory(Pair<T>& pair, int64_t below_diagonal, Step step) {
  const Pair<T> before = pair;
  // n goes from 1 to 8, then 10, 12, 14, 16, 19 and on in growing steps, until a run in which
  // nothing failed; that run is checked too.
  for (int n = 1;; n += 1 + n / 8) {
    // The step works on this same pair, so it is restored each time, and before allocations begin
    // to fail.
    pair = before;
    const FailingAllocation failing(n);
    ASSERT_EQ(step(), 0) << n;
    ASSERT_LE(pair.error(below_diagonal), allowed<T>(pair.n)) << n;
    if (!failing.failed()) break;
  }
}

TYPED_TEST(PairsTest, BecomeTrianglesWhateverAllocationFails) {
  Pair<TypeParam> small(70), pair(260);
  expect_without_memory(small, 1, [&] { return small.reduce(); });
  ASSERT_EQ(pair.reduce(), 0);
  expect_without_memory(pair, 0, [&] { return pair.iterate(); });
}

// Where the caller has a Q or Z already it is multiplied.
TYPED_TEST(PairsTest, ContinueGivenTransformations) {
  using T = TypeParam;
  for (const int64_t n : {12, 60, 200}) {
    const Square<T> one = identity<T>(n);
    Square<T> mirror = one;  // I - 2 v v^T / v^T v for a v of ones
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) mirror(i, j) -= T(2 / Real<T>(n));
    }
    for (const std::string letters : {"IV", "VI", "VV"}) {
      for (const bool memory : {true, false}) {
        Pair<T> pair(n);
        const Square<T> q = letters[0] == 'V' ? mirror : one, z = letters[1] == 'V' ? mirror : one;
        pair.q = q;
        pair.z = z;
        {
          const FailingAllocation failing(memory ? 0 : 1);
          ASSERT_EQ(pair.reduce(letters[0], letters[1]), 0);
        }
        // If the reduction alone finds A = Q2 H Z2^H, then (Q1 Q2) H (Z1 Z2)^H is Q1 A Z1^H, and
        // that is what error() has to compare with now.
        pair.a = product(q, pair.a, z);
        pair.b = product(q, pair.b, z);
        EXPECT_LE(pair.error(1), allowed<T>(n)) << n << letters << " memory " << memory;
      }
    }
  }
}

// Q and Z that begin with the identity are those of the iteration alone, and without them the
// eigenvalues are the same.
TYPED_TEST(PairsTest, AreIteratedOnByThemselves) {
  for (const int64_t n : {100, 320}) {
    Pair<TypeParam> pair(n);
    ASSERT_EQ(pair.reduce('N', 'N'), 0);
    // From here on the reduced pair is the original, because q and z will hold the iteration
    // alone.
    pair.a = pair.s;
    pair.b = pair.t;
    auto eigenvalues_only = pair;
    ASSERT_EQ(pair.iterate('S', 'I', 'I'), 0);
    EXPECT_LE(pair.error(0), allowed<TypeParam>(n)) << n;
    ASSERT_EQ(eigenvalues_only.iterate('E', 'N', 'N'), 0);
    for (int64_t i = 0; i < n; ++i) {
      double nearest = std::numeric_limits<double>::infinity();
      for (int64_t j = 0; j < n; ++j) {
        // Of the unit vectors (alpha, beta), so that large eigenvalues count like small ones.
        const auto cross =
            pair.alpha[i] * eigenvalues_only.beta[j] - pair.beta[i] * eigenvalues_only.alpha[j];
        // Equal eigenvalues give 0, the farthest apart 1: (1, 0) and (1, 0), both infinite, give 0
        // where a quotient would divide by zero, and (1, 0) and (0, 1) give 1.
        nearest = std::min<double>(
            nearest, std::abs(cross) / std::hypot(std::abs(pair.alpha[i]), std::abs(pair.beta[i])) /
                         std::hypot(std::abs(eigenvalues_only.alpha[j]),
                                    std::abs(eigenvalues_only.beta[j])));
      }
      EXPECT_LE(nearest, 100 * allowed<TypeParam>(n)) << n << ", " << i;
    }
  }
}

template <class T>
void multiply_by_power(int exponent, Square<T>& x) {
  for (T& value : x.a) {
    value = {std::scalbn(value.real(), exponent), std::scalbn(value.imag(), exponent)};
  }
}

// Products of their elements would leave the range of numbers, or count as zeros.
TYPED_TEST(PairsTest, BecomeTrianglesWhateverTheirSizes) {
  using Limits = std::numeric_limits<Real<TypeParam>>;
  // For float these are 116 and -93: 2^116 squared is past the largest number, just under 2^128,
  // and 2^-93 squared is below the smallest, 2^-149.
  const int large = Limits::max_exponent - 12, small = Limits::min_exponent + 32;
  for (const int64_t n : {5, 100, 260}) {
    Pair<TypeParam> reduced(n);
    ASSERT_EQ(reduced.reduce(), 0);
    for (const auto& [in_h, in_t] :
         {std::pair{large, large}, {large, small}, {small, 0}, {small, small}, {0, small}}) {
      Pair<TypeParam> pair = reduced;
      multiply_by_power(in_h, pair.s);
      multiply_by_power(in_t, pair.t);
      ASSERT_EQ(pair.iterate(), 0) << n << ", " << in_h << ", " << in_t;
      EXPECT_TRUE(pair.alpha[0] == pair.s(0, 0) && pair.beta[0] == pair.t(0, 0));
      // a and b were never scaled, so s and t are scaled back; q and z are the same for either
      // scale.
      multiply_by_power(-in_h, pair.s);
      multiply_by_power(-in_t, pair.t);
      EXPECT_LE(pair.error(0), allowed<TypeParam>(n)) << n << ", " << in_h << ", " << in_t;
    }
  }
}

TYPED_TEST(PairsTest, BecomeTrianglesWhereColumnsDifferInSize) {
  for (const int64_t n : {80, 150, 260}) {
    Pair<TypeParam> pair(n);
    for (int64_t j = 0; j < n; ++j) {
      // The exponent is divided in whole numbers: for n = 80 columns 0, 1 and 2 get 2^0, 2^0 and
      // 2^-1, the last 2^-59.
      for (int64_t i = 0; i <= j; ++i) pair.b(i, j) *= std::exp2(Real<TypeParam>(-60 * j / n));
    }
    ASSERT_EQ(pair.reduce(), 0);
    ASSERT_EQ(pair.iterate(), 0);
    EXPECT_LE(pair.error(0), allowed<TypeParam>(n)) << n;
  }
}

// Every eigenvalue of a cycle has the same size: only exceptional shifts begin to tell them apart.
TYPED_TEST(PairsTest, ConvergeForACycle) {
  const int64_t n = 300;
  Pair<TypeParam> pair(n);
  pair.a = Square<TypeParam>{n};
  pair.b = identity<TypeParam>(n);
  // Ones below the diagonal and one in the upper right corner are Hessenberg form already, so s
  // and t are set by hand without reduce().
  for (int64_t i = 0; i < n; ++i) pair.a((i + 1) % n, i) = 1;
  pair.s = pair.a;
  pair.t = pair.b;
  ASSERT_EQ(pair.iterate('S', 'I', 'I'), 0);
  EXPECT_LE(pair.error(0), allowed<TypeParam>(n));
  for (const TypeParam& alpha : pair.alpha) ASSERT_NEAR(std::abs(alpha), 1, allowed<TypeParam>(n));
}

TYPED_TEST(PairsTest, FailWhereElementsAreNotFinite) {
  Pair<TypeParam> pair(300);
  ASSERT_EQ(pair.reduce(), 0);
  // Set after reduce(), which would overwrite s. The iteration has to give up with a positive info
  // instead of going on forever.
  pair.s(200, 210) = std::numeric_limits<Real<TypeParam>>::quiet_NaN();
  EXPECT_GT(pair.iterate(), 0);
}

TYPED_TEST(PairsTest, ReportBadArguments) {
  const std::string letter = std::is_same_v<Real<TypeParam>, float> ? "C" : "Z";
  Pair<TypeParam> pair(3);
  reports.clear();
  // A negative info is the position of the bad argument: compq is the first of gghrd, compz the
  // third of hgeqz, and ihi, here 4 for n = 3, the fifth and sixth.
  EXPECT_EQ(pair.reduce('X', 'I'), -1);
  EXPECT_EQ(pair.iterate('S', 'V', 'X'), -3);
  pair.ihi = 4;
  EXPECT_EQ(pair.reduce(), -5);
  EXPECT_EQ(pair.iterate(), -6);
  EXPECT_EQ(reports, (std::vector{letter + "GGHRD 1", letter + "HGEQZ 3", letter + "GGHRD 5",
                                  letter + "HGEQZ 6"}));
}

}  // namespace
