// What the passes of a Poisson solver have in common: the lines of a grid, and a team that takes
// them in blocks of neighbours.
#pragma once

#include <dod/pdepl_drivers.h>

#include <atomic>
#include <limits>
#include <type_traits>

#include "core/dft/plan.hpp"
#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod {

static_assert(sizeof(dod_pdepl_block) == 21 * 8);

// The two ends of a line: a fixed value, a fixed derivative, or periodic.
enum Ends { dd, dn, nd, nn, pp };
inline bool starts_level(Ends ends) { return ends == nd || ends == nn; }
inline bool ends_level(Ends ends) { return ends == dn || ends == nn; }

// The lines of a grid along an axis: groups of neighbours.
struct GridLines {
  int64_t intervals, stride;
  int64_t lines, distance;
  int64_t groups, group_distance;

  int64_t points() const { return (intervals + 1) * lines * groups; }
};

inline GridLines lines_along(int axis, int64_t nx, int64_t ny, int64_t nz) {
  const int64_t row = nx + 1, plane = row * (ny + 1);
  if (axis == 0) return {nx, 1, (ny + 1) * (nz + 1), row, 1, 0};
  if (axis == 1) return {ny, row, row, 1, nz + 1, plane};
  return {nz, plane, plane, 1, 1, 0};
}

template <class R, class D, class S>
auto of_precision(D in_double, S in_single) {
  if constexpr (std::is_same_v<R, double>) {
    return in_double;
  } else {
    return in_single;
  }
}

template <class R>
R* grid_of(const dod_pdepl_block& block) {
  return of_precision<R>(block.grid_d, block.grid_s);
}

// Calls work(offset, first, count, room) for blocks of at most `width` neighbouring lines, or fewer
// if there would be none for some threads, of which the first begins at an offset in the grid. Each
// thread has room for so many elements. Returns a status other than 0 if there was one; the other
// lines are done all the same.
template <class T, class Work>
int32_t for_blocks(const GridLines& grid, int64_t width, Cost cost, int64_t room_size,
                   const Work& work) {
  constexpr int64_t kFewest = 6;
  const int threads = threads_for(cost);
  width = std::clamp((grid.lines * grid.groups + threads - 1) / threads, kFewest, width);
  const int64_t blocks = (grid.lines + width - 1) / width, parts = blocks * grid.groups;
  std::atomic<int32_t> status = DOD_PDEPL_OK;
  run_team(int(std::min<int64_t>(threads, parts)), [&](Member me) {
    const Buffer<T> room = allocate<T>(room_size, 64);
    if (!room) {
      status = DOD_PDEPL_NO_MEMORY;
      return;
    }
    const Range mine = me.share(parts);
    for (int64_t part = mine.start; part < mine.end(); ++part) {
      const int64_t first = part % blocks * width;
      const int64_t offset = part / blocks * grid.group_distance + first * grid.distance;
      const int64_t count = std::min(width, grid.lines - first);
      if (const int32_t failure = work(offset, first, count, room.get())) status = failure;
    }
  });
  return status;
}

// ---- The passes

struct Transform {
  int axis, dimensions;
  Direction direction;
};

// A plan for lines with `extension` more points at each fixed end, or in a period; null when memory
// is short.
template <class R>
PlanPointer plan_transform(Ends ends, int64_t intervals, int64_t extension = 0);

template <class R>
void transform(dod_pdepl_block& block, const Transform& how, Ends ends, const Plan& plan);

enum Sweep { lu_2d, lu_3d, lu_nonuniform_3d, lu_sph_2d };

// A pass gets diagonals as its header tells. Those of a solver leave out the neighbours' part,
// beside which a small q would be lost; and where a negative one could make pivots vanish, its
// sweeps do without.
enum class Caller { kPass, kSolver };

template <class R>
void sweep(dod_pdepl_block& block, Sweep kind, Ends ends, Caller caller);

// What rounding can leave of a sum that should be 0, compared with what it adds up.
constexpr double kRounding = 16 * std::numeric_limits<double>::epsilon();

}  // namespace dod
