// The plans of complex lines, once for each instruction set. Each precision has a source of its own
// that stamps them.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <new>
#include <optional>

#include "core/dft/lines.hpp"
#include "core/dft/pair_sums.hpp"
#include "core/dft/short_lines.hpp"
#include "core/dft/ways.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/part_registers.hpp"
#include "core/service/profile.hpp"
#include "core/service/share.hpp"
#include "core/service/simd.hpp"

namespace dod {

// Stamps the plans of complex lines from one source, lines.inc, in a namespace for each
// instruction set, and exports them for one precision. The processor's code path decides at
// planning time which set makes the plan; later calls reach that set's code through virtual
// functions. A LinePlan also looks up a kernel for its length when it is made, and run uses it for
// small counts instead of the full transform. The exported functions cast a plan back to its typed
// base, so it has to return to the precision that made it.
template <class R>
class LinePlan : public Plan {
 public:
  using T = std::complex<R>;

  // The limit reads short_way_, so that field has to stay declared before most_alone_: members are
  // initialized in the order of their declarations.
  explicit LinePlan(int64_t n)
      : short_way_(short_way(n)), most_alone_(short_way_ ? most_short_lines(n) : 0) {}

  // A few short lines are done before it is clear how many others would be.
  int32_t run(Direction direction, R scale, int64_t count, const Lines<const T>& from,
              const Lines<T>& to) const {
    // Without a kernel the limit is 0, so only an empty batch gets to transform_alone, whose loop
    // then never calls the null pointer.
    return count <= most_alone_ ? transform_alone(direction, scale, count, from, to)
                                : transform(direction, scale, count, from, to);
  }
  // What this returns goes unchanged through run to the exported function, so it has to keep to 0
  // for success and 1 when memory is short.
  virtual int32_t transform(Direction direction, R scale, int64_t count, const Lines<const T>& from,
                            const Lines<T>& to) const = 0;

 private:
  // Apart, so that nobody else saves registers for it.
  [[gnu::noinline]] int32_t transform_alone(Direction direction, R scale, int64_t count,
                                            const Lines<const T>& from, const Lines<T>& to) const {
    // Distances lead from line to line and strides from number to number, separately for input and
    // output, so the two sides may be laid out differently.
    for (int64_t l = 0; l < count; ++l) {
      short_way_(direction, scale, from.first + l * from.distance, from.stride,
                 to.first + l * to.distance, to.stride);
    }
    // The kernels return nothing, so there is no failure to pass on.
    return 0;
  }

  // Of a line of a few numbers; null for others.
  using ShortWay = void (*)(Direction direction, R scale, const T* from, int64_t from_stride, T* to,
                            int64_t to_stride);
  // Choosing the kernel here, once for each plan, leaves a single indirect call for each line in
  // transform_alone.
  static ShortWay short_way(int64_t n) {
    switch (n) {
#define WAY(n) \
  case n:      \
    return kernel_for_processor<transform_short<n, R>>();
      DOD_FOR_EACH_SHORT_COMPLEX_LINE(WAY)
#undef WAY
    }
    return nullptr;
  }

  ShortWay short_way_;
  int64_t most_alone_;
};

// Gives the untyped SharedLine its precision. Neither half can report a failure, so both take
// their work and scratch memory from the caller.
template <class R>
struct SharedLinePlan : SharedLine {
  virtual void first_half(Range parts, const std::complex<R>* from, void* work,
                          void* scratch) const = 0;
  virtual void second_half(Range parts, Direction direction, R scale, const void* work,
                           std::complex<R>* to, void* scratch) const = 0;
};

namespace {

// Single lines may be too short for wide registers; each set knows the plans of the next narrower
// one. The first is what every x86-64 processor has.
namespace sse2 {
// These names and make_narrower stand before the include so that the code of lines.inc, compiled
// inside this namespace, finds the ones of its own set. 16 bytes hold two doubles or four floats.
constexpr int kVectorBytes = 16, kRegisters = 16;
template <class R>
const Plan* make_narrower(int64_t) {
  // The chain of narrower sets ends here, so whoever asks for a plan has to expect null.
  return nullptr;
}
#include "core/dft/lines.inc"
}  // namespace sse2

// What follows up to the end of the target may use AVX2 instructions, so it must only be entered
// after the code path was checked, as DOD_MAKE does.
DOD_TARGET_AVX2
namespace avx2 {
constexpr int kVectorBytes = 32, kRegisters = 16;
template <class R>
const Plan* make_narrower(int64_t length) {
  // The namespace named here has to come earlier in the source, which is why the sets are ordered
  // from narrow to wide.
  return sse2::LinesOfOneLength<R>::make(length);
}
#include "core/dft/lines.inc"
}  // namespace avx2
DOD_TARGET_END

DOD_TARGET_AVX512
// Registers of the same width as before, but twice as many.
namespace avx512_narrow {
constexpr int kVectorBytes = 32, kRegisters = 32;
template <class R>
const Plan* make_narrower(int64_t length) {
  // Goes straight to 16 bytes: the avx2 plans have registers of 32 bytes like these and would be
  // no narrower.
  return sse2::LinesOfOneLength<R>::make(length);
}
#include "core/dft/lines.inc"
}  // namespace avx512_narrow

namespace avx512 {
constexpr int kVectorBytes = 64, kRegisters = 32;
template <class R>
const Plan* make_narrower(int64_t length) {
  // From here the widths fall from 64 to 32 to 16 bytes. DOD_MAKE never picks avx512_narrow
  // itself; its plans are made through this function.
  return avx512_narrow::LinesOfOneLength<R>::make(length);
}
#include "core/dft/lines.inc"
}  // namespace avx512
DOD_TARGET_END

// Makes a plan for the processor.
#define DOD_MAKE(Plan, ...)                                                   \
  (processor_profile().code_path >= kAvx512 ? avx512::Plan::make(__VA_ARGS__) \
   : processor_profile().code_path >= kAvx2 ? avx2::Plan::make(__VA_ARGS__)   \
                                            : sse2::Plan::make(__VA_ARGS__))

}  // namespace
}  // namespace dod

// Defines the exported functions of one precision: p is the letter in their names, T the complex
// type and R its real one. It is used outside the namespace, hence the qualified names. The casts
// are not checked at run time.
#define DOD_LINES(p, T, R)                                                                      \
  const dod::Plan* dod::dod_dft_##p##_plan(const int64_t& length) {                             \
    return DOD_MAKE(LinesOfOneLength<R>, length);                                               \
  }                                                                                             \
  int32_t dod::dod_dft_##p##_transform(const Plan& plan, const Direction& direction,            \
                                       const R& scale, const int64_t& count,                    \
                                       const Lines<const T>& from, const Lines<T>& to) {        \
    return static_cast<const LinePlan<R>&>(plan).run(direction, scale, count, from, to);        \
  }                                                                                             \
  const dod::SharedLine* dod::dod_dft_##p##_shared_plan(const int64_t& length,                  \
                                                        const int64_t& threads) {               \
    return DOD_MAKE(SharedLineOfOneLength<R>, length, threads);                                 \
  }                                                                                             \
  void dod::dod_dft_##p##_first_half(const SharedLine& plan, const Range& parts, const T* from, \
                                     void* work, void* scratch) {                               \
    static_cast<const SharedLinePlan<R>&>(plan).first_half(parts, from, work, scratch);         \
  }                                                                                             \
  void dod::dod_dft_##p##_second_half(const SharedLine& plan, const Range& parts,               \
                                      const Direction& direction, const R& scale,               \
                                      const void* work, T* to, void* scratch) {                 \
    static_cast<const SharedLinePlan<R>&>(plan).second_half(parts, direction, scale, work, to,  \
                                                            scratch);                           \
  }
