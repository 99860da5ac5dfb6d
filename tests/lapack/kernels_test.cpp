// The core library's table of LAPACK kernels: bad arguments are reported in one place, and the
// reductions of matrix pairs, which run newer routines than their names say, keep their promises.
#include "core/lapack/kernels.hpp"

#include <dod/core/lapack.h>
#include <dod/core/serv.h>
#include <gtest/gtest.h>

#include <string>

#include "tests/kit/data.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/reports.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Lapack;

// Calls the kernels through the Lapack<T> table and checks what they return. Bad arguments must
// come back as negative positions and also reach the list of reports, in the order of the calls.
// For matrix pairs, gghrd and then hgeqz work on the same arrays, so each step needs the result of
// the one before, and the products of the factors are compared with the original pair.
TEST(KernelsTest, ReportBadArgumentsOfOpenBlasToTheLibrary) {
  reports.clear();
  double entries[4] = {1, 0, 0, 1}, *const a = entries;
  EXPECT_EQ(Lapack<double>::potrf('L', 2, a, 1), -4);        // from C
  EXPECT_EQ(Lapack<double>::pptrs('L', 2, 1, a, a, 1), -6);  // from Fortran
  EXPECT_EQ(reports, (std::vector<std::string>{"DPOTRF 4", "DPPTRS 6"}));
}

template <class T>
class MatrixPairTest : public testing::Test {};
TYPED_TEST_SUITE(MatrixPairTest, ComplexPrecisions);

// The largest element of X - Q S Z^H.
template <class T>
double residual(int64_t n, Vector<T> x, const Vector<T>& q, const Vector<T>& s,
                const Vector<T>& z) {
  Vector<T> qs(n * n);
  plain_gemm<T>('N', 'N', n, n, n, T(1), q, n, s, n, T(0), qs, n);
  plain_gemm<T>('N', 'C', n, n, n, T(-1), qs, n, z, n, T(1), x, n);
  double largest = 0;
  for (const T& value : x) largest = std::max(largest, double(std::abs(value)));
  return largest;
}

TYPED_TEST(MatrixPairTest, IsReducedToTrianglesThatMultiplyBack) {
  using T = TypeParam;
  const int64_t n = 160;
  const auto a = random_vector<T>(n * n);
  auto b = random_vector<T>(n * n, 2);
  // The reduction expects b to be upper triangular, so each column is cleared from below its
  // diagonal to its end.
  for (int64_t j = 0; j < n; ++j) std::fill(&b[j * (n + 1)] + 1, &b[0] + (j + 1) * n, T{});
  b[40 * (n + 1)] = T{};  // an infinite eigenvalue
  auto s = a, t = b, q = a, z = a;
  Vector<T> alpha(n), beta(n), work(n);
  std::vector<Real<T>> real_work(n);
  // With 'I' both q and z start as identities, so the copies of a in them do not matter.
  ASSERT_EQ(Lapack<T>::gghrd('I', 'I', n, 1, n, s.data(), n, t.data(), n, q.data(), n, z.data(), n),
            0);
  // Element (2, 0) lies below the first subdiagonal, which a Hessenberg matrix must have as zero.
  EXPECT_EQ(s[2], T{});
  EXPECT_LT(residual(n, a, q, s, z), 10 * tolerance<T>(n));
  const auto iterate = [&](int64_t ldt, int64_t lwork) {
    // 'V' goes on from the q and z of gghrd, so the final factors belong to the original a and b.
    return Lapack<T>::hgeqz('S', 'V', 'V', n, 1, n, s.data(), n, t.data(), ldt, alpha.data(),
                            beta.data(), q.data(), n, z.data(), n, work.data(), lwork,
                            real_work.data());
  };
  // These three calls, two errors and a size query, must leave the arrays alone, since the last
  // one still needs them.
  EXPECT_EQ(iterate(n - 1, n), -10);
  EXPECT_EQ(iterate(n, n - 1), -18);
  EXPECT_EQ(iterate(n, -1), 0);
  ASSERT_EQ(iterate(n, n), 0);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = j + 1; i < n; ++i) ASSERT_TRUE(s[i + j * n] == T{} && t[i + j * n] == T{});
  }
  EXPECT_LT(residual(n, a, q, s, z), 10 * tolerance<T>(n));
  EXPECT_LT(residual(n, b, q, t, z), 10 * tolerance<T>(n));
}

}  // namespace
