// What a call makes of the stored matrix, from what it says of it.
#pragma once

#include "src/sparse/handle.hpp"
#include "src/spblas/descriptor.hpp"

namespace dod::sparse {

template <class T>
Use use_of(Format format, Operation operation, const Meaning& meaning) {
  const auto& [structure, part, diagonal, by_blocks] = meaning;
  const Storage storage = format == Format::kCsc ? Storage::kColumns : Storage::kRows;
  const bool symmetric = is_symmetric(meaning);
  if (part == Part::kAll && (symmetric || structure == Structure::kGeneral)) {
    // All entries are stored. So a symmetric matrix is a general one that is never transposed: at
    // most its conjugate is asked for, by the conjugate transpose or, if it is Hermitian, by the
    // transpose.
    const bool transposed = !symmetric && operation != Operation::kPlain;
    const Operation conjugating =
        structure == Structure::kHermitian ? Operation::kTransposed : Operation::kConjugated;
    return {{.diagonal = diagonal == Diagonal::kUnit ? OnDiagonal::kOnes : OnDiagonal::kStored,
             .transposed = transposed != (storage == Storage::kColumns),
             .conjugated = kParts<T> == 2 && operation == conjugating}};
  }
  const Triangle triangle = part == Part::kLower ? Triangle::kLower : Triangle::kUpper;
  Use use{resolve<T>({structure, triangle, diagonal, operation}, storage).variant, by_blocks};
  // Unlike single elements, blocks on the diagonal differ from their transposes.
  if (format == Format::kBsr && by_blocks && structure == Structure::kDiagonal &&
      diagonal == Diagonal::kStored) {
    use.variant.transposed = operation != Operation::kPlain;
  }
  return use;
}

}  // namespace dod::sparse
