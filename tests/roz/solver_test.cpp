// The road from a matrix to the solution, by phases.
#include <dod/roz.h>

#include "tests/kit/threaded.hpp"
#include "tests/roz/matrix.hpp"

namespace {

using namespace test;

class SolverTest : public ThreadedTest {};

template <class T>
struct Calls {
  void* handle[64] = {};
  int64_t vazav[64] = {};
  int64_t mtype;

  explicit Calls(int64_t mtype) : mtype(mtype) {}

  int64_t phase(int64_t phase, const SparseMatrix<T>& m, int64_t nrhs = 1, T* b = nullptr,
                T* x = nullptr) {
    const int64_t one = 1, quiet = 0;
    int64_t error = -77;
    dod_roz_zazive(handle, &one, &one, &mtype, &phase, &m.n, m.a.data(), m.ia.data(), m.ja.data(),
                   nullptr, &nrhs, vazav, &quiet, b, x, &error);
    return error;
  }
};

TEST_F(SolverTest, SolvesPositiveDefiniteMatricesByPhases) {
  for (const auto& m : {laplacian<double>(1, 1), laplacian<double>(7, 1), laplacian<double>(40, 2),
                        laplacian<double>(17, 3)}) {
    auto b = random_vector<double>(3 * m.n);
    std::vector<double> x(3 * m.n, NAN);
    Calls<double> solver(2);
    ASSERT_EQ(solver.phase(11, m), 0);
    ASSERT_EQ(solver.phase(22, m), 0);
    ASSERT_EQ(solver.phase(33, m, 3, b.data(), x.data()), 0);
    for (int64_t j = 0; j < 3; ++j) EXPECT_LT(m.residual(&x[j * m.n], &b[j * m.n]), 20) << m.n;
    EXPECT_EQ(solver.phase(-1, m), 0);
    EXPECT_EQ(solver.handle[0], nullptr);
  }
}

TEST_F(SolverTest, ReportsAMatrixThatIsNotPositiveDefinite) {
  auto m = laplacian<double>(9, 2);
  m.a[m.ia[40] - 1] = -1;
  Calls<double> solver(2);
  EXPECT_EQ(solver.phase(12, m), -4);
  m.a[m.ia[40] - 1] = 4;
  auto b = random_vector<double>(m.n);
  std::vector<double> x(m.n);
  EXPECT_EQ(solver.phase(23, m, 1, b.data(), x.data()), 0);
  EXPECT_LT(m.residual(x.data(), b.data()), 20);
  solver.phase(-1, m);
}

}  // namespace
