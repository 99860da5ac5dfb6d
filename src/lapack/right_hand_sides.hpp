// Solves with a factored matrix: every thread takes some of the right-hand sides.
#pragma once

#include <algorithm>

#include "src/service/team.hpp"

namespace dod {

// What makes up for a fork, in elements of the factors that a thread works through.
constexpr int64_t kElementsPerThread = 4000;
// The kernels are much quicker with so many right-hand sides at a time than with each by itself.
constexpr int64_t kTogether = 4;

// Calls solve(first, count) for runs of the nrhs right-hand sides, which it must treat
// independently; for each it passes through the factors' elements once.
template <class Solve>
void share_right_hand_sides(int64_t nrhs, int64_t elements, Solve solve) {
  const double worth = double(nrhs) * double(elements) / kElementsPerThread;
  const double groups = (nrhs + kTogether - 1) / kTogether;
  const int threads = groups < 2 || worth < 2
                          ? 1
                          : std::min<double>({worth, groups, double(dod_serv_get_max_threads())});
  run_team(threads, [&](Member me) {
    const Range mine = balanced_range(nrhs, me.index, me.size, kTogether);
    solve(mine.start, mine.length);
  });
}

}  // namespace dod
