// Several real lines at a time, through complex ones: two neighbouring numbers of a line of even
// length make one complex number; each number of an odd line makes one.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "core/dft/halves.hpp"
#include "core/dft/lines.hpp"

namespace dod {

// Lines that are worked on at a time should stay in the cache, and still fill registers.
inline int64_t lines_at_a_time(int64_t count, int64_t line_bytes) {
  constexpr int64_t kBlockBytes = 1 << 17, kFewest = 16;
  return std::min(count, std::max(kBlockBytes / line_bytes / kFewest, int64_t(1)) * kFewest);
}

template <class R>
class RealBatch {
 public:
  using T = std::complex<R>;

  explicit RealBatch(int64_t n) : n_(n), complex_(plan_lines<R>(n % 2 ? n : n / 2)) {
    if (n % 2 == 0) halves_.emplace(n);
  }
  bool complete() const { return complex_ && (!halves_ || halves_->complete()); }

  // For lines of elements() complex numbers.
  const Plan& complex() const { return *complex_; }
  int64_t elements() const { return n_ % 2 ? n_ : n_ / 2; }
  // Of even lengths only.
  const Halves<R>& halves() const { return *halves_; }

  // As from_real() and to_real() of plans do. These stand apart, because a plan's lines of a few
  // numbers would wait for their memory on the stack.
  [[gnu::noinline]] int32_t from_real(R scale, int64_t count, Lines<const R> from,
                                      Lines<T> to) const {
    return each_block(count, to.distance, to.stride, [&](int64_t lines, Lines<T> work) {
      Lines<const T> source = constant(work);
      if (is_packed(lines, from)) {
        source = {reinterpret_cast<const T*>(from.first), 1, from.distance / 2};
      } else if (from.distance == 1 && work.distance == 1) {
        each_row(from, work,
                 [=, odd = n_ % 2](const R* first, const R* second, R* pairs) DOD_INLINED {
                   for (int64_t l = 0; l < lines; ++l) {
                     pairs[2 * l] = first[l];
                     pairs[2 * l + 1] = odd ? 0 : second[l];
                   }
                 });
      } else {
        pack(
            lines, [=](int64_t l, int64_t j) DOD_INLINED { return at(from, l, j); }, work);
      }
      if (core::transform(*complex_, kForward, scale, lines, source, work)) return 1;
      part(lines, work, to);
      from.first += lines * from.distance;
      to.first += lines * to.distance;
      return 0;
    });
  }
  [[gnu::noinline]] int32_t to_real(R scale, int64_t count, Lines<const T> from,
                                    Lines<R> to) const {
    return each_block(count, from.distance, from.stride, [&](int64_t lines, Lines<T> work) {
      join(lines, from, work);
      const Lines<T> target = is_packed(lines, to)
                                  ? Lines<T>{reinterpret_cast<T*>(to.first), 1, to.distance / 2}
                                  : work;
      if (core::transform(*complex_, kBackward, scale, lines, constant(work), target)) return 1;
      if (target.first == work.first && to.distance == 1 && work.distance == 1) {
        each_row(to, work, [=, odd = n_ % 2](R* first, R* second, const R* pairs) DOD_INLINED {
          for (int64_t l = 0; l < lines; ++l) first[l] = pairs[2 * l];
          for (int64_t l = 0; l < lines && !odd; ++l) second[l] = pairs[2 * l + 1];
        });
      } else if (target.first == work.first) {
        unpack(lines, work, [=](int64_t l, int64_t j, R x) DOD_INLINED { at(to, l, j) = x; });
      }
      from.first += lines * from.distance;
      to.first += lines * to.distance;
      return 0;
    });
  }

  // The same for lines side by side that pack() makes and unpack() reads. They have elements()
  // complex ones, and one more on the way back. put(line, k, element) takes the transform.
  template <class Put>
  int32_t from_packed(R scale, int64_t count, Lines<T> lines, Put put) const {
    const Lines<const T> from = constant(lines);
    if (core::transform(*complex_, kForward, scale, count, from, lines)) return 1;
    if (n_ % 2 || count == 1) {
      part(count, lines, lines);
      each_element(true, count, {0, n_ / 2 + 1},
                   [=](int64_t l, int64_t k) DOD_INLINED { put(l, k, at(from, l, k)); });
    } else {
      halves_->part_each(count, from, put);
    }
    return 0;
  }
  int32_t to_packed(R scale, int64_t count, Lines<T> lines) const {
    join(count, constant(lines), lines);
    return core::transform(*complex_, kBackward, scale, count, constant(lines), lines);
  }

  // real(line, j) returns the real numbers.
  template <class Real>
  void pack(int64_t lines, Real real, Lines<T> to) const {
    const bool beside = to.distance == 1;
    if (n_ % 2) {
      each_element(beside, lines, {0, n_},
                   [=](int64_t l, int64_t j) DOD_INLINED { at(to, l, j) = real(l, j); });
    } else {
      each_element(beside, lines, {0, n_ / 2}, [=](int64_t l, int64_t j) DOD_INLINED {
        at(to, l, j) = {real(l, 2 * j), real(l, 2 * j + 1)};
      });
    }
  }
  // Calls visit(line, j, number).
  template <class Visit>
  void unpack(int64_t lines, Lines<T> from, Visit visit) const {
    const bool beside = from.distance == 1;
    if (n_ % 2) {
      each_element(beside, lines, {0, n_},
                   [=](int64_t l, int64_t j) DOD_INLINED { visit(l, j, at(from, l, j).real()); });
    } else {
      each_element(beside, lines, {0, n_ / 2}, [=](int64_t l, int64_t j) DOD_INLINED {
        const T pair = at(from, l, j);
        visit(l, 2 * j, pair.real());
        visit(l, 2 * j + 1, pair.imag());
      });
    }
  }

 private:
  // Calls work(lines, complex lines to work in), which lie like those of the caller.
  template <class Work>
  int32_t each_block(int64_t count, int64_t distance, int64_t stride, Work work) const {
    // Between lines with gaps there is room for their last element too.
    const int64_t elements = this->elements() + (stride != 1);
    const int64_t most = lines_at_a_time(count, elements * sizeof(T));
    // Short lines work in what is at hand.
    alignas(64) char at_hand[8192];
    Buffer<T> allocated;
    if (most * elements * sizeof(T) > sizeof(at_hand)) {
      allocated = allocate<T>(most * elements);
      if (!allocated) return 1;
    }
    T* const room = allocated ? allocated.get() : reinterpret_cast<T*>(at_hand);
    for (int64_t done = 0; done < count; done += most) {
      const int64_t lines = std::min(most, count - done);
      const Lines<T> place = std::abs(distance) < std::abs(stride) ? Lines<T>{room, lines, 1}
                                                                   : Lines<T>{room, 1, elements};
      if (const int32_t status = work(lines, place)) return status;
    }
    return 0;
  }

  // Lines side by side: calls visit(first, second, pairs) with the rows of real numbers that one
  // row of complex ones holds. Where n is odd there is no second one.
  template <class Q, class Visit>
  void each_row(const Lines<Q>& real, const Lines<T>& packed, Visit visit) const {
    run_on_processor([=, elements = elements(), both = n_ % 2 == 0](auto) DOD_INLINED {
      for (int64_t j = 0; j < elements; ++j) {
        Q* const first = &at(real, 0, both ? 2 * j : j);
        visit(first, first + both * real.stride, reinterpret_cast<R*>(&at(packed, 0, j)));
      }
    });
  }

  static Lines<const T> constant(Lines<T> lines) {
    return {lines.first, lines.stride, lines.distance};
  }

  // Whether lines of real numbers are packed as they stand.
  template <class Q>
  bool is_packed(int64_t lines, const Lines<Q>& real) const {
    return n_ % 2 == 0 && real.stride == 1 && (real.distance % 2 == 0 || lines == 1);
  }

  // Of a packed line's transform, in ours, makes that of its real numbers. Two odd lines in one
  // would take half the time, but a large one would leave its rounding errors, or its NaN, in the
  // other.
  void part(int64_t lines, Lines<T> ours, Lines<T> to) const {
    const bool copied = !halves_ || is_better_copied(to, ours);
    if (halves_) halves_->part(lines, constant(ours), copied ? ours : to);
    if (copied) copy(lines, constant(ours), to);
  }
  // The opposite.
  void join(int64_t lines, Lines<const T> from, Lines<T> ours) const {
    if (halves_ ? is_better_copied(from, ours) : ours.stride != 1 && from.distance != 1) {
      copy(lines, from, ours);
      from = constant(ours);
    }
    if (halves_) return halves_->join(lines, from, ours);
    complete_odd(n_, lines, from, ours);
  }
  // Gaps between the caller's elements cost more than a copy without them.
  template <class X>
  static bool is_better_copied(const Lines<X>& callers, const Lines<T>& ours) {
    return ours.stride == 1 && callers.stride != 1;
  }
  void copy(int64_t lines, Lines<const T> from, Lines<T> to) const {
    if (from.distance == 1 && to.distance == 1) {
      for (int64_t k = 0; k <= n_ / 2; ++k) std::copy_n(&at(from, 0, k), lines, &at(to, 0, k));
      return;
    }
    each_element(to.distance == 1, lines, {0, n_ / 2 + 1},
                 [=](int64_t l, int64_t k) DOD_INLINED { at(to, l, k) = at(from, l, k); });
  }

  const int64_t n_;
  const PlanPointer complex_;
  std::optional<Halves<R>> halves_;  // for even lengths
};

}  // namespace dod
