// The codes of a call, read into what it makes of the stored matrix.
#pragma once

#include "src/sparse/handle.hpp"
#include "src/spblas/descriptor.hpp"

namespace dod::sparse {

constexpr bool is_operation(int32_t code) { return code >= 10 && code <= 12; }

// Kinds of successive over-relaxation, which a hint has in the operation's place.
constexpr bool is_sor(int32_t code) { return code >= 110 && code <= 112; }

constexpr Operation operation_of(int32_t code) {
  return code == 10   ? Operation::kPlain
         : code == 11 ? Operation::kTransposed
                      : Operation::kConjugated;
}

constexpr bool is_symmetric(const sparse_descr& descr) {
  return descr.type == 21 || descr.type == 22;
}

constexpr bool is_valid(const sparse_descr& descr) {
  if (descr.type == 20) return true;
  const bool by_triangle = descr.type != 24 && descr.type != 26;
  return descr.type > 20 && descr.type <= 26 && (descr.diag == 50 || descr.diag == 51) &&
         (!by_triangle || (descr.fill >= 40 && descr.fill <= 42));
}

// For codes that are valid.
template <class T>
Use use_of(Format format, int32_t operation, const sparse_descr& descr) {
  const Storage storage = format == Format::kCsc ? Storage::kColumns : Storage::kRows;
  if (is_symmetric(descr) && descr.fill == 42) {
    // All entries are stored, so that the matrix is a general one and never transposed: at most its
    // conjugate is asked for, by the transpose of a Hermitian matrix and by the conjugate transpose
    // of a symmetric one.
    const bool conjugated = kParts<T> == 2 && operation == (descr.type == 22 ? 11 : 12);
    return {{.diagonal = descr.diag == 51 ? OnDiagonal::kOnes : OnDiagonal::kStored,
             .transposed = storage == Storage::kColumns,
             .conjugated = conjugated}};
  }
  // By type, from 20 on.
  constexpr Structure kStructures[] = {
      Structure::kGeneral,  Structure::kSymmetric,  Structure::kHermitian, Structure::kTriangular,
      Structure::kDiagonal, Structure::kTriangular, Structure::kDiagonal};
  Description given{kStructures[descr.type - 20]};
  given.operation = operation_of(operation);
  if (descr.fill == 40) given.triangle = Triangle::kLower;
  if (descr.diag == 51) given.diagonal = Diagonal::kUnit;
  Use use{resolve<T>(given, storage).variant, descr.type >= 25};
  // Unlike single elements, blocks on the diagonal differ from their transposes.
  if (format == Format::kBsr && descr.type == 26 && descr.diag == 50 && operation != 10) {
    use.variant.transposed = true;
  }
  return use;
}

}  // namespace dod::sparse
