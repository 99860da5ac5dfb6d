// The steps of a solve as callers ask for them who bring a factor by its arrays.
#pragma once

#include "src/roz/solve.hpp"

namespace dod::roz {

// What vectors have only their last rows.
enum Window { kNoWindow, kBothWindow, kRightHandSideWindow, kSolutionWindow };

// phase is 0 for the whole solve, 1 forward, 2 diagonal, 3 backward. The triangle that meets a
// vector with all its rows runs on all supernodes, the rest on `some`.
template <class T, class I>
void set_steps(SolveTask<T, I>& task, int64_t phase, bool forward_with_d, Range some,
               int64_t window) {
  const auto range = [&](bool runs, bool all) {
    return !runs ? kNoSupernodes : all ? kAllSupernodes : some;
  };
  task.forward = range(phase == 0 || phase == 1, window == kSolutionWindow);
  task.diagonal = range(phase == 0 || phase == 2 || (phase == 1 && forward_with_d), false);
  task.backward = range(phase == 0 || phase == 3, window == kRightHandSideWindow);
}

}  // namespace dod::roz
