// The matrix-vector product: the same whatever way the threads cut it, and cut only where it pays.
#include "tests/kit/gemv.hpp"

#include "src/blas/threaded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Threaded;

// Checks Threaded<T>::gemv against plain_gemv for the types in Precisions, then its edge cases and
// its use of threads. Matrix owns the operand, and its expect_plain_product makes the vectors,
// runs both versions on equal copies of y and compares the results. The product tests vary shapes,
// increments, factors, code paths and failing allocations around that method. The tests with
// infinities, empty matrices and thread counts call gemv directly; the last two read kernel
// counters, which have to be reset before the call.
template <class T>
class GemvTest : public ThreadedTest {};
TYPED_TEST_SUITE(GemvTest, Precisions);

// An m x n matrix whose columns are padded with values that must not be read.
template <class T>
struct Matrix {
  // Members are initialized in the order of declaration: lda needs m, and the size of a needs lda
  // and n, so this order has to stay.
  int64_t m, n, lda = m + 5;
  Vector<T> a = random_vector<T>(lda * n);

  Matrix(int64_t m, int64_t n) : m(m), n(n) {
    // The five elements below each column become NaN. One of them read by mistake would turn the
    // sum it enters into NaN and fail the comparison.
    for (int64_t j = 0; j < n; ++j) std::fill_n(&a[m + j * lda], lda - m, T(NAN));
  }

  void expect_plain_product(char letter, int64_t incx, int64_t incy, T beta) const {
    const bool plain = letter == 'N' || letter == 'n';
    const int64_t length = plain ? m : n, terms = plain ? n : m;
    const auto x = random_vector<T>(span(terms, incx), 2);
    auto y = random_vector<T>(span(length, incy), 3);
    // With beta zero the old y must be overwritten, not multiplied, since zero times NaN is still
    // NaN. The copy for the plain loop is taken afterwards, so both versions start from the same
    // y.
    if (beta == T{}) std::fill(y.begin(), y.end(), T(NAN));
    auto expected = y;
    const T alpha = random_vector<T>(1, 7)[0];
    plain_gemv(letter, m, n, alpha, a, lda, x, incx, beta, expected, incy);
    Threaded<T>::gemv(letter, m, n, alpha, a.data(), lda, x.data(), incx, beta, y.data(), incy);
    // The bound depends on the number of products in one element of y: for 1 x 5000 that is 5000
    // terms with 'N' and 1 with 'T'.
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
    // Made after the matrix, so that the operand exists before an allocation can fail. The check
    // of failed() below proves that the product did ask for memory; without it the test could pass
    // untried.
    const FailingAllocation failing(1);
    matrix.expect_plain_product(letter, 1, 1, 2);
    EXPECT_TRUE(failing.failed());
  }
}

TYPED_TEST(GemvTest, KeepsInfinitePartsApart) {
  using T = TypeParam;
  // For complex types this is infinity with an imaginary part of zero. A full complex
  // multiplication by beta = 1 would compute infinity times 0 for the imaginary part, a NaN, which
  // compares unequal to the expected value.
  const T infinite = Real<T>(INFINITY);
  for (auto [letter, m, n] : {std::tuple{'N', 101, 3001}, {'T', 20001, 43}}) {
    const Vector<T> a(m * n, 1), x(std::max(m, n), 1);
    Vector<T> y(std::min(m, n), infinite);
    Threaded<T>::gemv(letter, m, n, 1, a.data(), m, x.data(), 1, 1, y.data(), 1);
    EXPECT_EQ(y, Vector<T>(y.size(), infinite)) << letter;
  }
}

TYPED_TEST(GemvTest, ScalesByInfinity) {
  using T = TypeParam;
  T one = 1, infinite = Real<T>(INFINITY);
  // Both parts of y start at 1, so both become infinite. An imaginary part of 0 would meet
  // infinity times zero and give NaN.
  if constexpr (is_complex<T>) one.imag(1), infinite.imag(INFINITY);
  for (auto [letter, m, n] : {std::tuple{'N', 3, 100}, {'N', 100, 3}, {'T', 3, 100}}) {
    const Vector<T> a(m * n, 1), x(std::max(m, n), 1);
    Vector<T> y(letter == 'N' ? m : n, one);
    Threaded<T>::gemv(letter, m, n, 1, a.data(), m, x.data(), 1, INFINITY, y.data(), 1);
    EXPECT_EQ(y, Vector<T>(y.size(), infinite)) << letter << " " << m << " x " << n;
  }
}

TYPED_TEST(GemvTest, LeavesResultOfEmptyMatrixAlone) {
  using T = TypeParam;
  T y = 5;
  reset_kernel_calls();
  for (auto [m, n] : {std::pair{0, 1000}, {1000, 0}}) {
    // The single y stands for both vectors and A is null, so nothing may be read or written. The
    // 1000 x 0 case would otherwise clear 1000 elements, as beta is zero.
    Threaded<T>::gemv('N', m, n, 0, static_cast<const T*>(nullptr), 1000, &y, 1, 0, &y, 1);
  }
  EXPECT_EQ(y, T(5));
  EXPECT_EQ(kernel_calls<T>("gemv").count, 0);
}

using GemvThreads = ThreadedTest;

TEST_F(GemvThreads, FollowTheMatrix) {
  struct Case {
    int threads;  // allowed
    char letter;
    int64_t m, n;
    int used;
    // A case that names no code path runs with this one.
    int code_path = dod::kAvx512;
  };
  for (const Case& c : {
           Case{8, 'N', 70, 70, 1},  // from 40 KB of A on
           Case{8, 'N', 80, 80, 8},
           Case{8, 'T', 200, 128, 8},
           Case{3, 'T', 300, 300, 3},
           Case{8, 'N', 4000, 600, 8},
           Case{8, 'T', 100000, 1, 8},  // one long sum
           Case{8, 'N', 3000, 3000, 1, dod::kBaseline},
           Case{1, 'N', 3000, 3000, 1},
       }) {
    pretend(c.code_path);
    dod_serv_set_num_threads(c.threads);
    const std::vector<double> a(c.m * c.n), x(std::max(c.m, c.n));
    // As long as the larger dimension, which suffices for either letter.
    std::vector<double> y(x.size());
    reset_kernel_calls();
    Threaded<double>::gemv(c.letter, c.m, c.n, 1, a.data(), c.m, x.data(), 1, 1, y.data(), 1);
    EXPECT_EQ(kernel_calls("dgemv").threads, c.used) << c.letter << " " << c.m << " x " << c.n;
    // Equal numbers of calls and threads mean one kernel call per thread. For 70 x 70 doubles A
    // has 39200 bytes and stays on one thread; 80 x 80 has 51200 and takes eight.
    EXPECT_EQ(kernel_calls("dgemv").count, c.used) << c.letter << " " << c.m << " x " << c.n;
  }
}

}  // namespace
