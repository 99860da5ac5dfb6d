// Cholesky factorizations multiply back to their matrix, find the first minor that fails and leave
// the other triangle alone; the partial factorization without interchanges equals a plain loop.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <gtest/gtest.h>

#include <atomic>

#include "tests/kit/data.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

// The arguments stand here twice, once with their types and once as bare names to be passed on, so
// a change to the kernel's signature has to reach both lists.
#define COUNTED(p, T)                                                                             \
  DOD_COUNT_KERNEL(dod_lapack_x##p##potrf, #p "potrf",                                            \
                   (const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info), \
                   (uplo, n, a, lda, info))
DOD_FOR_EACH_TYPE(COUNTED)

namespace {

using namespace test;

template <class T>
struct Routines {
  static constexpr auto* factor = DOD_ROUTINE(T, dod_lapack_, potrf);
  // Leaves the pivot d on the diagonal and divides the column below it by d.
  static constexpr auto* scaled = DOD_ROUTINE(T, dod_lapack_, spffrtx);
  // Leaves the column undivided and puts 1/d on the diagonal; plain_steps models both forms.
  static constexpr auto* reciprocal = DOD_ROUTINE(T, dod_lapack_, spffrt2);
  static constexpr const char* kernel = DOD_KERNEL_NAME(T, potrf);
  static constexpr const char* solve = DOD_KERNEL_NAME(T, trsm);
};

// One triangle of a positive definite matrix; the other one holds NaN.
template <class T>
struct Definite {
  char uplo;
  // The three rows past n in every column are padding that no factorization may write. Members
  // initialize in this order: lda needs n, and a needs lda.
  int64_t n, lda = n + 3;
  Vector<T> a = random_vector<T>(lda * n + 1);

  Definite(char uplo, int64_t n) : uplo(uplo), n(n) {
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < lda; ++i) {
        // The padding rows count as not stored, so they receive NaN like the other triangle, and
        // residual can tell later whether something wrote there.
        if (!stored(i, j)) at(i, j) = T(std::numeric_limits<Real<T>>::quiet_NaN());
      }
      // A real diagonal of n + 1 outweighs the n - 1 other elements of its row as long as those
      // stay around one in size, which makes the matrix positive definite.
      at(j, j) = T(Real<T>(n + 1));
    }
  }

  T& at(int64_t i, int64_t j) { return a[i + j * lda]; }
  bool stored(int64_t i, int64_t j) const { return i < n && (uplo == 'U' ? i <= j : i >= j); }

  int64_t factor() {
    // No test expects this value, so a call that leaves info unset fails its check.
    int64_t info = -77;
    Routines<T>::factor(&uplo, &n, a.data(), &lda, &info);
    return info;
  }
};

// (L L^H - A) x for a random x, in units of the rounding error that the sums can gather; infinite
// when the other triangle has changed.
template <class T>
double residual(const Definite<T>& matrix, const Definite<T>& factor) {
  // Multiplying by one vector takes on the order of n² operations, where forming the product L L^H
  // would take n³.
  const int64_t n = matrix.n;
  const auto x = random_vector<T>(n, 5);
  std::vector<Wide<T>> middle(n), sum(n);
  // Reads either kind of factor as lower: with 'U' the matrix is U^H U, so L(i, j) is the
  // conjugate of U(j, i). Callers must keep i >= j, or they reach the NaN half.
  const auto l = [&](int64_t i, int64_t j) {
    const T value = factor.uplo == 'U' ? conj_if(true, factor.a[j + i * factor.lda])
                                       : factor.a[i + j * factor.lda];
    return widen(value);
  };
  // One pass over the columns gathers middle = L^H x and sum = -A x.
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = j; i < n; ++i)
      middle[j] = multiply_add(middle[j], conj_if(true, l(i, j)), widen(x[i]));
    for (int64_t i = 0; i < matrix.lda; ++i) {
      const T before = matrix.a[i + j * matrix.lda], after = factor.a[i + j * matrix.lda];
      if (!matrix.stored(i, j)) {
        // Only NaN differs from itself, so an element that equals itself here has been
        // overwritten.
        if (after == after) return std::numeric_limits<double>::infinity();
        continue;
      }
      // A stored element off the diagonal stands for two: element (1, 0) of a lower matrix meets
      // x[0] in sum[1], and its conjugate meets x[1] in sum[0]. The diagonal must count once.
      sum[i] = multiply_add(sum[i], -widen(before), widen(x[j]));
      if (i != j) sum[j] = multiply_add(sum[j], -conj_if(true, widen(before)), widen(x[i]));
    }
  }
  double largest = 0;
  for (int64_t j = 0; j < n; ++j) {
    // Adds L middle, which needs middle complete, hence the second pass; sum then holds (L L^H -
    // A) x.
    for (int64_t i = j; i < n; ++i) sum[i] = multiply_add(sum[i], l(i, j), middle[j]);
  }
  for (const auto& value : sum) largest = std::max(largest, double(std::abs(value)));
  return largest / (double(n) * tolerance<T>());
}

template <class T>
class CholeskyTest : public ThreadedTest {};
TYPED_TEST_SUITE(CholeskyTest, Precisions);

TYPED_TEST(CholeskyTest, FactorsMultiplyBack) {
  for (char uplo : {'U', 'L'}) {
    for (int64_t n : {1, 16, 17, 150, 260, 515, 1000}) {
      const Definite<TypeParam> matrix(uplo, n);
      for (int threads : {1, 3, 8}) {
        dod_serv_set_num_threads(threads);
        auto factor = matrix;
        EXPECT_EQ(factor.factor(), 0);
        EXPECT_LT(residual(matrix, factor), 1) << uplo << n << " on " << threads;
      }
    }
  }
}

TYPED_TEST(CholeskyTest, FindsTheFirstMinorThatFails) {
  const auto nan = std::numeric_limits<Real<TypeParam>>::quiet_NaN();
  for (char uplo : {'U', 'L'}) {
    for (auto [n, failing] :
         {std::pair<int64_t, int64_t>{1, 0}, {10, 7}, {600, 0}, {600, 70}, {600, 597}}) {
      // NaN needs its own case because a pivot test written as d <= 0 would let it through.
      for (const TypeParam wrong : {TypeParam(-1), TypeParam(nan)}) {
        for (const int threads : {1, 8}) {
          dod_serv_set_num_threads(threads);
          Definite<TypeParam> matrix(uplo, n);
          // The last pivot is spoiled too, and the earlier one must still be the one reported: for
          // 600 and 70, info is 71, counted from one. Elimination only subtracts from a diagonal
          // element, so -1 stays negative until its turn.
          for (int64_t i : {failing, n - 1}) matrix.at(i, i) = wrong;
          EXPECT_EQ(matrix.factor(), failing + 1) << uplo << n << wrong << " on " << threads;
        }
      }
    }
  }
}

TYPED_TEST(CholeskyTest, SharesTheTiles) {
  Definite<TypeParam> matrix('L', 600);
  EXPECT_TRUE(is_shared(Routines<TypeParam>::solve, [&] { matrix.factor(); }));
}

// However many panels are ready when a thread comes to a tile.
TYPED_TEST(CholeskyTest, GivesTheSameBitsEachTime) {
  const Definite<TypeParam> matrix('L', 700);
  // Compares bytes, since the NaN in the other triangle would make equal factors differ under an
  // element-wise comparison.
  const auto bits = [&] {
    auto factor = matrix;
    factor.factor();
    return std::string(reinterpret_cast<const char*>(factor.a.data()),
                       factor.a.size() * sizeof(TypeParam));
  };
  const auto first = bits();
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(bits() == first);
}

TYPED_TEST(CholeskyTest, WorksInsideAParallelRegionAndWithoutMemory) {
  const Definite<TypeParam> matrix('L', 300);
  std::vector<Definite<TypeParam>> factors(4, matrix);
#pragma omp parallel for num_threads(3)
  for (int i = 0; i < 3; ++i) factors[i].factor();
  // Drops the calls counted in the parallel region above, so that the thread count below belongs
  // to the last factorization alone.
  reset_kernel_calls();
  FailingAllocation failing(1, true);
  factors[3].factor();
  // Shows that the factorization did ask for memory and was refused; without this the single
  // thread expected next would prove little.
  EXPECT_TRUE(failing.failed());
  EXPECT_EQ(kernel_calls(Routines<TypeParam>::solve).threads, 1);
  for (const auto& factor : factors) EXPECT_LT(residual(matrix, factor), 1);
}

// The callback receives no context of the caller's, so its state lives here and is set anew before
// each factorization.
std::atomic<int64_t> reports, last_step;
int64_t stop_at;
int32_t progress(const int64_t*, const int64_t* step, const char* stage, int32_t length) {
  EXPECT_EQ(std::string(stage, length), "DPOTRF");
  ++reports;
  last_step = *step;
  // A nonzero result asks the factorization to stop.
  return *step >= stop_at;
}

TEST(CholeskyProgressTest, ReportsAndStops) {
  dod_serv_set_progress(progress);
  for (int threads : {1, 4}) {
    dod_serv_set_num_threads(threads);
    for (int64_t n : {16, 17, 700}) {
      // A stop at n + 1 lies beyond the last step and lets the run finish; a stop at 1 ends it at
      // the first report.
      for (int64_t stop : {n + 1, int64_t{1}}) {
        reports = last_step = 0;
        stop_at = stop;
        // An order of 16 makes no report at all, so nothing can stop it and last_step keeps its
        // zero.
        const bool stops = n > 16 && stop <= n;
        EXPECT_EQ(Definite<double>('U', n).factor(), stops ? -1002 : 0) << n << " on " << threads;
        if (stops) {
          EXPECT_EQ(reports, 1);
        } else {
          EXPECT_EQ(last_step, n > 16 ? n : 0) << " on " << threads;
        }
      }
    }
  }
  dod_serv_set_progress(nullptr);
}

TEST(CholeskyArgumentsTest, AreChecked) {
  // A bad argument is reported as minus its position: n is second, and lda, here 4 for 5 rows, is
  // fourth. The null matrix requires that these calls return before touching it.
  const int64_t minus = -1, none = 0, five = 5, four = 4;
  int64_t info;
  dod_lapack_dpotrf("L", &minus, nullptr, &five, &info);
  EXPECT_EQ(info, -2);
  dod_lapack_dpotrf("L", &five, nullptr, &four, &info);
  EXPECT_EQ(info, -4);
  dod_lapack_dpotrf("L", &none, nullptr, &five, &info);
  EXPECT_EQ(info, 0);
}

// The first k steps on the lower triangle of a square, in a wider type.
template <class T>
std::vector<Wide<T>> plain_steps(int64_t n, int64_t k, const Vector<T>& square, bool scaled) {
  std::vector<Wide<T>> a(square.begin(), square.end());
  for (int64_t s = 0; s < k; ++s) {
    // A zero pivot gets a reciprocal of zero, so its step changes nothing to the right.
    const Wide<T> d = a[s + s * n], r = d == Wide<T>{} ? Wide<T>{} : Wide<T>(1) / d;
    for (int64_t t = s + 1; t < n; ++t) {
      // Uses the column before it is scaled, and without conjugation for complex types too. With d
      // = 4, a(t, s) = 2 and a(i, s) = 6, l is -0.5 and a(i, t) falls by 3; scaling later turns
      // the 6 into 1.5.
      const Wide<T> l = -r * a[t + s * n];
      for (int64_t i = t; i < n; ++i) a[i + t * n] = multiply_add(a[i + t * n], a[i + s * n], l);
    }
    for (int64_t i = s + 1; scaled && i < n; ++i) a[i + s * n] *= r;
    if (!scaled) a[s + s * n] = r;
  }
  return a;
}

TYPED_TEST(CholeskyTest, PartialStepsEqualAPlainLoop) {
  using T = TypeParam;
  for (const auto& sizes : {std::pair<int64_t, int64_t>{5, 0},
                            {1, 1},
                            {60, 60},
                            {60, 20},
                            {101, 101},
                            {400, 400},
                            {400, 130},
                            {500, 3}}) {
    const int64_t n = sizes.first, k = sizes.second;
    auto square = random_vector<T>(n * n);
    for (int64_t j = 0; j < n; ++j) square[j + j * n] = T(Real<T>(n));
    // Pivots of zero: the first one, and one whose row has not touched the others.
    for (int64_t zero : {int64_t{0}, 2 * k / 3}) {
      if (k < 10) break;
      // Clearing the row up to its diagonal makes its multiplier zero in all earlier steps, so the
      // pivot is still exactly zero when its step comes. For k = 60 these are rows 0 and 40.
      for (int64_t j = 0; j <= zero; ++j) square[zero + j * n] = T{};
    }
    for (bool scaled : {false, true}) {
      const auto steps = plain_steps(n, k, square, scaled);
      Vector<T> packed;
      std::vector<Wide<T>> expected;
      for (int64_t j = 0; j < n; ++j) {
        // Packs each column from its diagonal down, n - j elements, so n = 5 gives 15. The end is
        // a pointer sum because for the last column it lies one past the array.
        packed.insert(packed.end(), &square[j + j * n], &square[0] + (j + 1) * n);
        expected.insert(expected.end(), &steps[j + j * n], &steps[0] + (j + 1) * n);
      }
      // Takes the packed matrix by value, as the routine overwrites it and the second run must
      // start from the same input.
      const auto run = [&](Vector<T> ap) {
        (scaled ? Routines<T>::scaled : Routines<T>::reciprocal)(ap.data(), &n, &k, nullptr,
                                                                 nullptr);
        return max_difference(ap, expected) / double(n);
      };
      EXPECT_LT(run(packed), tolerance<T>()) << n << ", " << k << scaled;
      FailingAllocation failing(1, true);
      EXPECT_LT(run(packed), tolerance<T>()) << n << ", " << k << scaled << " without memory";
    }
  }
}

}  // namespace
