// LU factorizations of many small matrices of one shape, as many side by side as a register has
// lanes. One alone leaves most of each register empty and waits for every pivot.
#pragma once

#include <dod/types.h>

#include <optional>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/batched.hpp"

namespace dod {

template <class T, class Int>
struct SmallFactors {
  // Those side by side stay in the first cache.
  static constexpr int64_t kMostElements = 600;

  Matrix<T> shape;  // has no address
  Batched<T> a;
  std::optional<Batched<Int>> pivots;  // none: without interchanges
  Int* info;

  // Fewer matrices would leave most lanes to copies of the last one.
  bool pays(int64_t problems) const {
    return problems >= 4 && !shape.empty() && shape.rows * shape.columns <= kMostElements;
  }
};

}  // namespace dod

#define DOD_DECLARE(width, Int, p, T)                                                         \
  DOD_EXPORT void dod_lapack_##width##x##p##getrf_small(const dod::SmallFactors<T, Int>* all, \
                                                        int64_t first, int64_t count);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

#define DOD_KERNEL(width, Int, p, T)                                              \
  inline void factor_small(const SmallFactors<T, Int>& all, Range problems) {     \
    dod_lapack_##width##x##p##getrf_small(&all, problems.start, problems.length); \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
