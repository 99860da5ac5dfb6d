/*
 * Solves a Poisson problem on a cube in place: u goes in as the right side and comes out as the
 * solution. The check derives a right side from a known solution and solves for it.
 */
#include <dod/pdepl.h>

#include <numbers>

#include "bench/kit/demo.hpp"
#include "tests/kit/data.hpp"

namespace {

struct Poisson : demo::Problem {
  static constexpr int64_t n = 256, row = n + 1, plane = row * row;
  // In a box of this size solutions neither grow nor vanish when they are solved for again.
  const double side = std::numbers::pi * std::numbers::sqrt3;
  std::vector<double> u = test::random_vector<double>(row * plane);
  dod_pdepl_solver* solver = nullptr;

  Poisson() {
    const dod_pdepl_problem problem = {
        .to = {side, side, side}, .intervals = {n, n, n}, .ends = "dddddd"};
    dod_pdepl_d_helmholtz_3d_init(&solver, &problem);
    dod_pdepl_d_helmholtz_3d_commit(solver);
  }
  ~Poisson() override { dod_pdepl_d_helmholtz_3d_free(&solver); }

  // The smallest eigenvalue is about 3 (pi / side)^2 = 1, so the slowest wave keeps its size when
  // a run starts from the last solution.
  void run() override { dod_pdepl_d_helmholtz_3d(solver, u.data(), nullptr); }

  // The solution for the difference quotients of a known one.
  double difference() override {
    std::vector<double> expected(u.size());
    const auto inside = [](int64_t i) { return i > 0 && i < n; };
    for (int64_t i = 0; i < row * plane; ++i) {
      if (inside(i % row) && inside(i / row % row) && inside(i / plane))
        expected[i] = i % 1009 / 1009.0;
    }
    // The first and last planes are left out, as they lack a neighbour on one side.
    for (int64_t i = plane; i < n * plane; ++i) {
      const double* x = &expected[i];
      // The step is side / n, so dividing by its square is multiplying by n / side twice.
      u[i] = (6 * x[0] - x[-1] - x[1] - x[-row] - x[row] - x[-plane] - x[plane]) * (n / side) *
             (n / side);
    }
    run();
    return test::max_difference(u, expected);
  }
};

const demo::Row<Poisson> row("dhelmholtz_3d", "257 x 257 x 257");

}  // namespace
