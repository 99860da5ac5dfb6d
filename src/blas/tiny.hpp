// Matrices with which a routine is done before one could ask who shares the work. They go straight
// to the sequential kernel.
#pragma once

#include <cstdint>

namespace dod {

// Whether there is something to do, but none of the sizes is large.
template <class... Sizes>
bool is_tiny(Sizes... sizes) {
  constexpr uint64_t kMost = 16;
  return uint64_t(((sizes - 1) | ...)) < kMost;
}

}  // namespace dod
