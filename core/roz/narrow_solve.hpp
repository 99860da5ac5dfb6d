// The solve with a single right-hand side, as most programs have one at a time, through narrow
// supernodes. Small systems have hardly any others, for which all that isn't arithmetic would take
// longer than that.
#pragma once

#include <dod/types.h>

#include "core/roz/factor.hpp"

namespace dod::roz {

// Supernodes that follow each other, of a matrix without blocks, and what a step does with them.
template <class T, class I>
struct NarrowRun {
  Supernodes<T, I> factor;
  Range supernodes;
  bool upper;       // the step takes U and not L
  bool unit;        // L has ones on its diagonal
  const I* pivots;  // for each row of the matrix; null where all keep their places
  T* x;             // in the factor's order

  // Forward, rows from `end` on get what they are owed later: it is added up at their places. There
  // is room for the products of any supernode's rows.
  T* products = nullptr;
  int64_t end = 0;
  const I* place = nullptr;
  T* owed = nullptr;

  // Of a single supernode whose values lie elsewhere.
  Matrix<const T> diagonal = {}, below = {};
};

// Both go on as long as supernodes are narrow. They return the first one that is left or, backward,
// the end of those that are.
template <class T, class I>
struct NarrowSolve {
  int64_t (*forward)(const NarrowRun<T, I>& run);
  int64_t (*backward)(const NarrowRun<T, I>& run);
};

}  // namespace dod::roz

#define DOD_DECLARE(p, T)                                                           \
  DOD_EXPORT const dod::roz::NarrowSolve<T, int64_t>* dod_roz_x##p##narrow_solve(); \
  DOD_EXPORT const dod::roz::NarrowSolve<T, int32_t>* dod_roz_lp64_x##p##narrow_solve();
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod::roz {

// Those for the processor.
template <class T, class I>
const NarrowSolve<T, I>& narrow_solve();
#define DOD_KERNELS(p, T)                                \
  template <>                                            \
  inline const NarrowSolve<T, int64_t>& narrow_solve() { \
    return *dod_roz_x##p##narrow_solve();                \
  }                                                      \
  template <>                                            \
  inline const NarrowSolve<T, int32_t>& narrow_solve() { \
    return *dod_roz_lp64_x##p##narrow_solve();           \
  }
DOD_FOR_EACH_TYPE(DOD_KERNELS)
#undef DOD_KERNELS

}  // namespace dod::roz
