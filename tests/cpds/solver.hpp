// A handle of dod_cpds_zazive with its settings, which all processes have.
#pragma once

#include <dod/cpds.h>

#include "tests/cpds/processes.hpp"
#include "tests/roz/matrix.hpp"

namespace test {

// The index type picks the entry point: int32_t takes the specialization below, and other types
// take this one, so that the integers Solver passes have the width the library reads.
template <class I>
constexpr auto zazive = dod_cpds_zazive;
template <>
constexpr auto zazive<int32_t> = dod_cpds_lp64_zazive;

template <class T, class I = int64_t>
struct Solver {
  using Matrix = SparseMatrix<T, I>;

  void* handle[64] = {};
  I vazav[64] = {};
  I mtype, maxfct = 1, mnum = 1, msglvl = 0;
  int32_t comm = MPI_Comm_c2f(MPI_COMM_WORLD);
  std::vector<I> perm;

  explicit Solver(int mtype = is_complex<T> ? 4 : 2) : mtype(I(mtype)) {
    vazav[27] = sizeof(Real<T>) == 4;
  }
  // Phase -1 releases what the handle holds. It needs no matrix, and its result is dropped.
  ~Solver() { call(-1, {}, 1, nullptr, nullptr); }
  // A copy would release the same handle a second time.
  Solver(const Solver&) = delete;

  // Only process 0 has the arrays.
  int call(int phase, const Matrix& m, int nrhs, T* b, T* x) {
    // With comm -1 there is no MPI, and every process brings its own arrays.
    const bool has = comm == -1 || process() == 0;
    const I n = I(m.n), of_phase = I(phase), sides = I(nrhs);
    // No test expects -77, so a call that leaves the error unwritten is noticed.
    I error = -77;
    const auto only = [&](auto* data) { return has ? data : nullptr; };
    zazive<I>(handle, &maxfct, &mnum, &mtype, &of_phase, &n, only(m.a.data()), only(m.ia.data()),
              only(m.ja.data()), only(perm.data()), &sides, vazav, &msglvl, only(b), only(x),
              &error, &comm);
    return int(error);
  }
  int phase(int phase, const Matrix& m) { return call(phase, m, 1, nullptr, nullptr); }
};

// Whether the solution with some phases is right where it belongs.
template <class T, class I>
void expect_solution(Solver<T, I>& solver, int phase, const SparseMatrix<T, I>& m, int nrhs) {
  const auto b = random_vector<T>(m.n * nrhs);
  // The copy shows whether the call changes its right sides.
  Vector<T> sides = b, x(b.size(), T(NAN));
  ASSERT_EQ(solver.call(phase, m, nrhs, sides.data(), x.data()), 0) << "phase " << phase;
  if (process() != 0 && solver.comm != -1) return;
  EXPECT_EQ(sides, b);
  for (int64_t at = 0; at < int64_t(b.size()); at += m.n) {
    EXPECT_LE(m.residual(&x[at], &b[at]), 30) << "column " << at / m.n;
  }
}

}  // namespace test
