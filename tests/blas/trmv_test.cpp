// Products and solves with a triangular matrix and one vector, for all letters.
#include "src/blas/threaded.hpp"
#include "tests/kit/gemv.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Threaded;

template <class T>
class TriangularTest : public ThreadedTest {};
TYPED_TEST_SUITE(TriangularTest, Precisions);

// A triangle whose solves are well conditioned; everything that is not stored is NaN. The same
// matrix with its zeros and ones stands in whole.
template <class T>
struct Matrix {
  char uplo, diag;
  int64_t n, lda = n + 3;
  Vector<T> a = random_vector<T>(lda * n), whole = Vector<T>(n * n);

  Matrix(char uplo, char diag, int64_t n) : uplo(uplo), diag(diag), n(n) {
    const bool upper = uplo == 'U' || uplo == 'u', unit = diag == 'U' || diag == 'u';
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < lda; ++i) {
        T& entry = a[i + j * lda];
        const bool stored = i < n && (i == j ? !unit : upper == (i < j));
        if (!stored) {
          entry = T(NAN);
          if (i == j) whole[i + j * n] = 1;
          continue;
        }
        entry = i == j ? entry + T(3) : entry / T(std::sqrt(double(n)));
        whole[i + j * n] = entry;
      }
    }
  }

  void expect_product_and_solution(char trans, int64_t incx) const {
    const auto x = random_vector<T>(span(n, incx), 2);
    auto product = x, expected = x;
    plain_gemv(trans, n, n, T(1), whole, n, x, incx, T(0), expected, incx);
    Threaded<T>::trmv(uplo, trans, diag, n, a.data(), lda, product.data(), incx);
    EXPECT_LE(max_difference(product, expected), 4 * tolerance<T>(n))
        << "trmv " << uplo << trans << diag << " " << n << " increment " << incx;

    auto solution = expected;
    Threaded<T>::trsv(uplo, trans, diag, n, a.data(), lda, solution.data(), incx);
    EXPECT_LE(max_difference(solution, x), 16 * tolerance<T>(n))
        << "trsv " << uplo << trans << diag << " " << n << " increment " << incx;
  }
};

TYPED_TEST(TriangularTest, ProductEqualsPlainLoopAndSolveUndoesIt) {
  for (auto [n, threads] : {std::pair{1, 8}, {96, 8}, {307, 8}, {1021, 8}, {1100, 1}}) {
    dod_serv_set_num_threads(threads);
    for (auto [uplo, diag, incx] :
         {std::tuple{'U', 'N', 1}, {'L', 'N', -1}, {'u', 'U', -3}, {'l', 'u', 2}}) {
      const Matrix<TypeParam> matrix(uplo, diag, n);
      for (char trans : {'N', 'T', 'C'}) matrix.expect_product_and_solution(trans, incx);
    }
  }
}

TYPED_TEST(TriangularTest, AgreesWithEveryInstructionSet) {
  for (int32_t code_path : {dod::kSse4, dod::kAvx2}) {
    this->pretend(code_path);
    for (char uplo : {'U', 'L'}) {
      const Matrix<TypeParam> matrix(uplo, 'N', 301);
      for (char trans : {'N', 'C'}) matrix.expect_product_and_solution(trans, 1);
    }
  }
}

TYPED_TEST(TriangularTest, MultipliesWithoutMemoryForTheOldVector) {
  const Matrix<TypeParam> matrix('U', 'N', 500);
  testing::internal::CaptureStderr();
  testing::internal::CaptureStdout();
  {
    const FailingAllocation failing(1);
    matrix.expect_product_and_solution('N', 1);
    EXPECT_TRUE(failing.failed());
  }
  const std::string said =
      testing::internal::GetCapturedStderr() + testing::internal::GetCapturedStdout();
  EXPECT_NE(said.find("TRMV"), std::string::npos) << said;
}

TYPED_TEST(TriangularTest, ProductRunsOnThreadsAndSolveOnOne) {
  using T = TypeParam;
  const int64_t n = 1000;
  const Vector<T> a(n * n, T(1));
  Vector<T> x(n);
  reset_kernel_calls();
  Threaded<T>::trmv('U', 'N', 'N', n, a.data(), n, x.data(), 1);
  Threaded<T>::trsv('U', 'N', 'N', n, a.data(), n, x.data(), 1);
  EXPECT_EQ(kernel_calls<T>("trmv_columns").threads, 8);
  EXPECT_EQ(kernel_calls<T>("trsv").count, 1);
  reset_kernel_calls();
  Threaded<T>::trmv('U', 'N', 'N', 0, a.data(), 1, x.data(), 1);
  Threaded<T>::trsv('U', 'N', 'N', 0, a.data(), 1, x.data(), 1);
  EXPECT_EQ(kernel_calls<T>("trmv").count + kernel_calls<T>("trsv").count, 0);
}

}  // namespace
