// Real lines through complex ones: two neighbouring numbers of a line of even length make one
// complex number; each number of an odd line makes one. Waves go through real lines.
#include "core/dft/real_lines.hpp"

#include <algorithm>
#include <new>

#include "core/dft/lines.hpp"
#include "core/dft/roots.hpp"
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

// Calls body(line, element) for a range of elements, the closest neighbours one after the other.
template <class Body>
DOD_INLINED inline void each_element(bool side_by_side, int64_t lines, Range elements, Body body) {
  if (side_by_side) {
    for (int64_t e = elements.start; e < elements.end(); ++e) {
      for (int64_t l = 0; l < lines; ++l) body(l, e);
    }
  } else {
    for (int64_t l = 0; l < lines; ++l) {
      for (int64_t e = elements.start; e < elements.end(); ++e) body(l, e);
    }
  }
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

  explicit RealPlan(int64_t n) : n_(n), complex_(plan_lines<R>(n % 2 ? n : n / 2)) {
    if (n % 2) return;
    const int64_t roots = std::min(n / 4 + 1, kRoots);
    roots_ = allocate<T>(roots);
    if (!roots_) return;
    for (int64_t k = 0; k < roots; ++k) roots_[k] = T(root(k, n));
  }
  bool complete() const { return complex_ && (n_ % 2 || roots_); }

  int32_t from_real(R scale, int64_t count, Lines<const R> from, Lines<T> to) const {
    return each_block(count, to.distance, to.stride, [&](int64_t lines, Lines<T> work) {
      const int32_t status = n_ % 2 ? whole_from(scale, lines, from, to, work)
                                    : halves_from(scale, lines, from, to, work);
      from.first += lines * from.distance;
      to.first += lines * to.distance;
      return status;
    });
  }

  void part_halves(Range twins, const T* from, T* to) const {
    turn_lines<true>(twins, 1, {from, 1, 0}, {to, 1, 0});
  }
  void join_halves(Range twins, const T* from, T* to) const {
    turn_lines<false>(twins, 1, {from, 1, 0}, {to, 1, 0});
  }

  int32_t to_real(R scale, int64_t count, Lines<const T> from, Lines<R> to) const {
    return each_block(count, from.distance, from.stride, [&](int64_t lines, Lines<T> work) {
      const int32_t status =
          n_ % 2 ? whole_to(scale, lines, from, to, work) : halves_to(scale, lines, from, to, work);
      from.first += lines * from.distance;
      to.first += lines * to.distance;
      return status;
    });
  }

 private:
  // Calls work(lines, complex lines to work in), which lie like those of the caller.
  template <class Work>
  int32_t each_block(int64_t count, int64_t distance, int64_t stride, Work work) const {
    const int64_t elements = n_ % 2 ? n_ : n_ / 2;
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

  static Lines<const T> constant(Lines<T> lines) {
    return {lines.first, lines.stride, lines.distance};
  }

  // Whether lines of real numbers are lines of complex ones as they stand.
  template <class Q>
  static bool is_complex(int64_t lines, const Lines<Q>& real) {
    return real.stride == 1 && (real.distance % 2 == 0 || lines == 1);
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

  int32_t halves_from(R scale, int64_t lines, Lines<const R> from, Lines<T> to,
                      Lines<T> work) const {
    Lines<const T> source = constant(work);
    if (is_complex(lines, from)) {
      source = {reinterpret_cast<const T*>(from.first), 1, from.distance / 2};
    } else {
      each_element(work.distance == 1, lines, {0, n_ / 2}, [=](int64_t l, int64_t j) DOD_INLINED {
        at(work, l, j) = {at(from, l, 2 * j), at(from, l, 2 * j + 1)};
      });
    }
    if (core::transform(*complex_, kForward, scale, lines, source, work)) return 1;
    turn_lines<true>({0, n_ / 4 + 1}, lines, constant(work), to);
    return 0;
  }

  // Parts or joins lines.
  template <bool kPart>
  void turn_lines(Range twins, int64_t lines, Lines<const T> from, Lines<T> to) const {
    const int64_t half = n_ / 2;
    each_run(twins, [=, this](int64_t first, int64_t end, T turn) {
      const T* const roots = roots_.get();
      const auto one = [=](int64_t l, int64_t k) DOD_INLINED {
        // The first element and the one after the last are real, and together a complex one.
        Twins<R> twins = {at(from, l, k), at(from, l, kPart && k == 0 ? 0 : half - k)};
        if (!kPart && k == 0) twins = {twins.element.real(), twins.mirrored.real()};
        twins = turned<kPart>(twins, times(turn, roots[k % kRoots]));
        if (kPart || k > 0) at(to, l, half - k) = twins.mirrored;
        at(to, l, k) = twins.element;
      };
      run_on_processor([=](auto bytes) DOD_INLINED {
        if (from.stride != 1 || to.stride != 1) {
          return each_element(to.distance == 1, lines, {first, end - first}, one);
        }
        using Many = ManyTwins<kPart, R, bytes>;
        for (int64_t l = 0; l < lines; ++l) {
          const T* const x = &at(from, l, 0);
          T* const y = &at(to, l, 0);
          int64_t k = first;
          if (k == 0) one(l, k++);
          for (; k + Many::kCount <= end && 2 * k + Many::kCount <= half + 1; k += Many::kCount) {
            Many::turn(x + k, x + half - k, roots + k % kRoots, turn, y + k, y + half - k);
          }
          for (; k < end; ++k) one(l, k);
        }
      });
    });
  }

  int32_t halves_to(R scale, int64_t lines, Lines<const T> from, Lines<R> to, Lines<T> work) const {
    turn_lines<false>({0, n_ / 4 + 1}, lines, from, work);
    if (is_complex(lines, to)) {
      return core::transform(*complex_, kBackward, scale, lines, constant(work),
                             {reinterpret_cast<T*>(to.first), 1, to.distance / 2});
    }
    if (core::transform(*complex_, kBackward, scale, lines, constant(work), work)) return 1;
    each_element(work.distance == 1, lines, {0, n_ / 2}, [=](int64_t l, int64_t j) DOD_INLINED {
      const T pair = at(work, l, j);
      at(to, l, 2 * j) = pair.real();
      at(to, l, 2 * j + 1) = pair.imag();
    });
    return 0;
  }

  // Two lines in one would take half the time, but a large one would leave its rounding errors, or
  // its NaN, in the other.
  int32_t whole_from(R scale, int64_t lines, Lines<const R> from, Lines<T> to,
                     Lines<T> work) const {
    each_element(work.distance == 1, lines, {0, n_},
                 [=](int64_t l, int64_t j) DOD_INLINED { at(work, l, j) = at(from, l, j); });
    if (core::transform(*complex_, kForward, scale, lines, constant(work), work)) return 1;
    each_element(to.distance == 1, lines, {0, n_ / 2 + 1},
                 [=](int64_t l, int64_t k) DOD_INLINED { at(to, l, k) = at(work, l, k); });
    return 0;
  }

  int32_t whole_to(R scale, int64_t lines, Lines<const T> from, Lines<R> to, Lines<T> work) const {
    const int64_t n = n_;
    for (int64_t l = 0; l < lines; ++l) at(work, l, 0) = at(from, l, 0).real();
    each_element(work.distance == 1, lines, {1, n / 2}, [=](int64_t l, int64_t k) DOD_INLINED {
      at(work, l, k) = at(from, l, k);
      at(work, l, n - k) = std::conj(at(from, l, k));
    });
    if (core::transform(*complex_, kBackward, scale, lines, constant(work), work)) return 1;
    each_element(work.distance == 1, lines, {0, n},
                 [=](int64_t l, int64_t j) DOD_INLINED { at(to, l, j) = at(work, l, j).real(); });
    return 0;
  }

  int64_t n_;
  PlanPointer complex_;
  // The first ones, for even lengths. All roots of a long line would be half as large as the line.
  static constexpr int64_t kRoots = 1024;
  Buffer<T> roots_;
};

// ---- Waves

template <class R>
class WavePlan : public Plan {
 public:
  using T = std::complex<R>;

  WavePlan(Wave wave, int64_t n) : wave_(wave), n_(n), real_(n), roots_(allocate<T>(n + 1)) {
    if (!roots_) return;
    const int64_t turn = wave == kQuarterCosines ? 4 * n : 2 * n;
    for (int64_t k = 0; k <= n; ++k) roots_[k] = T(root(k, turn));
  }
  bool complete() const { return real_.complete() && roots_; }

  int32_t transform(Direction direction, int64_t count, Lines<R> lines) const {
    const int64_t half = n_ / 2 + 1, most = lines_at_a_time(count, 2 * n_ * sizeof(R));
    const Buffer<R> reals = allocate<R>(most * n_);
    const Buffer<T> waves = allocate<T>(most * half);
    if (!reals || !waves) return 1;
    for (int64_t done = 0; done < count; done += most) {
      const int64_t block = std::min(most, count - done);
      const Lines<R> y = {reals.get(), block, 1};
      const Lines<T> z = {waves.get(), block, 1};
      const int32_t status = wave_ == kSines         ? sines(direction, block, lines, y, z)
                             : wave_ == kCosines     ? cosines(direction, block, lines, y, z)
                             : direction == kForward ? quarters_forward(block, lines, y, z)
                                                     : quarters_backward(block, lines, y, z);
      if (status) return status;
      lines.first += block * lines.distance;
    }
    return 0;
  }

 private:
  int32_t transform(R scale, int64_t count, Lines<R> y, Lines<T> z) const {
    return real_.from_real(scale, count, {y.first, y.stride, y.distance}, z);
  }
  R scale(Direction direction) const { return direction == kForward ? R(2) / R(n_) : R(1); }
  R sine(int64_t j) const { return -roots_[j].imag(); }

  // The even waves come out as they are, of the odd ones the differences.
  int32_t sines(Direction direction, int64_t count, Lines<R> x, Lines<R> y, Lines<T> z) const {
    const int64_t n = n_;
    x.first -= x.stride;  // point 0
    for (int64_t l = 0; l < count; ++l) at(y, l, 0) = 0;
    for (int64_t j = 1; j < n; ++j) {
      for (int64_t l = 0; l < count; ++l) {
        const R a = at(x, l, j), b = at(x, l, n - j);
        at(y, l, j) = sine(j) * (a + b) + R(0.5) * (a - b);
      }
    }
    if (transform(scale(direction), count, y, z)) return 1;
    for (int64_t k = 0; k <= n / 2; ++k) {
      for (int64_t l = 0; l < count; ++l) {
        const T wave = at(z, l, k);
        if (k && 2 * k < n) at(x, l, 2 * k) = -wave.imag();
        if (2 * k + 1 < n) {
          at(x, l, 2 * k + 1) = k ? at(x, l, 2 * k - 1) + wave.real() : R(0.5) * wave.real();
        }
      }
    }
    return 0;
  }

  int32_t cosines(Direction direction, int64_t count, Lines<R> x, Lines<R> y, Lines<T> z) const {
    const int64_t n = n_;
    const Buffer<double> first_waves = allocate<double>(count);
    if (!first_waves) return 1;
    // Sums over points count the ends half, sums over waves whole.
    const R end = direction == kForward ? R(0.5) : R(1);
    for (int64_t l = 0; l < count; ++l) {
      const R a = end * at(x, l, 0), b = end * at(x, l, n);
      at(y, l, 0) = a + b;
      first_waves[l] = double(a) - double(b);
    }
    for (int64_t j = 1; j < n; ++j) {
      for (int64_t l = 0; l < count; ++l) {
        const R a = at(x, l, j), b = at(x, l, n - j);
        at(y, l, j) = R(0.5) * (a + b) - sine(j) * (a - b);
        first_waves[l] += double(a) * double(roots_[j].real());
      }
    }
    if (transform(scale(direction), count, y, z)) return 1;
    for (int64_t k = 0; k <= n / 2; ++k) {
      for (int64_t l = 0; l < count; ++l) {
        const T wave = at(z, l, k);
        at(x, l, 2 * k) = wave.real();
        if (2 * k + 1 > n) continue;
        at(x, l, 2 * k + 1) =
            k ? at(x, l, 2 * k - 1) - wave.imag() : R(first_waves[l] * double(scale(direction)));
      }
    }
    if (direction == kForward) {
      for (int64_t l = 0; l < count; ++l) {
        at(x, l, 0) *= R(0.5);
        at(x, l, n) *= R(0.5);
      }
    }
    return 0;
  }

  // Where number j of a line stands once the odd ones follow the even ones, backward.
  int64_t folded(int64_t j) const { return j % 2 ? n_ - 1 - j / 2 : j / 2; }

  int32_t quarters_backward(int64_t count, Lines<R> x, Lines<R> y, Lines<T> z) const {
    for (int64_t j = 0; j < n_; ++j) {
      for (int64_t l = 0; l < count; ++l) at(y, l, folded(j)) = at(x, l, j);
    }
    if (transform(1, count, y, z)) return 1;
    for (int64_t k = 0; k <= n_ / 2; ++k) {
      for (int64_t l = 0; l < count; ++l) {
        const T wave = times(roots_[k], at(z, l, k));
        if (k) at(x, l, n_ - k) = -wave.imag();
        at(x, l, k) = wave.real();
      }
    }
    return 0;
  }

  int32_t quarters_forward(int64_t count, Lines<R> x, Lines<R> y, Lines<T> z) const {
    for (int64_t k = 0; k <= n_ / 2; ++k) {
      for (int64_t l = 0; l < count; ++l) {
        const T wave = {at(x, l, k), k ? -at(x, l, n_ - k) : R(0)};
        at(z, l, k) = times(std::conj(roots_[k]), wave);
      }
    }
    if (real_.to_real(R(1) / R(n_), count, {z.first, z.stride, z.distance}, y)) return 1;
    for (int64_t j = 0; j < n_; ++j) {
      for (int64_t l = 0; l < count; ++l) at(x, l, j) = at(y, l, folded(j));
    }
    return 0;
  }

  Wave wave_;
  int64_t n_;
  RealPlan<R> real_;
  Buffer<T> roots_;  // half a turn in n steps, or a quarter of one for quarter cosines
};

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
