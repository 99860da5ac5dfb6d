// What a variant asks of every row.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "core/service/share.hpp"
#include "core/spblas/variant.hpp"

namespace dod {

struct Terms {
  bool gathered_conjugate, scattered_conjugate, scattered_negative;
  bool lower, upper;        // whether entries before, and after, the diagonal count
  int64_t stored_diagonal;  // 1 when the stored diagonal counts
  int64_t unit_diagonal;    // how many rows have a one on the diagonal instead

  // For a stored matrix whose diagonal ends after that many rows.
  Terms(const Variant& v, int64_t diagonal_rows)
      : gathered_conjugate(v.conjugated),
        scattered_conjugate(v.conjugated != (v.structure == Structure::kHermitian)),
        scattered_negative(v.structure == Structure::kAntisymmetric),
        lower(v.part != Part::kUpper && v.structure != Structure::kDiagonal),
        upper(v.part != Part::kLower && v.structure != Structure::kDiagonal),
        stored_diagonal(v.diagonal == OnDiagonal::kStored),
        unit_diagonal(v.diagonal == OnDiagonal::kOnes ? diagonal_rows : 0) {}

  // The columns whose entries count in a row.
  Range columns(int64_t row) const {
    const int64_t start = lower ? 0 : row + 1 - stored_diagonal;
    const int64_t end = upper ? std::numeric_limits<int64_t>::max() : row + stored_diagonal;
    return {start, std::max<int64_t>(end - start, 0)};
  }
};

}  // namespace dod
