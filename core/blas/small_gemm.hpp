// Products of many small matrices of one shape. A call for each would take longer than its
// arithmetic, so the kernel is chosen once and goes from problem to problem.
#pragma once

#include <algorithm>
#include <optional>

#include "core/blas/gemm.hpp"
#include "core/service/batched.hpp"

namespace dod {

template <class T>
struct SmallProducts {
  // The largest op(A), op(B) and C, and those from which on a whole product is as fast alone.
  static constexpr int64_t kMostOrder = 64, kMostWhole = 24;

  Product<T> shape;  // its matrices have no addresses
  Batched<const T> a, b;
  Batched<T> c;
  std::optional<Triangle> triangle{};  // of C, if only that is wanted

  bool pays() const {
    const int64_t order = std::max({shape.c.rows, shape.c.columns, shape.depth()});
    return order <= (triangle ? kMostOrder : kMostWhole);
  }
};

}  // namespace dod

#define DOD_DECLARE(p, T)                                                                    \
  DOD_EXPORT void dod_blas_x##p##gemm_small(const dod::SmallProducts<T>* all, int64_t first, \
                                            int64_t count);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

#define DOD_KERNEL(p, T)                                                    \
  inline void multiply_small(const SmallProducts<T>& all, Range problems) { \
    dod_blas_x##p##gemm_small(&all, problems.start, problems.length);       \
  }
DOD_FOR_EACH_TYPE(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
