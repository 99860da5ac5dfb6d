// Sequential products of a matrix in slices with a vector. Eight rows lie side by side, so that one
// vector instruction serves them all.
#pragma once

#include <dod/types.h>

#include "core/service/arithmetic.hpp"
#include "core/service/share.hpp"

namespace dod {

// A slice is eight rows, the last one maybe fewer. It consists of groups of eight values, one for
// each row; a row without one has a zero there, which takes no part, whatever x holds.
template <class T, class I>
struct Slices {
  static constexpr int64_t kRows = 8;
  int64_t rows, columns;
  // In a group by diagonals neighbouring rows have neighbouring columns. Such groups ascend.
  bool by_diagonals;
  const I* starts;        // the first group of each slice, and the end
  const I* places;        // the column of each value; by diagonals that of the slice's first row
  const Real<T>* values;  // of each group eight real parts, then eight imaginary ones

  int64_t count() const { return (rows + kRows - 1) / kRows; }
};

// y = alpha A x + beta y in the rows of some slices; conjugated: with the conjugate of A.
#define DOD_DECLARE(w, I, p, T)                                                                \
  extern "C" DOD_EXPORT void dod_sparse_##p##_sliced_mv_##w(                                   \
      const Slices<T, I>& a, const Range& slices, bool conjugated, const T& alpha, const T* x, \
      const T& beta, T* y);                                                                    \
  namespace core {                                                                             \
  void sliced_mv(const Slices<T, I>& a, auto&&... rest) {                                      \
    dod_sparse_##p##_sliced_mv_##w(a, rest...);                                                \
  }                                                                                            \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DECLARE)
#undef DOD_DECLARE

}  // namespace dod
