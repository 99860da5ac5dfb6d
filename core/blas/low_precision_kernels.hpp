// What a 32-bit word of a packed operand can hold, and the kernels that multiply such words: those
// of the single-precision product, where only the multiplication differs.
#pragma once

#include "core/blas/low_precision.hpp"

namespace dod::core {

// Each word holds elements that follow each other along the inner dimension.
struct Floats {
  using Word = float;
  using Element = float;
};
struct PairsOfBfloats {
  using Word = float;
  using Element = Bfloat16;
};
struct PairsOfShorts {
  using Word = int32_t;
  using Element = int16_t;
};
struct FourBytes {
  using Word = int32_t;
  using Element = int8_t;  // in A; those of B have no sign
};
template <class Format>
constexpr int kElements = sizeof(typename Format::Word) / sizeof(typename Format::Element);

// Writes an element of C or, if sums has an address, only its sum.
template <class E>
void store(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& sums, int64_t i, int64_t j,
           typename E::Sum sum) {
  if (sums.data) {
    sums(i, j) = sum;
  } else {
    write(p, i, j, sum);
  }
}

// What GemmKernel says of its packed operands, with the depth in words.
template <class Word>
struct WordKernel {
  Tile tile;
  int64_t rows, depth;
  void (*multiply)(const Product<Word>&);
};

// The kernel of a format for this processor; the profile tells what it can do.
template <class Format>
WordKernel<typename Format::Word> word_kernel();

}  // namespace dod::core
