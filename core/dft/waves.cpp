// Waves that suit the ends of an interval, through real lines.
#include <algorithm>
#include <new>
#include <optional>
#include <utility>

#include "core/dft/real_batch.hpp"
#include "core/dft/real_lines.hpp"

namespace dod {
namespace {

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
  RealBatch<R> real_;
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
  std::optional<RealBatch<R>> period_;
};

}  // namespace
}  // namespace dod

#define EXPORT(p, R)                                                                  \
  const dod::Plan* dod::dod_dft_##p##_wave_plan(const Wave& wave, const int64_t& n) { \
    return make_plan<WavePlan<R>>(wave, n);                                           \
  }                                                                                   \
  int32_t dod::dod_dft_##p##_waves(const Plan& plan, const Direction& direction,      \
                                   const int64_t& count, const Lines<R>& lines) {     \
    return static_cast<const WavePlan<R>&>(plan).transform(direction, count, lines);  \
  }
DOD_FOR_EACH_REAL(EXPORT)
