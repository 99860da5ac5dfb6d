// Sequential relaxation of the rows of a matrix in slices, one after another: Gauss-Seidel,
// over-relaxation and triangular solves.
#pragma once

#include "core/sparse/sliced.hpp"

namespace dod {

// Row by row, x[row] = (1 - omega) x[row] + omega (b[row] - the other entries times x) / diagonal.
template <class T>
struct Relaxation {
  const T* b;
  T* x;                         // a solve may have b here
  bool solves = false;          // only entries of rows that came before count
  bool unit_diagonal = false;   // whatever is stored
  T omega = 1;                  // with 1 the old x[row] takes no part
  bool backwards = false;       // the last row comes first
  const T* diagonal = nullptr;  // what counts instead of the stored one, if anything
};

// In some rows of a matrix by diagonals, whose groups ascend. singly tells of each slice whether
// its rows must not be taken together, as others may write to elements that have a zero there.
#define DOD_DECLARE(w, I, p, T)                                                                 \
  extern "C" DOD_EXPORT void dod_sparse_##p##_relax_##w(                                        \
      const Slices<T, I>& a, const Range& rows, const bool* singly, const Relaxation<T>& task); \
  namespace core {                                                                              \
  inline void relax(const Slices<T, I>& a, const Range& rows, const bool* singly,               \
                    const Relaxation<T>& task) {                                                \
    dod_sparse_##p##_relax_##w(a, rows, singly, task);                                          \
  }                                                                                             \
  }
#define DOD_DECLARE_FOR(p, T) DOD_DECLARE(i4, int32_t, p, T) DOD_DECLARE(i8, int64_t, p, T)
DOD_FOR_EACH_REAL(DOD_DECLARE_FOR)
#undef DOD_DECLARE_FOR
#undef DOD_DECLARE

}  // namespace dod
