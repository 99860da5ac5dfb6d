// Transforms of lines of real numbers: into complex ones and back, and into waves that suit the
// ends of an interval.
#pragma once

#include <dod/types.h>

#include <complex>

#include "core/dft/plan.hpp"
#include "core/service/share.hpp"

namespace dod {

// The waves of a line of points 0 to n whose ends are fixed or level.
enum Wave : int32_t {
  kSines,           // both fixed: sin(pi k i / n) for k and i from 1 to n - 1
  kCosines,         // both level: cos(pi k i / n) for k and i from 0 to n
  kQuarterCosines,  // level at 0, fixed at n: cos(pi (k + 1/2) i / n) for k and
                    // i from 0 to n - 1
};

// real_plan: for a line of n numbers; null when memory is short.
// from_real: scale times the forward transform of each of count lines, of which n / 2 + 1 elements
//   determine the others.
// to_real: scale times the backward transform, from the same elements; the imaginary parts of the
//   first and, for even n, the last one don't count.
// Both may work in place, where a line's real numbers begin where its complex ones do.
//
// part_halves: For threads that share a contiguous line of even length, which is n / 2 complex
//   numbers as it stands. Makes its transform of that of these, for a range of k from 0 to n / 4
//   together with n / 2 - k. It may work in place.
// join_halves: the opposite, before a backward transform of n / 2 complex numbers.
// halves_plan: for these two; null when memory is short.
//
// wave_plan: for points 0 to n.
// waves: in place, on the points that the waves have, the first of which is lines.first. Backward,
//   x[i] becomes the sum of x[k] times the waves; forward is the inverse of that.
//
// What returns a number returns 1 when memory is short, else 0.
#define DOD_DECLARE(p, R)                                                                         \
  extern "C" DOD_EXPORT const Plan* dod_dft_##p##_real_plan(const int64_t& n);                    \
  extern "C" DOD_EXPORT int32_t dod_dft_##p##_from_real(                                          \
      const Plan& plan, const R& scale, const int64_t& count, const Lines<const R>& from,         \
      const Lines<std::complex<R>>& to);                                                          \
  extern "C" DOD_EXPORT int32_t dod_dft_##p##_to_real(                                            \
      const Plan& plan, const R& scale, const int64_t& count,                                     \
      const Lines<const std::complex<R>>& from, const Lines<R>& to);                              \
  extern "C" DOD_EXPORT const Plan* dod_dft_##p##_halves_plan(const int64_t& n);                  \
  extern "C" DOD_EXPORT void dod_dft_##p##_part_halves(                                           \
      const Plan& plan, const Range& twins, const std::complex<R>* from, std::complex<R>* to);    \
  extern "C" DOD_EXPORT void dod_dft_##p##_join_halves(                                           \
      const Plan& plan, const Range& twins, const std::complex<R>* from, std::complex<R>* to);    \
  extern "C" DOD_EXPORT const Plan* dod_dft_##p##_wave_plan(const Wave& wave, const int64_t& n);  \
  extern "C" DOD_EXPORT int32_t dod_dft_##p##_waves(const Plan& plan, const Direction& direction, \
                                                    const int64_t& count, const Lines<R>& lines); \
  namespace core {                                                                                \
  inline int32_t from_real(const Plan& plan, R scale, int64_t count, const Lines<const R>& from,  \
                           const Lines<std::complex<R>>& to) {                                    \
    return dod_dft_##p##_from_real(plan, scale, count, from, to);                                 \
  }                                                                                               \
  inline int32_t to_real(const Plan& plan, R scale, int64_t count,                                \
                         const Lines<const std::complex<R>>& from, const Lines<R>& to) {          \
    return dod_dft_##p##_to_real(plan, scale, count, from, to);                                   \
  }                                                                                               \
  inline void part_halves(const Plan& plan, Range twins, const std::complex<R>* from,             \
                          std::complex<R>* to) {                                                  \
    dod_dft_##p##_part_halves(plan, twins, from, to);                                             \
  }                                                                                               \
  inline void join_halves(const Plan& plan, Range twins, const std::complex<R>* from,             \
                          std::complex<R>* to) {                                                  \
    dod_dft_##p##_join_halves(plan, twins, from, to);                                             \
  }                                                                                               \
  inline int32_t waves(const Plan& plan, Direction direction, int64_t count,                      \
                       const Lines<R>& lines) {                                                   \
    return dod_dft_##p##_waves(plan, direction, count, lines);                                    \
  }                                                                                               \
  }
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

template <class R>
PlanPointer plan_real_lines(int64_t n) {
  if constexpr (std::is_same_v<R, float>) {
    return PlanPointer(dod_dft_s_real_plan(n));
  } else {
    return PlanPointer(dod_dft_d_real_plan(n));
  }
}

template <class R>
PlanPointer plan_halves(int64_t n) {
  if constexpr (std::is_same_v<R, float>) {
    return PlanPointer(dod_dft_s_halves_plan(n));
  } else {
    return PlanPointer(dod_dft_d_halves_plan(n));
  }
}

template <class R>
PlanPointer plan_waves(Wave wave, int64_t n) {
  if constexpr (std::is_same_v<R, float>) {
    return PlanPointer(dod_dft_s_wave_plan(wave, n));
  } else {
    return PlanPointer(dod_dft_d_wave_plan(wave, n));
  }
}

}  // namespace dod
