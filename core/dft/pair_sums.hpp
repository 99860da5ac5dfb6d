// Short lines by plain sums. Where a length has no small factors, they are done sooner than a
// convolution, and more exact.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "core/dft/plan.hpp"
#include "core/dft/roots.hpp"
#include "core/dft/ways.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/simd.hpp"

namespace dod {

// A line of odd length as plain sums: of what its pairs, elements j and n - j, have in common,
// times cosines, and of their differences, times sines. The way back needs the same ones.
template <class R>
class PairSums {
 public:
  using T = std::complex<R>;

  explicit PairSums(int64_t n)
      : pairs_(n / 2),
        width_((pairs_ + kAligned) / kAligned * kAligned),
        roots_(allocate<R>(2 * width_ * (pairs_ + kMostSums))) {
    if (!roots_) return;
    std::fill_n(roots_.get(), 2 * width_ * (pairs_ + kMostSums), R(0));
    R cosines[kLongest], sines[kLongest];
    for (int64_t m = 0; m <= pairs_; ++m) {
      const long double angle = 2 * std::numbers::pi_v<long double> * m / n;
      cosines[m] = cosines[(n - m) % n] = R(std::cos(angle));
      sines[m] = R(-std::sin(angle));
      sines[(n - m) % n] = -sines[m];
    }
    for (int64_t j = 0; j < pairs_; ++j) {
      for (int64_t k = 0; k <= pairs_; ++k) {
        roots_[2 * j * width_ + k] = cosines[(j + 1) * k % n];
        roots_[(2 * j + 1) * width_ + k] = sines[(j + 1) * k % n];
      }
    }
  }
  bool complete() const { return roots_ != nullptr; }

  void from_real(R scale, const R* from, T* to) const {
    Numbers common, differences, cosines, sines;
    const int64_t pairs = pairs_, n = 2 * pairs + 1;
    for (int64_t j = 1; j <= pairs; ++j) {
      common[j - 1] = scale * (from[j] + from[n - j]);
      differences[j - 1] = scale * (from[j] - from[n - j]);
    }
    add_up(scale * from[0], common, differences, cosines, sines);
    for (int64_t k = 0; k <= pairs; ++k) to[k] = {cosines[k], sines[k]};
  }
  void to_real(R scale, const T* from, R* to) const {
    Numbers real, imaginary, cosines, sines;
    const int64_t pairs = pairs_, n = 2 * pairs + 1;
    for (int64_t k = 1; k <= pairs; ++k) {
      real[k - 1] = 2 * scale * from[k].real();
      imaginary[k - 1] = 2 * scale * from[k].imag();
    }
    add_up(scale * from[0].real(), real, imaginary, cosines, sines);
    to[0] = cosines[0];
    for (int64_t j = 1; j <= pairs; ++j) {
      to[j] = cosines[j] + sines[j];
      to[n - j] = cosines[j] - sines[j];
    }
  }

  // The same between complex numbers, of which the input's lie `stride` apart.
  void transform(Direction direction, R scale, const T* from, int64_t stride, T* to) const {
    // Of the real parts and of the imaginary ones.
    Numbers common[2], differences[2], cosines[2], sines[2];
    const int64_t pairs = pairs_, n = 2 * pairs + 1;
    for (int64_t j = 1; j <= pairs; ++j) {
      const T a = from[j * stride], b = from[(n - j) * stride];
      common[0][j - 1] = scale * (a.real() + b.real());
      common[1][j - 1] = scale * (a.imag() + b.imag());
      differences[0][j - 1] = scale * (a.real() - b.real());
      differences[1][j - 1] = scale * (a.imag() - b.imag());
    }
    const T first = scale * from[0];
    add_up(first.real(), common[0], differences[0], cosines[0], sines[0]);
    add_up(first.imag(), common[1], differences[1], cosines[1], sines[1]);
    to[0] = {cosines[0][0], cosines[1][0]};
    const R sign = direction == kForward ? 1 : -1;
    for (int64_t k = 1; k <= pairs; ++k) {
      const T even = {cosines[0][k], cosines[1][k]},
              odd = {-sign * sines[1][k], sign * sines[0][k]};
      to[k] = even + odd;
      to[n - k] = even - odd;
    }
  }

 private:
  static constexpr int64_t kLongest = std::max(kLongestPaired, longest_paired_real(sizeof(R)));
  static constexpr int64_t kAligned = 64 / sizeof(R), kMostSums = 4;
  // One for each pair, and what fills the last register.
  using Numbers = R[(kLongest / 2 + kAligned) / kAligned * kAligned];

  int64_t pairs_, width_;
  Buffer<R> roots_;  // for each pair a row of cosines and one of minus sines, then rows of zeros

  // cosines[k] becomes first and the sum of even[j] cos(2 pi (j + 1) k / n) over all pairs,
  // sines[k] that of -odd[j] sin(2 pi (j + 1) k / n).
  void add_up(R first, R* even, R* odd, R* cosines, R* sines) const {
    // With several sums for each result rounding errors stay small and no addition waits for the
    // last one. They have to be added in the end, which pays from here on.
    constexpr int64_t kMany = 8;
    for (int64_t j = pairs_; j % kMostSums; ++j) even[j] = odd[j] = 0;
    run_on_processor([=, this](auto bytes) DOD_INLINED {
      if (pairs_ < kMany) {
        add_up<bytes, 1>(first, even, odd, cosines, sines);
      } else {
        add_up<bytes, kMostSums>(first, even, odd, cosines, sines);
      }
    });
  }
  template <int kBytes, int kSums>
  DOD_INLINED void add_up(R first, const R* even, const R* odd, R* cosines, R* sines) const {
    using Register = Lanes<R, kBytes>;
    constexpr int kCount = Register::kCount;
    const int64_t pairs = pairs_, width = width_;
    // As many registers at a time as there are for their sums.
    each_run<(kBytes >= 64 ? 2 : 1)>(
        0, width / kCount, [=, roots = roots_.get()](auto count, int64_t r) DOD_INLINED {
          typename Register::Vector c[count][kSums] = {}, s[count][kSums] = {};
#pragma clang loop unroll(full)
          for (int i = 0; i < count; ++i) c[i][0] += first;
          const R* row = roots + r * kCount;
          for (int64_t j = 0; j < pairs; j += kSums) {
#pragma clang loop unroll(full)
            for (int sum = 0; sum < kSums; ++sum, row += 2 * width) {
#pragma clang loop unroll(full)
              for (int i = 0; i < count; ++i) {
                Register cosine, sine;
                cosine.template load<kCount>(row + i * kCount);
                sine.template load<kCount>(row + width + i * kCount);
                c[i][sum] += even[j + sum] * cosine.lanes;
                s[i][sum] += odd[j + sum] * sine.lanes;
              }
            }
          }
#pragma clang loop unroll(full)
          for (int i = 0; i < count; ++i) {
#pragma clang loop unroll(full)
            for (int sum = kSums / 2; sum > 0; sum /= 2) {
#pragma clang loop unroll(full)
              for (int other = 0; other < sum; ++other) {
                c[i][other] += c[i][other + sum];
                s[i][other] += s[i][other + sum];
              }
            }
            Register{c[i][0]}.template store<kCount>(cosines + (r + i) * kCount);
            Register{s[i][0]}.template store<kCount>(sines + (r + i) * kCount);
          }
        });
  }
};

// A complex line of odd length, or two of them side by side that make one of twice the length.
template <class R>
class PairedLine {
 public:
  using T = std::complex<R>;

  explicit PairedLine(int64_t n) : half_(n % 2 ? 0 : n / 2), sums_(n % 2 ? n : n / 2) {
    for (int64_t k = 0; k < half_; ++k) turns_[k] = T(root(k, n));
  }
  bool complete() const { return sums_.complete(); }

  void run(Direction direction, R scale, const T* from, T* to) const {
    if (!half_) return sums_.transform(direction, scale, from, 1, to);
    T even[kLongestPaired], odd[kLongestPaired];
    sums_.transform(direction, scale, from, 2, even);
    sums_.transform(direction, scale, from + 1, 2, odd);
    for (int64_t k = 0; k < half_; ++k) {
      const T turned = times(direction == kForward ? turns_[k] : std::conj(turns_[k]), odd[k]);
      to[k] = even[k] + turned;
      to[k + half_] = even[k] - turned;
    }
  }

 private:
  int64_t half_;  // 0 for odd lengths
  PairSums<R> sums_;
  T turns_[kLongestPaired];
};

}  // namespace dod
