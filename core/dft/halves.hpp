// Transforms of real lines, of which half determines the rest, and those of the complex lines that
// stand for them: two neighbouring numbers of a line of even length make one complex number.
#pragma once

#include <algorithm>
#include <complex>
#include <utility>

#include "core/dft/plan.hpp"
#include "core/dft/roots.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/share.hpp"
#include "core/service/simd.hpp"

namespace dod {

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

// Parts and joins the lines of one even length.
template <class R>
class Halves : public Plan {
 public:
  using T = std::complex<R>;

  explicit Halves(int64_t n) : n_(n), roots_(allocate<T>(std::min(n / 4 + 1, kRoots))) {
    for (int64_t k = 0; roots_ && k < std::min(n / 4 + 1, kRoots); ++k) roots_[k] = T(root(k, n));
  }
  bool complete() const { return roots_ != nullptr; }

  // Both may work in place.
  void part(int64_t lines, const Lines<const T>& from, const Lines<T>& to) const {
    turn<true>(lines, from, to);
  }
  void join(int64_t lines, const Lines<const T>& from, const Lines<T>& to) const {
    turn<false>(lines, from, to);
  }
  // Of a contiguous line, for a range of k from 0 to n / 4.
  void part(Range twins, const T* from, T* to) const {
    turn_gapless<true>(twins, 1, from, 0, to, 0);
  }
  void join(Range twins, const T* from, T* to) const {
    turn_gapless<false>(twins, 1, from, 0, to, 0);
  }
  // Parts lines side by side and calls put(line, k, element) with the results.
  template <class Put>
  void part_each(int64_t lines, Lines<const T> from, Put put) const {
    turn_each<true>(lines, true, from, put);
  }

 private:
  // The roots of the first twins. All of a long line would be half as large as the line.
  static constexpr int64_t kRoots = 1024;

  Range all() const { return {0, n_ / 4 + 1}; }

  // Calls visit(k, end, turn) for runs that make up the range; the root of each k is turn times
  // that of the table for k - k / kRoots * kRoots.
  template <class Visit>
  DOD_INLINED void each_run(Range twins, const Visit& visit) const {
    for (int64_t k = twins.start; k < twins.end();) {
      const int64_t first = k / kRoots * kRoots, end = std::min(first + kRoots, twins.end());
      visit(k, end, first == 0 ? T(1) : T(root(first, n_)));
      k = end;
    }
  }

  // What makes element k and its mirror image, and puts them there.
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

  template <bool kPart>
  void turn(int64_t lines, const Lines<const T>& from, const Lines<T>& to) const {
    if (from.stride == 1 && to.stride == 1) {
      turn_gapless<kPart>(all(), lines, from.first, from.distance, to.first, to.distance);
    } else if (from.distance == 1 && to.distance == 1) {
      turn_rows<kPart>(lines, from, to);
    } else {
      turn_each<kPart>(lines, to.distance == 1, from,
                       [=](int64_t l, int64_t k, T x) DOD_INLINED { at(to, l, k) = x; });
    }
  }
  template <bool kPart, class Put>
  void turn_each(int64_t lines, bool side_by_side, Lines<const T> from, Put put) const {
    each_run(all(), [=, this](int64_t first, int64_t end, T turn) {
      each_element(side_by_side, lines, {first, end - first},
                   turning<kPart>(n_ / 2, roots_.get(), from, turn, put));
    });
  }
  // Of lines side by side, all of which have the same root.
  template <bool kPart>
  void turn_rows(int64_t lines, Lines<const T> from, Lines<T> to) const {
    each_run(all(), [=, this](int64_t first, int64_t end, T turn) {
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

  int64_t n_;
  Buffer<T> roots_;
};

// The same for lines of odd length n, whose numbers make one complex number each. They go to lines
// without gaps, or from some side by side to others. Part by part, the compiler can fill registers
// with several numbers.
template <class R>
void complete_odd(int64_t n, int64_t lines, Lines<const std::complex<R>> from,
                  Lines<std::complex<R>> to) {
  run_on_processor([=](auto) DOD_INLINED {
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

}  // namespace dod
