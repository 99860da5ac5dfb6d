// LU with partial pivoting on every road: the factors multiply back to the matrix, the pivots are
// the largest elements, and several threads take part.
#include <dlfcn.h>
#include <dod/core/lapack.h>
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

// Factors random matrices by the threaded routine, by the one for a single panel and by the
// sequential kernel, and multiplies L and U back. factor() runs a routine on a copy, and
// residual() compares the untouched matrix with the factors and gives a number that must stay
// below 1. The macro here puts a counter around the kernel of each type, from which a test learns
// that it ran once when memory ran out. Other tests turn to zero pivots, NaN and infinity, bad
// arguments and calls from a parallel region.
#define COUNTED(p, T)                                                                            \
  DOD_COUNT_KERNEL(dod_lapack_x##p##getrf, #p "getrf",                                           \
                   (const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, \
                    int64_t* info),                                                              \
                   (m, n, a, lda, ipiv, info))
DOD_FOR_EACH_TYPE(COUNTED)

namespace {

using namespace test;

template <class T>
struct Routines {
  static constexpr auto* factor = DOD_ROUTINE(T, dod_lapack_, getrf);
  static constexpr auto* factor_tall = DOD_ROUTINE(T, dod_lapack_, getrf_ts);
  static constexpr auto* factor_alone = DOD_ROUTINE(T, dod_lapack_x, getrf);
  // The names under which the counters know the kernels, for kernel_calls and is_shared.
  static constexpr const char* kernel = DOD_KERNEL_NAME(T, getrf);
  static constexpr const char* solve = DOD_KERNEL_NAME(T, trsm);
};

template <class T>
struct Factors {
  Vector<T> a;
  std::vector<int64_t> pivots;
  int64_t info = -77;
};

template <class T, class Routine>
Factors<T> factor(Routine routine, int64_t m, int64_t n, Vector<T> a, int64_t lda) {
  Factors<T> f{std::move(a), std::vector<int64_t>(std::min(m, n))};
  routine(&m, &n, f.a.data(), &lda, f.pivots.data(), &f.info);
  return f;
}

// The largest element of P A - L U in units of the rounding error that its sums can gather;
// infinite when a multiplier shows that its pivot was not the largest.
template <class T>
double residual(int64_t m, int64_t n, Vector<T> a, int64_t lda, const Factors<T>& f) {
  const int64_t k = std::min(m, n);
  Vector<T> l(m * k), u(k * n);
  for (int64_t j = 0; j < k; ++j) {
    for (int64_t i = j; i < m; ++i) {
      l[i + j * m] = i == j ? T(1) : f.a[i + j * lda];
      // A multiplier is at most 1 if the pivot has the largest absolute value, and at most
      // sqrt(2), about 1.414, if complex numbers are compared by |re| + |im| as in BLAS. The bound
      // lets both pass, and the negation catches NaN.
      if (!(std::abs(l[i + j * m]) < 1.5)) return std::numeric_limits<double>::infinity();
    }
  }
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i <= std::min(j, k - 1); ++i) u[i + j * k] = f.a[i + j * lda];
    // The pivots count from 1, and each refers to the rows as the swaps before it have left them,
    // so they have to be applied from first to last.
    for (int64_t i = 0; i < k; ++i) std::swap(a[i + j * lda], a[f.pivots[i] - 1 + j * lda]);
  }
  // Leaves P A - L U in a, the local copy.
  plain_gemm<T>('N', 'N', m, n, k, T(-1), l, m, u, k, T(1), a, lda);
  double largest = 0;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) largest = std::max(largest, double(std::abs(a[i + j * lda])));
  }
  // Each element is a sum of up to k products, so the error allowed grows with k; the 8 gives
  // small matrices some room. For k = 1 a result of 1 means 9 epsilon.
  return largest / (double(k + 8) * std::numeric_limits<Real<T>>::epsilon());
}

template <class T>
class GetrfTest : public ThreadedTest {};
TYPED_TEST_SUITE(GetrfTest, Precisions);

TYPED_TEST(GetrfTest, FactorsMultiplyBack) {
  using T = TypeParam;
  struct Shape {
    int64_t m, n;
  };
  for (const Shape& shape : {Shape{1, 1},
                             {17, 5},
                             {5, 17},
                             {130, 130},
                             {301, 301},
                             {170, 400},
                             {400, 150},
                             {10000, 40},
                             {900, 17},
                             {2000, 1},
                             {1, 300},
                             {10, 20000},
                             {70, 3000}}) {
    // Three rows more than the matrix has, so that a routine that takes m for lda goes wrong.
    const int64_t m = shape.m, n = shape.n, lda = m + 3;
    const auto a = random_vector<T>(lda * n, m);
    const auto check = [&](auto routine, const char* road, int number) {
      const auto f = factor<T>(routine, m, n, a, lda);
      EXPECT_EQ(f.info, 0);
      EXPECT_LT(residual(m, n, a, lda, f), 1) << m << " x " << n << road << number;
    };
    for (int32_t path : {dod::kBaseline, dod::kAvx2, dod::kAvx512}) {
      this->pretend(path);
      check(Routines<T>::factor_alone, " by the kernel of path ", path);
    }
    for (int threads : {1, 2, 3, 8, 48}) {
      dod_serv_set_num_threads(threads);
      check(Routines<T>::factor, " on ", threads);
      // One thread count is enough for this routine, but it gets all shapes, also those with more
      // columns than rows.
      if (threads == 3) check(Routines<T>::factor_tall, " as one panel on ", threads);
    }
  }
}

TYPED_TEST(GetrfTest, FindsTheFirstZeroPivotAndGoesOn) {
  using T = TypeParam;
  dod_serv_set_num_threads(4);
  struct Case {
    int64_t m, n, zero;  // the first of two columns of zeros
  };
  for (const auto& [m, n, zero] : {Case{500, 300, 251}, {10000, 40, 5}}) {
    auto a = random_vector<T>(m * n);
    // A column of zeros remains exactly zero through all eliminations, so its pivot is zero
    // without any rounding.
    for (int64_t column : {zero, zero + 30}) std::fill_n(a.begin() + column * m, m, T{});
    for (const auto& f : {factor<T>(Routines<T>::factor, m, n, a, m),
                          factor<T>(Routines<T>::factor_tall, m, n, a, m),
                          factor<T>(Routines<T>::factor_alone, m, n, a, m)}) {
      // info counts from 1 and names the first zero pivot: 252 for column 251. The second one, 30
      // columns on, must not replace it, and the factors still have to multiply back.
      EXPECT_EQ(f.info, zero + 1);
      EXPECT_LT(residual(m, n, a, m, f), 1);
    }
  }
}

TYPED_TEST(GetrfTest, ComesToAnEndWithNanAndInfinity) {
  using T = TypeParam;
  dod_serv_set_num_threads(4);
  const int64_t m = 2000, n = 300;
  for (Real<T> strange :
       {std::numeric_limits<Real<T>>::quiet_NaN(), std::numeric_limits<Real<T>>::infinity()}) {
    auto a = random_vector<T>(m * n);
    // The first element, one on the diagonal in column 100, and one far down in column 200.
    for (int64_t i : {int64_t{0}, 100 + 100 * m, 1950 + 200 * m}) a[i] = strange;
    for (const auto& f : {factor<T>(Routines<T>::factor, m, n, a, m),
                          factor<T>(Routines<T>::factor_tall, m, n, a, m),
                          factor<T>(Routines<T>::factor_alone, m, n, a, m)}) {
      for (int64_t i = 0; i < n; ++i) {
        // NaN spreads through the factors, so only the pivots are checked: counted from 1, each
        // must name a row at or below the diagonal and inside the matrix, or swapping would reach
        // outside.
        EXPECT_GT(f.pivots[i], i);
        EXPECT_LE(f.pivots[i], m);
      }
    }
  }
}

// Solves are what threads can do at the same time; a single one may make all panels.
TYPED_TEST(GetrfTest, SharesTheWork) {
  using T = TypeParam;
  dod_serv_set_num_threads(4);
  for (const auto& shape : {std::pair{700, 700}, {12000, 160}, {2400, 600}}) {
    const int64_t m = shape.first, n = shape.second;
    const auto a = random_vector<T>(m * n);
    EXPECT_TRUE(is_shared(Routines<T>::solve, [&] { factor<T>(Routines<T>::factor, m, n, a, m); }))
        << m << " x " << n;
  }
}

TYPED_TEST(GetrfTest, WorksInsideAParallelRegion) {
  using T = TypeParam;
  dod_serv_set_num_threads(4);
  const int64_t n = 260;
  const auto a = random_vector<T>(n * n);
  std::vector<Factors<T>> factors(6);
#pragma omp parallel for num_threads(3)
  for (int i = 0; i < 6; ++i) {
    // Both routines run at the same time in different threads, each on its own copy and with its
    // own element for the result.
    factors[i] = i % 2 ? factor<T>(Routines<T>::factor, n, n, a, n)
                       : factor<T>(Routines<T>::factor_tall, n, n, a, n);
  }
  for (const auto& f : factors) EXPECT_LT(residual(n, n, a, n, f), 1);
}

TYPED_TEST(GetrfTest, RunsTheSequentialKernelWithoutMemory) {
  using T = TypeParam;
  dod_serv_set_num_threads(4);
  for (auto [m, n] : {std::pair{300, 300}, {64000, 20}}) {
    const auto a = random_vector<T>(m * n);
    // The counters start at zero here, so the count below belongs to this one factorization. A
    // count of 1 shows that the kernel took the whole matrix in a single call.
    reset_kernel_calls();
    FailingAllocation failing(1, true);
    const auto f = factor<T>(Routines<T>::factor, m, n, a, m);
    EXPECT_TRUE(failing.failed());
    EXPECT_EQ(f.info, 0);
    EXPECT_EQ(kernel_calls(Routines<T>::kernel).count, 1);
  }
}

TEST(GetrfArgumentsTest, AreCheckedBeforeTheMatrixIsTouched) {
  struct Case {
    int64_t m, n, lda, info;
  };
  for (const auto& [m, n, lda, expected] : {Case{0, 5, 5, 0},
                                            {5, 0, 5, 0},
                                            {-1, 5, 5, -1},
                                            {5, -1, 5, -2},
                                            {5, 5, 4, -4},
                                            {0, 5, 0, -4}}) {
    int64_t info = -77;
    // The matrix and the pivots are null, so a routine that touched them before checking would
    // crash. An empty matrix succeeds, but lda must be at least 1 even then, as the last case
    // shows.
    dod_lapack_dgetrf(&m, &n, nullptr, &lda, nullptr, &info);
    EXPECT_EQ(info, expected);
    EXPECT_EQ(dod_lapack_dgetrf_ts(&m, &n, nullptr, &lda, nullptr, &info), 0);
    EXPECT_EQ(info, expected);
    dod_lapack_dgetrfnpi(&m, &n, &n, nullptr, &lda, &info);
    // This routine has one more argument in front of the matrix, which makes lda the fifth and not
    // the fourth.
    EXPECT_EQ(info, expected == -4 ? -5 : expected);
  }
}

}  // namespace
