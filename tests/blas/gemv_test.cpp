// The matrix-vector product: the same whatever way the threads cut it, and cut only where it pays.
#include "tests/kit/gemv.hpp"

#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "core/service/profile.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"

namespace {

using namespace test;

template <class T>
struct Gemv;
#define ROUTINES(p, T)                               \
  template <>                                        \
  struct Gemv<T> {                                   \
    static constexpr auto* run = dod_blas_##p##gemv; \
    static constexpr const char* kernel = #p "gemv"; \
  };
DOD_FOR_EACH_TYPE(ROUTINES)

template <class T>
class GemvTest : public ThreadedTest {};
using Types = testing::Types<float, double, dod_complex_float, dod_complex_double>;
TYPED_TEST_SUITE(GemvTest, Types);

// An m x n matrix whose columns are padded with values that must not be read.
template <class T>
struct Matrix {
  int64_t m, n, lda = m + 5;
  std::vector<T> a = random_vector<T>(lda * n);

  Matrix(int64_t m, int64_t n) : m(m), n(n) {
    for (int64_t j = 0; j < n; ++j) std::fill_n(&a[m + j * lda], lda - m, T(NAN));
  }

  void expect_plain_product(char letter, int64_t incx, int64_t incy, T beta) const {
    const bool plain = letter == 'N' || letter == 'n';
    const int64_t length = plain ? m : n, terms = plain ? n : m;
    const auto x = random_vector<T>(span(terms, incx), 2);
    auto y = random_vector<T>(span(length, incy), 3);
    if (beta == T{}) std::fill(y.begin(), y.end(), T(NAN));
    auto expected = y;
    const T alpha = random_vector<T>(1, 7)[0];
    plain_gemv(letter, m, n, alpha, a, lda, x, incx, beta, expected, incy);
    Gemv<T>::run(&letter, &m, &n, &alpha, a.data(), &lda, x.data(), &incx, &beta, y.data(), &incy);
    EXPECT_LE(max_difference(y, expected), 4 * tolerance<T>(terms))
        << letter << " " << m << " x " << n << " increments " << incx << " " << incy << " beta "
        << beta;
  }
};

TYPED_TEST(GemvTest, EqualsPlainLoop) {
  using T = TypeParam;
  // Long sums and short ones, shared by rows and by columns, fewer rows than threads, one thread.
  for (auto [m, n] :
       {std::pair{1, 5000}, {5000, 1}, {60, 700}, {101, 107}, {101, 3001}, {20001, 43}}) {
    const Matrix<T> matrix(m, n);
    matrix.expect_plain_product('N', 1, 1, 0);
    matrix.expect_plain_product('n', -1, -3, 1);
    matrix.expect_plain_product('T', 3, 1, 2);
    matrix.expect_plain_product('t', 1, -1, 0);
    matrix.expect_plain_product('C', -3, 2, -1);
  }
  const Matrix<T> large(3000, 2000);
  large.expect_plain_product('N', 1, 1, 2);
  large.expect_plain_product('T', 1, 1, 1);
  large.expect_plain_product('c', -1, 1, 0);
}

TYPED_TEST(GemvTest, EqualsPlainLoopWithEveryInstructionSet) {
  const Matrix<TypeParam> matrix(301, 107);
  for (int32_t code_path : {dod::kSse4, dod::kAvx2}) {
    this->pretend(code_path);
    matrix.expect_plain_product('N', 1, 1, 2);
    matrix.expect_plain_product('T', 1, 2, 0);
    matrix.expect_plain_product('C', -1, 1, 1);
  }
}

TYPED_TEST(GemvTest, MultipliesWithoutMemoryForPartialSums) {
  using T = TypeParam;
  for (auto [letter, m, n] : {std::tuple{'N', 101, 3001}, {'T', 20001, 43}}) {
    const Matrix<T> matrix(m, n);
    const FailingAllocation failing(1);
    matrix.expect_plain_product(letter, 1, 1, 2);
    EXPECT_TRUE(failing.failed());
  }
}

TYPED_TEST(GemvTest, KeepsInfinitePartsApart) {
  using T = TypeParam;
  const T infinite = Real<T>(INFINITY), alpha = 1, beta = 1;
  for (auto [letter, m, n] : {std::tuple{'N', 101, 3001}, {'T', 20001, 43}}) {
    const int64_t rows = m, columns = n, one = 1;
    const std::vector<T> a(rows * columns, 1), x(std::max(m, n), 1);
    std::vector<T> y(std::min(m, n), infinite);
    Gemv<T>::run(&letter, &rows, &columns, &alpha, a.data(), &rows, x.data(), &one, &beta, y.data(),
                 &one);
    EXPECT_EQ(y, std::vector<T>(y.size(), infinite)) << letter;
  }
}

TYPED_TEST(GemvTest, LeavesResultOfEmptyMatrixAlone) {
  using T = TypeParam;
  const int64_t none = 0, some = 1000, one = 1;
  const T scalar = 0;
  T y = 5;
  reset_kernel_calls();
  for (auto [m, n] : {std::pair{&none, &some}, {&some, &none}}) {
    Gemv<T>::run("N", m, n, &scalar, nullptr, &some, nullptr, &one, &scalar, &y, &one);
  }
  EXPECT_EQ(y, T(5));
  EXPECT_EQ(kernel_calls(Gemv<T>::kernel).count, 0);
}

struct Processor {
  Processor() : saved(dod::processor_profile()) {}
  ~Processor() { dod::processor_profile() = saved; }
  const dod::ProcessorProfile saved;
};

TEST(GemvThreads, FollowTheShape) {
  const Processor restore_at_end;
  struct Case {
    int threads;  // allowed
    char letter;
    int64_t m, n;
    int used;
    int dynamic = 0;
    int code_path = dod::kAvx512;
  };
  for (const Case& c : {
           Case{8, 'N', 100, 107, 1},
           Case{4, 'N', 100, 108, 4},  // too small a product, and not
           Case{4, 'N', 40, 440, 4},
           Case{8, 'N', 40, 440, 1},  // rows for each thread
           Case{8, 'T', 150, 100, 1},
           Case{8, 'T', 171, 100, 8},  // work for each thread
           Case{8, 'N', 4000, 600, 8},
           Case{8, 'T', 10000, 20, 8},  // long sums
           Case{16, 'N', 200, 100, 1},
           Case{16, 'N', 200, 100, 6, 1},  // fewer threads if allowed
           Case{8, 'N', 63, 63, 1, 0, dod::kSse4},
           Case{8, 'T', 300, 64, 8, 0, dod::kSse4},
           Case{8, 'N', 3000, 3000, 1, 0, dod::kBaseline},
           Case{1, 'N', 3000, 3000, 1},
       }) {
    dod::processor_profile().code_path = c.code_path;
    dod_serv_set_dynamic(c.dynamic);
    dod_serv_set_num_threads_local(c.threads);
    const std::vector<double> a(c.m * c.n), x(std::max(c.m, c.n));
    std::vector<double> y(x.size());
    const double alpha = 1, beta = 1;
    const int64_t one = 1;
    reset_kernel_calls();
    dod_blas_dgemv(&c.letter, &c.m, &c.n, &alpha, a.data(), &c.m, x.data(), &one, &beta, y.data(),
                   &one);
    EXPECT_EQ(kernel_calls("dgemv").threads, c.used) << c.letter << " " << c.m << " x " << c.n;
    EXPECT_EQ(kernel_calls("dgemv").count, c.used) << c.letter << " " << c.m << " x " << c.n;
  }
  dod_serv_set_num_threads_local(0);
}

}  // namespace
