// Solves with a factored matrix: every thread takes some of the right-hand sides.
#pragma once

#include <algorithm>

#include "src/service/team.hpp"

namespace dod {

// Calls solve(first, count) for runs of the nrhs right-hand sides, which it must treat
// independently; for each it passes through the factors' elements once.
template <class Solve>
void share_right_hand_sides(int64_t nrhs, int64_t elements, Solve solve) {
  // The kernels are much quicker with so many at a time than with each by itself.
  constexpr int64_t kTogether = 4;
  const int64_t groups = (nrhs + kTogether - 1) / kTogether;
  const int threads = threads_for({.bytes = double(nrhs) * double(elements) * sizeof(double)});
  run_team(int(std::min<int64_t>(threads, groups)), [&](Member me) {
    const Range mine = me.share(nrhs, kTogether);
    solve(mine.start, mine.length);
  });
}

}  // namespace dod
