// Real lines by their defining sums.
#include "core/dft/real_lines.hpp"

#include <cmath>
#include <new>
#include <numbers>

#include "core/service/buffer.hpp"

namespace dod {
namespace {

// cos(pi m / (2 n)) for m from 0 to 4 n - 1; sines are cosines a quarter turn, n entries, earlier.
struct SumPlan : Plan {
  int64_t n;
  Wave wave;
  Buffer<double> cosines;

  SumPlan(int64_t n, Wave wave) : n(n), wave(wave), cosines(allocate<double>(4 * n)) {
    if (!cosines) return;
    for (int64_t m = 0; m < 4 * n; ++m) cosines[m] = std::cos(std::numbers::pi * m / (2.0 * n));
  }
  double cosine(int64_t m) const { return cosines[m % (4 * n)]; }
  double sine(int64_t m) const { return cosine(m + 3 * n); }
};

const Plan* make_plan(int64_t n, Wave wave) {
  auto* plan = new (std::nothrow) SumPlan(n, wave);
  if (plan && !plan->cosines) {
    delete plan;
    return nullptr;
  }
  return plan;
}

template <class R>
int32_t from_real(const SumPlan& plan, R scale, int64_t count, Lines<const R> from,
                  Lines<std::complex<R>> to) {
  const int64_t n = plan.n;
  const Buffer<R> line = allocate<R>(n);
  if (!line) return 1;
  for (int64_t l = 0; l < count; ++l) {
    for (int64_t j = 0; j < n; ++j) line[j] = from.first[l * from.distance + j * from.stride];
    for (int64_t k = 0; k <= n / 2; ++k) {
      std::complex<double> sum;
      for (int64_t j = 0; j < n; ++j) {
        sum +=
            double(line[j]) * std::complex<double>(plan.cosine(4 * j * k), -plan.sine(4 * j * k));
      }
      to.first[l * to.distance + k * to.stride] = std::complex<R>(double(scale) * sum);
    }
  }
  return 0;
}

template <class R>
int32_t to_real(const SumPlan& plan, R scale, int64_t count, Lines<const std::complex<R>> from,
                Lines<R> to) {
  const int64_t n = plan.n;
  const Buffer<std::complex<R>> line = allocate<std::complex<R>>(n / 2 + 1);
  if (!line) return 1;
  for (int64_t l = 0; l < count; ++l) {
    for (int64_t k = 0; k <= n / 2; ++k) {
      line[k] = from.first[l * from.distance + k * from.stride];
    }
    for (int64_t j = 0; j < n; ++j) {
      double sum = line[0].real();
      for (int64_t k = 1; k <= n / 2; ++k) {
        const double term =
            line[k].real() * plan.cosine(4 * j * k) - line[k].imag() * plan.sine(4 * j * k);
        sum += 2 * k == n ? line[k].real() * plan.cosine(4 * j * k) : 2 * term;
      }
      to.first[l * to.distance + j * to.stride] = R(scale * sum);
    }
  }
  return 0;
}

template <class R>
int32_t waves(const SumPlan& plan, Direction direction, int64_t count, Lines<R> lines) {
  const int64_t n = plan.n, first = plan.wave == kSines;
  const int64_t points = n - first + (plan.wave == kCosines);
  const Buffer<R> line = allocate<R>(points);
  if (!line) return 1;
  // The ends that a wave has count half in sums over it.
  const auto weight = [&](int64_t i) { return plan.wave != kSines && i % n == 0 ? 0.5 : 1.0; };
  for (int64_t l = 0; l < count; ++l) {
    R* x = lines.first + l * lines.distance;
    for (int64_t i = 0; i < points; ++i) line[i] = x[i * lines.stride];
    for (int64_t a = 0; a < points; ++a) {
      double sum = 0;
      for (int64_t b = 0; b < points; ++b) {
        const int64_t k = first + (direction == kForward ? a : b);
        const int64_t i = first + (direction == kForward ? b : a);
        const double wave = plan.wave == kSines     ? plan.sine(2 * k * i)
                            : plan.wave == kCosines ? plan.cosine(2 * k * i)
                                                    : plan.cosine((2 * k + 1) * i);
        sum += line[b] * wave * (direction == kForward ? weight(i) * 2 / n : 1);
      }
      if (direction == kForward && plan.wave == kCosines) sum *= weight(a);
      x[a * lines.stride] = R(sum);
    }
  }
  return 0;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, R)                                                                           \
  const dod::Plan* dod::dod_dft_##p##_real_plan(const int64_t& n) {                            \
    return make_plan(n, kCosines);                                                             \
  }                                                                                            \
  int32_t dod::dod_dft_##p##_from_real(const Plan& plan, const R& scale, const int64_t& count, \
                                       const Lines<const R>& from,                             \
                                       const Lines<std::complex<R>>& to) {                     \
    return dod::from_real(static_cast<const SumPlan&>(plan), scale, count, from, to);          \
  }                                                                                            \
  int32_t dod::dod_dft_##p##_to_real(const Plan& plan, const R& scale, const int64_t& count,   \
                                     const Lines<const std::complex<R>>& from,                 \
                                     const Lines<R>& to) {                                     \
    return dod::to_real(static_cast<const SumPlan&>(plan), scale, count, from, to);            \
  }                                                                                            \
  const dod::Plan* dod::dod_dft_##p##_wave_plan(const Wave& wave, const int64_t& n) {          \
    return make_plan(n, wave);                                                                 \
  }                                                                                            \
  int32_t dod::dod_dft_##p##_waves(const Plan& plan, const Direction& direction,               \
                                   const int64_t& count, const Lines<R>& lines) {              \
    return dod::waves(static_cast<const SumPlan&>(plan), direction, count, lines);             \
  }
DOD_FOR_EACH_REAL(EXPORT)
