// Which columns some rows name: what a scattering kernel may write to.
#pragma once

#include <algorithm>
#include <limits>

#include "core/service/simd.hpp"
#include "core/spblas/csr.hpp"

namespace dod {

// From the first to the last of them; none for rows without entries.
template <class T, class I>
DOD_INLINED inline Range named_columns(const Csr<T, I>& a, const Range& rows) {
  I low = std::numeric_limits<I>::max(), high = std::numeric_limits<I>::min();
  const auto look = [&](int64_t begin, int64_t end) DOD_INLINED {
    for (int64_t entry = begin; entry < end; ++entry) {
      low = std::min(low, a.indx[entry]);
      high = std::max(high, a.indx[entry]);
    }
  };
  if (a.contiguous()) {
    look(a.begin(rows.start), a.end(rows.end() - 1));
  } else {
    for (int64_t row = rows.start; row < rows.end(); ++row) look(a.begin(row), a.end(row));
  }
  if (low > high) return {0, 0};
  return {low - a.base, int64_t{high} - low + 1};
}

}  // namespace dod
