// The letters of the sparse interface: what the caller says of a matrix, and the kernel variant
// that multiplies or solves with it.
#pragma once

#include <optional>
#include <string_view>
#include <utility>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"
#include "core/spblas/variant.hpp"

namespace dod {

// ---- First step: the letters, read

// What the caller says. Simple interfaces and handles fill it directly.
struct Description {
  Structure structure = Structure::kGeneral;
  Triangle triangle = Triangle::kUpper;
  Diagonal diagonal = Diagonal::kStored;
  Operation operation = Operation::kPlain;
  bool zero_based = false;  // then dense matrices lie by rows, else by columns
};

// What a family of routines takes an unknown letter for.
struct Defaults {
  std::string_view types;       // that the family knows
  std::string_view other_type;  // first letters in place of those given; none: there is no matrix
  Triangle triangle;
  Diagonal diagonal;
  Operation operation;
};
constexpr Defaults kProduct = {"GSHTAD", "", Triangle::kUpper, Diagonal::kUnit,
                               Operation::kConjugated};
constexpr Defaults kBlockProduct = {"GSHTAD", "SLN", Triangle::kLower, Diagonal::kStored,
                                    Operation::kTransposed};
constexpr Defaults kSkylineProduct = {"SHTAD", "DUU", Triangle::kUpper, Diagonal::kStored,
                                      Operation::kTransposed};
constexpr Defaults kSolve = {"T", "D", Triangle::kUpper, Diagonal::kUnit, Operation::kConjugated};
constexpr Defaults kBlockSolve = {"D", "T", Triangle::kUpper, Diagonal::kUnit,
                                  Operation::kTransposed};  // skyline solves too

// Reads the operation and so many letters of matdescra; nothing when there is no matrix. Formats
// that have no use for the fourth one don't ask for it.
constexpr std::optional<Description> describe(char transa, const char* matdescra,
                                              const Defaults& defaults, int count = 4) {
  const auto choose = [](char given, auto first, auto second, auto otherwise) {
    return is_letter(given, char(first))    ? first
           : is_letter(given, char(second)) ? second
                                            : otherwise;
  };
  char letters[] = {char(matdescra[0] & ~0x20), matdescra[1], matdescra[2]};
  if (defaults.types.find(letters[0]) == std::string_view::npos) {
    if (defaults.other_type.empty()) return std::nullopt;
    defaults.other_type.copy(letters, sizeof letters);
  }
  return Description{Structure(letters[0]),
                     choose(letters[1], Triangle::kLower, Triangle::kUpper, defaults.triangle),
                     choose(letters[2], Diagonal::kStored, Diagonal::kUnit, defaults.diagonal),
                     is_letter(transa, 'N') ? Operation::kPlain
                                            : choose(transa, Operation::kTransposed,
                                                     Operation::kConjugated, defaults.operation),
                     count > 3 && is_letter(matdescra[3], 'C')};
}

// ---- Second step: the kernel

// How the caller's arrays hold the matrix: by its rows, or by its columns, which are the rows of
// its transpose.
enum class Storage { kRows, kColumns };

struct Resolved {
  Variant variant;
  bool negative = false;  // the product is minus that of the variant
};

// The variant for op(A). Each identity of a matrix type is used here, so that the kernels know the
// fewest variants.
template <class T>
constexpr Resolved resolve(const Description& given, Storage storage = Storage::kRows) {
  constexpr bool real = kParts<T> == 1;
  Structure structure = given.structure;
  if (real && structure == Structure::kHermitian) structure = Structure::kSymmetric;
  bool transposed = given.operation != Operation::kPlain;
  bool conjugated = !real && given.operation == Operation::kConjugated;
  Part part = given.triangle == Triangle::kLower ? Part::kLower : Part::kUpper;
  if (storage == Storage::kColumns) {
    transposed = !transposed;
    part = part == Part::kLower ? Part::kUpper : Part::kLower;
  }
  OnDiagonal diagonal = given.diagonal == Diagonal::kUnit ? OnDiagonal::kOnes : OnDiagonal::kStored;

  bool negative = false;
  switch (structure) {
    case Structure::kGeneral:
      part = Part::kAll;
      diagonal = OnDiagonal::kStored;
      break;
    case Structure::kTriangular:
      break;
    case Structure::kSymmetric:  // the transpose is the matrix itself
      transposed = false;
      break;
    case Structure::kHermitian:  // the transpose is the conjugate
      conjugated = transposed != conjugated;
      transposed = false;
      break;
    case Structure::kAntisymmetric:  // the transpose is the negative
      negative = transposed;
      transposed = false;
      diagonal = OnDiagonal::kNothing;
      break;
    case Structure::kDiagonal:
      part = Part::kAll;
      transposed = false;
      conjugated &= diagonal != OnDiagonal::kOnes;
      break;
  }
  return {{structure, part, diagonal, transposed, conjugated}, negative};
}

}  // namespace dod
