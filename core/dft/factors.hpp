// How lengths fall into factors, each of which is a pass of a group, and what a group costs.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <iterator>

#include "core/dft/costs.hpp"

namespace dod {

// Primes up to this one are transformed by their sums, longer ones as a convolution.
constexpr int64_t kLongestSum = 100;

inline bool has_kernel(int64_t length) {
#define IS_LENGTH(n) || length == n
  return false DOD_FOR_EACH_KERNEL(IS_LENGTH);
#undef IS_LENGTH
}

// The factors of a length in the order of their passes: those without kernels, which never take the
// last one where they can help it, come first.
class Factors {
 public:
  explicit Factors(int64_t n) {
    int64_t rest = 1;
    for (const int64_t prime : {2, 3, 5, 7, 11, 13}) {
      for (; n % prime == 0; n /= prime) rest *= prime;
    }
    for (int64_t prime = 17; prime * prime <= n; prime += 2) {
      for (; n % prime == 0; n /= prime) best_[count_++] = prime;
    }
    if (n > 1) best_[count_++] = n;
    if (rest == 1) return;
    for (const Kernel& last : kKernels) {
      if (rest % last.length) continue;
      tried_[0] = last.length;
      search(rest / last.length, kKernels, 1, last.last);
    }
    std::rotate_copy(found_, found_ + 1, found_ + found_count_, best_ + count_);
    count_ += found_count_;
  }
  const int64_t* begin() const { return best_; }
  const int64_t* end() const { return best_ + count_; }
  double cost_of_kernels() const { return cost_; }

 private:
  // Tries the kernels from one on, the longest first, for what is left of a length.
  void search(int64_t rest, const Kernel* kernel, int used, double cost) {
    if (cost + kLeastForBit * (std::bit_width(uint64_t(rest)) - 1) >= cost_) return;
    if (rest == 1) {
      cost_ = cost;
      found_count_ = used;
      std::copy_n(tried_, used, found_);
      return;
    }
    for (; kernel < std::end(kKernels); ++kernel) {
      if (rest % kernel->length) continue;
      tried_[used] = kernel->length;
      search(rest / kernel->length, kernel, used + 1, cost + kernel->turning);
    }
  }

  // No length has more factors.
  static constexpr int kMost = 64;
  int64_t best_[kMost], tried_[kMost], found_[kMost];
  int count_ = 0, found_count_ = 0;
  double cost_ = 1e300;
};

// Of a transform along the lanes, for each element.
inline double cost_of_group(int64_t n);

// The length of a convolution that transforms n elements: the cheapest of those with few and small
// factors.
inline int64_t room_for_chirp(int64_t n) {
  int64_t best = 0;
  double least = 1e300;
  for (const int64_t odd : {1, 3, 5, 9, 15}) {
    int64_t room = odd;
    while (room < 2 * n - 1) room *= 2;
    const double cost = double(room) * cost_of_group(room);
    if (cost < least) {
      best = room;
      least = cost;
    }
  }
  return best;
}

inline double cost_of_group(int64_t n) {
  const Factors factors(n);
  double cost = 0;
  for (const int64_t radix : factors) {
    if (radix <= 16) {
      cost += factors.cost_of_kernels();
      break;
    }
    if (radix <= kLongestSum) {
      cost += kCosts.sums + kCosts.sums_by_radix * double(radix);
    } else {
      const int64_t room = room_for_chirp(radix);
      cost += double(room) / radix * (2 * cost_of_group(room) + kCosts.chirp);
    }
  }
  return cost;
}

}  // namespace dod
