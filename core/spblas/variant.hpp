// What a kernel does with the stored entries of a sparse matrix, whatever their format.
#pragma once

#include <dod/types.h>

// The kernels of one element type, which are a source of their own: they take long to compile.
#define DOD_FOR_BOTH_WIDTHS(M, p, T) M(, int64_t, p, T) M(lp64_, int32_t, p, T)

namespace dod {

// How the stored entries stand for the matrix M, and what is multiplied or solved with: one letter
// each, _ where the type has no such letter.
struct Variant {
  // n: M, t: its transpose, c: its conjugate transpose, s: its conjugate. The types s, a and d have
  // no transposed variants; with them c is the conjugate.
  char operation;
  char type;      // general, symmetric, hermitian, triangular, antisymmetric, diagonal
  char triangle;  // lower or upper: the entries outside it count for nothing
  char diagonal;  // nonunit: stored; unit: ones, whatever is stored
};

// A row of the stored matrix gathers into its own row of the result, scatters into others, or,
// where the other triangle mirrors the stored one, both.
constexpr bool gathers(const Variant& variant) {
  const bool transposes = variant.operation == 't' || variant.operation == 'c';
  return !transposes || (variant.type != 'g' && variant.type != 't');
}
constexpr bool scatters(const Variant& variant) {
  return !gathers(variant) || variant.type == 's' || variant.type == 'h' || variant.type == 'a';
}

}  // namespace dod
