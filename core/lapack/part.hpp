// Copies and fills of a matrix or one of its triangles, for one thread and for several.
#pragma once

#include <algorithm>

#include "core/service/letter.hpp"
#include "core/service/share.hpp"

namespace dod {

// Which part of a matrix a routine works on.
enum class Part { kAll, kUpper, kLower };

inline Part part_of(char uplo) {
  return is_letter(uplo, 'U') ? Part::kUpper : is_letter(uplo, 'L') ? Part::kLower : Part::kAll;
}

// The rows of column j that belong to the part of a matrix with m rows, with or without the
// diagonal.
inline Range rows_of(Part part, int64_t m, int64_t j, bool diagonal) {
  if (part == Part::kUpper) return {0, std::min(m, j + diagonal)};
  const int64_t start = part == Part::kAll ? 0 : std::min(m, j + !diagonal);
  return {start, m - start};
}

template <class T>
void copy_columns(Part part, int64_t m, Range columns, const T* a, int64_t lda, T* b, int64_t ldb) {
  for (int64_t j = columns.start; j < columns.end(); ++j) {
    const Range rows = rows_of(part, m, j, true);
    std::copy_n(a + j * lda + rows.start, rows.length, b + j * ldb + rows.start);
  }
}

// The diagonal becomes beta, the rest alpha.
template <class T>
void set_columns(Part part, int64_t m, Range columns, T alpha, T beta, T* a, int64_t lda) {
  for (int64_t j = columns.start; j < columns.end(); ++j) {
    T* const column = a + j * lda;
    const Range rows = rows_of(part, m, j, false);
    std::fill_n(column + rows.start, rows.length, alpha);
    if (j < m) column[j] = beta;
  }
}

}  // namespace dod
