// What a kernel does with the stored entries of a sparse matrix, whatever their format.
#pragma once

#include <dod/types.h>

#include "core/lapack/part.hpp"

// The kernels of one element type, which are a source of their own: they take long to compile.
#define DOD_FOR_BOTH_WIDTHS(M, p, T) M(, int64_t, p, T) M(lp64_, int32_t, p, T)

namespace dod {

// What a matrix is, so that its stored entries can stand for others. Each value is the letter that
// callers say.
enum class Structure : char {
  kGeneral = 'G',
  kSymmetric = 'S',
  kHermitian = 'H',
  kAntisymmetric = 'A',
  kTriangular = 'T',
  kDiagonal = 'D'
};

// What counts on the diagonal: nothing, as in an antisymmetric matrix, or ones, whatever is stored.
enum class OnDiagonal : char { kStored, kOnes, kNothing };

// How the stored entries stand for the matrix M, and what is multiplied or solved with: M, its
// transpose, its conjugate, or both. Only general and triangular matrices have transposed variants,
// and diagonal ones with whole blocks on the diagonal.
struct Variant {
  Structure structure = Structure::kGeneral;
  Part part = Part::kAll;  // the entries outside it count for nothing
  OnDiagonal diagonal = OnDiagonal::kStored;
  bool transposed = false, conjugated = false;

  bool operator==(const Variant&) const = default;
};

// Whether the other triangle mirrors the stored one.
constexpr bool mirrors(const Variant& variant) {
  switch (variant.structure) {
    case Structure::kSymmetric:
    case Structure::kHermitian:
    case Structure::kAntisymmetric:
      return true;
    case Structure::kGeneral:
    case Structure::kTriangular:
    case Structure::kDiagonal:
      return false;
  }
}

constexpr bool is_identity(const Variant& variant) {
  return variant.structure == Structure::kDiagonal && variant.diagonal == OnDiagonal::kOnes;
}

// A row of the stored matrix gathers into its own row of the result, scatters into others, or, in a
// mirrored triangle, both.
constexpr bool gathers(const Variant& variant) {
  return !variant.transposed || variant.structure == Structure::kDiagonal;
}
constexpr bool scatters(const Variant& variant) { return !gathers(variant) || mirrors(variant); }

}  // namespace dod
