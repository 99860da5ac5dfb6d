// Transforms of lines of complex numbers, many of one length at a time.
#pragma once

#include <dod/types.h>

#include <complex>

#include "core/dft/plan.hpp"
#include "core/service/share.hpp"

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

// A long contiguous line that several threads share. Each does some parts of the first half; once
// all are done, each does some of the second, which may write over the input. Each part of the
// first half fills an equal piece of the work memory, in their order.
struct SharedLine : Plan {
  int64_t parts[2];       // of each half
  int64_t work_bytes;     // what the halves hand over, aligned to 64 bytes
  int64_t scratch_bytes;  // for each thread
};

// shared_plan: null when memory is short, or the length has no factors to cut it by.
#define DOD_DECLARE(p, T, R)                                                                       \
  extern "C" DOD_EXPORT const SharedLine* dod_dft_##p##_shared_plan(const int64_t& length,         \
                                                                    const int64_t& threads);       \
  extern "C" DOD_EXPORT void dod_dft_##p##_first_half(const SharedLine& plan, const Range& parts,  \
                                                      const T* from, void* work, void* scratch);   \
  extern "C" DOD_EXPORT void dod_dft_##p##_second_half(const SharedLine& plan, const Range& parts, \
                                                       const Direction& direction, const R& scale, \
                                                       const void* work, T* to, void* scratch);    \
  namespace core {                                                                                 \
  inline void first_half(const SharedLine& plan, Range parts, const T* from, void* work,           \
                         void* scratch) {                                                          \
    dod_dft_##p##_first_half(plan, parts, from, work, scratch);                                    \
  }                                                                                                \
  inline void second_half(const SharedLine& plan, Range parts, Direction direction, R scale,       \
                          const void* work, T* to, void* scratch) {                                \
    dod_dft_##p##_second_half(plan, parts, direction, scale, work, to, scratch);                   \
  }                                                                                                \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(DOD_DECLARE)
#undef DOD_DECLARE

template <class R>
std::unique_ptr<const SharedLine> plan_shared_line(int64_t length, int64_t threads) {
  if constexpr (std::is_same_v<R, float>) {
    return std::unique_ptr<const SharedLine>(dod_dft_c_shared_plan(length, threads));
  } else {
    return std::unique_ptr<const SharedLine>(dod_dft_z_shared_plan(length, threads));
  }
}

}  // namespace dod
