// The updates of one triangle of C: the triangle is right, the other one stays as it was, and a
// Hermitian result has a real diagonal.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include <string>

#include "tests/kit/gemm.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Checks the updates of one triangle against plain_gemm, which computes the whole square. A Case
// describes one update: check builds the operands, puts NaN where the routine must not read,
// computes the expected square and compares only the triangle. Its method call sends the same
// operands to the routine of each kind, and some tests use it alone with operands of their own.
// The remaining tests look at strict reproducibility, unusual letters and depths, missing memory
// and alpha 0.
template <class T>
struct Routines {
  static constexpr auto* gemmt = DOD_ROUTINE(T, dod_blas_, gemmt);
  static constexpr auto* syrk = DOD_ROUTINE(T, dod_blas_, syrk);
  static constexpr auto* syrk_direct = DOD_ROUTINE(T, dod_blas_, syrk_direct);
  static constexpr auto* syr2k = DOD_ROUTINE(T, dod_blas_, syr2k);
};

// The two overloads let call pick the routine by the type of its pointers, as only complex types
// have a Hermitian one.
void herk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,
          const float* alpha, const dod_complex_float* a, const int64_t* lda, const float* beta,
          dod_complex_float* c, const int64_t* ldc) {
  dod_blas_cherk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}
void herk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,
          const double* alpha, const dod_complex_double* a, const int64_t* lda, const double* beta,
          dod_complex_double* c, const int64_t* ldc) {
  dod_blas_zherk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}
// The argument serves only to choose the overload; its value is not used.
constexpr auto* her2k_of(float) { return dod_blas_cher2k; }
constexpr auto* her2k_of(double) { return dod_blas_zher2k; }

// The order matters: kinds from kHerk on count as Hermitian, and real types run only the three
// before it.
enum Kind { kGemmt, kSyrk, kSyr2k, kHerk, kHer2k };

// One call and what it must give.
template <class T>
struct Case {
  Kind kind;
  char uplo, trans;
  int64_t n, k;
  T alpha, beta;

  void check() const {
    const bool plain = trans == 'N', hermitian = kind >= kHerk,
               twofold = kind == kSyr2k || kind == kHer2k;
    // The tests pass 'T' to Hermitian routines as well, and the result must then be that of the
    // conjugate transpose.
    const char transposed = hermitian ? 'C' : 'T';
    const char first = plain ? 'N' : transposed, second = plain ? transposed : 'N';
    // A and B have n rows when plain and k when transposed. For n = 17 and k = 9 with 'T' that
    // gives lda 12, ldb 14, ldc 22 and 17 columns.
    const int64_t lda = (plain ? n : k) + 3, ldb = lda + 2, ldc = n + 5, across = plain ? k : n;
    const auto a = random_vector<T>(lda * across), b = random_vector<T>(ldb * across, 2);
    auto c = random_vector<T>(ldc * n, 3);
    const bool upper = uplo == 'U';
    // The test i < n leaves out the padding rows, which would otherwise count as part of a lower
    // triangle.
    const auto inside = [&](int64_t i, int64_t j) { return i < n && (upper ? i <= j : i >= j); };
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < ldc; ++i) {
        // What must not be read: all of C where beta is 0, and else what lies outside the triangle.
        if (!inside(i, j) || beta == T{}) c[i + j * ldc] = NAN;
      }
      if constexpr (is_complex<T>) {
        // A Hermitian update must take the diagonal as real whatever is stored there, so NaN in
        // its imaginary part must not spread.
        if (hermitian) c[j * (ldc + 1)].imag(NAN);
      }
    }

    auto expected = c;
    if constexpr (is_complex<T>) {
      // The plain product does read the imaginary parts, so the expected matrix starts with the
      // zeros that the routine has to assume.
      if (hermitian)
        for (int64_t j = 0; j < n; ++j) expected[j * (ldc + 1)].imag(0);
    }
    // A rank-k update multiplies A by itself, while the other kinds have a second operand.
    const bool with_b = twofold || kind == kGemmt;
    plain_gemm(first, second, n, n, k, alpha, a, lda, with_b ? b : a, with_b ? ldb : lda, beta,
               expected, ldc);
    if (twofold) {
      // Adds the second half of a rank-2k update, B times A. Beta is 1 because the first product
      // has already scaled C, and a Hermitian update conjugates alpha here.
      plain_gemm(first, second, n, n, k, conj_if(hermitian, alpha), b, ldb, a, lda, T(1), expected,
                 ldc);
    }

    call(a, lda, b, ldb, c, ldc, first, second);
    double worst = 0;
    int64_t touched = 0;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < ldc; ++i) {
        const T got = c[i + j * ldc];
        if (!inside(i, j)) {
          touched += got == got;  // NaN before, NaN after
          continue;
        }
        const double difference = std::abs(Wide<T>(got) - Wide<T>(expected[i + j * ldc]));
        worst = difference <= worst ? worst : difference;  // so that NaN stays
      }
      if constexpr (is_complex<T>) {
        // The imaginary part must be exactly 0, not just small.
        if (hermitian) EXPECT_EQ(c[j * (ldc + 1)].imag(), 0);
      }
    }
    // The diagonal's sums of squares grow with k, and their rounding with them.
    const double rounding =
        std::numeric_limits<Real<T>>::epsilon() * (k + 8) * (1 + std::sqrt(k) / 8);
    EXPECT_LE(worst, 2 * rounding) << describe();
    EXPECT_EQ(touched, 0) << describe();
  }

  // Only gemmt uses first and second; the other routines get trans. For real types the two
  // Hermitian kinds do nothing.
  void call(const Vector<T>& a, int64_t lda, const Vector<T>& b, int64_t ldb, Vector<T>& c,
            int64_t ldc, char first, char second) const {
    using R = Routines<T>;
    if (kind == kGemmt) {
      R::gemmt(&uplo, &first, &second, &n, &k, &alpha, a.data(), &lda, b.data(), &ldb, &beta,
               c.data(), &ldc);
    } else if (kind == kSyrk) {
      R::syrk(&uplo, &trans, &n, &k, &alpha, a.data(), &lda, &beta, c.data(), &ldc);
    } else if (kind == kSyr2k) {
      R::syr2k(&uplo, &trans, &n, &k, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c.data(),
               &ldc);
    } else if constexpr (is_complex<T>) {
      // Both scalars of herk are real, and so is beta of her2k. An imaginary part would be dropped
      // here but not in the expected result, so cases must not give one.
      const Real<T> real_alpha = alpha.real(), real_beta = beta.real();
      if (kind == kHerk) {
        herk(&uplo, &trans, &n, &k, &real_alpha, a.data(), &lda, &real_beta, c.data(), &ldc);
      } else {
        her2k_of(Real<T>{})(&uplo, &trans, &n, &k, &alpha, a.data(), &lda, b.data(), &ldb,
                            &real_beta, c.data(), &ldc);
      }
    }
  }

  std::string describe() const {
    return std::string{"kind "} + char('0' + kind) + " " + uplo + trans + " n " +
           std::to_string(n) + " k " + std::to_string(k);
  }
};

template <class T>
class RankUpdateTest : public ThreadedTest {
 protected:
  // Real types stop before the Hermitian kinds.
  static constexpr int kKinds = is_complex<T> ? 5 : 3;
};
TYPED_TEST_SUITE(RankUpdateTest, Precisions);

TYPED_TEST(RankUpdateTest, UpdatesOneTriangle) {
  using T = TypeParam;
  struct Size {
    int64_t n, k;
  };
  for (int kind = 0; kind < this->kKinds; ++kind) {
    for (const Size size : {Size{1, 1}, {17, 9}, {60, 3000}, {333, 70}, {500, 300}}) {
      for (const char uplo : {'U', 'L'}) {
        for (const char trans : {'N', 'T'}) {
          // A Hermitian routine takes the real part of a scalar that must be real.
          const T alpha = kind == kHer2k ? random_vector<T>(1)[0] : T(0.75);
          Case<T>{Kind(kind), uplo, trans, size.n, size.k, alpha, T(0.5)}.check();
        }
      }
    }
    // With beta 0 all of C starts as NaN, so the routine must overwrite the triangle and not scale
    // it.
    Case<T>{Kind(kind), 'U', 'N', 200, 100, T(1), T(0)}.check();
    // Without depth there is no product, and the triangle is only scaled by beta.
    Case<T>{Kind(kind), 'L', 'N', 50, 0, T(1), T(0.5)}.check();
  }
}

// Threads meet at other elements when there are more of them, and the inner dimension is longer
// than the kernels take at once.
TYPED_TEST(RankUpdateTest, StrictResultsDoNotDependOnThreads) {
  using T = TypeParam;
  dod::processor_profile().mode |= dod::kStrict;
  for (const auto& [n, k] : {std::pair<int64_t, int64_t>{203, 700}, {90, 2000}}) {
    const auto a = random_vector<T>(n * k), b = random_vector<T>(n * k, 2);
    for (int kind = 0; kind < this->kKinds; ++kind) {
      // Odd kinds update the upper triangle and even ones the lower, which covers both without
      // doubling the runs.
      const Case<T> update{Kind(kind), kind % 2 ? 'U' : 'L', 'N', n, k, T(0.7), T(0.3)};
      Vector<T> first;
      for (int threads : {1, 3, 8}) {
        dod_serv_set_num_threads(threads);
        auto c = random_vector<T>(n * n, 3);
        update.call(a, n, b, n, c, n, 'N', 'T');
        // The run on one thread comes first and becomes the reference, which larger teams must
        // match exactly.
        if (first.empty()) first = c;
        EXPECT_EQ(c, first) << update.describe() << " threads " << threads;
      }
    }
  }
}

TYPED_TEST(RankUpdateTest, TakesUnknownLettersForPlainOperands) {
  using T = TypeParam;
  const int64_t n = 70;
  const auto a = random_vector<T>(n * n), b = random_vector<T>(n * n, 2);
  Vector<T> c(n * n), expected(n * n);
  // Neither letter is a known one, and both must act like 'N'. The 'N' within the case plays no
  // part for gemmt.
  Case<T>{kGemmt, 'U', 'N', n, n, T(1), T(0)}.call(a, n, b, n, c, n, 'x', '?');
  plain_gemm('N', 'N', n, n, n, T(1), a, n, b, n, T(0), expected, n);
  // Clears what lies below the diagonal, n - j - 1 elements in column j, because C started as
  // zeros and must still have them there.
  for (int64_t j = 0; j < n; ++j) std::fill_n(&expected[j * n] + j + 1, n - j - 1, T(0));
  EXPECT_LE(max_difference(c, expected), 4 * tolerance<T>(n));
}

// As the threaded update does: any letter but N transposes A, and a negative depth is none.
TYPED_TEST(RankUpdateTest, DirectEntryTakesEveryLetterAndDepth) {
  using T = TypeParam;
  const int64_t n = 20;
  const auto a = random_vector<T>(n * n);
  const T alpha = T(0.75), beta = T(0.5);
  for (const int64_t k : {n, int64_t(-1)}) {
    Vector<T> c(n * n, T(2)), expected = c;
    Routines<T>::syrk_direct("L", "C", &n, &k, &alpha, a.data(), &n, &beta, c.data(), &n);
    // The letter 'C' must only transpose, so a complex A is not conjugated. A depth of -1 counts
    // as 0, which leaves beta times C.
    plain_gemm('T', 'N', n, n, std::max<int64_t>(k, 0), alpha, a, n, a, n, beta, expected, n);
    // Puts back the j elements above the diagonal of column j, which the lower update must not
    // touch.
    for (int64_t j = 0; j < n; ++j) std::fill_n(&expected[j * n], j, T(2));
    EXPECT_LE(max_difference(c, expected), tolerance<T>(n)) << k;
  }
}

TYPED_TEST(RankUpdateTest, LivesWithoutMemory) {
  // Stays in force for both updates below, until the end of the test.
  const FailingAllocation none(1, true);
  Case<TypeParam>{kSyrk, 'L', 'N', 60, 3000, TypeParam(1), TypeParam(2)}.check();
  Case<TypeParam>{kSyr2k, 'U', 'T', 700, 300, TypeParam(1), TypeParam(2)}.check();
  // Makes sure that memory was in fact asked for and refused.
  EXPECT_TRUE(none.failed());
}

TYPED_TEST(RankUpdateTest, AlphaZeroKeepsNanOfTheOperandsOut) {
  using T = TypeParam;
  const int64_t n = 40, k = 30;
  const Vector<T> a(n * k, T(NAN));
  Vector<T> c(n * n, T(2));
  const T alpha = 0, beta = 0.5;
  Routines<T>::syrk("U", "N", &n, &k, &alpha, a.data(), &n, &beta, c.data(), &n);
  // The diagonal is scaled to 2 * 0.5 = 1 without any NaN from A. The next element, c[1], lies
  // below it in column 0 and keeps its 2.
  EXPECT_EQ(c[0], T(1));
  EXPECT_EQ(c[1], T(2));
}

}  // namespace
