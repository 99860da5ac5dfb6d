// Lists that stand one after the other in an array, such as the rows of a matrix. Whoever makes
// some tells the items twice, in the same order: each(item) calls item(list, what...) for all of
// them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

namespace dod::roz {

// Finds where each list begins, from `base` on, and where the last one ends.
template <class Position, class Each>
void find_lists(int64_t count, Position base, Position* start, const Each& each) {
  std::fill_n(start, count + 1, Position(0));
  each([&](int64_t list, const auto&...) { ++start[list]; });
  for (int64_t i = 0; i <= count; ++i) base += std::exchange(start[i], base);
}

// Calls put(place, what...) for each item; places count from 0.
template <class Position, class Each, class Put>
void fill_lists(int64_t count, Position* start, const Each& each, const Put& put) {
  const Position base = start[0];
  each([&](int64_t list, const auto&... what) { put(int64_t(start[list]++ - base), what...); });
  // Each list now begins where the next one should.
  std::copy_backward(start, start + count, start + count + 1);
  start[0] = base;
}

}  // namespace dod::roz
