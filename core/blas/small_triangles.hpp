// Solves with many small triangles of one shape, and products with them. The kernel for large ones
// packs a triangle and its vectors first, which here would take longer than the rest.
#pragma once

#include "core/blas/triangular.hpp"
#include "core/service/batched.hpp"

namespace dod {

// Of real numbers, up to the sizes below: all others are better off with the kernel for large
// triangles.
template <class R>
struct SmallTriangles {
  static constexpr int64_t kMostOrder = 32, kMostVectors = 64;

  Triangular<R> shape;  // its matrices have no addresses
  R alpha;
  Batched<const R> a;
  Batched<R> b;

  // So many lanes of a register can be filled with vectors, which on the left come in squares.
  static int64_t lanes(const Triangular<R>& shape) {
    const int64_t vectors = shape.vectors();
    return shape.side == Side::kLeft ? std::min(shape.order(), vectors) : vectors;
  }
  // They must be enough for 16 bytes or, beside a few rows, for two lanes.
  static bool pays(const Triangular<R>& shape) {
    return shape.order() <= kMostOrder && shape.vectors() <= kMostVectors &&
           lanes(shape) >= (shape.order() <= 4 ? 2 : 16 / int64_t(sizeof(R)));
  }
};

}  // namespace dod

#define DOD_DECLARE(p, R)                                                                     \
  DOD_EXPORT void dod_blas_x##p##trsm_small(const dod::SmallTriangles<R>* all, int64_t first, \
                                            int64_t count);                                   \
  DOD_EXPORT void dod_blas_x##p##trmm_small(const dod::SmallTriangles<R>* all, int64_t first, \
                                            int64_t count);
DOD_BEGIN_C
DOD_FOR_EACH_REAL(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

#define DOD_KERNEL(p, R)                                                                   \
  template <bool kSolve>                                                                   \
  inline void run_small(const SmallTriangles<R>& all, Range problems) {                    \
    (kSolve ? dod_blas_x##p##trsm_small : dod_blas_x##p##trmm_small)(&all, problems.start, \
                                                                     problems.length);     \
  }
DOD_FOR_EACH_REAL(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
