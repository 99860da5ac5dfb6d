// Elimination without interchanges, complete and stopped early, against a plain loop.
#include <dod/lapack.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Checks LU elimination without row exchanges against a triple loop that computes in Wide<T>. Each
// test builds a matrix with a strong diagonal, because no exchange can move a small pivot out of
// the way, and factors it in place. The tests then look at the factors, at the position of a zero
// pivot in info, or at whether the triangular solves were shared.
template <class T>
struct Routines {
  static constexpr auto* eliminate = DOD_ROUTINE(T, dod_lapack_, getrfnpi);
  static constexpr const char* solve = DOD_KERNEL_NAME(T, trsm);
};

template <class T>
class GetrfnpiTest : public TeamTest<4> {};
TYPED_TEST_SUITE(GetrfnpiTest, Precisions);

// Small off the diagonal, so that no pivot is small.
template <class T>
Vector<T> dominant_matrix(int64_t m, int64_t n) {
  auto a = random_vector<T>(m * n);
  for (T& x : a) x /= Real<T>(std::max(m, n));
  for (int64_t i = 0; i < std::min(m, n); ++i) a[i + i * m] += T(2);
  return a;
}

TYPED_TEST(GetrfnpiTest, EqualsPlainElimination) {
  using T = TypeParam;
  struct Case {
    int64_t m, n, nfact;
  };
  for (const auto& [m, n, nfact] : {Case{3, 4, 0},
                                    {20, 30, 20},
                                    {400, 400, 400},
                                    {400, 300, 300},
                                    {300, 400, 300},
                                    {400, 400, 257},
                                    {350, 500, 140}}) {
    const auto a = dominant_matrix<T>(m, n);
    std::vector<Wide<T>> expected(a.begin(), a.end());
    // Each step updates the rows and columns past nfact as well, so stopping early must leave an
    // updated remainder: the case 400, 400, 257 keeps a block of 143 x 143. With nfact 0 the
    // matrix must come back unchanged.
    for (int64_t k = 0; k < nfact; ++k) {
      for (int64_t i = k + 1; i < m; ++i) expected[i + k * m] /= expected[k + k * m];
      for (int64_t j = k + 1; j < n; ++j) {
        const Wide<T> u = expected[k + j * m];
        for (int64_t i = k + 1; i < m; ++i) expected[i + j * m] -= expected[i + k * m] * u;
      }
    }
    auto factors = a;
    int64_t info = -1;
    Routines<T>::eliminate(&m, &n, &nfact, factors.data(), &m, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(max_difference(factors, expected), tolerance<T>(nfact))
        << m << " x " << n << ", " << nfact;
  }
}

TYPED_TEST(GetrfnpiTest, FindsTheFirstZeroPivot) {
  using T = TypeParam;
  const int64_t n = 500;
  auto a = dominant_matrix<T>(n, n);
  // A zero column stays zero during elimination, as its u is zero in each step, so the pivot at
  // index 301 is the first to vanish. Info counts from one, hence 302, and column 460 must not
  // replace it.
  for (int64_t column : {301, 460}) std::fill_n(a.begin() + column * n, n, T{});
  int64_t info = -1;
  Routines<T>::eliminate(&n, &n, &n, a.data(), &n, &info);
  EXPECT_EQ(info, 302);
}

// Solves are what threads can do at the same time; a single one may make all panels.
TYPED_TEST(GetrfnpiTest, SharesTheWork) {
  using T = TypeParam;
  const int64_t n = 700;
  auto a = dominant_matrix<T>(n, n);
  int64_t info;
  EXPECT_TRUE(is_shared(Routines<T>::solve,
                        [&] { Routines<T>::eliminate(&n, &n, &n, a.data(), &n, &info); }));
}

}  // namespace
