// Whether a level-2 routine may thread: its results then depend on the team, so the reproducibility mode
// has a say.
#pragma once

#include <dod/core/serv.h>
#include <dod/serv.h>

namespace dod {

// The oldest processors run level 2 on one thread.
inline bool processor_threads_level2() { return dod_serv_cpu_detect() > 1 && dod_serv_corvane_cpu(); }

// The threads that a level-2 routine may use, at least 1.
inline int level2_threads() {
  if (!processor_threads_level2()) return 1;
  const int branch = dod_serv_cbwr_get(1), automatic = dod_serv_cbwr_get_auto_branch();
  // Branches up to SSSE3 and SSE4.1 promise the sequential order of additions.
  const bool sequential = (branch >= 3 && branch <= 7) || (branch == 2 && automatic / 4 == 1);
  return sequential ? 1 : dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
}

}  // namespace dod
