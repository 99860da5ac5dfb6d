// Whole solvers: on boxes the difference equations hold for all kinds of ends, and on the sphere
// spherical harmonics come out.
#include <dlfcn.h>
#include <dod/pdepl.h>
#include <dod/pdepl_drivers.h>
#include <gtest/gtest.h>

#include <array>
#include <numbers>
#include <string>

#include "core/dft/real_lines.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"

// Solvers are taken through init, commit, solve and free, and their results are checked against
// equations written out here. For boxes, random data are solved and the result is put back into
// the differences; where a wave makes the equations singular, f is built from a known u so that a
// solution exists. On the sphere, results are compared with harmonics or constants. The two
// functions counted here let the threaded tests ask how many threads reached them, under the names
// waves and allocate, and those tests reset the counts before they measure.
DOD_COUNT_FUNCTION(int32_t, dod_dft_d_waves, "waves",
                   (const dod::Plan& plan, const dod::Direction& direction, const int64_t& count,
                    const dod::Lines<double>& lines),
                   (plan, direction, count, lines))
DOD_COUNT_FUNCTION(void*, dod_serv_allocate, "allocate", (uint64_t bytes, int32_t alignment),
                   (bytes, alignment))

namespace {

template <class R>
struct Routines {
  const char* name;
  int32_t (*init)(dod_pdepl_solver**, const dod_pdepl_problem*);
  int32_t (*commit)(dod_pdepl_solver*);
  int32_t (*solve)(const dod_pdepl_solver*, R*, const R* const*);
  int32_t (*free)(dod_pdepl_solver**);

  // f goes in as the right side and comes out as the solution. Each step runs only if the one
  // before returned 0, but free runs in any case, so init has to leave something in solver that
  // free accepts even when it refuses the problem.
  int32_t run(const dod_pdepl_problem& problem, std::vector<R>& f,
              const R* const* boundary = nullptr) const {
    dod_pdepl_solver* solver;
    int32_t status = init(&solver, &problem);
    if (!status) status = commit(solver);
    if (!status) status = solve(solver, f.data(), boundary);
    free(&solver);
    return status;
  }
};
// p and R have to agree, d with double and s with float, and the names must follow the order of
// the fields in Routines.
#define ROUTINES(p, R, name)                                                                       \
  Routines<R> {                                                                                    \
    #name, dod_pdepl_##p##_##name##_init, dod_pdepl_##p##_##name##_commit, dod_pdepl_##p##_##name, \
        dod_pdepl_##p##_##name##_free                                                              \
  }

// Solves with random data, and returns by how much the result misses the equations, relative to the
// largest terms in them. With a negative q all intervals are 1: round numbers make pivots vanish.
template <class R>
double miss(const Routines<R>& routines, int dimensions, const std::string& ends, double q,
            bool uneven, std::array<int64_t, 3> n = {5, 6, 4}) {
  if (dimensions == 2) n[2] = 0;
  double length[3] = {1.5, 1, 2};
  std::vector<double> x[3];
  for (int axis = 0; axis < dimensions; ++axis) {
    if (q < 0) length[axis] = double(n[axis]);
    for (int64_t i = 0; i <= n[axis]; ++i) {
      const double place = double(i) / double(n[axis]);
      // Five uneven intervals end at 0.12, 0.28, 0.48, 0.72 and 1 times the length, so no two are
      // equal.
      x[axis].push_back(length[axis] * (uneven && axis == 0 ? place * (place + 1) / 2 : place));
    }
  }
  const int64_t stride[3] = {1, n[0] + 1, (n[0] + 1) * (n[1] + 1)}, points = stride[2] * (n[2] + 1);
  const auto position = [&](int64_t i, int axis) { return i / stride[axis] % (n[axis] + 1); };
  // Random data that repeat where the grid does.
  const auto data = [&](int seed) {
    std::vector<R> values = test::random_vector<R>(points, seed);
    for (int axis = 0; axis < dimensions; ++axis) {
      // The axes are copied one after another, so a corner where two of them repeat ends up with
      // the value at the start of both.
      for (int64_t i = 0; ends[2 * axis] == 'p' && i < points; ++i) {
        if (position(i, axis) == n[axis]) values[i] = values[i - n[axis] * stride[axis]];
      }
    }
    return values;
  };
  const std::vector<R> f = data(1);
  // What repeats is not read, nor f where u is given.
  constexpr R kNothing = std::numeric_limits<R>::quiet_NaN();
  const auto is_at = [&](int64_t i, char start, char end) {
    bool found = false;
    for (int axis = 0; axis < dimensions; ++axis) {
      const int64_t at = position(i, axis);
      found |= (at == 0 && ends[2 * axis] == start) || (at == n[axis] && ends[2 * axis + 1] == end);
    }
    return found;
  };
  std::vector<R> sides[6], sides_read[6];
  const R *boundary[6] = {}, *boundary_read[6] = {};
  // Without q slopes would have to fit f.
  for (int side = 0; q != 0 && side < 2 * dimensions; ++side) {
    const std::vector<R> values = data(2 + side);
    for (int64_t i = 0; i < points; ++i) {
      if (position(i, side / 2) != 0) continue;
      // A side gets its points in grid order, with the lower of its two axes running fastest; the
      // index line below counts on this. Both sides of an axis have the same layout, so position 0
      // serves for either.
      sides[side].push_back(values[i]);
      sides_read[side].push_back(is_at(i, ' ', 'p') ? kNothing : values[i]);
    }
    boundary[side] = sides[side].data();
    boundary_read[side] = sides_read[side].data();
  }
  std::vector<R> u = f;
  for (int64_t i = 0; i < points; ++i) {
    if (is_at(i, 'd', 'd') || is_at(i, ' ', 'p')) u[i] = kNothing;
  }
  const dod_pdepl_problem problem = {.to = {length[0], length[1], length[2]},
                                     .intervals = {n[0], n[1], n[2]},
                                     .ends = ends.c_str(),
                                     .q = q,
                                     .x = x[0].data()};
  // Failures return numbers far beyond the tolerances, which also tell them apart: 100 less the
  // status, 1000 for a repeated point that differs, 2000 for a fixed value that was not kept and
  // 3000 for NaN.
  if (const int32_t status = routines.run(problem, u, boundary_read)) return 100 - status;

  double least = INFINITY, most = -INFINITY, largest = 1;
  for (int64_t i = 0; i < points; ++i) {
    double excess = q * u[i] - f[i];
    bool fixed = false;
    for (int axis = 0; axis < dimensions; ++axis) {
      const int64_t at = position(i, axis), far = n[axis] * stride[axis];
      // Takes the place along this axis out of i, which leaves the index within a side. With n =
      // {5, 6, 4} and axis 1 the stride is 6: point 100 has x = 4, y = 2, z = 2 and gives 100 % 6
      // + 100 / 42 * 6 = 4 + 12 = 16.
      const int64_t line = i % stride[axis] + i / (stride[axis] * (n[axis] + 1)) * stride[axis];
      const bool start = at == 0, end = at == n[axis];
      const bool periodic = ends[2 * axis] == 'p';
      double before = start ? 0 : x[axis][at] - x[axis][at - 1];
      double after = end ? 0 : x[axis][at + 1] - x[axis][at];
      double previous = start ? 0 : u[i - stride[axis]], next = end ? 0 : u[i + stride[axis]];
      if (periodic && start) {
        before = x[axis][n[axis]] - x[axis][n[axis] - 1];
        // Point n is point 0 again, so the neighbour before point 0 is point n - 1.
        previous = u[i + far - stride[axis]];
      } else if (periodic && end) {
        // The equation of a repeated point is checked at its first copy; here only the two values
        // have to agree.
        fixed = true;
        if (std::abs(u[i] - u[i - far]) > 1e-5 * largest) return 1000;
      } else if (start || end) {
        const R given = boundary[2 * axis + end] ? boundary[2 * axis + end][line] : 0;
        if (ends[2 * axis + end] == 'd') {
          fixed = true;
          // On an edge any of its sides may have the word.
          int sides_here = 0;
          for (int other = 0; other < dimensions; ++other) {
            sides_here += position(i, other) == 0 || position(i, other) == n[other];
          }
          // Periodic sides count too, so the exact comparison is made just for points inside a
          // single side.
          if (sides_here == 1 && u[i] != given) return 2000;
        } else if (start) {
          before = after;
          // The given slope points out of the box, at both ends. The value beyond the end is
          // chosen so that the central difference has this slope: with an interval of 0.5, next =
          // 3 and a slope of 2 it is 3 + 2 * 0.5 * 2 = 5, and (5 - 3) / 1 is 2 again.
          previous = next + 2 * after * given;
        } else {
          after = before;
          next = previous + 2 * before * given;
        }
      }
      if (fixed) break;
      // With equal intervals h this is (2 u - previous - next) / h^2.
      excess += 2 / (before + after) * ((u[i] - previous) / before + (u[i] - next) / after);
      // Rounding errors grow with the terms, which grow as intervals shrink. Dividing by the
      // largest term lets one tolerance serve coarse and fine grids.
      largest = std::max(largest, 4 * std::abs(double(u[i])) / (before * after));
    }
    if (fixed) continue;
    // std::min and std::max keep their first argument when the second is NaN, so without this line
    // a NaN would go unnoticed.
    if (std::isnan(excess)) return 3000;
    least = std::min(least, excess);
    most = std::max(most, excess);
  }
  // Without q a random f has a constant part that no solution can match. It leaves the same excess
  // everywhere, so only the spread counts as an error.
  return (q == 0 ? most - least : std::max(most, -least)) / largest;
}

// All pairs of ends for each axis; without q where constants are free, and with one that makes
// pivots vanish.
template <class R>
void expect_equations(const Routines<R>& routines, int dimensions, bool uneven = false) {
  const std::string pairs[] = {"dd", "dn", "nd", "nn", "pp"};
  const double tolerance = 50 * std::numeric_limits<R>::epsilon();
  for (int choice = 0; choice < (dimensions == 3 ? 125 : 25); ++choice) {
    std::string ends;
    // Reads choice as a number in base 5 with the first axis in the lowest digit: in two
    // dimensions 7 = 2 + 1 * 5 gives nd and dn, so nddn.
    for (int axis = 0, rest = choice; axis < dimensions; ++axis, rest /= 5) ends += pairs[rest % 5];
    EXPECT_LT(miss(routines, dimensions, ends, 0.7, uneven), tolerance) << routines.name << ends;
    // Where the other axes add nothing, a line has the diagonal 2 - 1 = 1: plain elimination
    // starts with the pivot 1 and comes to 1 - 1 / 1 = 0. Seven intervals replace the usual six
    // because six have a wave of eigenvalue 1, for which the equation itself would be singular.
    EXPECT_LT(miss(routines, dimensions, ends, -1, false, {5, 7, 4}), tolerance)
        << routines.name << ends << " with negative q";
    if (ends.find('d') != std::string::npos) continue;
    EXPECT_LT(miss(routines, dimensions, ends, 0, uneven), tolerance)
        << routines.name << ends << " without q";
  }
}

TEST(PdeplSolvers, SatisfyTheEquationsOnBoxes) {
  expect_equations(ROUTINES(d, double, helmholtz_2d), 2);
  expect_equations(ROUTINES(s, float, helmholtz_2d), 2);
  expect_equations(ROUTINES(d, double, helmholtz_3d), 3);
  expect_equations(ROUTINES(s, float, helmholtz_3d), 3);
  expect_equations(ROUTINES(s, float, helmholtz_nonuniform_3d), 3, true);
}

// What -laplace(u) + q u gives on six intervals of 1 along each axis; 0 where u is fixed.
template <class R>
std::vector<R> equations(const std::vector<R>& u, const std::string& ends, double q) {
  std::vector<R> f(u.size());
  for (int64_t i = 0; i < int64_t(u.size()); ++i) {
    double sum = q * u[i];
    bool fixed = false;
    // step runs through 1, 7 and 49 until it reaches the size of u, so the loop serves two and
    // three dimensions.
    for (int64_t axis = 0, step = 1; step < int64_t(u.size()); ++axis, step *= 7) {
      // Only the first letter of a pair is read, so both ends of an axis must be of one kind.
      // Beyond a level end lies the mirrored point, while a ring has point 5 before point 0 and
      // point 1 after point 6.
      const int64_t at = i / step % 7, back = ends[2 * axis] == 'p' ? 5 : 1;
      fixed |= ends[2 * axis] == 'd' && at % 6 == 0;
      sum += 2 * u[i] - u[i + (at > 0 ? -1 : back) * step] - u[i + (at < 6 ? 1 : -back) * step];
    }
    if (!fixed) f[i] = R(sum);
  }
  return f;
}

// With intervals of 1, six of them have a wave whose eigenvalue is 1. What other waves make up has
// a solution all the same.
template <class R>
void expect_singular(const Routines<R>& routines, int dimensions) {
  const std::vector<double> x = {0, 1, 2, 3, 4, 5, 6};
  std::vector<R> whole = {1};  // fits all ends
  for (int axis = 0; axis < dimensions; ++axis) {
    const std::vector<R> before = std::exchange(whole, {});
    // Each round multiplies all values so far by the factors of one more axis, so the first axis
    // runs fastest. The zeros at both ends fit fixed ends and also make point 6 repeat point 0.
    for (const int factor : {0, 1, 3, 2, 1, 5, 0}) {
      for (const R value : before) whole.push_back(R(factor) * value);
    }
  }
  for (const std::string wave : {"dd", "nn", "pp"}) {
    for (int axis = 0; axis < dimensions; ++axis) {
      for (const std::string other : {"nn", "pp"}) {
        std::string ends;
        // The other axes allow constants, whose eigenvalue is 0, so the wave keeps the 4 sin(pi /
        // 6)^2 = 1 of its own axis. With q = -1 the sum is 0; with q = 1 no sum is below 1.
        for (int i = 0; i < dimensions; ++i) ends += i == axis ? wave : other;
        for (const double q : {-1, 1}) {
          const dod_pdepl_problem problem = {
              .to = {6, 6, 6}, .intervals = {6, 6, 6}, .ends = ends.c_str(), .q = q, .x = x.data()};
          const std::vector<R> f = equations(whole, ends, q);
          std::vector<R> u = f;
          EXPECT_EQ(routines.run(problem, u), q < 0 ? DOD_PDEPL_SINGULAR : DOD_PDEPL_OK)
              << routines.name << ends << " q " << q;
          // In the singular case u may differ from whole by any multiple of the wave, so right
          // sides are compared instead of solutions. The status reports the wave, yet the result
          // still has to solve an f that has a solution.
          EXPECT_LT(test::max_difference(equations(u, ends, q), f),
                    2e4 * std::numeric_limits<R>::epsilon())
              << routines.name << ends << " q " << q;
        }
      }
    }
  }
}

TEST(PdeplSolvers, TellWhereWavesHaveNoSolution) {
  expect_singular(ROUTINES(d, double, helmholtz_2d), 2);
  expect_singular(ROUTINES(s, float, helmholtz_3d), 3);
  const auto nonuniform = ROUTINES(s, float, helmholtz_nonuniform_3d);
  expect_singular(nonuniform, 3);
  // Also where constants are the wave along the first axis.
  const double x[] = {0, 1, 2};
  // The second axis has one unknown, with the fixed 0 on one side and its mirror image on the
  // other, so its eigenvalue is 2. With constants along the other axes, q = -2 cancels it.
  const dod_pdepl_problem box = {
      .to = {2, 1, 2}, .intervals = {2, 1, 2}, .ends = "nndnnn", .q = -2, .x = x};
  std::vector<float> f(3 * 2 * 3, 1);
  EXPECT_EQ(nonuniform.run(box, f), DOD_PDEPL_SINGULAR);
}

// With one circle between the poles, one wave has opposite signs at these, and others are 0 there.
template <class R>
void expect_singular_sphere(const Routines<R>& routines) {
  const int64_t nx = 12;
  // In units of 1 / step^2. The 12 points of the circle are pi / 6 apart, a third of step, hence
  // the 9; 2 - sqrt(3) is 2 - 2 cos(pi / 6), which belongs to the wave that goes round once.
  const double step = std::numbers::pi / 2, wave = 9 * (2 - std::sqrt(3.));
  for (const double eigenvalue : {4., 1 + wave}) {
    const double q = -eigenvalue / (step * step);
    const dod_pdepl_problem problem = {.intervals = {nx, 2}, .q = q};
    std::vector<R> u(3 * (nx + 1), 1);
    EXPECT_EQ(routines.run(problem, u), DOD_PDEPL_SINGULAR);
    // As f is 1, u = 1 / q is a solution, to which any multiple of the singular wave may be added.
    // That wave is 0 or of opposite sign at the poles, the first and last points, so it drops out
    // of their mean.
    EXPECT_NEAR(q * (u.front() + u.back()) / 2, 1, 10 * std::numeric_limits<R>::epsilon());
  }
}

TEST(PdeplSolvers, TellWhereWavesHaveNoSolutionOnTheSphere) {
  expect_singular_sphere(ROUTINES(d, double, sph_p));
  expect_singular_sphere(ROUTINES(s, float, sph_p));
}

// Where nothing else holds a constant, a small q alone does. A large one leaves little of f.
template <class R>
void expect_constants(const Routines<R>& routines, const std::vector<std::string>& all_ends) {
  const int64_t n = 40;
  std::vector<double> x;
  // The intervals grow from 41 to 119. The differences of a constant vanish on any spacing, so u
  // is 1 / q all the same.
  for (int64_t i = 0; i <= n; ++i) x.push_back(double(i * (i + n)));
  for (const std::string& ends : all_ends) {
    for (const double q : {1e-3, 1e-12, -1e-12, 1e6}) {
      const dod_pdepl_problem problem = {
          .to = {1, 1, 1}, .intervals = {n, n, n}, .ends = ends.c_str(), .q = q, .x = x.data()};
      std::vector<R> u((n + 1) * (n + 1) * (ends.size() == 6 ? n + 1 : 1), 1);
      EXPECT_EQ(routines.run(problem, u), 0);
      double worst = 0;
      // u can be as large as 1e12, so it is multiplied by q to measure the error relative to 1.
      for (const R value : u) worst = std::max(worst, std::abs(q * value - 1));
      EXPECT_LT(worst, 50 * std::numeric_limits<R>::epsilon()) << routines.name << ends << q;
    }
  }
}

TEST(PdeplSolvers, KeepTheDigitsOfASmallOrLargeQ) {
  expect_constants(ROUTINES(d, double, helmholtz_2d), {"nnnn", "nnpp", "ppnn", "pppp"});
  expect_constants(ROUTINES(d, double, helmholtz_3d), {"nnppnn", "ppnnpp"});
  expect_constants(ROUTINES(s, float, helmholtz_nonuniform_3d), {"nnnnnn", "pppppp"});
  expect_constants(ROUTINES(d, double, sph_p), {""});
  expect_constants(ROUTINES(s, float, sph_p), {""});
}

// A wave along the long axis of a thin box.
TEST(PdeplSolvers, SolveInThinBoxes) {
  const int64_t n = 40;
  const double sine = std::sin(std::numbers::pi / double(2 * n)), eigenvalue = 4 * sine * sine;
  for (const char* ends : {"nnnn", "nnpp"}) {
    // Intervals are 1 along the first axis and 2.5e-8 along the second, whose terms are thus
    // 1.6e15 times as heavy. The eigenvalue sought, about 0.006, must not drown in them. As q is 0
    // and u is compared directly, the solver may not add a constant either.
    const dod_pdepl_problem problem = {.to = {double(n), 1e-6}, .intervals = {n, n}, .ends = ends};
    std::vector<double> u, expected;
    for (int64_t i = 0; i < (n + 1) * (n + 1); ++i) {
      u.push_back(std::cos(std::numbers::pi * double(i % (n + 1)) / double(n)));
      expected.push_back(u.back() / eigenvalue);
    }
    const auto routines = ROUTINES(d, double, helmholtz_2d);
    EXPECT_EQ(routines.run(problem, u), 0);
    EXPECT_LT(test::max_difference(u, expected), 1e-14 / eigenvalue) << ends;
  }
}

class PdeplThreads : public test::ThreadedTest {};

TEST_F(PdeplThreads, SolveLargeBoxesTogether) {
  const auto routines = ROUTINES(d, double, helmholtz_3d);
  for (const char* ends : {"dnnddd", "nnppnn", "nddnpp"}) {
    // Without the reset, threads counted for an earlier box could hide that this one used fewer.
    test::reset_kernel_calls();
    EXPECT_LT(miss(routines, 3, ends, 0.7, false, {70, 45, 50}), 1e-13) << ends;
    EXPECT_EQ(test::kernel_calls("waves").threads, 8);
  }
  // A few long lines.
  test::reset_kernel_calls();
  EXPECT_LT(miss(ROUTINES(d, double, helmholtz_2d), 2, "nndd", 0.7, false, {8192, 60}), 1e-13);
  EXPECT_EQ(test::kernel_calls("waves").threads, 8);
}

// A sweep calls no kernel, but each of its threads asks for room of its own.
TEST_F(PdeplThreads, SweepLargeBoxesTogether) {
  constexpr int64_t kIntervals = 40, kPoints = kIntervals + 1;
  std::vector<double> f(kPoints * kPoints * kPoints, 1);
  // The diagonal of a line is the sum of both arrays, here 4, while its neighbours weigh 2
  // together, so no pivot comes near 0.
  const std::vector<double> d(kPoints, 2);
  dod_pdepl_block block = {.grid_d = f.data(),
                           .diag_a_d = d.data(),
                           .diag_b_d = d.data(),
                           .nx = kIntervals,
                           .ny = kIntervals,
                           .nz = kIntervals};
  test::reset_kernel_calls();
  dod_pdepl_d_lu_3d_dd(&block);
  EXPECT_EQ(block.status, DOD_PDEPL_OK);
  EXPECT_GT(test::kernel_calls("allocate").threads, 1);
}

// The real part of a spherical harmonic of degree 3 and order 2, or of degree 2 and order 0.
double harmonic(int order, double longitude, double angle) {
  const double s = std::sin(angle), c = std::cos(angle);
  return order ? s * s * c * std::cos(2 * longitude) : 1.5 * c * c - 0.5;
}

template <class R>
void expect_harmonics(const Routines<R>& routines, bool whole, int64_t nx = 96, double end = 2) {
  const int64_t ny = nx - 16;
  const double pi = std::numbers::pi;
  const double from[2] = {whole ? 0 : 0.3, whole ? 0 : 0.5},
               to[2] = {whole ? 2 * pi : 2, whole ? pi : end};
  for (const int order : {0, 2}) {
    for (const double q : {0.0, 2.5, -2.5}) {
      std::vector<R> f, expected, sides[4];
      for (int64_t k = 0; k <= ny; ++k) {
        for (int64_t i = 0; i <= nx; ++i) {
          const double u = harmonic(order, from[0] + (to[0] - from[0]) * double(i) / nx,
                                    from[1] + (to[1] - from[1]) * double(k) / ny);
          expected.push_back(R(u));
          // A harmonic of degree l has the eigenvalue l (l + 1): 3 * 4 = 12 for order 2 and 2 * 3
          // = 6 for order 0. No such product is 2.5, so the negative q is not singular on the
          // whole sphere.
          f.push_back(R(((order ? 12 : 6) + q) * u));
          // The sides come as start and end of the longitude, then start and end of the angle. A
          // corner belongs to two of them.
          if (i == 0) sides[0].push_back(R(u));
          if (i == nx) sides[1].push_back(R(u));
          if (k == 0) sides[2].push_back(R(u));
          if (k == ny) sides[3].push_back(R(u));
        }
      }
      const R* const boundary[] = {sides[0].data(), sides[1].data(), sides[2].data(),
                                   sides[3].data()};
      const dod_pdepl_problem problem = {
          .from = {from[0], from[1]}, .to = {to[0], to[1]}, .intervals = {nx, ny}, .q = q};
      ASSERT_EQ(routines.run(problem, f, boundary), 0) << routines.name;
      // Without q only differences count.
      const R shift = whole && q == 0 ? expected.back() - f.back() : 0;
      for (R& u : f) u += shift;
      // Harmonics solve the differential equation but its differences only nearly: a step of pi /
      // 80 squared is about 0.0015. The tolerance allows for this error of the grid, so it is the
      // same for float and double.
      EXPECT_LT(test::max_difference(f, expected), 3e-3) << routines.name << order << " " << q;
    }
  }
}

TEST(PdeplSolvers, FindHarmonicsOnTheSphere) {
  expect_harmonics(ROUTINES(d, double, sph_p), true);
  expect_harmonics(ROUTINES(s, float, sph_p), true);
  expect_harmonics(ROUTINES(d, double, sph_np), false);
  expect_harmonics(ROUTINES(s, float, sph_np), false);
  // Up to a pole.
  expect_harmonics(ROUTINES(d, double, sph_np), false, 95, std::numbers::pi);
  expect_harmonics(ROUTINES(s, float, sph_np), false, 95, std::numbers::pi);
}

TEST(PdeplSolvers, RefuseWhatTheyCannotSolve) {
  const auto routines = ROUTINES(d, double, helmholtz_2d);
  std::vector<double> f(100);
  const dod_pdepl_problem good = {.to = {1, 1}, .intervals = {4, 4}, .ends = "ddnn"};
  dod_pdepl_problem letters = good, length = good, period = good;
  letters.ends = "ddnp";
  length.to[1] = 0;
  period.ends = "ddpp";
  period.intervals[1] = 1;
  // Each of these breaks one rule: p has to stand at both ends of an axis, an axis needs a length,
  // and a ring needs more than one interval.
  for (const auto& problem : {letters, length, period}) {
    EXPECT_EQ(routines.run(problem, f), DOD_PDEPL_BAD_ARGUMENTS);
  }
  dod_pdepl_solver* solver;
  ASSERT_EQ(routines.init(&solver, &good), 0);
  EXPECT_EQ(routines.solve(solver, f.data(), nullptr), DOD_PDEPL_BAD_ARGUMENTS);  // not committed
  // A solver made by the double routines is refused by the single ones, although the pointer type
  // is the same.
  EXPECT_EQ(dod_pdepl_s_helmholtz_2d_commit(solver), DOD_PDEPL_BAD_ARGUMENTS);
  // Also works for a solver that was never committed, and sets the caller's pointer to null.
  EXPECT_EQ(routines.free(&solver), 0);
  EXPECT_EQ(solver, nullptr);
}

}  // namespace
