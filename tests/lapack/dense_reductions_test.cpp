// The reflectors of a reduction are unitary and take the matrix to the tridiagonal or bidiagonal
// form that is returned; panels equal those of the sequential kernels.
#include <dod/core/lapack.h>
#include <dod/lapack.h>

#include "tests/kit/data.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/reports.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// There is no general definition, so a type without a line of ROUTINES below does not compile. The
// members ending in _alone are the kernels with which PanelsEqualTheKernels compares the others.
template <class T>
struct Routines;
#define ROUTINES(p, T, sy, sp)                                   \
  template <>                                                    \
  struct Routines<T> {                                           \
    static constexpr auto* full = dod_lapack_##p##sy##trd;       \
    static constexpr auto* packed = dod_lapack_##p##sp##trd;     \
    static constexpr auto* general = dod_lapack_##p##gebrd;      \
    static constexpr auto* latrd = dod_lapack_##p##latrd;        \
    static constexpr auto* latrd_alone = dod_lapack_x##p##latrd; \
    static constexpr auto* labrd = dod_lapack_##p##labrd;        \
    static constexpr auto* labrd_alone = dod_lapack_x##p##labrd; \
  };
// The real types take the symmetric routines and the complex ones the Hermitian, hence the
// different letters.
ROUTINES(s, float, sy, sp)
ROUTINES(d, double, sy, sp)
ROUTINES(c, std::complex<float>, he, hp)
ROUTINES(z, std::complex<double>, he, hp)

template <class T>
T conjugate(T x) {
  return conj_if(true, x);
}

// A plain matrix that reflectors I - tau v v^H are applied to.
template <class T>
struct Dense {
  int64_t m, n;
  Vector<T> a;
  double defect = 0;  // how far the reflectors are from unitary ones

  T& operator()(int64_t i, int64_t j) { return a[i + j * m]; }

  // A = H^H A; v begins at row `top`.
  void from_left(const Vector<T>& v, int64_t top, T tau) {
    Real<T> norm = 0;
    for (T x : v) norm += std::norm(x);
    // A reflector is unitary when 2 Re(tau) equals |tau|^2 times the squared length of v. The
    // largest deviation is kept, and the error functions start from it, so one bound covers both
    // the reflectors and the form.
    defect = std::max(defect, double(std::abs(2 * std::real(tau) - std::norm(tau) * norm)));
    for (int64_t j = 0; j < n; ++j) {
      T sum{};
      // The sum for a column is complete before any element of that column changes. Rows above
      // `top` are left alone, as v is zero there.
      for (size_t i = 0; i < v.size(); ++i) sum += conjugate(v[i]) * (*this)(top + i, j);
      for (size_t i = 0; i < v.size(); ++i) (*this)(top + i, j) -= conjugate(tau) * sum * v[i];
    }
  }

  // A = A H; v begins at column `left`.
  void from_right(const Vector<T>& v, int64_t left, T tau) {
    // The product A v needs all the old columns, so it is finished before the second loop
    // overwrites them.
    Vector<T> sums(m);
    for (size_t j = 0; j < v.size(); ++j) {
      for (int64_t i = 0; i < m; ++i) sums[i] += (*this)(i, left + j) * v[j];
    }
    for (size_t j = 0; j < v.size(); ++j) {
      for (int64_t i = 0; i < m; ++i) (*this)(i, left + j) -= tau * sums[i] * conjugate(v[j]);
    }
  }
};

template <class T>
double allowed(int64_t n) {
  return 20 * std::sqrt(double(n)) * tolerance<T>(n);
}

template <class T>
class DenseReductionsTest : public ThreadedTest {};
TYPED_TEST_SUITE(DenseReductionsTest, Precisions);

// The largest error of Q^H A Q = T, also in how unitary Q is; infinite when the call failed.
template <class T>
double tridiagonal_error(char uplo, int64_t n, bool packed) {
  const bool upper = uplo == 'U';
  const int64_t lda = n + 3;
  Dense<T> matrix{n, n, random_vector<T>(n * n)};
  for (int64_t j = 0; j < n; ++j) {
    matrix(j, j) = std::real(matrix(j, j));
    // The upper triangle is filled from the lower one, which together with the real diagonal makes
    // the matrix Hermitian whichever triangle the routine reads.
    for (int64_t i = 0; i < j; ++i) matrix(i, j) = conjugate(matrix(j, i));
  }
  // The array ends with the last element of the last column, without the three spare rows after
  // it, so that a kernel that goes beyond it meets the guard.
  Guarded<T> a(lda * (n - 1) + n), ap(n * (n + 1) / 2), tau(n - 1);
  Guarded<Real<T>> d(n), e(n - 1);
  Vector<T> work(1);
  auto next = ap.begin();
  for (int64_t j = 0; j < n; ++j) {
    // Each column gives its part of the chosen triangle, which is also the packed order. For the
    // lower one with n = 3 that is 00, 10, 20, 11, 21, 22.
    for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
      a[i + j * lda] = matrix(i, j);
      *next++ = matrix(i, j);
    }
  }
  int64_t info = -77, lwork = -1;
  if (packed) {
    Routines<T>::packed(&uplo, &n, ap.data(), d.data(), e.data(), tau.data(), &info);
    // The packed result is spread out again in the order in which it was packed, so the checks
    // below serve both kinds of storage.
    next = ap.begin();
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) a[i + j * lda] = *next++;
    }
  } else {
    const auto reduce = [&] {
      Routines<T>::full(&uplo, &n, a.data(), &lda, d.data(), e.data(), tau.data(), work.data(),
                        &lwork, &info);
    };
    // The first call, with a length of -1, only leaves the best size in work[0]. The lambda takes
    // work.data() anew each time, so the second call sees the resized array.
    reduce();
    lwork = int64_t(std::real(work[0]));
    work.resize(lwork);
    reduce();
  }
  if (info != 0) return std::numeric_limits<double>::infinity();
  for (int64_t k = 0; k < n - 1; ++k) {
    // The upper form is reduced from the last column and the lower one from the first, and the
    // reflectors must be applied in that order. With n = 4 the first upper one has i = 2 and lies
    // in rows 0 to 2 of column 3; the first lower one lies in rows 1 to 3 of column 0.
    const int64_t i = upper ? n - 2 - k : k, top = upper ? 0 : i + 1;
    const T* const column = &a[top + (upper ? i + 1 : i) * lda];
    Vector<T> v(column, column + (upper ? i + 1 : n - i - 1));
    (upper ? v.back() : v.front()) = 1;
    matrix.from_left(v, top, tau[i]);
    matrix.from_right(v, top, tau[i]);
  }
  double error = matrix.defect;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) {
      const Real<T> expected = i == j ? d[i] : std::abs(i - j) == 1 ? e[std::min(i, j)] : 0;
      const double difference = std::abs(matrix(i, j) - expected);
      if (!(difference <= error)) error = difference;
    }
    // The returned matrix must also hold d on its diagonal and e beside it, exactly. In the upper
    // triangle the neighbour is the row above, in the lower one the row below.
    const int64_t beside = upper ? j - 1 : j + 1;
    if (a[j + j * lda] != T(d[j])) return std::numeric_limits<double>::infinity();
    if (beside >= 0 && beside < n && a[beside + j * lda] != T(e[std::min(j, beside)])) {
      return std::numeric_limits<double>::infinity();
    }
  }
  return error;
}

template <class T>
double bidiagonal_error(int64_t m, int64_t n, bool least_work = false) {
  const int64_t lda = m + 3, steps = std::min(m, n);
  const bool upper = m >= n;
  Dense<T> matrix{m, n, random_vector<T>(m * n)};
  Guarded<T> a(lda * (n - 1) + m), tauq(steps), taup(steps);
  Guarded<Real<T>> d(steps), e(steps);
  Vector<T> work(1);
  for (int64_t j = 0; j < n; ++j) std::copy_n(&matrix(0, j), m, &a[j * lda]);
  int64_t info = -77, lwork = -1;
  const auto reduce = [&] {
    Routines<T>::general(&m, &n, a.data(), &lda, d.data(), e.data(), tauq.data(), taup.data(),
                         work.data(), &lwork, &info);
  };
  reduce();
  // The least work is the longer side. DoWithoutMemory uses it to see what happens when the
  // routine can get no more memory of its own.
  lwork = least_work ? std::max(m, n) : int64_t(std::real(work[0]));
  work.resize(lwork);
  reduce();
  if (info != 0) return std::numeric_limits<double>::infinity();
  // As the identity, the last reflector on the shorter side is stored like the others.
  if (steps > 0 && (upper ? taup : tauq)[steps - 1] != T{}) {
    return std::numeric_limits<double>::infinity();
  }
  for (int64_t i = 0; i < steps; ++i) {
    // A tall or square matrix becomes upper bidiagonal, so its left reflectors start on the
    // diagonal and the right ones a column later; for a wide matrix it is the other way round. In
    // the last steps one side may have nothing left: a 5 x 1 matrix has no right reflector to
    // apply.
    const int64_t top = upper ? i : i + 1, left = upper ? i + 1 : i;
    if (top < m) {
      Vector<T> v(&a[i * lda] + top, &a[i * lda] + m);
      v[0] = 1;
      matrix.from_left(v, top, tauq[i]);
    }
    if (left < n) {
      Vector<T> u;
      // The row holds the conjugates of the reflector's elements, so they are turned back before
      // use. The first place belongs to d or e and becomes the unstored one.
      for (int64_t j = left; j < n; ++j) u.push_back(conjugate(a[i + j * lda]));
      u[0] = 1;
      matrix.from_right(u, left, taup[i]);
    }
  }
  double error = matrix.defect;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      const bool beside = upper ? j == i + 1 : i == j + 1;
      const Real<T> expected = i == j ? d[i] : beside ? e[std::min(i, j)] : 0;
      const double difference = std::abs(matrix(i, j) - expected);
      if (!(difference <= error)) error = difference;
    }
  }
  return error;
}

TYPED_TEST(DenseReductionsTest, TridiagonalFormIsSimilar) {
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const char uplo : {'U', 'L'}) {
      for (const int64_t n : {1, 2, 47, 230}) {
        for (const bool packed : {false, true}) {
          EXPECT_LE(tridiagonal_error<TypeParam>(uplo, n, packed), allowed<TypeParam>(n))
              << uplo << n << " packed " << packed << " threads " << threads;
        }
      }
    }
  }
}

// Each instruction set has kernels of its own, none of which may go beyond the arrays.
TYPED_TEST(DenseReductionsTest, TridiagonalFormIsSimilarWithEveryInstructionSet) {
  for (const char* branch : {"SSE2", "SSE4_2", "AVX", "AVX2", "OFF"}) {
    if (!dod_serv_cbwr_set(branch)) continue;  // the processor lacks it
    for (const char uplo : {'U', 'L'}) {
      for (const int64_t n : {6, 15, 31}) {
        for (const bool packed : {false, true}) {
          EXPECT_LE(tridiagonal_error<TypeParam>(uplo, n, packed), allowed<TypeParam>(n))
              << branch << " " << uplo << n << " packed " << packed;
        }
      }
    }
  }
}

// Only large matrices take any other letter for the lower triangle.
TYPED_TEST(DenseReductionsTest, TridiagonalFormOfSmallMatricesNeedsALetter) {
  const std::string name = std::is_same_v<TypeParam, float>                 ? "SSYTRD"
                           : std::is_same_v<TypeParam, double>              ? "DSYTRD"
                           : std::is_same_v<TypeParam, std::complex<float>> ? "CHETRD"
                                                                            : "ZHETRD";
  const int64_t n = 3, lwork = 100;
  Vector<TypeParam> a(n * n), tau(n), work(lwork);
  std::vector<Real<TypeParam>> d(n), e(n);
  int64_t info = -77;
  // Reports of earlier tests would otherwise be compared too.
  reports.clear();
  Routines<TypeParam>::full("X", &n, a.data(), &n, d.data(), e.data(), tau.data(), work.data(),
                            &lwork, &info);
  EXPECT_EQ(info, -1);
  EXPECT_EQ(reports, std::vector{name + " 1"});
}

TYPED_TEST(DenseReductionsTest, BidiagonalFormIsEquivalent) {
  const int64_t shapes[][2] = {{0, 30},  {1, 1},     {1, 5},    {5, 1},
                               {33, 32}, {170, 170}, {230, 90}, {90, 230}};
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const auto [m, n] : shapes) {
      EXPECT_LE((bidiagonal_error<TypeParam>(m, n)), allowed<TypeParam>(m + n))
          << m << " x " << n << " threads " << threads;
    }
  }
}

TYPED_TEST(DenseReductionsTest, WorkInsideAParallelRegion) {
  double errors[2][3];
#pragma omp parallel for num_threads(3)
  for (int i = 0; i < 3; ++i) {
    // Each iteration writes its own two places, and the expectations are checked by one thread
    // after the region has ended.
    errors[0][i] = tridiagonal_error<TypeParam>('L', 200, false);
    errors[1][i] = bidiagonal_error<TypeParam>(150, 140);
  }
  for (const auto& kind : errors) {
    for (const double error : kind) EXPECT_LE(error, allowed<TypeParam>(290));
  }
}

TYPED_TEST(DenseReductionsTest, DoWithoutMemory) {
  for (const bool and_later : {false, true}) {
    bool failed = true;
    // The failure moves to a later allocation each round, until a round in which none failed shows
    // that there are no more to try. With the full work array the results must be right in spite
    // of it.
    for (int k = 1; failed && k < 9; ++k) {
      const FailingAllocation failing(k, and_later);
      EXPECT_LE(tridiagonal_error<TypeParam>('U', 200, true), allowed<TypeParam>(200)) << k;
      EXPECT_LE((bidiagonal_error<TypeParam>(150, 140)), allowed<TypeParam>(290)) << k;
      failed = failing.failed();
    }
  }
  EXPECT_LE((bidiagonal_error<TypeParam>(150, 140, true)), allowed<TypeParam>(290));
  const FailingAllocation failing(1, true);
  // The least work was enough one line earlier, with memory. Without any, the routine has to
  // return a nonzero info, which bidiagonal_error gives as infinity.
  EXPECT_TRUE(std::isinf(bidiagonal_error<TypeParam>(150, 140, true))) << "not reported";
}

// Every output of a panel, also what the rest of the matrix needs.
TYPED_TEST(DenseReductionsTest, PanelsEqualTheKernels) {
  using T = TypeParam;
  const int64_t nb = 5;
  const auto expect_equal = [](const auto& ours, const auto& kernel, const char* what) {
    EXPECT_LE(max_difference(ours, kernel), allowed<T>(200)) << what;
  };
  struct Results {
    // The shapes below make `ours` and `kernel` separately, so random_vector must give the same
    // numbers each time. The later members are copies of earlier ones, so the order of the
    // declarations matters.
    Vector<T> a = random_vector<T>(200 * 200), x = Vector<T>(200 * 5), y = x;
    Vector<T> tauq = Vector<T>(200), taup = tauq;
    std::vector<Real<T>> d = std::vector<Real<T>>(200), e = d;
  };
  for (const char uplo : {'U', 'L'}) {
    const int64_t n = 200;
    Results ours;
    // The diagonal is made real before the copy, so that both routines get the same Hermitian
    // matrix.
    for (int64_t j = 0; j < n; ++j) ours.a[j * (n + 1)] = std::real(ours.a[j * (n + 1)]);
    Results kernel = ours;
    Routines<T>::latrd(&uplo, &n, &nb, ours.a.data(), &n, ours.e.data(), ours.tauq.data(),
                       ours.x.data(), &n);
    Routines<T>::latrd_alone(&uplo, &n, &nb, kernel.a.data(), &n, kernel.e.data(),
                             kernel.tauq.data(), kernel.x.data(), &n);
    // Only the rows of the rest are defined.
    for (int64_t j = 0; j < nb; ++j) {
      // The panel is the last five columns for the upper triangle and the first five for the lower
      // one. The same rows of w, 195 to 199 or 0 to 4, are cleared in both results before they are
      // compared.
      for (int64_t i = uplo == 'U' ? n - nb : 0; i < (uplo == 'U' ? n : nb); ++i) {
        ours.x[i + j * n] = kernel.x[i + j * n] = 0;
      }
    }
    expect_equal(ours.a, kernel.a, "a");
    expect_equal(ours.e, kernel.e, "e");
    expect_equal(ours.tauq, kernel.tauq, "tau");
    expect_equal(ours.x, kernel.x, "w");
  }
  const int64_t shapes[][2] = {{200, 150}, {150, 200}};
  for (const auto [m, n] : shapes) {
    Results ours, kernel;
    // The names m and n come from a structured binding, which a lambda cannot capture by reference
    // in C++17, so they are copied into variables of its own.
    const auto reduce = [&, m = m, n = n](auto* routine, Results& r) {
      routine(&m, &n, &nb, r.a.data(), &m, r.d.data(), r.e.data(), r.tauq.data(), r.taup.data(),
              r.x.data(), &m, r.y.data(), &n);
      for (int64_t j = 0; j < nb; ++j) {
        // The first five rows of x and y belong to the panel itself and are cleared in both
        // results, as they were for w.
        std::fill_n(&r.x[j * m], nb, T{});
        std::fill_n(&r.y[j * n], nb, T{});
      }
    };
    reduce(Routines<T>::labrd, ours);
    reduce(Routines<T>::labrd_alone, kernel);
    expect_equal(ours.a, kernel.a, "a");
    expect_equal(ours.d, kernel.d, "d");
    expect_equal(ours.e, kernel.e, "e");
    expect_equal(ours.tauq, kernel.tauq, "tauq");
    expect_equal(ours.taup, kernel.taup, "taup");
    expect_equal(ours.x, kernel.x, "x");
    expect_equal(ours.y, kernel.y, "y");
  }
}

}  // namespace
