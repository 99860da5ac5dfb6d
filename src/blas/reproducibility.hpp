// How many threads a level-2 routine may use: its results then depend on the team, so the
// reproducibility mode has a say.
#pragma once

#include <dod/core/serv.h>

#include "src/service/team.hpp"

namespace dod {

// The oldest processors run level 2 on one thread.
inline bool processor_threads_level2() {
  return dod_serv_cpu_detect() > 1 && dod_serv_corvane_cpu();
}

// Branches up to SSSE3 and SSE4.1 promise the sequential order of additions.
inline bool keeps_sequential_order() {
  const int branch = dod_serv_cbwr_get(1), automatic = dod_serv_cbwr_get_auto_branch();
  return (branch >= 3 && branch <= 7) || (branch == 2 && automatic / 4 == 1);
}

// What an element of a matrix costs beside one of two vectors that are added up: where it is only
// read, where it is read and all threads' partial results are gathered, and where it is updated.
constexpr double kRead = 0.7, kGathered = 0.5, kUpdated = 0.5;

// For a routine that goes once through so many elements of a matrix.
template <class T>
int level2_threads(int64_t elements, double price) {
  if (!processor_threads_level2() || keeps_sequential_order()) return 1;
  return threads_for<T>(elements, price);
}

}  // namespace dod
