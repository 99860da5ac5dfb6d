// Matrices with which a routine is done before one could ask who shares the work. They go straight
// to the sequential kernel.
#pragma once

#include <cstdint>

namespace dod {

// Whether there is something to do, but none of the sizes is large.
template <uint64_t kMost = 16, class... Sizes>
bool is_tiny(Sizes... sizes) {
  return uint64_t(((sizes - 1) | ...)) < kMost;
}

// The same for a matrix beside vectors, which takes less work.
template <class... Sizes>
bool is_tiny_beside_vectors(Sizes... sizes) {
  return is_tiny<32>(sizes...);
}

}  // namespace dod
