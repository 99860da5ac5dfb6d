// Work on whole matrices or triangles that the threads share by columns.
#pragma once

#include <cstdint>

#include "src/service/team.hpp"

namespace dod {

// Two runs of columns for each member, one from the left half and its mirror image from the right:
// over a triangle everybody gets long and short columns.
template <class Work>
void mirrored_halves(int64_t columns, Member me, Work work) {
  const int64_t half = columns / 2;
  work(me.share(half));
  const Range right = balanced_range(columns - half, me.size - 1 - me.index, me.size);
  work(Range{half + right.start, right.length});
}

}  // namespace dod
