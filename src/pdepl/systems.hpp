// Tridiagonal systems for the lines of a grid, some neighbours at a time.
#pragma once

#include <cmath>

#include "core/service/simd.hpp"
#include "src/pdepl/frame.hpp"

namespace dod {

// A row of all systems, whose d differs:
//
//   lower (u[k] - u[k-1]) + upper (u[k] - u[k+1]) + own u[k] = f[k], own = base + slope d
//
// A small d would lose its digits if it were added to its neighbours.
struct Row {
  double lower, upper, base, slope;
};

struct Systems {
  GridLines lines;
  int64_t first, count;  // the points that they have rows for
  bool periodic;
  const Row* rows;
  bool closed;            // nothing holds the solution at its ends, so that constants solve a
                          // system whose d is 0,
  int64_t every = 0;      // which is expected of every so many lines; 0: of none
  double sign = 1;        // of what comes out
  bool repeated = false;  // the last point repeats the first
  double below = 0;       // how far a solver's q lies below 0; pivots could vanish then
};

// As many systems at a time as give the registers something to do while they divide.
constexpr int kLanes = 16;

// Neighbouring systems, and where their values stand in the grid.
template <class R>
struct Neighbours {
  const Systems& s;
  R* first;
  int64_t count;
  double d[kLanes] = {};
  double held[kLanes] = {};      // 1: the last value is 0, and its row left out
  double constant[kLanes] = {};  // the solution of what was taken out of f

  DOD_INLINED void load(int64_t k, double* f) const {
    for (int64_t lane = 0; lane < count; ++lane) f[lane] = at(k, lane);
  }
  DOD_INLINED void store(int64_t k, const double* u) const {
    for (int64_t lane = 0; lane < count; ++lane) at(k, lane) = R(s.sign * u[lane]);
  }
  DOD_INLINED R& at(int64_t k, int64_t lane) const {
    return first[k * s.lines.stride + lane * s.lines.distance];
  }
};

// Takes a constant out of f, all that constants can't solve, and returns it.
template <class R>
double balance(const Neighbours<R>& systems, int64_t lane) {
  const Systems& s = systems.s;
  // With these weights the columns of the matrix add up to nothing.
  double weight = 1, sum = 0, sources = 0;
  for (int64_t k = 0; k < s.count; ++k) {
    if (k) weight *= s.rows[k - 1].upper / s.rows[k].lower;
    sum += weight * systems.at(k, lane);
    sources += weight * s.rows[k].slope;
  }
  const double excess = sum / sources;
  for (int64_t k = 0; k < s.count; ++k) systems.at(k, lane) -= R(excess * s.rows[k].slope);
  return excess;
}

// Solves neighbouring systems. The rows make u[k] = alpha u[k+1] + beta; a ring is cut at its last
// value z, and has u = beta + (1 - gamma) z. Returns whether all pivots were there.
//
// Where alpha is nearly 1, only the rest tells neighbours apart. It is a sum, as gamma is, and
// while no own is negative, a sum of positive numbers.
template <class R>
DOD_INLINED inline bool eliminate(const Neighbours<R>& systems, double* room) {
  const Systems& s = systems.s;
  const int64_t rows = s.count - s.periodic;
  double* const alphas = room;
  double* const betas = alphas + s.count * kLanes;
  double* const gammas = betas + s.count * kLanes;
  double rest[kLanes], beta[kLanes] = {}, gamma[kLanes] = {}, missing[kLanes] = {};
  std::fill_n(rest, kLanes, 1.0);  // 1 - alpha, which begins as 0

  for (int64_t k = 0; k < rows; ++k) {
    const Row row = s.rows[k];
    const double last = !s.periodic && k == rows - 1;
    double f[kLanes] = {};
    systems.load(k, f);
    for (int lane = 0; lane < kLanes; ++lane) {
      const double own = row.base + row.slope * systems.d[lane];
      const double excess = row.lower * rest[lane] + own, pivot = row.upper + excess;
      const bool none = pivot == 0;
      const double t = 1 / (none ? 1 : pivot), open = 1 - last * systems.held[lane];
      missing[lane] += none ? open : 0;
      rest[lane] = excess * t;
      beta[lane] = (f[lane] + row.lower * beta[lane]) * t * open;
      gamma[lane] = (own + row.lower * gamma[lane]) * t;
      alphas[k * kLanes + lane] = row.upper * t;
      betas[k * kLanes + lane] = beta[lane];
    }
    if (s.periodic) std::copy_n(gamma, kLanes, gammas + k * kLanes);
  }

  double u[kLanes] = {};
  if (!s.periodic) {
    for (int64_t k = rows - 1; k >= 0; --k) {
      for (int lane = 0; lane < kLanes; ++lane) {
        u[lane] = alphas[k * kLanes + lane] * u[lane] + betas[k * kLanes + lane];
      }
      systems.store(k, u);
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
    systems.load(rows, z);
    for (int lane = 0; lane < kLanes; ++lane) {
      const double pivot = row.base + row.slope * systems.d[lane] + row.lower * last_gamma[lane] +
                           row.upper * gamma[lane];
      const bool none = pivot == 0;
      const double open = 1 - systems.held[lane];
      missing[lane] += none ? open : 0;
      z[lane] = (z[lane] + row.lower * last_beta[lane] + row.upper * beta[lane]) /
                (none ? 1 : pivot) * open;
    }
    systems.store(rows, z);
    for (int64_t k = rows - 1; k >= 0; --k) {
      for (int lane = 0; lane < kLanes; ++lane) {
        u[lane] = betas[k * kLanes + lane] + (1 - gammas[k * kLanes + lane]) * z[lane];
      }
      systems.store(k, u);
    }
    if (s.repeated) systems.store(s.count, u);
  }
  return std::all_of(missing, missing + systems.count, [](double x) { return x == 0; });
}

// ---- Where pivots could vanish

// A row of neighbouring systems on its way down: its elements for a point, for the two after it and
// for the last two of all, and its right-hand side.
struct MovingRow {
  static constexpr int kLast = 3, kRight = 5;
  double parts[6][kLanes];

  DOD_INLINED void move_on() {
    std::copy_n(parts[1], 2 * kLanes, parts[0]);
    std::fill_n(parts[2], kLanes, 0.0);
  }
};

// A plane rotation, after which the second row lacks a part.
template <int kPart>
DOD_INLINED inline void rotate(MovingRow& first, MovingRow& second) {
  for (int lane = 0; lane < kLanes; ++lane) {
    const double x = first.parts[kPart][lane], y = second.parts[kPart][lane];
    const double size = std::sqrt(x * x + y * y), t = 1 / (size == 0 ? 1 : size);
    const double cosine = size == 0 ? 1 : x * t, sine = y * t;
#pragma unroll
    for (int part = kPart; part <= MovingRow::kRight; ++part) {
      double &a = first.parts[part][lane], &b = second.parts[part][lane];
      const double rotated = cosine * a + sine * b;
      b = cosine * b - sine * a;
      a = rotated;
    }
  }
}

// Solves neighbouring systems like eliminate, whatever the signs in them: rotations need no pivots
// but the last ones.
template <class R>
DOD_INLINED inline bool rotate_down(const Neighbours<R>& systems, double* room) {
  const Systems& s = systems.s;
  const int64_t inner = s.count - 2;  // the points before the last two
  const auto load = [&](int64_t k, int64_t from) DOD_INLINED {
    const Row row = s.rows[k];
    const int64_t before = k == 0 && s.periodic ? s.count - 1 : k - 1;
    const int64_t after = k == s.count - 1 && s.periodic ? 0 : k + 1;
    MovingRow moving = {};
    for (int part = 0; part < MovingRow::kRight; ++part) {
      const bool last = part >= MovingRow::kLast;
      const int64_t point = last ? inner + part - MovingRow::kLast : from + part;
      if (last ? point < 0 : point >= inner) continue;
      const double beside = (point == before) * row.lower + (point == after) * row.upper;
      for (int lane = 0; lane < kLanes; ++lane) {
        const double pivot = row.lower + row.upper + row.base + row.slope * systems.d[lane];
        moving.parts[part][lane] = (point == k) * pivot - beside;
      }
    }
    systems.load(k, moving.parts[MovingRow::kRight]);
    return moving;
  };
  const auto store = [&](int64_t k, const double* u) DOD_INLINED {
    double whole[kLanes];
    for (int lane = 0; lane < kLanes; ++lane) whole[lane] = u[lane] + systems.constant[lane];
    systems.store(k, whole);
  };

  MovingRow* const rows = reinterpret_cast<MovingRow*>(room);
  MovingRow row = load(0, 0), closing = load(s.count - 1, 0);
  for (int64_t k = 0; k < inner; ++k) {
    MovingRow next = load(k + 1, k);
    rotate<0>(row, next);
    if (s.periodic) rotate<0>(row, closing);
    rows[k] = row;
    row = next;
    row.move_on();
    closing.move_on();
  }
  rotate<MovingRow::kLast>(row, closing);

  // These can be missing, but for what rounding leaves of them.
  const double least = double(s.count) * std::numeric_limits<double>::epsilon();
  double last[2][kLanes] = {}, missing[kLanes] = {};
  for (int i = 1; i >= 0 && inner + i >= 0; --i) {
    const Row& at = s.rows[inner + i];
    const MovingRow& from = i ? closing : row;
    for (int lane = 0; lane < kLanes; ++lane) {
      const double pivot = from.parts[MovingRow::kLast + i][lane];
      const double size = at.lower + at.upper + std::abs(at.base) +
                          at.slope * (std::abs(systems.d[lane]) + s.below);
      // Constants are free where d is lost.
      const bool held = i && s.closed && at.slope * std::abs(systems.d[lane]) <= least * size;
      const bool none = held || std::abs(pivot) <= least * size;
      double f = from.parts[MovingRow::kRight][lane];
      if (i == 0) f -= from.parts[MovingRow::kLast + 1][lane] * last[1][lane];
      missing[lane] += none && !held;
      last[i][lane] = none ? 0 : f / pivot;
    }
    store(inner + i, last[i]);
  }
  double u[kLanes], next[kLanes] = {}, after[kLanes] = {};
  std::copy_n(last[0], kLanes, u);
  for (int64_t k = inner - 1; k >= 0; --k) {
    const auto& parts = rows[k].parts;
    for (int lane = 0; lane < kLanes; ++lane) {
      const double others = parts[1][lane] * next[lane] + parts[2][lane] * after[lane] +
                            parts[3][lane] * last[0][lane] + parts[4][lane] * last[1][lane];
      u[lane] = (parts[MovingRow::kRight][lane] - others) / parts[0][lane];
      after[lane] = next[lane];
      next[lane] = u[lane];
    }
    store(k, u);
  }
  if (s.repeated) store(s.count, u);
  return std::all_of(missing, missing + systems.count, [](double x) { return x == 0; });
}

// Solves the system of each line, whose own d is own(line).
template <class R, class Own>
int32_t solve(const Systems& s, R* grid, const Own& own) {
  if (s.count <= 0 || s.lines.lines <= 0) return DOD_PDEPL_OK;
  if (s.periodic && s.count < 2) return DOD_PDEPL_BAD_ARGUMENTS;
  const double points = double(s.count) * double(s.lines.lines);
  const int64_t room_for_each = s.below > 0 ? 6 : 2 + s.periodic;
  std::atomic<bool> singular = false;
  const int32_t status = for_blocks<double>(
      s.lines, kLanes, {.multiplications = 16 * points, .bytes = 2 * points * sizeof(R)},
      room_for_each * s.count * kLanes,
      [&](int64_t offset, int64_t line, int64_t count, double* room) {
        Neighbours<R> systems = {s, grid + offset + s.first * s.lines.stride, count};
        std::fill_n(systems.d, kLanes, 4.0);
        bool rotates = false;
        for (int64_t lane = 0; lane < count; ++lane) {
          double& d = systems.d[lane];
          d = own(line + lane);
          if (std::abs(d) <= kRounding * s.below) d = 0;
          rotates |= d < s.below;
        }
        rotates &= s.below > 0;
        for (int64_t lane = 0; lane < count; ++lane) {
          const double d = systems.d[lane];
          if (!s.closed || (d != 0 && !rotates)) continue;
          const double excess = balance(systems, lane);
          if (d != 0) {
            systems.constant[lane] = excess / d;
          } else {
            systems.held[lane] = 1;
            const bool expected = s.every && (line + lane) % s.every == 0;
            if (s.below > 0 || (!expected && excess != 0)) singular = true;
          }
        }
        const bool pivots = run_on_processor([&](auto) DOD_INLINED {
          return rotates ? rotate_down(systems, room) : eliminate(systems, room);
        });
        if (!pivots) singular = true;
        return DOD_PDEPL_OK;
      });
  // Missing memory counts more: its lines are left as they were.
  return !status && singular ? DOD_PDEPL_SINGULAR : status;
}

}  // namespace dod
