// The plans of complex lines, once for each instruction set. Each precision has a source of its own
// that stamps them.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <new>

#include "core/dft/factors.hpp"
#include "core/dft/lines.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/part_registers.hpp"
#include "core/service/profile.hpp"
#include "core/service/share.hpp"
#include "core/service/simd.hpp"

namespace dod {

template <class R>
struct LinePlan : Plan {
  virtual int32_t transform(Direction direction, R scale, int64_t count,
                            const Lines<const std::complex<R>>& from,
                            const Lines<std::complex<R>>& to) const = 0;
};

namespace {

DOD_TARGET_AVX512
namespace avx512 {
constexpr int kVectorBytes = 64;
#include "core/dft/lines.inc"
}  // namespace avx512
DOD_TARGET_END

DOD_TARGET_AVX2
namespace avx2 {
constexpr int kVectorBytes = 32;
#include "core/dft/lines.inc"
}  // namespace avx2
DOD_TARGET_END

// What every x86-64 processor has.
namespace sse2 {
constexpr int kVectorBytes = 16;
#include "core/dft/lines.inc"
}  // namespace sse2

template <class R>
const Plan* make_plan(int64_t length) {
  const int32_t path = processor_profile().code_path;
  return path >= kAvx512 ? avx512::LinesOfOneLength<R>::make(length)
         : path >= kAvx2 ? avx2::LinesOfOneLength<R>::make(length)
                         : sse2::LinesOfOneLength<R>::make(length);
}

}  // namespace
}  // namespace dod

#define DOD_LINES(p, T, R)                                                                         \
  const dod::Plan* dod::dod_dft_##p##_plan(const int64_t& length) { return make_plan<R>(length); } \
  int32_t dod::dod_dft_##p##_transform(const Plan& plan, const Direction& direction,               \
                                       const R& scale, const int64_t& count,                       \
                                       const Lines<const T>& from, const Lines<T>& to) {           \
    return static_cast<const LinePlan<R>&>(plan).transform(direction, scale, count, from, to);     \
  }
