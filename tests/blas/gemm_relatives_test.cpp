// The three-multiplication product and the products with a real A, against a plain one in a wider
// type.
#include <dlfcn.h>
#include <dod/blas.h>
#include <dod/core/gemm.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"

// Checks the complex product made of three multiplications and the products of a real A with a
// complex B. The macro is applied to two kernel lists, and the tests later read the counts by
// kernel name. Four small structs tie operand types, entry point and kernel name together, and one
// typed fixture runs the same tests on each. That fixture lowers the processor class first; the
// last two tests use the base fixture directly and do without this.
#define COUNTED(name, parameters, arguments) \
  DOD_COUNT_KERNEL(dod_blas_x##name, #name, parameters, arguments)
DOD_GEMM3M_KERNELS(COUNTED)
DOD_MIXED_KERNELS(COUNTED)

namespace {

using namespace test;

struct cgemm3m {
  using A = dod_complex_float;
  using T = dod_complex_float;
  static constexpr auto* run = dod_blas_cgemm3m;
  static constexpr const char* kernel = "cgemm3m";
};
struct zgemm3m {
  using A = dod_complex_double;
  using T = dod_complex_double;
  static constexpr auto* run = dod_blas_zgemm3m;
  static constexpr const char* kernel = "zgemm3m";
};
// Only A is real here. B, C and both scalars have the complex type T, which is why the fixture
// keeps A and T apart.
struct scgemm {
  using A = float;
  using T = dod_complex_float;
  static constexpr auto* run = dod_blas_scgemm;
  static constexpr const char* kernel = "scgemm";
};
struct dzgemm {
  using A = double;
  using T = dod_complex_double;
  static constexpr auto* run = dod_blas_dzgemm;
  static constexpr const char* kernel = "dzgemm";
};

template <class Routine>
class GemmRelativesTest : public ThreadedTest {
 protected:
  using A = typename Routine::A;
  using T = typename Routine::T;

  // Newer processors have no use for three products.
  void SetUp() override {
    // The base fixture is set up first, and the processor class is changed on top of it.
    ThreadedTest::SetUp();
    pretend(dod::kAvx2);
  }

  // Runs the routine on random data; gives its error.
  double error(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, T beta,
               bool nan_operands = false) {
    GemmData<T, A> data(transa, transb, m, n, k, beta);
    // One NaN in each operand is enough to reach C if either is multiplied in. C itself gets none.
    if (nan_operands) data.a[0] = NAN, data.b[0] = T(NAN);
    Vector<T> c = data.c;
    Routine::run(&transa, &transb, &m, &n, &k, &alpha, data.a.data(), &data.lda, data.b.data(),
                 &data.ldb, &beta, c.data(), &data.ldc);
    return data.error(alpha, c);
  }
};
using Routines = testing::Types<cgemm3m, zgemm3m, scgemm, dzgemm>;
TYPED_TEST_SUITE(GemmRelativesTest, Routines);

TYPED_TEST(GemmRelativesTest, EqualsPlainProduct) {
  using T = typename TypeParam::T;
  struct Shape {
    int64_t m, n, k;
  };
  // Both scalars have an imaginary part, also where A is real, so a routine that used only their
  // real parts would be noticed.
  const T alpha(0.5, -1.5), beta(-0.25, 2);
  for (const auto& [m, n, k] : {Shape{1, 1, 1},
                                {0, 5, 5},
                                {9, 9, 9},
                                {8, 40, 30},
                                {30, 7, 0},
                                {300, 130, 261},
                                {70, 900, 40},
                                {3, 20, 4000}}) {
    for (char transa : {'N', 'T', 'C'}) {
      for (char transb : {'N', 'T', 'C'}) {
        EXPECT_LE(this->error(transa, transb, m, n, k, alpha, beta), 10)
            << transa << transb << " " << m << " " << n << " " << k;
      }
    }
    // Scalars of 0 and 1 are tried separately with plain letters, as the loops above use general
    // ones only.
    for (T other_beta : {T(0), T(1)}) {
      EXPECT_LE(this->error('N', 'N', m, n, k, T(1), other_beta), 10)
          << other_beta << " " << m << " " << n << " " << k;
    }
  }
}

TYPED_TEST(GemmRelativesTest, ZeroAlphaKeepsNanOut) {
  using T = typename TypeParam::T;
  for (T beta : {T(0), T(1), T(2)}) {
    // The error must be exactly 0, not merely small. ThreadsLargeProductsOnly shows that a size of
    // 200 is shared by eight threads.
    for (int64_t size : {5, 200})
      EXPECT_EQ(this->error('N', 'N', size, size, size, T(0), beta, true), 0);
  }
}

TYPED_TEST(GemmRelativesTest, StrictResultsDoNotDependOnThreads) {
  using T = typename TypeParam::T;
  const GemmData<T, typename TypeParam::A> data('N', 'N', 151, 151, 158, T(1));
  for (const char* branch : {"AVX,STRICT", "AVX2,STRICT"}) {
    // A mode that cannot be set is left out.
    if (!dod_serv_cbwr_set(branch)) continue;
    Vector<T> first;
    for (const int threads : {1, 3, 8}) {
      dod_serv_set_num_threads(threads);
      // Beta is 1, so C is an input as well. Every run needs a fresh copy, or it would add to the
      // previous result.
      Vector<T> c = data.c;
      const T alpha = 2;
      TypeParam::run(&data.transa, &data.transb, &data.m, &data.n, &data.k, &alpha, data.a.data(),
                     &data.lda, data.b.data(), &data.ldb, &data.beta, c.data(), &data.ldc);
      if (first.empty()) first = c;
      EXPECT_TRUE(c == first) << branch << " on " << threads;
    }
  }
  // Ends the global mode for the tests that follow.
  dod_serv_cbwr_set("OFF");
}

TYPED_TEST(GemmRelativesTest, ThreadsLargeProductsOnly) {
  using T = typename TypeParam::T;
  // A small complex product is an ordinary one.
  const int small = std::is_same_v<typename TypeParam::A, T> ? 0 : 1;
  for (auto [size, threads] : {std::pair{10, small}, {200, 8}}) {
    reset_kernel_calls();
    this->error('N', 'N', size, size, size, T(1), T(0));
    // Together the two checks mean one kernel call per thread: at size 200, eight calls on eight
    // threads.
    EXPECT_EQ(kernel_calls(TypeParam::kernel).count, threads);
    EXPECT_EQ(kernel_calls(TypeParam::kernel).threads, threads);
  }
}

// Past the driver, too: any letter but N transposes, and without an inner dimension A has no rows
// that a column would need room for.
TEST_F(ThreadedTest, TakesTheSameArgumentsPastTheDriver) {
  const int64_t one = 1;
  const dod_complex_double alpha(2, 1);
  for (const int64_t k : {0, 7}) {
    // The reference is built with T while the call below passes X, so they agree only if X
    // transposes. For k = 0 the call passes a leading dimension of 1 although A would have five
    // rows.
    GemmData<dod_complex_double> data(k > 0 ? 'T' : 'N', 'N', 5, 4, k, 2);
    auto c = data.c;
    dod_blas_zgemm3m_direct(k > 0 ? "X" : "N", "N", &data.m, &data.n, &k, &alpha, data.a.data(),
                            k > 0 ? &data.lda : &one, data.b.data(), &data.ldb, &data.beta,
                            c.data(), &data.ldc);
    EXPECT_LE(data.error(alpha, c), 10) << k;
  }
}

TEST_F(ThreadedTest, LeavesComplexProductsToGemmWithAvx512) {
  // This fixture does not lower the processor class, so the test needs a machine that has the
  // instructions.
  if (dod::processor_profile().code_path < dod::kAvx512) GTEST_SKIP();
  reset_kernel_calls();
  const GemmData<dod_complex_double> data('N', 'N', 200, 200, 200, 0);
  auto c = data.c;
  const dod_complex_double alpha = 1;
  dod_blas_zgemm3m("N", "N", &data.m, &data.n, &data.k, &alpha, data.a.data(), &data.lda,
                   data.b.data(), &data.ldb, &data.beta, c.data(), &data.ldc);
  // Correct numbers alone would not tell which routine did the work; the two counters show that
  // the ordinary kernel did.
  EXPECT_EQ(kernel_calls("zgemm3m").count, 0);
  EXPECT_EQ(kernel_calls("zgemm").threads, 8);
  EXPECT_LE(data.error(alpha, c), 10);
}

}  // namespace
