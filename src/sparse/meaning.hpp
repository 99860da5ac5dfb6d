// What the codes of a call mean. Exports read them; behind these nobody sees a number.
#pragma once

#include <dod/sparse_handle.h>
#include <dod/sparse_smooth.h>

#include "core/blas/matrix.hpp"
#include "core/spblas/variant.hpp"

namespace dod::sparse {

// What a call takes the stored entries for.
struct Meaning {
  Structure structure = Structure::kGeneral;
  Part part = Part::kAll;  // that counts of a matrix which isn't general
  Diagonal diagonal = Diagonal::kStored;
  bool by_blocks = false;  // the diagonal consists of whole blocks

  bool operator==(const Meaning&) const = default;
};

constexpr bool is_symmetric(const Meaning& meaning) {
  return meaning.structure == Structure::kSymmetric || meaning.structure == Structure::kHermitian;
}

// ---- The codes

constexpr bool is_operation(int32_t code) {
  return code >= DOD_SPARSE_PLAIN && code <= DOD_SPARSE_CONJUGATED;
}

constexpr Operation operation_of(int32_t code) {
  return code == DOD_SPARSE_PLAIN        ? Operation::kPlain
         : code == DOD_SPARSE_CONJUGATED ? Operation::kConjugated
                                         : Operation::kTransposed;
}

// Kinds of successive over-relaxation, which a hint has in the operation's place.
constexpr bool is_sweep(int32_t code) {
  return code >= DOD_SPARSE_FORWARD && code <= DOD_SPARSE_BOTH_WAYS;
}

constexpr bool is_layout(int32_t code) {
  return code == DOD_SPARSE_BY_ROWS || code == DOD_SPARSE_BY_COLUMNS;
}

constexpr bool is_valid(const sparse_descr& descr) {
  const bool has_part = descr.fill >= DOD_SPARSE_LOWER && descr.fill <= DOD_SPARSE_ALL;
  const bool has_diagonal = descr.diag == DOD_SPARSE_STORED || descr.diag == DOD_SPARSE_UNIT;
  switch (descr.type) {
    case DOD_SPARSE_GENERAL:
      return true;
    case DOD_SPARSE_SYMMETRIC:
    case DOD_SPARSE_HERMITIAN:
    case DOD_SPARSE_TRIANGULAR:
    case DOD_SPARSE_BLOCK_TRIANGULAR:
      return has_part && has_diagonal;
    case DOD_SPARSE_DIAGONAL:
    case DOD_SPARSE_BLOCK_DIAGONAL:
      return has_diagonal;
    default:
      return false;
  }
}

// An unknown type means a general matrix, an unknown part the upper triangle.
constexpr Meaning meaning_of(const sparse_descr& descr) {
  const Part part = descr.fill == DOD_SPARSE_LOWER ? Part::kLower
                    : descr.fill == DOD_SPARSE_ALL ? Part::kAll
                                                   : Part::kUpper;
  const Diagonal diagonal = descr.diag == DOD_SPARSE_UNIT ? Diagonal::kUnit : Diagonal::kStored;
  switch (descr.type) {
    case DOD_SPARSE_SYMMETRIC:
      return {Structure::kSymmetric, part, diagonal};
    case DOD_SPARSE_HERMITIAN:
      return {Structure::kHermitian, part, diagonal};
    case DOD_SPARSE_TRIANGULAR:
      return {Structure::kTriangular, part, diagonal};
    case DOD_SPARSE_DIAGONAL:
      return {Structure::kDiagonal, part, diagonal};
    case DOD_SPARSE_BLOCK_TRIANGULAR:
      return {Structure::kTriangular, part, diagonal, true};
    case DOD_SPARSE_BLOCK_DIAGONAL:
      return {Structure::kDiagonal, part, diagonal, true};
    default:
      return {};
  }
}

}  // namespace dod::sparse
