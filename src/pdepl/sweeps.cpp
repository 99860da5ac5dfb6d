// The sweeps of a Poisson solver: one tridiagonal system for each line of a grid, with the
// coefficients of its family in a table of rows.
#include "src/pdepl/systems.hpp"

namespace dod {
namespace {

// The points of a line that have rows, with `extension` more at each fixed end.
Range solved_points(Ends ends, int64_t n, int64_t extension) {
  // A ring has n different points, since point n repeats point 0. Elsewhere a level end has a row
  // of its own, and a fixed end has one only when extended. With n = 8 and both ends fixed, this
  // gives start 1 and length 7, or start 0 and length 9 with an extension. One interval between
  // fixed ends gives length 0, which callers check before they touch any row.
  if (ends == pp) return {0, n};
  const int64_t start = starts_level(ends) ? 0 : 1 - extension;
  return {start, (ends_level(ends) ? n : n - 1 + extension) + 1 - start};
}

// Parameters, which a pass in single precision may also get in double precision.
template <class R>
struct Values {
  // Null when there is no array in precision R; values are then read from in_double.
  const R* own;
  const double* in_double;
  double operator[](int64_t i) const { return own ? double(own[i]) : in_double[i]; }
};

template <class R>
Values<R> values_of(const double* in_double, const float* in_single) {
  return {of_precision<R>(in_double, in_single), in_double};
}

// Solves along the last axis, y in two dimensions and z in three. The lines share their rows and
// differ in d alone.
template <class R>
int32_t sweep_uniform(const dod_pdepl_block& block, int dimensions, Ends ends, Caller caller) {
  const GridLines lines =
      lines_along(dimensions - 1, block.nx, block.ny, dimensions == 2 ? 0 : block.nz);
  const bool extended =
      std::is_same_v<R, float> && dimensions == 3 && ends != nn && ends != pp && block.ext_s;
  const Range points = solved_points(ends, lines.intervals, extended);
  if (points.length <= 0) return DOD_PDEPL_OK;
  const Buffer<Row> rows = allocate<Row>(points.length);
  if (!rows) return DOD_PDEPL_NO_MEMORY;
  // Inner rows read 2 u[k] - u[k-1] - u[k+1] + d u[k] = f[k].
  std::fill_n(rows.get(), points.length, Row{1, 1, 0, 1});
  // A mirrored neighbour at a level end would give 2 (u[0] - u[1]) + d u[0]. Half of that stands
  // here, which keeps the matrix symmetric. f is not halved with it, so the grid has to hold the
  // value that suits the half row.
  if (starts_level(ends)) rows[0] = {0, 1, 0, 0.5};
  if (ends_level(ends)) rows[points.length - 1] = {1, 0, 0, 0.5};
  const int64_t width = block.nx + 1;
  const Systems systems = {.lines = lines,
                           .first = points.start,
                           .count = points.length,
                           .periodic = ends == pp,
                           .rows = rows.get(),
                           .closed = ends == nn || ends == pp,
                           .every = block.singular_line0 == 1 ? width : 0,
                           .repeated = ends == pp};
  // A pass brings whole diagonals, with the 2 of the neighbours in them, but the differences in
  // Row account for that already: a diagonal of 2.5 leaves d = 0.5.
  const double neighbours = caller == Caller::kPass ? 2 : 0;
  if (dimensions == 2) {
    const Values<R> d = values_of<R>(block.line_diag_d, block.line_diag_s);
    return solve(systems, grid_of<R>(block), [=](int64_t line) { return d[line] - neighbours; });
  }
  const Values<R> a = values_of<R>(block.diag_a_d, block.diag_a_s);
  const Values<R> b = values_of<R>(block.diag_b_d, block.diag_b_s);
  return solve(systems, grid_of<R>(block),
               [=](int64_t line) { return a[line % width] + b[line / width] - neighbours; });
}

// How far a solver's shift lies below 0.
double below_zero(double shift, Caller caller) {
  // A solver's shift of -3 gives 3, which lets solve turn to rotations where pivots could vanish.
  // With 0, as for a pass, it eliminates.
  return caller == Caller::kSolver ? std::max(-shift, 0.0) : 0;
}

// Sweeps along x, and in single precision whatever R the caller of sweep chose.
int32_t sweep_nonuniform(const dod_pdepl_block& block, Ends ends, Caller caller) {
  const GridLines lines = lines_along(0, block.nx, block.ny, block.nz);
  const int64_t extension = ends != nn && block.ext_s;
  // An extended ring has one more point of its own: its last point is solved for and is no copy of
  // the first, so repeated is off then.
  const Range points =
      solved_points(ends, lines.intervals + (ends == pp ? extension : 0), extension);
  if (points.length <= 0) return DOD_PDEPL_OK;
  const Buffer<Row> rows = allocate<Row>(points.length);
  if (!rows) return DOD_PDEPL_NO_MEMORY;
  // The reciprocals of the intervals on both sides of the first row.
  const Values<float> parameters = values_of<float>(block.real_params_d, block.real_params_s);
  // after(k) belongs to the interval behind row k, after(k - 1) to the one before it. A fixed
  // start also needs the interval before row 0, so start moves on by 1 and after(-1) is the first
  // entry of the table.
  const int64_t start = block.int_params[120] + !starts_level(ends) - (ends == pp);
  const auto after = [&](int64_t k) { return parameters[start + k]; };
  for (int64_t k = 0; k < points.length; ++k) {
    const bool first = k == 0, last = k == points.length - 1;
    if (first && starts_level(ends)) {
      // h is the reciprocal of an interval; the row is halved as in sweep_uniform.
      const double h = after(0);
      rows[k] = {0, h * h, 0, 0.5};
    } else if (last && ends_level(ends)) {
      const double h = after(k - 1);
      rows[k] = {h * h, 0, 0, 0.5};
    } else {
      const double left = first && ends == pp ? after(points.length - 1) : after(k - 1);
      // For intervals p and q this is 2 / (p + q), the factor of a second difference on uneven
      // points. Reciprocals 1 and 2 give both = 4/3, lower = 4/3 and upper = 8/3.
      const double right = after(k), both = 2 * left * right / (left + right);
      rows[k] = {both * left, both * right, 0, 1};
    }
  }
  const Values<float> a = values_of<float>(block.diag_a_d, block.diag_a_s);
  const Values<float> b = values_of<float>(block.diag_b_d, block.diag_b_s);
  const double shift = parameters[3];
  const int64_t width = block.ny + 1;
  const Systems systems = {.lines = lines,
                           .first = points.start,
                           .count = points.length,
                           .periodic = ends == pp,
                           .rows = rows.get(),
                           .closed = ends == nn || ends == pp,
                           .every = block.singular_line0 == 1 ? lines.lines : 0,
                           .sign = block.int_params[3] ? -1.0 : 1.0,
                           .repeated = ends == pp && !extension,
                           .below = below_zero(shift, caller)};
  return solve(systems, block.grid_s,
               [=](int64_t line) { return b[line % width] + a[line / width] + shift; });
}

template <class R>
int32_t sweep_sphere(const dod_pdepl_block& block, Ends ends, Caller caller) {
  const int64_t nx = block.nx, ny = block.ny;
  const Values<R> weights = values_of<R>(block.sph_weights_d, block.sph_weights_s);
  const double shift = caller == Caller::kSolver
                           ? block.sph_shift_d
                           : of_precision<R>(block.sph_shift_d, block.sph_shift_s);
  const Buffer<Row> rows = allocate<Row>(ny + 1);
  if (!rows) return DOD_PDEPL_NO_MEMORY;
  for (int64_t k = 1; k < ny; ++k) {
    // The rows are those of the equation times s, so f must carry that factor too. Weights of 0.5
    // and 1 give 0.75 between them. As s is also a divisor, no weight from 1 to ny - 1 may be 0.
    const double s = weights[k];
    const double before = (weights[k - 1] + s) / 2, after = (s + weights[k + 1]) / 2;
    rows[k] = {before, after, shift * s, 1 / s};
  }

  GridLines lines = lines_along(1, nx, ny, 0);
  R* grid = grid_of<R>(block);
  const Values<R> d = values_of<R>(block.line_diag_d, block.line_diag_s);
  const Systems between = {.lines = lines,
                           .first = 1,
                           .count = ny - 1,
                           .periodic = false,
                           .rows = &rows[1],
                           .closed = false,
                           .below = below_zero(shift, caller)};
  if (ends == dd) return solve(between, grid, [=](int64_t line) { return d[line]; });

  // Only what is the same on all meridians reaches the poles. It stands in the first column and,
  // repeated, in the last.
  Systems waves = between;
  waves.lines.lines = nx - 1;
  // Has to run before the rows are rewritten below, because waves points into the same array. It
  // begins at column 1, hence line + 1.
  const int32_t status = solve(waves, grid + 1, [=](int64_t line) { return d[line + 1]; });
  // The shift moves from base to d. Their sum stays the same, but solve can now see a d of 0, for
  // which it has to balance f.
  for (int64_t k = 1; k < ny; ++k) rows[k] = {rows[k].lower, rows[k].upper, 0, weights[k]};
  // A pole has a neighbour on each meridian.
  rows[0] = {0, 4, 0, 1};
  rows[ny] = {4, 0, 0, 1};
  // The two lines are column 0 and column nx.
  lines.lines = 2;
  lines.distance = nx;
  // For a shift of 0, solve takes a constant out of f and sets the last pole to 0; every = 1 keeps
  // it from reporting this as singular.
  const Systems poles = {.lines = lines,
                         .first = 0,
                         .count = ny + 1,
                         .periodic = false,
                         .rows = rows.get(),
                         .closed = true,
                         .every = 1,
                         .below = between.below};
  const int32_t pole_status = solve(poles, grid, [=](int64_t) { return shift; });
  // Both solves run even if the first one fails. Codes below 0 stop later steps, so the lower one
  // is kept.
  return std::min(status, pole_status);
}

}  // namespace

template <class R>
void sweep(dod_pdepl_block& block, Sweep kind, Ends ends, Caller caller) {
  if (block.status < 0) return;
  int32_t status;
  if (kind == lu_sph_2d) {
    status = sweep_sphere<R>(block, ends, caller);
  } else if (kind == lu_nonuniform_3d) {
    status = sweep_nonuniform(block, ends, caller);
  } else {
    status = sweep_uniform<R>(block, kind == lu_2d ? 2 : 3, ends, caller);
  }
  // Success leaves the status of an earlier step as it was.
  if (status) block.status = status;
}

#define INSTANTIATE(p, R) template void sweep<R>(dod_pdepl_block&, Sweep, Ends, Caller);
DOD_FOR_EACH_REAL(INSTANTIATE)

}  // namespace dod

#define EXPORT(p, R, kind, ends)                                     \
  void dod_pdepl_##p##_##kind##_##ends(dod_pdepl_block* block) {     \
    dod::sweep<R>(*block, dod::kind, dod::ends, dod::Caller::kPass); \
  }
DOD_PDEPL_FOR_EACH_SWEEP(EXPORT)
DOD_PDEPL_FOR_EACH_SPHERE(EXPORT)

void dod_pdepl_pl_get_max_thread(int64_t* threads, int64_t* failures) {
  *threads = dod_serv_get_max_threads();
  *failures = 0;
}
