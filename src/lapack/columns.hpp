// Work on whole matrices or triangles that the threads share by columns.
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/service/team.hpp"

namespace dod {

// The threads that a pass over so many bytes deserves.
inline int threads_for_bytes(double bytes) {
  constexpr double kBytesPerThread = 64 << 10;  // what makes up for a fork
  if (bytes < 2 * kBytesPerThread) return 1;
  return std::min<double>(bytes / kBytesPerThread, dod_serv_get_max_threads());
}

// Two runs of columns for each member, one from the left half and its mirror image from the right:
// over a triangle everybody gets long and short columns.
template <class Work>
void mirrored_halves(int64_t columns, Member me, Work work) {
  const int64_t half = columns / 2;
  work(balanced_range(half, me.index, me.size));
  const Range right = balanced_range(columns - half, me.size - 1 - me.index, me.size);
  work(Range{half + right.start, right.length});
}

}  // namespace dod
