// Transforms of lines of complex numbers, many of one length at a time.
#pragma once

#include <dod/types.h>

#include <complex>

#include "core/dft/plan.hpp"

namespace dod {

// plan: for lines of that length; null when memory is short.
// transform: writes scale times the transform of each of count lines. In place both sides lie
//   alike. Lines side by side, a distance of 1 apart, are the fastest. Returns 1 when memory is
//   short, else 0.
#define DOD_DECLARE(p, T, R)                                                              \
  extern "C" DOD_EXPORT const Plan* dod_dft_##p##_plan(const int64_t& length);            \
  extern "C" DOD_EXPORT int32_t dod_dft_##p##_transform(                                  \
      const Plan& plan, const Direction& direction, const R& scale, const int64_t& count, \
      const Lines<const T>& from, const Lines<T>& to);                                    \
  namespace core {                                                                        \
  inline int32_t transform(const Plan& plan, Direction direction, R scale, int64_t count, \
                           const Lines<const T>& from, const Lines<T>& to) {              \
    return dod_dft_##p##_transform(plan, direction, scale, count, from, to);              \
  }                                                                                       \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

// For lines of std::complex<R>.
template <class R>
PlanPointer plan_lines(int64_t length) {
  if constexpr (std::is_same_v<R, float>) {
    return PlanPointer(dod_dft_c_plan(length));
  } else {
    return PlanPointer(dod_dft_z_plan(length));
  }
}

}  // namespace dod
