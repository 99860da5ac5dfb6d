// Plans of real lines: a few short ones go one by one, others together.
#include "core/dft/real_lines.hpp"

#include <algorithm>
#include <optional>

#include "core/dft/pair_sums.hpp"
#include "core/dft/real_batch.hpp"
#include "core/dft/short_lines.hpp"
#include "core/dft/ways.hpp"

namespace dod {
namespace {

// A single line without gaps.
template <class R>
class RealLine {
 public:
  using T = std::complex<R>;

  // One without a way of its own goes through the complex numbers of the batch.
  RealLine(int64_t n, RealWay way, const RealBatch<R>& batch) : n_(n), batch_(batch) {
    // Lengths without a kernel leave both pointers null, so their lines take the longer way below.
    if (way == RealWay::kInRegisters) in_registers_ = kernels(n);
    if (way == RealWay::kPairSums) sums_.emplace(n);
  }
  // Only the pair sums are asked here. The batch answers for itself in RealPlan::complete().
  bool complete() const { return !sums_ || sums_->complete(); }

  int32_t from_real(R scale, const R* from, T* to) const {
    // A kernel returns nothing and so can't fail; the comma makes the result 0.
    if (in_registers_.from_real) return in_registers_.from_real(scale, from, to), 0;
    return from_longer(scale, from, to);
  }
  int32_t to_real(R scale, const T* from, R* to) const {
    if (in_registers_.to_real) return in_registers_.to_real(scale, from, to), 0;
    return to_longer(scale, from, to);
  }

 private:
  // These stand apart, because lines of a few numbers would wait for their memory on the stack.
  [[gnu::noinline]] int32_t from_longer(R scale, const R* from, T* to) const {
    if (sums_) return sums_->from_real(scale, from, to), 0;
    if (n_ % 2) return from_odd(scale, from, to);
    // An even line is read as n / 2 complex numbers where it stands: for n = 8, x[0] + i x[1] up
    // to x[6] + i x[7].
    const T* const packed = reinterpret_cast<const T*>(from);
    if (core::transform(batch_.complex(), kForward, scale, 1, {packed, 1, 0}, {to, 1, 0})) return 1;
    // Works in place on pairs k and n / 2 - k. For n = 8, k runs from 0 to 2 and its twins from 4
    // down to 2, which gives all 5 elements. The transform before it filled only 4, so `to` must
    // have room for n / 2 + 1.
    batch_.halves().part({0, n_ / 4 + 1}, to, to);
    return 0;
  }
  [[gnu::noinline]] int32_t to_longer(R scale, const T* from, R* to) const {
    if (sums_) return sums_->to_real(scale, from, to), 0;
    if (n_ % 2) return to_odd(scale, from, to);
    // The n / 2 complex numbers fill exactly the n real ones of the result, so no other memory is
    // needed here and the transform can run in place.
    T* const packed = reinterpret_cast<T*>(to);
    batch_.halves().join({0, n_ / 4 + 1}, from, packed);
    return core::transform(batch_.complex(), kBackward, scale, 1, {packed, 1, 0}, {packed, 1, 0});
  }

  int32_t from_odd(R scale, const R* from, T* to) const {
    // The room has a fixed size, so n_ must not exceed kLongestOddAlone. The full transform has n
    // elements and can't be made in `to`, which holds only n / 2 + 1.
    alignas(64) char room[kLongestOddAlone * sizeof(T)];
    T* const line = reinterpret_cast<T*>(room);
    std::copy_n(from, n_, line);
    if (core::transform(batch_.complex(), kForward, scale, 1, {line, 1, 0}, {line, 1, 0})) return 1;
    // The elements left out are conjugates of these: for n = 5, elements 0 to 2 are kept, and 3
    // and 4 mirror 2 and 1.
    std::copy_n(line, n_ / 2 + 1, to);
    return 0;
  }
  int32_t to_odd(R scale, const T* from, R* to) const {
    alignas(64) char room[kLongestOddAlone * sizeof(T)];
    T* const line = reinterpret_cast<T*>(room);
    // The backward transform needs all n elements, but the caller gives only the first n / 2 + 1.
    complete_odd<R>(n_, 1, {from, 1, 0}, {line, 1, 0});
    if (core::transform(batch_.complex(), kBackward, scale, 1, {line, 1, 0}, {line, 1, 0})) {
      return 1;
    }
    for (int64_t j = 0; j < n_; ++j) to[j] = line[j].real();
    return 0;
  }

  // Both are null where the length has no kernel, which is how from_real() and to_real() tell.
  struct Kernels {
    void (*from_real)(R scale, const R* from, T* to) = nullptr;
    void (*to_real)(R scale, const T* from, R* to) = nullptr;
  };
  static Kernels kernels(int64_t n) {
    switch (n) {
// One case for each length in the list. The kernels are chosen once, while the plan is made, and
// not again for each line.
#define KERNELS(n)                                         \
  case n:                                                  \
    return {kernel_for_processor<from_short_real<n, R>>(), \
            kernel_for_processor<to_short_real<n, R>>()};
      DOD_FOR_EACH_SHORT_REAL_LINE(KERNELS)
#undef KERNELS
    }
    return {};
  }

  const int64_t n_;
  Kernels in_registers_;
  std::optional<PairSums<R>> sums_;
  // Belongs to the RealPlan that also holds this line, and must live as long as it.
  const RealBatch<R>& batch_;
};

// Chooses between RealLine and RealBatch at each call, by the number of lines and their strides.
// Nothing in it changes after construction.
template <class R>
class RealPlan : public Plan {
 public:
  using T = std::complex<R>;

  // Delegates so that the ways are looked up once for both members that need them.
  explicit RealPlan(int64_t n) : RealPlan(n, ways_of_real_lines(n, sizeof(R))) {}
  // Both must be complete, since a line without a way of its own uses the plan inside the batch.
  bool complete() const { return line_.complete() && batch_.complete(); }

  int32_t from_real(R scale, int64_t count, const Lines<const R>& from, const Lines<T>& to) const {
    if (!stand_alone(count, from, to)) return batch_.from_real(scale, count, from, to);
    for (int64_t l = 0; l < count; ++l) {
      // Stops at the first failure, when earlier lines have already been written.
      if (line_.from_real(scale, from.first + l * from.distance, to.first + l * to.distance)) {
        return 1;
      }
    }
    return 0;
  }
  int32_t to_real(R scale, int64_t count, const Lines<const T>& from, const Lines<R>& to) const {
    if (!stand_alone(count, from, to)) return batch_.to_real(scale, count, from, to);
    for (int64_t l = 0; l < count; ++l) {
      if (line_.to_real(scale, from.first + l * from.distance, to.first + l * to.distance)) {
        return 1;
      }
    }
    return 0;
  }

 private:
  // Members are initialized in the order of their declaration, so batch_ doesn't exist yet when
  // line_ is made. RealLine's constructor may therefore only bind the reference, not read through
  // it.
  RealPlan(int64_t n, const RealWays& ways)
      : most_alone_(ways.most_alone), line_(n, ways.alone, batch_), batch_(n) {}

  // RealLine takes bare pointers and no strides, so gaps on either side send even a single line to
  // the batch.
  template <class From, class To>
  bool stand_alone(int64_t count, const Lines<From>& from, const Lines<To>& to) const {
    return count <= most_alone_ && from.stride == 1 && to.stride == 1;
  }

  const int64_t most_alone_;
  const RealLine<R> line_;
  const RealBatch<R> batch_;
};

}  // namespace
}  // namespace dod

// The casts are unchecked: a plan must come from the function of the same precision and kind,
// real_plan for from_real and to_real, halves_plan for part_halves and join_halves. New plans are
// returned as raw pointers that the caller owns.
#define EXPORT(p, R)                                                                           \
  const dod::Plan* dod::dod_dft_##p##_real_plan(const int64_t& n) {                            \
    return make_plan<RealPlan<R>>(n);                                                          \
  }                                                                                            \
  int32_t dod::dod_dft_##p##_from_real(const Plan& plan, const R& scale, const int64_t& count, \
                                       const Lines<const R>& from,                             \
                                       const Lines<std::complex<R>>& to) {                     \
    return static_cast<const RealPlan<R>&>(plan).from_real(scale, count, from, to);            \
  }                                                                                            \
  int32_t dod::dod_dft_##p##_to_real(const Plan& plan, const R& scale, const int64_t& count,   \
                                     const Lines<const std::complex<R>>& from,                 \
                                     const Lines<R>& to) {                                     \
    return static_cast<const RealPlan<R>&>(plan).to_real(scale, count, from, to);              \
  }                                                                                            \
  const dod::Plan* dod::dod_dft_##p##_halves_plan(const int64_t& n) {                          \
    return make_plan<Halves<R>>(n);                                                            \
  }                                                                                            \
  void dod::dod_dft_##p##_part_halves(const Plan& plan, const Range& twins,                    \
                                      const std::complex<R>* from, std::complex<R>* to) {      \
    static_cast<const Halves<R>&>(plan).part(twins, from, to);                                 \
  }                                                                                            \
  void dod::dod_dft_##p##_join_halves(const Plan& plan, const Range& twins,                    \
                                      const std::complex<R>* from, std::complex<R>* to) {      \
    static_cast<const Halves<R>&>(plan).join(twins, from, to);                                 \
  }
DOD_FOR_EACH_REAL(EXPORT)
