// Real lines through complex ones: two neighbouring numbers of a line of even length make one
// complex number; each number of an odd line makes one. Waves go through real lines.
#include "core/dft/real_lines.hpp"

#include <algorithm>
#include <new>
#include <optional>
#include <utility>

#include "core/dft/factors.hpp"
#include "core/dft/lines.hpp"
#include "core/dft/pair_sums.hpp"
#include "core/dft/roots.hpp"
#include "core/dft/short_lines.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/simd.hpp"

namespace dod {
namespace {

// ---- Lines and their blocks

// Lines that are worked on at a time should stay in the cache, and still fill registers.
int64_t lines_at_a_time(int64_t count, int64_t line_bytes) {
  constexpr int64_t kBlockBytes = 1 << 17, kFewest = 16;
  return std::min(count, std::max(kBlockBytes / line_bytes / kFewest, int64_t(1)) * kFewest);
}

// Calls body(line, element), a lambda marked DOD_INLINED, for a range of elements, the closest
// neighbours one after the other.
template <class Body>
void each_element(bool side_by_side, int64_t lines, Range elements, Body body) {
  run_on_processor([=](auto) DOD_INLINED {
    if (side_by_side && lines > 1) {
      for (int64_t e = elements.start; e < elements.end(); ++e) {
        for (int64_t l = 0; l < lines; ++l) body(l, e);
      }
    } else {
      for (int64_t l = 0; l < lines; ++l) {
        for (int64_t e = elements.start; e < elements.end(); ++e) body(l, e);
      }
    }
  });
}

template <class T>
DOD_INLINED inline T& at(const Lines<T>& lines, int64_t line, int64_t element) {
  return lines.first[line * lines.distance + element * lines.stride];
}

template <class R>
DOD_INLINED inline std::complex<R> times_i(std::complex<R> a) {
  return {-a.imag(), a.real()};
}

// ---- Pairs of elements

// Element k of a transform and its mirror image, n / 2 - k, belong together, and so do those of a
// line of half as many complex numbers. Parting makes the first pair of the second, joining the
// opposite.
template <class R>
struct Twins {
  std::complex<R> element, mirrored;
};

template <bool kPart, class R>
DOD_INLINED inline Twins<R> turned(Twins<R> twins, std::complex<R> root) {
  const std::complex<R> a = twins.element, b = std::conj(twins.mirrored);
  const std::complex<R> difference = a - b;
  const std::complex<R> even = kPart ? R(0.5) * (a + b) : a + b;
  const std::complex<R> odd = kPart ? times(root, times_i(R(-0.5) * difference))
                                    : times_i(times(std::conj(root), difference));
  return {even + odd, std::conj(even - odd)};
}

// The same for a register of neighbours.
template <bool kPart, class R, int kBytes>
class ManyTwins {
 public:
  using T = std::complex<R>;
  using Register = Lanes<R, kBytes>;
  static constexpr int kCount = Register::kCount / 2;

  // element and mirrored are the places of the first ones; the mirror images lie backwards.
  DOD_INLINED static void turn(const T* element, const T* mirrored, const T* roots, T turn, T* to,
                               T* to_mirrored) {
    const Register a = load(element), b = reflected(load(mirrored - kCount + 1), All());
    const Register given = load(roots);
    const Register root = {turn.real() * given.lanes + turn.imag() * given.turned().lanes};
    const Register difference = {a.lanes - b.lanes};
    const R scale = kPart ? R(0.5) : R(1), sign = kPart ? -scale : scale;
    const Register even = {scale * (a.lanes + b.lanes)};
    const Register odd = {scale * part<1>(root, All()).lanes * difference.lanes +
                          sign * part<0>(root, All()).lanes * difference.turned().lanes};
    store({even.lanes + odd.lanes}, to);
    store(reflected({even.lanes - odd.lanes}, All()), to_mirrored - kCount + 1);
  }

 private:
  using All = std::make_integer_sequence<int, Register::kCount>;

  DOD_INLINED static Register load(const T* from) {
    Register x;
    x.template load<Register::kCount>(reinterpret_cast<const R*>(from));
    return x;
  }
  DOD_INLINED static void store(Register x, T* to) {
    x.template store<Register::kCount>(reinterpret_cast<R*>(to));
  }
  // The conjugates, the last one first.
  template <int... i>
  DOD_INLINED static Register reflected(Register x, std::integer_sequence<int, i...>) {
    constexpr int kAll = Register::kCount;
    return {
        __builtin_shufflevector(x.lanes, -x.lanes, (kAll - 2 - i / 2 * 2 + i % 2 * (1 + kAll))...)};
  }
  // The real or the imaginary part of each number, twice.
  template <int kWhich, int... i>
  DOD_INLINED static Register part(Register x, std::integer_sequence<int, i...>) {
    return {__builtin_shufflevector(x.lanes, x.lanes, (i / 2 * 2 + kWhich)...)};
  }
};

// ---- Real lines

template <class R>
class RealPlan : public Plan {
 public:
  using T = std::complex<R>;

  explicit RealPlan(int64_t n) : RealPlan(n, plan_lines<R>(n % 2 ? n : n / 2)) {
    constexpr int64_t kFew = 4;
    if (short_way_.from_real) {
      most_alone_ = n <= kLongestKernel ? INT64_MAX : kFew;
    } else if (const int64_t most = PairSums<R>::most_lines(n)) {
      sums_.emplace(n);
      most_alone_ = most;
    }
  }
  // Without a plan of complex lines it only parts and joins halves.
  RealPlan(int64_t n, PlanPointer complex) : n_(n), complex_(std::move(complex)) {
    if (n % 2) return;
    const int64_t roots = std::min(n / 4 + 1, kRoots);
    roots_ = allocate<T>(roots);
    if (!roots_) return;
    for (int64_t k = 0; k < roots; ++k) roots_[k] = T(root(k, n));
  }
  bool has_roots() const { return n_ % 2 || roots_; }
  bool complete() const { return complex_ && has_roots() && (!sums_ || sums_->complete()); }
  int64_t elements() const { return n_ % 2 ? n_ : n_ / 2; }

  int32_t from_real(R scale, int64_t count, const Lines<const R>& from, const Lines<T>& to) const {
    if (!stand_alone(count, from.stride, to.stride)) return from_real_lines(scale, count, from, to);
    for (int64_t l = 0; l < count; ++l) {
      if (from_line(scale, from.first + l * from.distance, to.first + l * to.distance)) return 1;
    }
    return 0;
  }
  int32_t to_real(R scale, int64_t count, const Lines<const T>& from, const Lines<R>& to) const {
    if (!stand_alone(count, from.stride, to.stride)) return to_real_lines(scale, count, from, to);
    for (int64_t l = 0; l < count; ++l) {
      if (to_line(scale, from.first + l * from.distance, to.first + l * to.distance)) return 1;
    }
    return 0;
  }

  // These stand apart, as do longer lines below, because lines of a few numbers would wait for
  // their memory on the stack.
  [[gnu::noinline]] int32_t from_real_lines(R scale, int64_t count, Lines<const R> from,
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
  [[gnu::noinline]] int32_t to_real_lines(R scale, int64_t count, Lines<const T> from,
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
      each_run({0, n_ / 4 + 1}, [=, this](int64_t first, int64_t end, T turn) {
        each_element(true, count, {first, end - first},
                     turning<true>(n_ / 2, roots_.get(), from, turn, put));
      });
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

  void part_halves(Range twins, const T* from, T* to) const {
    turn_gapless<true>(twins, 1, from, 0, to, 0);
  }
  void join_halves(Range twins, const T* from, T* to) const {
    turn_gapless<false>(twins, 1, from, 0, to, 0);
  }

 private:
  // Whether lines are transformed one by one: few of them without gaps, whose results have room for
  // the packed ones or, if they are odd, that are short.
  bool stand_alone(int64_t count, int64_t from_stride, int64_t to_stride) const {
    return count <= most_alone_ && from_stride == 1 && to_stride == 1 &&
           (n_ % 2 == 0 || n_ <= kShortOdd);
  }
  static constexpr int64_t kShortOdd = 256;

  int32_t from_line(R scale, const R* from, T* to) const {
    if (short_way_.from_real) return short_way_.from_real(scale, from, to), 0;
    return from_longer_line(scale, from, to);
  }
  int32_t to_line(R scale, const T* from, R* to) const {
    if (short_way_.to_real) return short_way_.to_real(scale, from, to), 0;
    return to_longer_line(scale, from, to);
  }

  [[gnu::noinline]] int32_t from_longer_line(R scale, const R* from, T* to) const {
    if (sums_) return sums_->from_real(scale, from, to), 0;
    if (n_ % 2) return from_odd_line(scale, from, to);
    const T* const packed = reinterpret_cast<const T*>(from);
    if (core::transform(*complex_, kForward, scale, 1, {packed, 1, 0}, {to, 1, 0})) return 1;
    part_halves({0, n_ / 4 + 1}, to, to);
    return 0;
  }
  [[gnu::noinline]] int32_t to_longer_line(R scale, const T* from, R* to) const {
    if (sums_) return sums_->to_real(scale, from, to), 0;
    if (n_ % 2) return to_odd_line(scale, from, to);
    T* const packed = reinterpret_cast<T*>(to);
    join_halves({0, n_ / 4 + 1}, from, packed);
    return core::transform(*complex_, kBackward, scale, 1, {packed, 1, 0}, {packed, 1, 0});
  }

  int32_t from_odd_line(R scale, const R* from, T* to) const {
    alignas(64) char room[kShortOdd * sizeof(T)];
    T* const line = reinterpret_cast<T*>(room);
    std::copy_n(from, n_, line);
    if (core::transform(*complex_, kForward, scale, 1, {line, 1, 0}, {line, 1, 0})) return 1;
    std::copy_n(line, n_ / 2 + 1, to);
    return 0;
  }
  int32_t to_odd_line(R scale, const T* from, R* to) const {
    alignas(64) char room[kShortOdd * sizeof(T)];
    T* const line = reinterpret_cast<T*>(room);
    complete_lines(1, {from, 1, 0}, {line, 1, 0});
    if (core::transform(*complex_, kBackward, scale, 1, {line, 1, 0}, {line, 1, 0})) return 1;
    for (int64_t j = 0; j < n_; ++j) to[j] = line[j].real();
    return 0;
  }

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

  // Calls visit(k, end, turn) for runs that make up the range; the root of each k is turn times
  // that of the table for k - k / kRoots * kRoots.
  template <class Visit>
  void each_run(Range twins, Visit visit) const {
    for (int64_t k = twins.start; k < twins.end();) {
      const int64_t first = k / kRoots * kRoots, end = std::min(first + kRoots, twins.end());
      visit(k, end, first == 0 ? T(1) : T(root(first, n_)));
      k = end;
    }
  }

  // Of a packed line's transform, in ours, makes that of its real numbers. Two odd lines in one
  // would take half the time, but a large one would leave its rounding errors, or its NaN, in the
  // other.
  void part(int64_t lines, Lines<T> ours, Lines<T> to) const {
    const bool even = n_ % 2 == 0, copied = !even || is_better_copied(to, ours);
    if (even) turn_lines<true>({0, n_ / 4 + 1}, lines, constant(ours), copied ? ours : to);
    if (copied) copy(lines, constant(ours), to);
  }
  // The opposite.
  void join(int64_t lines, Lines<const T> from, Lines<T> ours) const {
    const bool even = n_ % 2 == 0;
    if (even ? is_better_copied(from, ours) : ours.stride != 1 && from.distance != 1) {
      copy(lines, from, ours);
      from = constant(ours);
    }
    if (even) return turn_lines<false>({0, n_ / 4 + 1}, lines, from, ours);
    complete_lines(lines, from, ours);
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

  // Lines of odd length, which go to lines without gaps, or from some side by side to others. Part
  // by part, the compiler can fill registers with several numbers.
  void complete_lines(int64_t lines, Lines<const T> from, Lines<T> to) const {
    run_on_processor([=, n = n_](auto) DOD_INLINED {
      for (int64_t l = 0; l < lines; ++l) at(to, l, 0) = at(from, l, 0).real();
      if (to.stride == 1) {
        return fixed(from.stride == 1, [=](auto gapless) DOD_INLINED {
          const int64_t step = gapless ? 1 : from.stride;
          for (int64_t l = 0; l < lines; ++l) {
            const auto x = reinterpret_cast<const R*>(&at(from, l, 0));
            const auto y = reinterpret_cast<R*>(&at(to, l, 0)), mirrored = y + 2 * n;
            for (int64_t k = 2; k < n; k += 2) {
              const R real = x[k * step], imaginary = x[k * step + 1];
              y[k] = real;
              y[k + 1] = imaginary;
              mirrored[-k] = real;
              mirrored[-k + 1] = -imaginary;
            }
          }
        });
      }
      for (int64_t k = 1; k <= n / 2; ++k) {
        const auto x = reinterpret_cast<const R*>(&at(from, 0, k));
        const auto y = reinterpret_cast<R*>(&at(to, 0, k));
        const auto mirrored = reinterpret_cast<R*>(&at(to, 0, n - k));
        for (int64_t l = 0; l < 2 * lines; ++l) y[l] = x[l];
        for (int64_t l = 0; l < 2 * lines; l += 2) {
          mirrored[l] = x[l];
          mirrored[l + 1] = -x[l + 1];
        }
      }
    });
  }

  // What makes element k and its mirror image of lines of even length, and puts them there.
  template <bool kPart, class Put>
  static auto turning(int64_t half, const T* roots, Lines<const T> from, T turn, Put put) {
    return [=](int64_t l, int64_t k) DOD_INLINED {
      // The first element and the one after the last are real, and together a complex one.
      Twins<R> twins = {at(from, l, k), at(from, l, kPart && k == 0 ? 0 : half - k)};
      if (!kPart && k == 0) twins = {twins.element.real(), twins.mirrored.real()};
      twins = turned<kPart>(twins, times(turn, roots[k % kRoots]));
      if (kPart || k > 0) put(l, half - k, twins.mirrored);
      put(l, k, twins.element);
    };
  }

  // Parts or joins lines of even length.
  template <bool kPart>
  void turn_lines(Range twins, int64_t lines, Lines<const T> from, Lines<T> to) const {
    if (from.stride == 1 && to.stride == 1) {
      return turn_gapless<kPart>(twins, lines, from.first, from.distance, to.first, to.distance);
    }
    if (from.distance == 1 && to.distance == 1) return turn_rows<kPart>(twins, lines, from, to);
    each_run(twins, [=, this](int64_t first, int64_t end, T turn) {
      each_element(
          to.distance == 1, lines, {first, end - first},
          turning<kPart>(n_ / 2, roots_.get(), from, turn,
                         [=](int64_t l, int64_t k, T x) DOD_INLINED { at(to, l, k) = x; }));
    });
  }
  // Of lines side by side, all of which have the same root.
  template <bool kPart>
  void turn_rows(Range twins, int64_t lines, Lines<const T> from, Lines<T> to) const {
    each_run(twins, [=, this](int64_t first, int64_t end, T turn) {
      run_on_processor([=, half = n_ / 2, roots = roots_.get()](auto) DOD_INLINED {
        const auto one =
            turning<kPart>(half, roots, from, turn,
                           [=](int64_t l, int64_t k, T x) DOD_INLINED { at(to, l, k) = x; });
        int64_t k = first;
        if (k == 0) {
          for (int64_t l = 0; l < lines; ++l) one(l, 0);
          ++k;
        }
        for (; k < end; ++k) {
          const T root = times(turn, roots[k % kRoots]);
          const R scale = kPart ? R(0.5) : R(1), cosine = root.real() * (kPart ? -scale : scale),
                  sine = root.imag() * scale;
          const auto a = reinterpret_cast<const R*>(&at(from, 0, k));
          const auto b = reinterpret_cast<const R*>(&at(from, 0, half - k));
          const auto element = reinterpret_cast<R*>(&at(to, 0, k));
          const auto mirrored = reinterpret_cast<R*>(&at(to, 0, half - k));
          // Rows are apart, or the same.
#pragma clang loop vectorize(assume_safety)
          for (int64_t l = 0; l < 2 * lines; l += 2) {
            const R real = a[l] - b[l], imaginary = a[l + 1] + b[l + 1];
            const R even_real = scale * (a[l] + b[l]),
                    even_imaginary = scale * (a[l + 1] - b[l + 1]);
            const R odd_real = sine * real - cosine * imaginary;
            const R odd_imaginary = cosine * real + sine * imaginary;
            mirrored[l] = even_real - odd_real;
            mirrored[l + 1] = odd_imaginary - even_imaginary;
            element[l] = even_real + odd_real;
            element[l + 1] = even_imaginary + odd_imaginary;
          }
        }
      });
    });
  }
  // Fills registers with neighbours from element k on, and then half of one with what is left, if
  // those are enough to save time. Returns where the others begin.
  template <bool kPart, int kBytes>
  DOD_INLINED static int64_t turn_many(int64_t k, int64_t end, int64_t half, const T* from,
                                       const T* roots, const T& turn, T* to) {
    using Many = ManyTwins<kPart, R, kBytes>;
    for (; k + Many::kCount <= end && 2 * k + Many::kCount <= half + 1; k += Many::kCount) {
      Many::turn(from + k, from + half - k, roots + k % kRoots, turn, to + k, to + half - k);
    }
    if constexpr (Many::kCount > 4) {
      return turn_many<kPart, kBytes / 2>(k, end, half, from, roots, turn, to);
    }
    return k;
  }
  template <bool kPart>
  void turn_gapless(Range twins, int64_t lines, const T* from, int64_t from_distance, T* to,
                    int64_t to_distance) const {
    each_run(twins, [=, this](int64_t first, int64_t end, T turn) {
      // The turn was stored part by part, so whoever copied it as a whole would wait for it.
      run_on_processor([=, &turn, half = n_ / 2, roots = roots_.get()](auto bytes) DOD_INLINED {
        for (int64_t l = 0; l < lines; ++l) {
          const T* const x = from + l * from_distance;
          T* const y = to + l * to_distance;
          const auto one = turning<kPart>(half, roots, {x, 1, 0}, turn,
                                          [=](int64_t, int64_t k, T x) DOD_INLINED { y[k] = x; });
          int64_t k = first;
          if (k == 0) one(0, k++);
          k = turn_many<kPart, bytes>(k, end, half, x, roots, turn, y);
          for (; k < end; ++k) one(0, k);
        }
      });
    });
  }

  // Of a line of a few numbers; null for others.
  struct ShortWay {
    void (*from_real)(R scale, const R* from, T* to);
    void (*to_real)(R scale, const T* from, R* to);
  };
  static ShortWay short_way(int64_t n) {
    switch (n) {
#define WAY(n)                                             \
  case n:                                                  \
    return {kernel_for_processor<from_short_real<n, R>>(), \
            kernel_for_processor<to_short_real<n, R>>()};
      DOD_FOR_EACH_SHORT_REAL_LINE(WAY)
#undef WAY
    }
    return {};
  }

  int64_t n_;
  ShortWay short_way_ = short_way(n_);
  PlanPointer complex_;
  std::optional<PairSums<R>> sums_;  // for some short lines of odd length
  int64_t most_alone_ = 1;
  // The first ones, for even lengths. All roots of a long line would be half as large as the line.
  static constexpr int64_t kRoots = 1024;
  Buffer<T> roots_;
};

// ---- Waves

// Cosines that are level at 0 and fixed at n. `room` has a line of elements() for each.
template <class R>
class QuarterWaves {
 public:
  using T = std::complex<R>;

  explicit QuarterWaves(int64_t n) : n_(n), real_(n), roots_(allocate<T>(n / 2 + 1)) {
    if (!roots_) return;
    for (int64_t k = 0; k <= n / 2; ++k) roots_[k] = T(root(k, 4 * n));
  }
  bool complete() const { return real_.complete() && roots_; }
  int64_t elements() const { return real_.elements() + 1; }

  // x[i] becomes the sum of x[k] cos(pi (k + 1/2) i / n).
  int32_t to_points(int64_t count, Lines<R> x, Lines<T> room) const {
    const int64_t n = n_;
    real_.pack(
        count, [=](int64_t l, int64_t j) DOD_INLINED { return at(x, l, unfolded(j, n)); }, room);
    return real_.from_packed(1, count, room,
                             [=, roots = roots_.get()](int64_t l, int64_t k, T wave) DOD_INLINED {
                               wave = times(roots[k], wave);
                               if (k) at(x, l, n - k) = -wave.imag();
                               at(x, l, k) = wave.real();
                             });
  }

  // to[k] becomes scale times the sum of x[i] cos(pi (k + 1/2) i / n), in which all points but the
  // first count twice; where k is odd, `odd` times that. bring(line, i) returns the points i and
  // n - i, of which point n doesn't count.
  template <class Bring>
  int32_t to_waves(R scale, R odd, int64_t count, Lines<R> to, Lines<T> room, Bring bring) const {
    const int64_t n = n_;
    const T* const roots = roots_.get();
    each_element(true, count, {0, n / 2 + 1}, [=](int64_t l, int64_t i) DOD_INLINED {
      const auto [point, mirrored] = bring(l, i);
      at(room, l, i) = times(std::conj(roots[i]), T(point, i ? -mirrored : R(0)));
    });
    if (real_.to_packed(scale, count, room)) return 1;
    real_.unpack(count, room, [=](int64_t l, int64_t j, R x) DOD_INLINED {
      const int64_t k = unfolded(j, n);
      at(to, l, k) = k % 2 ? odd * x : x;
    });
    return 0;
  }

 private:
  // The transform has the even elements of a line first, and then the odd ones, backward.
  static int64_t unfolded(int64_t j, int64_t n) { return 2 * j < n ? 2 * j : 2 * (n - j) - 1; }

  int64_t n_;
  RealPlan<R> real_;
  Buffer<T> roots_;
};

template <class R>
class WavePlan : public Plan {
 public:
  using T = std::complex<R>;

  WavePlan(Wave wave, int64_t n) : wave_(wave), n_(n) {
    constexpr int64_t kShort = 128;
    const bool quarters = wave == kQuarterCosines, halved = !quarters && n % 2 == 0 && n > kShort;
    if (quarters || halved) quarters_.emplace(halved ? n / 2 : n);
    if (!quarters) period_.emplace(halved ? n : 2 * n);
  }
  bool complete() const {
    return (!quarters_ || quarters_->complete()) && (!period_ || period_->complete());
  }

  int32_t transform(Direction direction, int64_t count, Lines<R> lines) const {
    if (wave_ == kSines && n_ == 1) return 0;  // there is no point between the ends
    // A long line that has its elements side by side fills the cache and the registers alone.
    constexpr int64_t kLongBytes = 1 << 14;
    const int64_t bytes = 2 * n_ * sizeof(R);
    const int64_t most =
        lines.stride == 1 && bytes >= kLongBytes ? 1 : lines_at_a_time(count, bytes);
    const int64_t elements =
        std::max(quarters_ ? quarters_->elements() : 0, period_ ? period_->elements() + 1 : 0);
    // For half a line of points, which are left for later, a quarter of one.
    const Buffer<T> room = allocate<T>(most * (elements + n_ / 4 + 1));
    if (!room) return 1;
    R* const later = reinterpret_cast<R*>(room.get() + most * elements);
    for (int64_t done = 0; done < count; done += most) {
      const int64_t block = std::min(most, count - done);
      if (run(direction, block, lines, {room.get(), block, 1}, {later, block, 1})) return 1;
      lines.first += block * lines.distance;
    }
    return 0;
  }

 private:
  int32_t run(Direction direction, int64_t count, Lines<R> x, Lines<T> room, Lines<R> later) const {
    const bool forward = direction == kForward;
    const int64_t n = n_;
    if (wave_ == kQuarterCosines) {
      if (!forward) return quarters_->to_points(count, x, room);
      return quarters_->to_waves(R(1) / R(n), 1, count, x, room,
                                 [=](int64_t l, int64_t i) DOD_INLINED {
                                   return std::pair(at(x, l, i), i ? at(x, l, n - i) : R(0));
                                 });
    }
    const R scale = forward ? R(1) / R(n) : R(0.5);
    if (wave_ == kSines) {
      x.first -= x.stride;  // point 0
      return add_up<kSines>(scale, count, x, room, later);
    }
    // Sums over points count the ends half, sums over waves whole.
    const auto scale_ends = [=](R factor) {
      for (int64_t l = 0; l < count; ++l) {
        at(x, l, 0) *= factor;
        at(x, l, n) *= factor;
      }
    };
    if (!forward) scale_ends(2);
    const int32_t status = add_up<kCosines>(scale, count, x, room, later);
    if (forward) scale_ends(0.5);
    return status;
  }

  // Sines or cosines times scale; all points but the ends count twice.
  template <Wave kWave>
  int32_t add_up(R scale, int64_t count, Lines<R> x, Lines<T> room, Lines<R> later) const {
    if (!quarters_) return add_up_period<kWave>(scale, n_, count, x, x, room);
    // Seen from the middle, the odd waves are quarter cosines. The even ones are those of half the
    // length. Sines have no ends, and what their neighbours leave there doesn't count.
    constexpr bool kOdd = kWave == kSines;
    const int64_t n = n_, half = n / 2;
    const Lines<R> odd_waves = {x.first + x.stride, 2 * x.stride, x.distance};
    const Lines<R> even_waves = {x.first, 2 * x.stride, x.distance};
    const int32_t status = quarters_->to_waves(
        scale, kOdd ? -1 : 1, count, odd_waves, room, [=](int64_t l, int64_t i) DOD_INLINED {
          const int64_t outer = kOdd ? std::max<int64_t>(i, 1) : i;
          const R a = at(x, l, outer), b = at(x, l, n - outer), c = at(x, l, half - i),
                  d = at(x, l, half + i);
          at(later, l, i) = kOdd ? a - b : a + b;
          at(later, l, half - i) = kOdd ? c - d : c + d;
          return kOdd ? std::pair(c + d, a + b) : std::pair(a - b, c - d);
        });
    return status ? status : add_up_period<kWave>(scale, half, count, later, even_waves, room);
  }

  // The same by way of a period of 2 n points, as the waves go on. Sines are 0 at the ends, where a
  // neighbour times 0 spares the loop over the lines a branch.
  template <Wave kWave>
  int32_t add_up_period(R scale, int64_t n, int64_t count, Lines<R> from, Lines<R> to,
                        Lines<T> room) const {
    constexpr bool kOdd = kWave == kSines;
    period_->pack(
        count,
        [=](int64_t l, int64_t i) DOD_INLINED {
          const int64_t point = std::min(i, 2 * n - i);
          if (!kOdd) return at(from, l, point);
          const int64_t inner = std::clamp<int64_t>(point, 1, n - 1);
          return R(inner != point ? 0 : i < n ? 1 : -1) * at(from, l, inner);
        },
        room);
    return period_->from_packed(scale, count, room, [=](int64_t l, int64_t k, T wave) DOD_INLINED {
      if (!kOdd) {
        at(to, l, k) = wave.real();
      } else if (k > 0 && k < n) {
        at(to, l, k) = -wave.imag();
      }
    });
  }

  Wave wave_;
  int64_t n_;
  // Quarter cosines have only the first of these. Other waves have both, or, where they are few or
  // odd in number, a transform of their whole period.
  std::optional<QuarterWaves<R>> quarters_;
  std::optional<RealPlan<R>> period_;
};

template <class R>
const Plan* make_halves_plan(int64_t n) {
  std::unique_ptr<RealPlan<R>> plan(new (std::nothrow) RealPlan<R>(n, nullptr));
  return plan && plan->has_roots() ? plan.release() : nullptr;
}

template <class P, class... Arguments>
const Plan* make_plan(Arguments... arguments) {
  std::unique_ptr<P> plan(new (std::nothrow) P(arguments...));
  return plan && plan->complete() ? plan.release() : nullptr;
}

}  // namespace
}  // namespace dod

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
    return dod::make_halves_plan<R>(n);                                                        \
  }                                                                                            \
  void dod::dod_dft_##p##_part_halves(const Plan& plan, const Range& twins,                    \
                                      const std::complex<R>* from, std::complex<R>* to) {      \
    static_cast<const RealPlan<R>&>(plan).part_halves(twins, from, to);                        \
  }                                                                                            \
  void dod::dod_dft_##p##_join_halves(const Plan& plan, const Range& twins,                    \
                                      const std::complex<R>* from, std::complex<R>* to) {      \
    static_cast<const RealPlan<R>&>(plan).join_halves(twins, from, to);                        \
  }                                                                                            \
  const dod::Plan* dod::dod_dft_##p##_wave_plan(const Wave& wave, const int64_t& n) {          \
    return make_plan<WavePlan<R>>(wave, n);                                                    \
  }                                                                                            \
  int32_t dod::dod_dft_##p##_waves(const Plan& plan, const Direction& direction,               \
                                   const int64_t& count, const Lines<R>& lines) {              \
    return static_cast<const WavePlan<R>&>(plan).transform(direction, count, lines);           \
  }
DOD_FOR_EACH_REAL(EXPORT)
