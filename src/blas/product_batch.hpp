// What the level-3 routines on many matrices have in common.
#pragma once

#include "src/blas/batch.hpp"
#include "src/blas/product.hpp"

namespace dod {

// Of one problem. Small ones take as long as their operands take to read and write.
template <class T>
Cost product_cost(double multiplications, int64_t elements) {
  return {.multiplications = kWeight<T> * multiplications, .bytes = vector_cost<T>(elements).bytes};
}

// From so many portions on a problem has a team of its own, whose threads also share what they
// pack. One that leaves little to cut needs it earlier.
constexpr double least_for_team(int64_t length) { return length < 64 ? kLarge : 120; }

}  // namespace dod
