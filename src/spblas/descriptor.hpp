// The letters of the sparse interface: what the caller says of a matrix, and the kernel variant
// that multiplies with it.
#pragma once

#include <optional>
#include <type_traits>

#include "core/service/letter.hpp"
#include "core/spblas/csr.hpp"

namespace dod {

// How the caller's arrays hold the matrix: by its rows, or by its columns, which are the rows of
// its transpose.
enum class Storage { kRows, kColumns };

struct ResolvedProduct {
  Variant variant;
  bool negative;    // the product is minus that of the variant
  bool zero_based;  // then dense matrices lie by rows, else by columns
};

// The variant for op(A) as transa and the first four characters of matdescra tell; nothing when the
// type letter is unknown. Every other unknown letter takes its default. Each identity of a matrix
// type is used here, so that the kernels know the fewest variants.
template <class T>
constexpr std::optional<ResolvedProduct> resolve(char transa, const char* matdescra,
                                                 Storage storage) {
  constexpr bool real = std::is_floating_point_v<T>;
  char type = 0;
  for (char letter : {'G', 'S', 'H', 'T', 'A', 'D'}) {
    if (is_letter(matdescra[0], letter)) type = char(letter | 0x20);
  }
  if (!type) return std::nullopt;
  if (real && type == 'h') type = 's';

  bool transposed = !is_letter(transa, 'N');
  bool conjugated = !real && transposed && !is_letter(transa, 'T');
  bool lower = is_letter(matdescra[1], 'L');
  if (storage == Storage::kColumns) {
    transposed = !transposed;
    lower = !lower;
  }

  bool negative = false;
  switch (type) {
    case 'a':  // the transpose is the negative
      negative = transposed;
      [[fallthrough]];
    case 's':
    case 'd':  // the transpose is the matrix itself
      transposed = conjugated;
      break;
    case 'h':  // the conjugate is the transpose
      transposed = transposed != conjugated;
      conjugated = false;
      break;
  }
  const bool unit = !is_letter(matdescra[2], 'N');
  if (type == 'd' && unit) transposed = conjugated = false;  // the identity

  Variant variant{};
  variant.operation = conjugated ? (transposed ? 'c' : 's') : (transposed ? 't' : 'n');
  variant.type = type;
  variant.triangle = type == 'g' || type == 'd' ? '_' : lower ? 'l' : 'u';
  variant.diagonal = type == 'g' || type == 'a' ? '_' : unit ? 'u' : 'n';
  return ResolvedProduct{variant, negative, is_letter(matdescra[3], 'C')};
}

}  // namespace dod
