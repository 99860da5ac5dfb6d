// Solutions of the distributed solver that can be trusted, and the steps of its solve.
#include <bit>

#include "tests/cpds/solver.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/hard_matrices.hpp"

namespace {

using namespace test;

class DistributedRefinementTest : public TeamTest<2> {};

// With all settings at 0, no wrong solution comes without an error. Only lattices have rows that a
// distributed factorization can't eliminate well.
TEST_F(DistributedRefinementTest, SolvesHardMatricesOrReports) {
  const auto check = []<class T>(int mtype, const HardCase& one, const SparseMatrix<T>& m) {
    if (m.n == 0) return;
    SCOPED_TRACE(testing::Message() << one.name << ", type " << mtype);
    Solver<T> solver(mtype);
    const auto b = random_vector<T>(2 * m.n);
    auto sides = b, x = b;
    int error = solver.phase(12, m);
    if (one.solvable) EXPECT_EQ(error, 0);
    for (int operation = 0; operation < 3 && error == 0; ++operation) {
      solver.vazav[11] = operation;
      error = solver.call(33, m, 2, sides.data(), x.data());
      EXPECT_EQ(from_all(error), std::vector<int>(process_count(), error));
      if (error == 0 && process() == 0) expect_solved(operated(m, operation), x, b);
    }
    const bool lattice = std::string(one.name).find("lattice") != std::string::npos;
    if (!lattice) EXPECT_EQ(error == 0, one.solvable) << error;
  };
  for (const HardCase& one : kHardCases) {
    const HardMatrix hard = one.make(0x1p-52);
    check(-2, one, matrix_of<double>(hard, -2));
    check(11, one, matrix_of<double>(hard, 11));
    check(-4, one, matrix_of<std::complex<double>>(hard, -4));
    check(13, one, matrix_of<std::complex<double>>(hard, 13));
  }
}

// A solve needs no values: the factorization has kept them, wherever they came from.
TEST_F(DistributedRefinementTest, RefinesAsItIsTold) {
  const auto m = laplacian<double>(12, 3);
  const auto b = random_vector<double>(3 * m.n);
  SparseMatrix<double> without_values;
  without_values.n = m.n;
  for (const int places : {0, 1}) {
    Solver<double> solver;
    solver.vazav[39] = places;
    solver.vazav[40] = 1;
    solver.vazav[41] = process() == 0 ? m.n : 0;
    ASSERT_EQ(solver.phase(12, m), 0);
    for (const int steps : {0, 1, -3}) {
      for (const bool in_place : {false, true}) {
        solver.vazav[7] = steps;
        solver.vazav[5] = in_place;
        solver.vazav[25] = -1;
        auto sides = b, x = b;
        ASSERT_EQ(solver.call(33, without_values, 3, sides.data(), x.data()), 0);
        EXPECT_LE(std::abs(solver.vazav[6]), std::abs(steps));
        const float norm = std::bit_cast<float>(uint32_t(solver.vazav[25]));
        EXPECT_GT(norm, 0);
        EXPECT_LT(norm, 1e-14);
        const auto& solution = in_place ? sides : x;
        for (int64_t at = 0; at < 3 * m.n && process() == 0; at += m.n) {
          EXPECT_LE(m.residual(&solution[at], &b[at]), 30);
        }
      }
    }
  }
}

// Whichever allocation fails, on process 0 or another one, all get the same error.
TEST_F(DistributedRefinementTest, SurvivesFailedAllocations) {
  const auto m = matrix_of<double>(circuit(1e5), -2);
  const auto b = random_vector<double>(2 * m.n);
  Solver<double> solver(-2);
  solver.vazav[7] = 2;
  ASSERT_EQ(solver.phase(12, m), 0);
  for (const int failing : {0, process_count() - 1}) {
    int again = 1, refused = 0;
    for (int turn = 1; again; ++turn) {
      auto sides = b, x = b;
      int error, failed;
      {
        const FailingAllocation allocation(process() == failing ? turn : 0);
        error = solver.call(33, m, 2, sides.data(), x.data());
        failed = allocation.failed();
      }
      EXPECT_EQ(from_all(error), std::vector<int>(process_count(), error)) << turn;
      EXPECT_TRUE(error == 0 || error == -2) << error;
      again = from_all(failed)[failing];
      refused += error == -2;
    }
    EXPECT_GT(refused, 3);
    expect_solution(solver, 33, m, 2);
  }
}

}  // namespace
