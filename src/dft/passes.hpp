// All lines along one dimension of an array, shared among a team.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <span>

#include "src/dft/descriptor.hpp"

namespace dod {

// Runs lines(count, from, from_distance, to, to_distance) for the member's share of all lines that
// the axes across them lead to, as many neighbours at a time as there are. It returns a status; the
// result is that of a call that failed, or 0. The first call that fails ends the pass.
template <class From, class To, class Run>
int32_t pass(const Worker& me, std::span<const Axis> across, From* from, To* to, Run lines) {
  // Along the axis with the shortest steps, lines lie side by side.
  Axis beside = {1, 0, 0};
  const Axis* chosen = nullptr;
  int64_t total = 1;
  for (const Axis& axis : across) {
    total *= axis.length;
    if (axis.length > 1 &&
        (!chosen || std::abs(axis.output_stride) < std::abs(beside.output_stride))) {
      beside = axis;
      chosen = &axis;
    }
  }
  // Eight neighbours fill a cache line or more.
  const Range mine = me.share(total, 8);
  for (int64_t line = mine.start; line < mine.end();) {
    int64_t place = line / beside.length;
    const int64_t first = line % beside.length;
    const int64_t count = std::min(beside.length - first, mine.end() - line);
    From* source = from + first * beside.input_stride;
    To* target = to + first * beside.output_stride;
    for (const Axis& axis : across) {
      if (&axis == chosen) continue;
      source += place % axis.length * axis.input_stride;
      target += place % axis.length * axis.output_stride;
      place /= axis.length;
    }
    const int32_t status = lines(count, source, beside.input_stride, target, beside.output_stride);
    if (status) return status;
    line += count;
  }
  return 0;
}

}  // namespace dod
