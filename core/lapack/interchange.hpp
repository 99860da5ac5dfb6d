// Row interchanges for both integer widths.
#pragma once

#include <cstdint>
#include <utility>

namespace dod {

// Column by column, so that a column passes through the cache once for all pairs. Its rows lie far
// apart: those of the next column are called for meanwhile.
template <class T, class Int>
void interchange_rows(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const Int* ipiv,
                      int64_t incx) {
  if (incx == 0) return;
  const int64_t first = incx > 0 ? k1 : k2, step = incx > 0 ? 1 : -1, pairs = k2 - k1 + 1;
  const Int* const pivots = ipiv - 1 + (incx > 0 ? k1 : k1 + (k1 - k2) * incx);
  for (int64_t j = 0; j < n; ++j) {
    T* const column = a + j * lda - 1;
    for (int64_t i = 0; i < pairs; ++i) {
      const int64_t row = pivots[i * incx];
      __builtin_prefetch(column + lda + row, 1);
      std::swap(column[first + i * step], column[row]);
    }
  }
}

}  // namespace dod
