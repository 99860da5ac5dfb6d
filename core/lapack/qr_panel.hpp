// One column of a narrow QR panel: a single pass over the rows brings the last reflector to the
// columns and gives all products that the next one needs.
#pragma once

#include <dod/types.h>

#include "core/blas/matrix.hpp"

namespace dod {

// Columns that are factored one at a time.
constexpr int64_t kNarrowPanel = 16;

// Some rows of at most kNarrowPanel columns, all below the diagonal's element of `column`.
template <class T>
struct PanelStep {
  Matrix<T> rows;
  int64_t column;
  // What the reflector of the column before this one takes from each column on the right for every
  // 1 in its vector, and what makes a vector of its column. Null when all of that is done.
  const T* taken;
  T scale;
  T* products;  // a^H x for each column a, where x is this one
};

}  // namespace dod

#define DOD_DECLARE(p, T) \
  DOD_EXPORT void dod_lapack_x##p##geqrf_column(const dod::PanelStep<T>* step);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

#define DOD_KERNEL(p, T) \
  inline void do_step(const PanelStep<T>& step) { dod_lapack_x##p##geqrf_column(&step); }
DOD_FOR_EACH_TYPE(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
