// Reductions of vectors: every thread reduces its slice, then the calling thread combines their
// results.
#pragma once

#include <dod/core/serv.h>

#include <numeric>

#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod {

// part(slice) gives a thread's result, combine(results, count) the whole one. Without memory for
// the results of a very large team, which is reported under the routine's name, one thread does it
// all.
template <class Part, class Combine>
auto reduce(const char* routine, int64_t n, int threads, Part part, Combine combine) {
  using Result = decltype(part(Slice{}));
  constexpr int kLocal = 512;
  Buffer<Result> allocated;
  if (threads > kLocal) {
    allocated = allocate<Result>(threads);
    if (dod_serv_check_ptr_and_warn(allocated.get(), routine)) threads = 1;
  }
  if (threads <= 1) return part(Slice{0, n, n});

  Result local[kLocal];
  Result* const results = allocated ? allocated.get() : local;
  int team = 0;
  run_team(threads, [&](Member member) {
    const Range share = balanced_range(n, member.index, member.size);
    results[member.index] = part(Slice{share.start, share.length, n});
    if (member.index == 0) team = member.size;
  });
  return combine(results, team);
}

struct Sum {
  template <class R>
  R operator()(const R* results, int count) const {
    return std::accumulate(results + 1, results + count, results[0]);
  }
};

}  // namespace dod
