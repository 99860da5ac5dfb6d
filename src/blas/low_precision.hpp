// What the routines for narrow elements share: the product on all cores, and callers' arguments as
// the elements that they stand for.
#pragma once

#include <dod/blas_low_precision.h>

#include "core/blas/low_precision.hpp"

namespace dod {

// Either operand may have been packed before.
template <class E>
void multiply_narrow(NarrowProduct<E> product);

inline float factor_of(const float* factor) { return *factor; }
inline float factor_of(const dod_half* factor) { return std::bit_cast<Half>(*factor); }

// The elements of a matrix, which the C interface knows as words.
template <class Element, class Word>
Operand<Element> operand_of(const char* letter, const Word* x, int64_t rows, int64_t columns,
                            int64_t ld) {
  static_assert(sizeof(Element) == sizeof(Word));
  return {operation_of(*letter), reinterpret_cast<const Element*>(x), rows, columns, ld};
}

}  // namespace dod
