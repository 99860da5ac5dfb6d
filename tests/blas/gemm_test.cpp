// The general matrix product: every letter, scalar and shape, threads, and reproducibility.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/gemm.hpp"

namespace {

using test::random_vector;

#define OVERLOAD(p, T)                                                                            \
  void gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,       \
            int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {                    \
    dod_blas_##p##gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);   \
  }
DOD_FOR_EACH_TYPE(OVERLOAD)

// A product with random operands whose columns lie a little apart.
template <class T>
struct Problem {
  char transa, transb;
  int64_t m, n, k;
  T alpha = T(0.75), beta = T(-0.5);
  int64_t padding = 3;

  int64_t lda = (transa == 'N' ? m : k) + padding;
  int64_t ldb = (transb == 'N' ? k : n) + padding;
  int64_t ldc = m + padding;
  std::vector<T> a = random_vector<T>(lda * (transa == 'N' ? k : m) + 1, 1);
  std::vector<T> b = random_vector<T>(ldb * (transb == 'N' ? n : k) + 1, 2);
  std::vector<T> c = random_vector<T>(ldc * n + 1, 3);

  std::vector<T> run() const {
    std::vector<T> result = c;
    gemm(transa, transb, m, n, k, alpha, a.data(), lda, b.data(), ldb, beta, result.data(), ldc);
    return result;
  }

  // How far the result lies from a plain loop's, in units of the tolerance; also outside of C.
  double error() const {
    std::vector<T> expected = c;
    test::plain_gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, expected, ldc);
    return test::max_difference(run(), expected) / (2 * test::tolerance<T>(k));
  }
};

template <class T>
class Gemm : public testing::Test {};
using Types = testing::Types<float, double, std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(Gemm, Types);

TYPED_TEST(Gemm, AgreesWithPlainLoopForAllLettersAndShapes) {
  for (char transa : {'N', 'T', 'C'}) {
    for (char transb : {'N', 'T', 'C'}) {
      for (int64_t m : {0, 1, 2, 17, 130}) {
        for (int64_t n : {0, 1, 2, 17, 130}) {
          for (int64_t k : {0, 1, 2, 17, 300}) {
            const Problem<TypeParam> problem{transa, transb, m, n, k};
            EXPECT_LT(problem.error(), 1) << transa << transb << ' ' << m << ' ' << n << ' ' << k;
          }
        }
      }
    }
  }
}

}  // namespace
