// Solvers for -laplace(u) + q u = f: transforms along all axes but one, a sweep along that one, and
// the transforms back. With a negative q even boxes are transformed along that one, too.
#include <dod/pdepl.h>

#include <array>
#include <cmath>
#include <cstring>
#include <new>
#include <numbers>

#include "core/dft/roots.hpp"
#include "src/pdepl/frame.hpp"

namespace dod {
namespace {
// The kind fixes the number of dimensions, the axis that is swept, where q enters and which sweep
// runs. The names also go into the exported functions by way of EXPORT, and solve() refuses a
// solver of another kind.
enum Kind { helmholtz_2d, helmholtz_3d, helmholtz_nonuniform_3d, sph_p, sph_np };
}
}  // namespace dod

// Filled in two steps: init() describes the grid and the equation, and commit() adds the plans,
// eigenvalues and weights that depend on them. solve() only reads it and passes pointers to its
// arrays on in a block, so the solver has to outlive the call.
struct dod_pdepl_solver {
  dod::Kind kind;
  bool single;
  int dimensions, swept;
  double from[3], step[3], q;
  int64_t intervals[3];
  dod::Ends ends[3];
  dod::Buffer<double> nearness;  // the reciprocals of a non-uniform axis's intervals

  // From the commit on.
  bool committed;
  // Stays null for an axis without waves, as do its diagonals: the swept axis, unless divides()
  // holds.
  dod::PlanPointer plans[3];
  dod::Buffer<double> diagonals[3];
  dod::Buffer<double> weights;  // the sines on the sphere, or the parameters of a non-uniform axis

  bool on_sphere() const { return kind == dod::sph_p || kind == dod::sph_np; }
  // Whether waves along all axes leave only divisions by their eigenvalues. These need no pivots,
  // which could vanish, and show what has no solution.
  bool divides() const { return q < 0 && (kind == dod::helmholtz_2d || kind == dod::helmholtz_3d); }
  // The swept axis is transformed as well when divides() holds, since then no sweep follows that
  // could treat it.
  bool has_waves(int axis) const { return axis != swept || divides(); }
  // The last point of such an axis repeats the first.
  bool is_ring(int axis) const { return ends[axis] == dod::pp && !(on_sphere() && axis == 1); }
  // What the sweep wants the equation to be multiplied by, apart from the sphere's weights.
  double scale() const {
    // With the square of the swept step, neighbours along that axis get the factor 1, whatever the
    // step: a step of 0.1 gives the scale 0.01, and 0.01 / 0.1^2 = 1. Non-uniform intervals have
    // no common step to cancel.
    return kind == dod::helmholtz_nonuniform_3d ? 1 : step[swept] * step[swept];
  }
  dod::GridLines lines(int axis) const {
    return dod::lines_along(axis, intervals[0], intervals[1], intervals[2]);
  }
};

namespace dod {
namespace {

using Solver = dod_pdepl_solver;

// Takes exactly two letters for each axis, first axis first, so "dnpp" gives dn and pp. Null,
// another length or an unknown pair is refused.
bool read_ends(Solver& solver, const char* letters) {
  if (!letters || std::strlen(letters) != size_t(2 * solver.dimensions)) return false;
  // The index of a name is cast to Ends, so the order must be that of the enumeration.
  constexpr const char* kNames[] = {"dd", "dn", "nd", "nn", "pp"};
  for (int axis = 0; axis < solver.dimensions; ++axis) {
    int found = 0;
    while (found < 5 && std::strncmp(kNames[found], letters + 2 * axis, 2)) ++found;
    if (found == 5) return false;
    solver.ends[axis] = Ends(found);
  }
  return true;
}

// Checks the problem and copies what is needed from it, so that it needn't live longer than
// init(). On the sphere the caller's ends are ignored, and for the whole sphere the limits are,
// too.
int32_t describe(Solver& solver, const dod_pdepl_problem& problem) {
  const bool whole = solver.kind == sph_p;
  if (!read_ends(solver, whole ? "pppp" : solver.kind == sph_np ? "dddd" : problem.ends)) {
    return DOD_PDEPL_BAD_ARGUMENTS;
  }
  solver.q = problem.q;
  for (int axis = 0; axis < solver.dimensions; ++axis) {
    const int64_t n = solver.intervals[axis] = problem.intervals[axis];
    // A periodic line needs two intervals, because its last point is only a copy of the first.
    if (n < (solver.ends[axis] == pp ? 2 : 1)) return DOD_PDEPL_BAD_ARGUMENTS;
    solver.from[axis] = whole ? 0 : problem.from[axis];
    // The first axis goes once round the sphere, 2 pi, and the second from pole to pole, pi.
    const double to = whole ? (axis ? 1 : 2) * std::numbers::pi : problem.to[axis];
    solver.step[axis] = (to - solver.from[axis]) / double(n);
    const bool uneven = axis == 0 && solver.kind == helmholtz_nonuniform_3d;
    // Written as a negation so that a NaN is refused, too. A non-uniform axis is judged by its
    // coordinates instead, and its mean step isn't used in the solution.
    if (!uneven && !(solver.step[axis] > 0)) return DOD_PDEPL_BAD_ARGUMENTS;
  }
  // The slack lets through a pi that was rounded to single precision, which is greater than pi by
  // about 3e-8 of it.
  if (solver.kind == sph_np &&
      !(problem.from[1] >= 0 && problem.to[1] <= std::numbers::pi * (1 + 1e-7))) {
    return DOD_PDEPL_BAD_ARGUMENTS;
  }
  if (solver.kind == helmholtz_nonuniform_3d) {
    if (!problem.x) return DOD_PDEPL_BAD_ARGUMENTS;
    solver.nearness = allocate<double>(solver.intervals[0]);
    if (!solver.nearness) return DOD_PDEPL_NO_MEMORY;
    // Reads intervals + 1 coordinates, which must strictly increase; otherwise a reciprocal would
    // be infinite or negative.
    for (int64_t i = 0; i < solver.intervals[0]; ++i) {
      if (!(problem.x[i + 1] > problem.x[i])) return DOD_PDEPL_BAD_ARGUMENTS;
      solver.nearness[i] = 1 / (problem.x[i + 1] - problem.x[i]);
    }
  }
  return DOD_PDEPL_OK;
}

// Sets *solver to null before anything else can fail, so that a caller who gets an error has
// nothing to free.
int32_t init(Solver** solver, const dod_pdepl_problem* problem, Kind kind, bool single) {
  if (!solver) return DOD_PDEPL_BAD_ARGUMENTS;
  *solver = nullptr;
  if (!problem) return DOD_PDEPL_BAD_ARGUMENTS;
  std::unique_ptr<Solver> made(new (std::nothrow) Solver());
  if (!made) return DOD_PDEPL_NO_MEMORY;
  made->kind = kind;
  made->single = single;
  made->dimensions = kind == helmholtz_3d || kind == helmholtz_nonuniform_3d ? 3 : 2;
  // The non-uniform axis has to be the swept one, since its waves would not be sines. Otherwise it
  // is the last.
  made->swept = kind == helmholtz_nonuniform_3d ? 0 : made->dimensions - 1;
  const int32_t status = describe(*made, *problem);
  // Ownership passes to the caller only on success; otherwise the unique_ptr frees the solver.
  if (!status) *solver = made.release();
  return status;
}

// The eigenvalues of the waves along an axis. The first axis also brings what all have.
Buffer<double> diagonal(const Solver& solver, int axis, double common) {
  const Ends ends = solver.ends[axis];
  const int64_t n = solver.intervals[axis];
  Buffer<double> values = allocate<double>(n + 1);
  if (!values) return values;
  // A line with one fixed value and one fixed derivative has waves shifted by half an index, and a
  // period holds whole waves where other lines hold half waves.
  const int64_t shift = ends == dn || ends == nd, waves = ends == pp ? 2 : 1;
  const double factor = 4 * solver.scale() / (solver.step[axis] * solver.step[axis]);
  for (int64_t i = 0; i <= n; ++i) {
    // The angle is (2i + shift) * waves / 8n of a full turn. For dd with n = 4 and i = 2 that is
    // 4/32, or 45 degrees; the squared sine is 0.5, and 4 * 0.5 = 2 is the eigenvalue when scale
    // and squared step cancel.
    const double sine = root((2 * i + shift) * waves, 8 * n).imag();
    // Points without a wave get a system that can be solved.
    const bool wave = ends == nn || (i < n && (i > 0 || ends != dd));
    // The absolute value makes up for a negative q in common, so such a point gets at least 4 and
    // can't cause a zero divisor, as the other axes add nothing negative.
    values[i] = common + (wave ? factor * sine * sine : 4 + std::abs(solver.scale() * solver.q));
  }
  return values;
}

// Computes what solve() needs for any right-hand side. The solver counts as committed only when
// the last array is there, so a first commit that runs short of memory leaves one that solve()
// refuses.
template <class R>
int32_t commit(Solver& solver) {
  // On the sphere and on a non-uniform axis q reaches the sweep by another way, through
  // sph_shift_d or weights[3], and must not be in the eigenvalues as well.
  double common =
      solver.on_sphere() || solver.kind == helmholtz_nonuniform_3d ? 0 : solver.scale() * solver.q;
  for (int axis = 0; axis < solver.dimensions; ++axis) {
    if (!solver.has_waves(axis)) continue;
    solver.plans[axis] = plan_transform<R>(solver.ends[axis], solver.intervals[axis]);
    solver.diagonals[axis] = diagonal(solver, axis, common);
    if (!solver.plans[axis] || !solver.diagonals[axis]) return DOD_PDEPL_NO_MEMORY;
    // The eigenvalues of the axes are added up later, so q may be in those of one axis only.
    common = 0;
  }
  if (solver.on_sphere()) {
    const int64_t n = solver.intervals[1];
    solver.weights = allocate<double>(n + 1);
    if (!solver.weights) return DOD_PDEPL_NO_MEMORY;
    for (int64_t k = 0; k <= n; ++k) {
      // In long double the C library computes it with the same instructions everywhere.
      solver.weights[k] =
          double(std::sin((long double)(solver.from[1] + double(k) * solver.step[1])));
    }
    // The sine of a rounded pi isn't quite 0. An exact 0 is what pull() tests for before it
    // divides by a weight.
    if (solver.kind == sph_p) solver.weights[0] = solver.weights[n] = 0;
  } else if (solver.kind == helmholtz_nonuniform_3d) {
    solver.weights = allocate<double>(4 + solver.intervals[0]);
    if (!solver.weights) return DOD_PDEPL_NO_MEMORY;
    solver.weights[3] = solver.q;
    // The n reciprocals take up elements 4 to n + 3, right after q.
    std::copy_n(solver.nearness.get(), solver.intervals[0], &solver.weights[4]);
  }
  solver.committed = true;
  return DOD_PDEPL_OK;
}

// ---- The boundary

// Calls visit(value, line) for a point of each line along an axis.
template <class R, class Visit>
void for_side(const Solver& solver, R* f, int axis, int64_t point, const Visit& visit) {
  const GridLines at = solver.lines(axis);
  for (int64_t group = 0, line = 0; group < at.groups; ++group) {
    for (int64_t i = 0; i < at.lines; ++i, ++line) {
      visit(f[group * at.group_distance + i * at.distance + point * at.stride], line);
    }
  }
}

// Side 0 is the start of a line and side 1 its end. Periodic ends are level at neither.
bool is_level(Ends ends, int side) { return side ? ends_level(ends) : starts_level(ends); }

// What a given value on a side adds to the equation of its neighbour on a line.
double pull(const Solver& solver, int axis, int side, int64_t line) {
  const int64_t n = solver.intervals[axis];
  const double step = solver.step[axis], even = solver.scale() / (step * step);
  // The sphere's equation is multiplied by the sine. Along a parallel the factor 1 / sine^2 thus
  // becomes 1 / sine, and along a meridian the sine between two points is taken as the mean of
  // theirs. A pole has no neighbours along its parallel, hence the 0.
  if (solver.on_sphere()) {
    const double* s = solver.weights.get();
    if (axis == 0) return s[line] > 0 ? even / s[line] : 0;
    return side ? (s[n - 1] + s[n]) / 2 : (s[0] + s[1]) / 2;
  }
  const bool uneven = solver.nearness && axis == 0;
  // A level end's other neighbour is its mirror image.
  if (n == 1) return 2 * (uneven ? solver.nearness[0] * solver.nearness[0] : even);
  if (!uneven) return even;
  // In terms of the intervals this is 2 / (h1 + h2) / h1, where h1 touches the boundary. With h1 =
  // 1 and h2 = 3, near is 1 and far 1/3, which gives 0.5. Equal intervals give 1 / h^2. The case n
  // = 1 has returned above, so there is a second interval.
  const double near = solver.nearness[side ? n - 1 : 0], far = solver.nearness[side ? n - 2 : 1];
  return 2 * near * far / (near + far) * near;
}

// Calls visit(row, its first value) for all lines along the first axis, on all threads.
template <class R, class Visit>
void for_rows(const Solver& solver, R* f, const Visit& visit) {
  const int64_t width = solver.intervals[0] + 1, rows = solver.lines(0).lines;
  const Cost cost = {.bytes = 2.0 * double(width) * double(rows) * sizeof(R)};
  // Rows are visited at the same time, so a visit may write only to its own row or to something
  // atomic.
  split(rows, threads_for(cost), [&](Slice mine) {
    for (int64_t row = mine.start; row < Range(mine).end(); ++row) visit(row, f + row * width);
  });
}

// The rows of the whole sphere's poles.
template <class R>
std::array<R*, 2> poles(const Solver& solver, R* f) {
  return {f, f + solver.intervals[1] * (solver.intervals[0] + 1)};
}

// Callers may leave anything in repeated points. A pole is one point, too.
template <class R>
void repeat_first_points(const Solver& solver, R* f) {
  // The axes take their turn one after the other, so a corner where two rings close copies a point
  // that the earlier axis has already set.
  for (int axis = 0; axis < solver.dimensions; ++axis) {
    if (!solver.is_ring(axis)) continue;
    const int64_t n = solver.intervals[axis], far = n * solver.lines(axis).stride;
    for_side(solver, f, axis, n, [=](R& x, int64_t) { x = *(&x - far); });
  }
  // The second axis of the whole sphere isn't a ring although its ends read pp: its first and last
  // rows are the two poles.
  if (solver.kind != sph_p) return;
  for (R* pole : poles(solver, f)) std::fill_n(pole, solver.intervals[0] + 1, *pole);
}

// Makes the sweep's right-hand side of f and what is given on the boundary.
template <class R>
void prepare(const Solver& solver, R* f, const R* const* boundary) {
  const int64_t width = solver.intervals[0] + 1, rows = solver.lines(0).lines;
  for_rows(solver, f, [&](int64_t row, R* values) {
    const bool pole = solver.kind == sph_p && (row == 0 || row == rows - 1);
    // The sine is 0 at a pole and would wipe out f there, so these rows get the scale alone.
    const R factor = R(solver.scale() * (solver.on_sphere() && !pole ? solver.weights[row] : 1));
    for (int64_t i = 0; i < width; ++i) values[i] *= factor;
  });
  // The boundary holds two arrays for each axis, start before end. A null array, or no boundary at
  // all, stands for zeros and adds nothing.
  for (int side = 0; boundary && side < 2 * solver.dimensions; ++side) {
    const int axis = side / 2;
    const R* given = boundary[side];
    const int64_t n = solver.intervals[axis];
    const Ends ends = solver.ends[axis];
    if (!given || ends == pp) continue;
    if (is_level(ends, side % 2)) {
      const double near = axis == 0 && solver.nearness ? solver.nearness[side % 2 ? n - 1 : 0]
                                                       : solver.scale() / solver.step[axis];
      // Replacing the point beyond the end by its mirror image leaves twice the given slope,
      // counted outwards at both ends. With a swept step of 0.1, near is 0.01 / 0.1 = 0.1, and a
      // slope of 3 adds 0.6.
      for_side(solver, f, axis, side % 2 ? n : 0,
               [&](R& x, int64_t line) { x += R(2 * near * given[line]); });
    } else if (n > 1 || is_level(ends, 1 - side % 2)) {
      // A known value moves to the right-hand side of the next point. With a single interval that
      // is the opposite end, which is unknown only if it is level; between two fixed values there
      // is no equation to change.
      for_side(solver, f, axis, side % 2 ? n - 1 : 1, [&](R& x, int64_t line) {
        x += R(pull(solver, axis, side % 2, line) * given[line]);
      });
    }
  }
  for (int side = 0; side < 2 * solver.dimensions; ++side) {
    if (!is_level(solver.ends[side / 2], side % 2)) continue;
    // Halves the whole equation, so it has to follow the additions above. The mirror image counts
    // the inner neighbour twice, and half of that counts it once. A corner of two level sides is
    // halved twice.
    for_side(solver, f, side / 2, side % 2 ? solver.intervals[side / 2] : 0,
             [](R& x, int64_t) { x /= 2; });
  }
  // Comes last, so that repeated points take over the finished sums, whatever the caller's arrays
  // hold there.
  repeat_first_points(solver, f);
}

// Writes the fixed values into the grid, or zeros where none are given. Where two fixed sides
// meet, the later axis wins. Level and periodic sides are left alone, as their values are part of
// the solution.
template <class R>
void put_given_values(const Solver& solver, R* f, const R* const* boundary) {
  for (int side = 0; side < 2 * solver.dimensions; ++side) {
    const Ends ends = solver.ends[side / 2];
    if (ends == pp || is_level(ends, side % 2)) continue;
    const R* given = boundary ? boundary[side] : nullptr;
    for_side(solver, f, side / 2, side % 2 ? solver.intervals[side / 2] : 0,
             [=](R& x, int64_t line) { x = given ? given[line] : R(0); });
  }
}

// ---- The solution

// Divides waves by their eigenvalues. Where that is 0, a wave has no solution, and is left out.
template <class R>
int32_t divide(const Solver& solver, R* f) {
  const int64_t width = solver.intervals[0] + 1, height = solver.intervals[1] + 1;
  const double *x = solver.diagonals[0].get(), *y = solver.diagonals[1].get(),
               *z = solver.diagonals[2].get();
  // A zero eigenvalue comes from q cancelling the sum of the waves, so what rounding leaves is
  // measured against q. For scale * q = -0.5 the limit is about 1.8e-15.
  const double least = kRounding * std::abs(solver.scale() * solver.q);
  std::atomic<int32_t> status = DOD_PDEPL_OK;
  for_rows(solver, f, [&](int64_t row, R* waves) {
    // Rows run through the second axis first: with a height of 5, row 7 has y index 2 and z index
    // 1. In two dimensions there is no z, and the quotient is always 0.
    const double others = y[row % height] + (z ? z[row / height] : 0);
    bool solved = true;
    for (int64_t i = 0; i < width; ++i) {
      const double eigenvalue = x[i] + others;
      const bool none = std::abs(eigenvalue) <= least;
      solved &= !none;
      waves[i] = none ? R(0) : R(waves[i] / eigenvalue);
    }
    // Only ever set to the same value, so it doesn't matter which thread comes first.
    if (!solved) status = DOD_PDEPL_SINGULAR;
  });
  return status;
}

// Replaces f by the solution in place. The solver must be committed and of the same kind and
// precision as the function called; otherwise f isn't touched.
template <class R>
int32_t solve(const Solver* committed, Kind kind, R* f, const R* const* boundary) {
  if (!committed || !f) return DOD_PDEPL_BAD_ARGUMENTS;
  const Solver& solver = *committed;
  if (!solver.committed || solver.kind != kind || solver.single != std::is_same_v<R, float>) {
    return DOD_PDEPL_BAD_ARGUMENTS;
  }
  put_given_values<R>(solver, f, nullptr);  // f may be anything there
  prepare(solver, f, boundary);

  int64_t integers[121] = {};
  integers[120] = 4;
  dod_pdepl_block block = {};
  // Picks the grid pointer that belongs to R; the other one stays null.
  of_precision<R>(&block.grid_d, &block.grid_s)[0] = f;
  block.nx = solver.intervals[0];
  block.ny = solver.intervals[1];
  block.nz = solver.intervals[2];
  block.singular_line0 = 1;
  block.int_params = integers;
  // One array serves two fields: the sphere's sines or the non-uniform axis's parameters. For the
  // other kinds it is null.
  block.real_params_d = block.sph_weights_d = solver.weights.get();
  block.sph_shift_d = solver.scale() * solver.q;
  block.line_diag_d = solver.diagonals[0].get();
  // The diagonals are those of axes that aren't swept: the third and second when the sweep goes
  // along the first, otherwise the first and, in three dimensions, the second.
  block.diag_a_d = solver.diagonals[solver.swept ? 0 : 2].get();
  block.diag_b_d = solver.diagonals[1].get();

  const auto along = [&](int axis, Direction direction) {
    if (!solver.has_waves(axis)) return;
    transform<R>(block, {axis, solver.dimensions, direction}, solver.ends[axis],
                 *solver.plans[axis]);
  };
  for (int axis = 0; axis < solver.dimensions; ++axis) along(axis, kForward);
  if (!solver.divides()) {
    const Sweep how = solver.on_sphere()                ? lu_sph_2d
                      : kind == helmholtz_nonuniform_3d ? lu_nonuniform_3d
                      : kind == helmholtz_3d            ? lu_3d
                                                        : lu_2d;
    sweep<R>(block, how, solver.ends[solver.swept], Caller::kSolver);
  } else if (block.status >= 0) {
    // Skipped if a transform has failed, so that its negative status isn't overwritten.
    block.status = divide(solver, f);
  }
  if (kind == sph_p) {
    // The poles' waves are rounding errors of f, beside which u can be small.
    for (R* pole : poles(solver, f)) std::fill_n(pole + 1, solver.intervals[0], R(0));
  }
  // Where a wave has no solution, the others still have theirs.
  const int64_t status = block.status;
  // The status is set aside for the way back, so that the transforms start from OK.
  if (status == DOD_PDEPL_SINGULAR) block.status = DOD_PDEPL_OK;
  for (int axis = solver.dimensions - 1; axis >= 0; --axis) along(axis, kBackward);
  // The given values go in before the points are repeated, so that both ends of a ring agree even
  // on a fixed side.
  put_given_values(solver, f, boundary);
  repeat_first_points(solver, f);
  // A failure on the way back takes precedence over the status set aside.
  return int32_t(block.status ? block.status : status);
}

}  // namespace
}  // namespace dod

// Makes four functions for a precision and a kind, to be called in the order init, commit, solve,
// free. Commit compares both with the solver's, since its plans depend on the precision. Free sets
// the caller's pointer to null, so freeing it again only deletes null.
#define EXPORT(p, R, name)                                                                         \
  int32_t dod_pdepl_##p##_##name##_init(dod_pdepl_solver** solver,                                 \
                                        const dod_pdepl_problem* problem) {                        \
    return dod::init(solver, problem, dod::name, std::is_same_v<R, float>);                        \
  }                                                                                                \
  int32_t dod_pdepl_##p##_##name##_commit(dod_pdepl_solver* solver) {                              \
    const bool fits =                                                                              \
        solver && solver->kind == dod::name && solver->single == std::is_same_v<R, float>;         \
    return fits ? dod::commit<R>(*solver) : DOD_PDEPL_BAD_ARGUMENTS;                               \
  }                                                                                                \
  int32_t dod_pdepl_##p##_##name(const dod_pdepl_solver* solver, R* f, const R* const* boundary) { \
    return dod::solve(solver, dod::name, f, boundary);                                             \
  }                                                                                                \
  int32_t dod_pdepl_##p##_##name##_free(dod_pdepl_solver** solver) {                               \
    if (!solver) return DOD_PDEPL_BAD_ARGUMENTS;                                                   \
    delete *solver;                                                                                \
    *solver = nullptr;                                                                             \
    return DOD_PDEPL_OK;                                                                           \
  }
DOD_PDEPL_FOR_EACH_SOLVER(EXPORT)
