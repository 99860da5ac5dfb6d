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
        unit_diagonal(v.diagonal == OnDiagonal::kOnes ? diagonal_rows : 0) {
    const int64_t end = upper ? kAll : stored_diagonal;
    counted_.start = lower ? -kAll : 1 - stored_diagonal;
    counted_.length = std::max<int64_t>(end - counted_.start, 0);
  }

  // The columns whose entries count in a row.
  Range columns(int64_t row) const { return {row + counted_.start, counted_.length}; }

 private:
  // Beyond any matrix, and small enough to be added to a row.
  static constexpr int64_t kAll = std::numeric_limits<int64_t>::max() / 4;

  Range counted_;  // what columns(0) is; beyond the matrix it doesn't matter where it ends
};

}  // namespace dod
