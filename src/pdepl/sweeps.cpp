// The sweeps of a Poisson solver: one tridiagonal system for each line of a grid, with the
// coefficients of its family in a table of rows.
#include "core/service/simd.hpp"
#include "src/pdepl/frame.hpp"

namespace dod {
namespace {

// A row of all systems: -lower u[k-1] + (base + slope d) u[k] - upper u[k+1] = f[k], where d is the
// system's own. source is what a constant in the equation leaves in f[k].
struct Row {
  double lower, upper, base, slope, source;
};

struct Systems {
  GridLines lines;
  int64_t first, count;  // the points that they have rows for
  bool periodic;
  const Row* rows;
  bool closed;            // nothing holds the solution at its ends,
  double constant;        // so that constants solve a system with this d,
  int64_t every = 0;      // which is expected of every so many lines; 0: of none
  double sign = 1;        // of what comes out
  bool repeated = false;  // the last point repeats the first
};

// As many systems at a time as give the registers something to do while they divide.
constexpr int kLanes = 16;

// Takes out of f what no solution can have, and returns it.
template <class R>
double balance(const Systems& s, R* f) {
  // With these weights the columns of the matrix add up to nothing.
  double weight = 1, sum = 0, sources = 0;
  for (int64_t k = 0; k < s.count; ++k) {
    if (k) weight *= s.rows[k - 1].upper / s.rows[k].lower;
    sum += weight * f[k * s.lines.stride];
    sources += weight * s.rows[k].source;
  }
  const double excess = sum / sources;
  for (int64_t k = 0; k < s.count; ++k) f[k * s.lines.stride] -= R(excess * s.rows[k].source);
  return excess;
}

// Solves neighbouring systems. Where `held` is 1, the last value is 0 and its row left out. A ring
// is cut at its last value z, which the other rows make u = beta + gamma z. Returns whether all
// pivots were there.
template <class R>
DOD_INLINED inline bool solve_lanes(const Systems& s, R* first, int64_t count, const double* d,
                                    const double* held, double* room) {
  const int64_t rows = s.count - s.periodic, stride = s.lines.stride, distance = s.lines.distance;
  double* const alphas = room;
  double* const betas = alphas + s.count * kLanes;
  double* const gammas = betas + s.count * kLanes;
  double alpha[kLanes] = {}, beta[kLanes] = {}, gamma[kLanes] = {}, missing[kLanes] = {};
  const auto load = [&](int64_t k, double* f) DOD_INLINED {
    for (int64_t lane = 0; lane < count; ++lane) f[lane] = first[k * stride + lane * distance];
  };
  const auto store = [&](int64_t k, const double* u) DOD_INLINED {
    for (int64_t lane = 0; lane < count; ++lane) {
      first[k * stride + lane * distance] = R(s.sign * u[lane]);
    }
  };

  for (int64_t k = 0; k < rows; ++k) {
    const Row row = s.rows[k];
    const double cut = s.periodic ? (k == 0 ? row.lower : 0) + (k == rows - 1 ? row.upper : 0) : 0;
    const double last = !s.periodic && k == rows - 1;
    double f[kLanes] = {};
    load(k, f);
    for (int lane = 0; lane < kLanes; ++lane) {
      const double pivot = row.base + row.slope * d[lane] - row.lower * alpha[lane];
      const bool none = pivot == 0;
      const double t = 1 / (none ? 1 : pivot), open = 1 - last * held[lane];
      missing[lane] += none ? open : 0;
      alpha[lane] = row.upper * t;
      beta[lane] = (f[lane] + row.lower * beta[lane]) * t * open;
      gamma[lane] = (cut + row.lower * gamma[lane]) * t;
      alphas[k * kLanes + lane] = alpha[lane];
      betas[k * kLanes + lane] = beta[lane];
      if (s.periodic) gammas[k * kLanes + lane] = gamma[lane];
    }
  }

  double u[kLanes] = {};
  if (!s.periodic) {
    for (int64_t k = rows - 1; k >= 0; --k) {
      for (int lane = 0; lane < kLanes; ++lane) {
        u[lane] = alphas[k * kLanes + lane] * u[lane] + betas[k * kLanes + lane];
      }
      store(k, u);
    }
  } else {
    double last_beta[kLanes], last_gamma[kLanes], z[kLanes] = {};
    std::copy_n(beta, kLanes, last_beta);
    std::copy_n(gamma, kLanes, last_gamma);
    for (int64_t k = rows - 2; k >= 0; --k) {
      for (int lane = 0; lane < kLanes; ++lane) {
        const double a = alphas[k * kLanes + lane];
        beta[lane] = betas[k * kLanes + lane] += a * beta[lane];
        gamma[lane] = gammas[k * kLanes + lane] += a * gamma[lane];
      }
    }
    const Row row = s.rows[rows];
    load(rows, z);
    for (int lane = 0; lane < kLanes; ++lane) {
      const double pivot =
          row.base + row.slope * d[lane] - row.lower * last_gamma[lane] - row.upper * gamma[lane];
      const bool none = pivot == 0;
      const double open = 1 - held[lane];
      missing[lane] += none ? open : 0;
      z[lane] = (z[lane] + row.lower * last_beta[lane] + row.upper * beta[lane]) /
                (none ? 1 : pivot) * open;
    }
    store(rows, z);
    for (int64_t k = rows - 1; k >= 0; --k) {
      for (int lane = 0; lane < kLanes; ++lane) {
        u[lane] = betas[k * kLanes + lane] + gammas[k * kLanes + lane] * z[lane];
      }
      store(k, u);
    }
    if (s.repeated) store(s.count, u);
  }
  return std::all_of(missing, missing + count, [](double x) { return x == 0; });
}

// Solves the system of each line, whose own diagonal is diagonal(line).
template <class R, class Diagonal>
int32_t solve(const Systems& s, R* grid, const Diagonal& diagonal) {
  if (s.count <= 0 || s.lines.lines <= 0) return DOD_PDEPL_OK;
  if (s.periodic && s.count < 2) return DOD_PDEPL_BAD_ARGUMENTS;
  const double points = double(s.count) * double(s.lines.lines);
  return for_blocks<double>(s.lines, kLanes,
                            {.multiplications = 16 * points, .bytes = 2 * points * sizeof(R)},
                            (2 + s.periodic) * s.count * kLanes,
                            [&](int64_t offset, int64_t line, int64_t count, double* room) {
                              R* const first = grid + offset + s.first * s.lines.stride;
                              double d[kLanes], held[kLanes] = {};
                              std::fill_n(d, kLanes, 4.0);
                              bool solved = true;
                              for (int64_t lane = 0; lane < count; ++lane) {
                                d[lane] = diagonal(line + lane);
                                if (!s.closed || d[lane] != s.constant) continue;
                                held[lane] = 1;
                                const bool expected = s.every && (line + lane) % s.every == 0;
                                if (balance(s, first + lane * s.lines.distance) != 0 && !expected)
                                  solved = false;
                              }
                              const bool pivots = run_on_processor([&](auto) DOD_INLINED {
                                return solve_lanes(s, first, count, d, held, room);
                              });
                              return solved && pivots ? DOD_PDEPL_OK : DOD_PDEPL_SINGULAR;
                            });
}

// The points of a line that have rows, with `extension` more at each fixed end.
Range solved_points(Ends ends, int64_t n, int64_t extension) {
  if (ends == pp) return {0, n};
  const int64_t start = starts_level(ends) ? 0 : 1 - extension;
  return {start, (ends_level(ends) ? n : n - 1 + extension) + 1 - start};
}

// Parameters, which a pass in single precision may also get in double precision.
template <class R>
struct Values {
  const R* own;
  const double* in_double;
  double operator[](int64_t i) const { return own ? double(own[i]) : in_double[i]; }
};

template <class R>
Values<R> values_of(const double* in_double, const float* in_single) {
  return {of_precision<R>(in_double, in_single), in_double};
}

template <class R>
int32_t sweep_uniform(const dod_pdepl_block& block, int dimensions, Ends ends) {
  const GridLines lines =
      lines_along(dimensions - 1, block.nx, block.ny, dimensions == 2 ? 0 : block.nz);
  const bool extended =
      std::is_same_v<R, float> && dimensions == 3 && ends != nn && ends != pp && block.ext_s;
  const Range points = solved_points(ends, lines.intervals, extended);
  if (points.length <= 0) return DOD_PDEPL_OK;
  const Buffer<Row> rows = allocate<Row>(points.length);
  if (!rows) return DOD_PDEPL_NO_MEMORY;
  std::fill_n(rows.get(), points.length, Row{1, 1, 0, 1, 1});
  if (starts_level(ends)) rows[0].slope = rows[0].source = 0.5;
  if (ends_level(ends)) {
    rows[points.length - 1].slope = rows[points.length - 1].source = 0.5;
  }
  const int64_t width = block.nx + 1;
  const Systems systems = {.lines = lines,
                           .first = points.start,
                           .count = points.length,
                           .periodic = ends == pp,
                           .rows = rows.get(),
                           .closed = ends == nn || ends == pp,
                           .constant = 2,
                           .every = block.singular_line0 == 1 ? width : 0,
                           .repeated = ends == pp};
  if (dimensions == 2) {
    const Values<R> d = values_of<R>(block.line_diag_d, block.line_diag_s);
    return solve(systems, grid_of<R>(block), [=](int64_t line) { return d[line]; });
  }
  const Values<R> a = values_of<R>(block.diag_a_d, block.diag_a_s);
  const Values<R> b = values_of<R>(block.diag_b_d, block.diag_b_s);
  return solve(systems, grid_of<R>(block),
               [=](int64_t line) { return a[line % width] + b[line / width]; });
}

int32_t sweep_nonuniform(const dod_pdepl_block& block, Ends ends) {
  const GridLines lines = lines_along(0, block.nx, block.ny, block.nz);
  const int64_t extension = ends != nn && block.ext_s;
  const Range points =
      solved_points(ends, lines.intervals + (ends == pp ? extension : 0), extension);
  if (points.length <= 0) return DOD_PDEPL_OK;
  const Buffer<Row> rows = allocate<Row>(points.length);
  if (!rows) return DOD_PDEPL_NO_MEMORY;
  // The reciprocals of the intervals on both sides of the first row.
  const Values<float> parameters = values_of<float>(block.real_params_d, block.real_params_s);
  const int64_t start = block.int_params[120] + !starts_level(ends) - (ends == pp);
  const auto after = [&](int64_t k) { return parameters[start + k]; };
  for (int64_t k = 0; k < points.length; ++k) {
    const bool first = k == 0, last = k == points.length - 1;
    if (first && starts_level(ends)) {
      const double h = after(0);
      rows[k] = {0, h * h, h * h, 0.5, 0.5};
    } else if (last && ends_level(ends)) {
      const double h = after(k - 1);
      rows[k] = {h * h, 0, h * h, 0.5, 0.5};
    } else {
      const double left = first && ends == pp ? after(points.length - 1) : after(k - 1);
      const double right = after(k), both = 2 * left * right / (left + right);
      rows[k] = {both * left, both * right, both * (left + right), 1, 1};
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
                           .constant = 0,
                           .every = block.singular_line0 == 1 ? lines.lines : 0,
                           .sign = block.int_params[3] ? -1.0 : 1.0,
                           .repeated = ends == pp && !extension};
  return solve(systems, block.grid_s,
               [=](int64_t line) { return b[line % width] + a[line / width] + shift; });
}

template <class R>
int32_t sweep_sphere(const dod_pdepl_block& block, Ends ends) {
  const int64_t nx = block.nx, ny = block.ny;
  const Values<R> weights = values_of<R>(block.sph_weights_d, block.sph_weights_s);
  const double shift = of_precision<R>(block.sph_shift_d, block.sph_shift_s);
  const Buffer<Row> rows = allocate<Row>(ny + 1);
  if (!rows) return DOD_PDEPL_NO_MEMORY;
  for (int64_t k = 1; k < ny; ++k) {
    const double s = weights[k];
    const double before = (weights[k - 1] + s) / 2, after = (s + weights[k + 1]) / 2;
    rows[k] = {before, after, before + after + shift * s, 1 / s, s};
  }
  // A pole has a neighbour on each meridian.
  rows[0] = {0, 4, shift + 4, 0, 1};
  rows[ny] = {4, 0, shift + 4, 0, 1};

  GridLines lines = lines_along(1, nx, ny, 0);
  R* grid = grid_of<R>(block);
  const Values<R> d = values_of<R>(block.line_diag_d, block.line_diag_s);
  const Systems between = {
      .lines = lines, .first = 1, .count = ny - 1, .periodic = false, .rows = &rows[1]};
  if (ends == dd) return solve(between, grid, [=](int64_t line) { return d[line]; });

  // Only what is the same on all meridians reaches the poles. It stands in the first column and,
  // repeated, in the last.
  Systems waves = between;
  waves.lines.lines = nx - 1;
  const int32_t status = solve(waves, grid + 1, [=](int64_t line) { return d[line + 1]; });
  lines.lines = 2;
  lines.distance = nx;
  const Systems poles = {.lines = lines,
                         .first = 0,
                         .count = ny + 1,
                         .periodic = false,
                         .rows = rows.get(),
                         .closed = shift == 0,
                         .constant = 0,
                         .every = 1};
  const int32_t pole_status = solve(poles, grid, [](int64_t) { return 0.0; });
  return status ? status : pole_status;
}

}  // namespace

template <class R>
void sweep(dod_pdepl_block& block, Sweep kind, Ends ends) {
  if (block.status < 0) return;
  int32_t status;
  if (kind == lu_sph_2d) {
    status = sweep_sphere<R>(block, ends);
  } else if (kind == lu_nonuniform_3d) {
    status = sweep_nonuniform(block, ends);
  } else {
    status = sweep_uniform<R>(block, kind == lu_2d ? 2 : 3, ends);
  }
  if (status) block.status = status;
}

#define INSTANTIATE(p, R) template void sweep<R>(dod_pdepl_block&, Sweep, Ends);
DOD_FOR_EACH_REAL(INSTANTIATE)

}  // namespace dod

#define EXPORT(p, R, kind, ends)                                 \
  void dod_pdepl_##p##_##kind##_##ends(dod_pdepl_block* block) { \
    dod::sweep<R>(*block, dod::kind, dod::ends);                 \
  }
DOD_PDEPL_FOR_EACH_SWEEP(EXPORT)
DOD_PDEPL_FOR_EACH_SPHERE(EXPORT)

void dod_pdepl_pl_get_max_thread(int64_t* threads, int64_t* failures) {
  *threads = dod_serv_get_max_threads();
  *failures = 0;
}
