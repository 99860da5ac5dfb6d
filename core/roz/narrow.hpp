// Dense work on narrow supernodes. Small systems have hardly any others, whose products take less
// time than calls of general kernels would.
#pragma once

#include <dod/types.h>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"

namespace dod::roz {

constexpr int kNarrow = 8;
constexpr bool is_narrow(int64_t columns) { return columns > 0 && columns <= kNarrow; }

// A triangle of a small matrix, as it is stored or transposed.
template <class T>
struct NarrowTriangle {
  Matrix<const T> a;
  bool unit;  // it has ones on its diagonal
  bool conjugated = false;
};

// A panel that is factorized: the diagonal block with the rows below, and those of U.
template <class T>
struct NarrowPanel {
  Matrix<T> l, u;
  Real<T> least;              // smaller pivots are no good
  Real<T> smallest, largest;  // what they are
};

// One for each width from 1 on.
template <class Function>
using OfWidth = Function* [kNarrow];

// Where there are two, the second one takes the transposed triangle.
template <class T>
struct NarrowKernels {
  // rows = rows U^-1.
  OfWidth<void(const NarrowTriangle<T>& a, const Matrix<T>& rows)> finish_rows[2];
  // z = x y^T or x y^H, or z less that.
  OfWidth<void(const Matrix<const T>& x, const Matrix<const T>& y, bool conjugated, bool subtracts,
               const Matrix<T>& z)>
      multiply;
  // P A = L U as getrf does it; and A = L D L^T or L L^T without interchanges, from the lower
  // triangle. The latter needs positive pivots, the other one such that are no smaller than `share`
  // of what stands below. Without these they return false, and the panel is as it was; always for
  // complex numbers, which gain little.
  OfWidth<bool(NarrowPanel<T>& panel, int64_t* pivots)> factor;
  OfWidth<bool(NarrowPanel<T>& panel, Real<T> share, bool cholesky)> factor_symmetric;
};

}  // namespace dod::roz

#define DOD_DECLARE(p, T) DOD_EXPORT const dod::roz::NarrowKernels<T>* dod_roz_x##p##narrow();
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod::roz {

// Those for the processor.
template <class T>
const NarrowKernels<T>& narrow_kernels();
#define DOD_KERNELS(p, T)                           \
  template <>                                       \
  inline const NarrowKernels<T>& narrow_kernels() { \
    return *dod_roz_x##p##narrow();                 \
  }
DOD_FOR_EACH_TYPE(DOD_KERNELS)
#undef DOD_KERNELS

}  // namespace dod::roz
