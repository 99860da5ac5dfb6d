// Sequential products of a stored COO matrix with dense columns; a single vector is one column.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/spblas/dense.hpp"
#include "core/spblas/variant.hpp"

namespace dod {

// The caller's arrays of a matrix stored entry by entry, in any order. Those for one place add up.
// Exchanged index arrays describe the transpose.
template <class T, class I>
struct Coo {
  int64_t rows, columns, entries;
  const T* val;
  const I *rowind, *colind;
  int64_t base;  // what rows and columns count from

  int64_t row(int64_t entry) const { return rowind[entry] - base; }
  int64_t column(int64_t entry) const { return colind[entry] - base; }
  int64_t diagonal_rows() const { return std::min(rows, columns); }
};

// scatter: adds alpha times what the entries of the range contribute to C, for variants that do not
// transpose; a unit diagonal is left to the caller. Only the rows of C in reach hold values when it
// begins; it clears those that it needs besides, and extends reach. Both matrices lie alike.
#define DOD_DECLARE(w, I, p, T)                                                         \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##coo_scatter(                            \
      const Coo<T, I>& a, const Variant& variant, const Range& entries, const T& alpha, \
      const Dense<const T>& b, const Dense<T>& c, Range& reach);                        \
  namespace core {                                                                      \
  void coo_scatter(const Coo<T, I>& a, auto&&... rest) {                                \
    dod_spblas_##w##p##coo_scatter(a, rest...);                                         \
  }                                                                                     \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

}  // namespace dod
