// The passes of a Poisson solver one by one: transforms into waves that solve their lines'
// equation, and sweeps whose results satisfy theirs.
#include <dod/pdepl_drivers.h>
#include <gtest/gtest.h>

#include <numbers>
#include <string>

#include "tests/kit/data.hpp"
#include "tests/kit/memory.hpp"

namespace {

// Two tables list the transforms and the sweeps in both precisions, and the tests run them on a
// grid that keeps its data in double. A transform is tried backwards: one coefficient is set, the
// inverse pass makes a wave of it, the wave is held against its eigenvalue, and the forward pass
// has to bring the coefficient back. A sweep gets random data, and its result is put back into the
// three-point equation. Both checks walk the lines of the grid and take neighbours from Line,
// which knows what each kind of end means. Status codes for failures are tested last.
struct Pass {
  std::string name, ends;
  bool single;
  void (*run)(dod_pdepl_block*);
  bool is(const std::string& part) const { return name.find(part) != std::string::npos; }
};
// The size of R tells float from double, so the lists need no flag for the precision.
#define PASS(p, R, name, ends) {#name, #ends, sizeof(R) == 4, dod_pdepl_##p##_##name##_##ends},
const Pass kTransforms[] = {DOD_PDEPL_FOR_EACH_TRANSFORM(PASS)};
const Pass kSweeps[] = {DOD_PDEPL_FOR_EACH_SWEEP(PASS)};

// Relies on the table having, for each forward pass, an entry named inv_ plus its name with the
// same ends and precision.
const Pass& inverse_of(const Pass& forward) {
  return *std::find_if(std::begin(kTransforms), std::end(kTransforms), [&](const Pass& other) {
    return other.name == "inv_" + forward.name && other.ends == forward.ends &&
           other.single == forward.single;
  });
}

// A grid that passes of both precisions work on, and its lines along an axis.
struct Grid {
  int64_t n[3];
  // Sized from n when a Grid is made, so later changes to n leave the values as they were. As n
  // counts intervals, an axis has n + 1 points, and an n of 0 still leaves one.
  std::vector<double> values = std::vector<double>((n[0] + 1) * (n[1] + 1) * (n[2] + 1));

  int64_t stride(int axis) const {
    return axis == 0 ? 1 : axis == 1 ? n[0] + 1 : (n[0] + 1) * (n[1] + 1);
  }
  // The first point of each line.
  std::vector<int64_t> lines(int axis) const {
    std::vector<int64_t> starts;
    for (int64_t i = 0; i < int64_t(values.size()); ++i) {
      // The quotient by the stride, modulo the points of the axis, is the place along it. With n =
      // {9, 4, 5} and axis 1 the stride is 10: points 0 to 9 start lines, 10 to 49 lie further
      // along, and 50 starts the next.
      if (i / stride(axis) % (n[axis] + 1) == 0) starts.push_back(i);
    }
    return starts;
  }
  // The block is a copy, so the caller's can serve again. Both grid pointers are set, but only a
  // single pass has its floats copied back, since a double pass works on values directly.
  int64_t run(const Pass& pass, dod_pdepl_block block) {
    std::vector<float> single(values.begin(), values.end());
    block.grid_d = values.data();
    block.grid_s = single.data();
    block.nx = n[0];
    block.ny = n[1];
    block.nz = n[2];
    pass.run(&block);
    if (pass.single) values.assign(single.begin(), single.end());
    return block.status;
  }
};

// The points of a line that are neither fixed nor repeated, and what lies beyond them.
struct Line {
  bool starts_level, ends_level, periodic;
  int64_t first, last;

  // With n = 4 and no extension, dd leaves points 1 to 3, nn 0 to 4, and pp 0 to 3, as point 4
  // repeats point 0. An extension of 1 makes the outermost points unknown too: dd then covers 0 to
  // 4 with its zeros one step outside, and pp has five points of its own.
  Line(const std::string& ends, int64_t n, int64_t extension)
      : starts_level(ends[0] == 'n'), ends_level(ends[1] == 'n'), periodic(ends == "pp") {
    first = starts_level || periodic ? 0 : 1 - extension;
    last = ends_level ? n : n - 1 + extension;
  }
  // 0 stands for a fixed neighbour.
  double at(const double* line, int64_t stride, int64_t i) const {
    // A level end mirrors the line, so beyond point 0 lies point 1 again; a ring goes on at its
    // other side.
    if (i < first) return periodic ? line[last * stride] : starts_level ? line[stride] : 0;
    if (i > last) {
      return periodic ? line[first * stride] : ends_level ? line[(last - 1) * stride] : 0;
    }
    return line[i * stride];
  }
};

TEST(PdeplTransforms, GiveWavesOfTheirEnds) {
  for (const Pass& forward : kTransforms) {
    if (forward.is("inv_")) continue;
    const bool flat = forward.is("2d");
    const int axis = forward.is("_y") ? 1 : forward.is("_z") ? 2 : 0;
    for (const int64_t n : {4, 7}) {
      for (const int64_t extension : {0, 1}) {
        if (extension && (flat || !forward.single || forward.ends == "nn")) continue;
        const Line line(forward.ends, n, extension);
        const int64_t count = line.last - line.first + 1;
        // Lines with dn keep their coefficients at the other end.
        const int64_t begin = forward.ends == "dn" ? 0 : line.first;
        for (int64_t k = 0; k < count; ++k) {
          Grid grid = {{9, 3, flat ? 0 : 5}};
          grid.n[axis] = n;
          // n has changed since the values were sized, so the grid is made anew, with the right
          // length and all zeros.
          grid = Grid{{grid.n[0], grid.n[1], grid.n[2]}};
          const int64_t stride = grid.stride(axis);
          const auto starts = grid.lines(axis);
          for (size_t l = 0; l < starts.size(); ++l) {
            // Amplitudes from 1 to 5 tell neighbouring lines apart, so a pass that mixes them up
            // is noticed.
            grid.values[starts[l] + (begin + k) * stride] = 1 + double(l % 5);
          }
          const dod_pdepl_block block = {.ext_s = extension};
          ASSERT_EQ(grid.run(inverse_of(forward), block), 0);
          // The eigenvalue of 2 u - before - after is 4 sin(turn * pi / 2)^2. For dd with n = 4, k
          // = 1 gives a turn of 2 / 4, a squared sine of 0.5 and the eigenvalue 2. On a ring of
          // four, k = 1 and k = 3 both give 2.
          const double turn = forward.ends == "pp"   ? 2 * k / double(count)
                              : forward.ends == "nn" ? k / double(count - 1)
                              : forward.ends == "dd" ? (k + 1) / double(count + 1)
                                                     : (k + 0.5) / double(count);
          const double sine = std::sin(turn * std::numbers::pi / 2);
          double worst = 0, largest = 0;
          for (const int64_t start : starts) {
            double* u = &grid.values[start];
            for (int64_t i = line.first; i <= line.last; ++i) {
              const double here = line.at(u, stride, i);
              const double bend = 2 * here - line.at(u, stride, i - 1) - line.at(u, stride, i + 1);
              worst = std::max(worst, std::abs(bend - 4 * sine * sine * here));
              largest = std::max(largest, std::abs(here));
            }
            // The forward pass takes level ends at half their value; with full values the single
            // coefficient would not come back. The sweeps follow the same rule, which is why f
            // counts twice at such ends in their test.
            if (line.starts_level) u[0] /= 2;
            if (line.ends_level) u[n * stride] /= 2;
          }
          const double tolerance = forward.single ? 1e-5 : 1e-13;
          const std::string what = forward.name + " " + forward.ends + std::to_string(k);
          EXPECT_LT(worst, tolerance) << what;
          // Zeros would satisfy the equation too, so the wave must also have some height.
          EXPECT_GT(largest, 0.5) << what;
          ASSERT_EQ(grid.run(forward, block), 0);
          worst = 0;
          for (size_t l = 0; l < starts.size(); ++l) {
            for (int64_t i = 0; i < count; ++i) {
              const double expected = i == k ? 1 + double(l % 5) : 0;
              const double found = grid.values[starts[l] + (begin + i) * stride];
              worst = std::max(worst, std::abs(found - expected));
            }
          }
          EXPECT_LT(worst, tolerance) << what;
        }
      }
    }
  }
}

TEST(PdeplSweeps, SatisfyTheirEquations) {
  for (const Pass& sweep : kSweeps) {
    const bool flat = sweep.is("2d"), uneven = sweep.is("nonuniform");
    const int axis = uneven ? 0 : flat ? 1 : 2;
    for (const int64_t extension : {0, 1}) {
      const bool extends =
          sweep.single && !flat && sweep.ends != "nn" && (uneven || sweep.ends != "pp");
      if (extension && !extends) continue;
      Grid grid = {{19, 6, flat ? 0 : 7}};
      const Line line(sweep.ends, grid.n[axis], extension);
      grid.values = test::random_vector<double>(grid.values.size());
      const std::vector<double> f = grid.values;
      std::vector<double> a = test::random_vector<double>(20, 2),
                          b = test::random_vector<double>(20);
      // In the even equation d is the whole diagonal, including the 2 that belongs to the
      // neighbours; in the uneven one it is added to the differences. The shifts differ by that 2.
      for (double& x : a) x += uneven ? 1.5 : 3.5;
      for (double& x : b) x += 1;
      // The reciprocals of the intervals, from a made-up place.
      std::vector<double> parameters = test::random_vector<double>(40, 3);
      for (double& x : parameters) x += 2;
      std::vector<int64_t> integers(121);
      integers[3] = extension;
      // The index in parameters at which the intervals begin; h below has to start at the same
      // one.
      integers[120] = 7;
      const dod_pdepl_block block = {.real_params_d = parameters.data(),
                                     .line_diag_d = a.data(),
                                     .diag_a_d = a.data(),
                                     .diag_b_d = b.data(),
                                     .int_params = integers.data(),
                                     .ext_s = extension};
      // Single precision may have its own parameters.
      const std::vector<float> a_s(a.begin(), a.end()), b_s(b.begin(), b.end());
      dod_pdepl_block own = block;
      own.line_diag_s = own.diag_a_s = a_s.data();
      own.diag_b_s = b_s.data();
      ASSERT_EQ(grid.run(sweep, own), 0) << sweep.name << sweep.ends;

      const int64_t stride = grid.stride(axis);
      const double* h = &parameters[7];
      double worst = 0;
      const auto starts = grid.lines(axis);
      for (size_t l = 0; l < starts.size(); ++l) {
        const double* u = &grid.values[starts[l]];
        const double d = flat     ? a[l]
                         : uneven ? b[l % 7] + a[l / 7] + parameters[3]
                                  : a[l % 20] + b[l / 20];
        // With the extension, nonuniform sweeps solve for the negative of the left side.
        const double sign = uneven && extension ? -1 : 1;
        for (int64_t i = line.first; i <= line.last; ++i) {
          const double here = line.at(u, stride, i), before = line.at(u, stride, i - 1),
                       after = line.at(u, stride, i + 1);
          const bool first_level = line.starts_level && i == line.first;
          const bool end = first_level || (line.ends_level && i == line.last);
          double left;
          if (!uneven) {
            left = d * here - before - after;
          } else {
            // The interval before the first point of a line that leaves its fixed start out.
            const int64_t past = line.starts_level || line.periodic ? 0 : extension;
            // After a fixed start, point i lies between h[i - 1] and h[i], or with the extension
            // between h[i] and h[i + 1]. Point 0 of a ring takes the interval that closes it. At a
            // level start the clamp only keeps the index from being -1, as y replaces x there.
            double x = i || !line.periodic ? h[std::max<int64_t>(i - 1 + past, 0)] : h[line.last];
            double y = h[i + past];
            if (first_level) x = y;
            if (end && !first_level) y = x;
            // x and y are reciprocals, so w is 2 over the sum of both intervals: 1 and 0.5 give x
            // = 1, y = 2 and w = 4 / 3, which is 2 / 1.5.
            const double w = 2 * x * y / (x + y);
            left = d * here + w * x * (here - before) + w * y * (here - after);
          }
          const double right = f[starts[l] + i * stride] * (end ? 2 : 1);
          worst = std::max(worst, std::abs(sign * left - right));
        }
        // The sweep has to fill in the repeated point as well. A nonuniform ring with the
        // extension has none.
        if (line.periodic && !(uneven && extension)) {
          worst = std::max(worst, std::abs(u[0] - u[grid.n[axis] * stride]));
        }
      }
      EXPECT_LT(worst, sweep.single ? 1e-5 : 1e-13) << sweep.name << sweep.ends << extension;
    }
  }
}

// With a diagonal of 2 constants solve the equation. Only where that is expected is it no failure,
// whatever the length; then the equations hold but for what no solution can have.
TEST(PdeplSweeps, RecognizeConstants) {
  for (const Pass& sweep : kSweeps) {
    if (sweep.name != "lu_2d" || (sweep.ends != "nn" && sweep.ends != "pp")) continue;
    for (int64_t n = 2; n < 70; ++n) {
      for (const int64_t line : {0, 1}) {
        Grid grid = {{1, n, 0}};
        grid.values = test::random_vector<double>(grid.values.size());
        const std::vector<double> f = grid.values;
        double d[] = {3, 3};
        d[line] = 2;
        const dod_pdepl_block block = {.line_diag_d = d, .singular_line0 = 1};
        ASSERT_EQ(grid.run(sweep, block), line ? DOD_PDEPL_SINGULAR : DOD_PDEPL_OK) << n;
        const Line points(sweep.ends, n, 0);
        double least = INFINITY, most = -INFINITY;
        for (int64_t i = points.first; i <= points.last; ++i) {
          const double* u = &grid.values[line];
          const bool end = sweep.ends == "nn" && (i == 0 || i == n);
          const double excess = f[line + 2 * i] * (end ? 2 : 1) - 2 * points.at(u, 2, i) +
                                points.at(u, 2, i - 1) + points.at(u, 2, i + 1);
          least = std::min(least, excess);
          most = std::max(most, excess);
        }
        // On a ring the left sides add up to 0, so the mean of f cannot be met: f = 1, 2, 3 leaves
        // an excess of 2 at every point. Hence the spread is tested, not the size.
        EXPECT_LT(most - least, sweep.single ? 1e-3 : 1e-11) << sweep.ends << n;
      }
    }
  }
}

TEST(PdeplPasses, KeepTheirFailure) {
  Grid grid = {{40, 40, 0}};
  const std::vector<double> d(41, 4);
  const dod_pdepl_block block = {.line_diag_d = d.data()}, failed = {.status = -9};
  grid.values.assign(grid.values.size(), 1);
  const std::vector<double> before = grid.values;
  // Both places must hold double passes, as block has no diagonal in single precision. Changes to
  // the lists can move others there.
  for (const Pass* pass : {&kTransforms[10], &kSweeps[5]}) {
    ASSERT_FALSE(pass->single);
    EXPECT_EQ(grid.run(*pass, failed), -9);
    // In the second round this also shows that the first pass left the grid alone when it ran out
    // of memory.
    EXPECT_EQ(grid.values, before);
    const test::FailingAllocation failing(1, true);
    EXPECT_EQ(grid.run(*pass, block), DOD_PDEPL_NO_MEMORY);
  }
  // Short memory is worse than a pivot that vanishes, as this one does.
  const double weights[] = {0, 1, 0}, diagonal[] = {0, -1, -1};
  // Fails the first allocation, then the second, and so on until a run gets through without a
  // failure. With two allocations that takes three rounds, and only the last reports the pivot.
  for (int allocation = 1;; ++allocation) {
    double values[3 * 4] = {};
    dod_pdepl_block sphere = {.grid_d = values,
                              .line_diag_d = diagonal,
                              .sph_weights_d = weights,
                              .sph_shift_d = 0,
                              .nx = 3,
                              .ny = 2};
    const test::FailingAllocation failing(allocation);
    dod_pdepl_d_lu_sph_2d_pp(&sphere);
    EXPECT_EQ(sphere.status, failing.failed() ? DOD_PDEPL_NO_MEMORY : DOD_PDEPL_SINGULAR);
    if (!failing.failed()) break;
  }
}

}  // namespace
