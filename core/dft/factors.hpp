// How lengths fall into factors, and what transforms of them cost. Costs are in tenths of a
// nanosecond for each register of complex numbers, as measured on a processor with AVX-512.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <iterator>

#include "core/dft/roots.hpp"

namespace dod {

// Primes up to this one are transformed by their sums, longer ones as a convolution.
constexpr int64_t kLongestSum = 100;

// The lengths with kernels of their own, which keep all elements in registers.
#define DOD_FOR_EACH_KERNEL(M) M(2) M(3) M(4) M(5) M(6) M(7) M(8) M(9) M(10) M(11) M(12) M(13) M(16)

// What they cost in the last pass, and before it, where results are turned. The long ones run out
// of registers then.
struct Kernel {
  int64_t length;
  double last, turning;
};
constexpr Kernel kKernels[] = {{16, 12, 20}, {13, 32, 34}, {12, 11, 17}, {11, 26, 33}, {10, 10, 17},
                               {9, 11, 16},  {8, 9, 10},   {7, 9, 12},   {6, 7, 11},   {5, 7, 9},
                               {4, 5, 7},    {3, 6, 7},    {2, 5, 6}};
constexpr int64_t kLongestKernel = kKernels[0].length;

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
  // Tries the kernels from one on, the longest first, for what is left of a length. None costs less
  // for each bit of its length than that of 8.
  void search(int64_t rest, const Kernel* kernel, int used, double cost) {
    constexpr double kLeastForBit = 3.3;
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
      cost += 28 + 1.5 * double(radix);
    } else {
      const int64_t room = room_for_chirp(radix);
      cost += double(room) / radix * (2 * cost_of_group(room) + 20);
    }
  }
  return cost;
}

// A contiguous line is cut into `across` neighbouring lines of length `along`, whose results are
// then transformed the other way. Each half is shared evenly among the workers.
struct Cut {
  int64_t across, along;
  double cost;
};

// Further cuts of short lines that are worth kernels of their own.
// clang-format off
#define DOD_FOR_EACH_CUT_ON_8_LANES(M) \
  M(5, 12) M(5, 18) M(5, 20) M(6, 18) M(7, 16) \
  M(8, 15) M(8, 18) M(8, 20) M(8, 24) M(8, 28) M(8, 30) M(8, 32)
#define DOD_FOR_EACH_CUT_ON_16_LANES(M) \
  M(10, 10) M(15, 24) M(16, 18) M(16, 20) M(16, 24) M(16, 28) M(16, 32)
// clang-format on

// Whether a line stays in registers from its first half to the second.
inline bool stays_in_registers(int64_t across, int64_t along, int64_t lanes) {
#define IS_CUT(a, b) \
  if (across == a && along == b) return true;
  if (lanes == 8) {
    DOD_FOR_EACH_CUT_ON_8_LANES(IS_CUT)
  } else if (lanes == 16) {
    DOD_FOR_EACH_CUT_ON_16_LANES(IS_CUT)
  }
#undef IS_CUT
  return across == lanes && has_kernel(along);
}

// Whether the halves have kernels at least, and one register holds an element of all lines.
inline bool has_few_lines(int64_t across, int64_t along, int64_t lanes) {
  return across < lanes && (across == 1 || has_kernel(across)) && has_kernel(along);
}

// Odd lengths up to this one, and twice as long ones, may be transformed by sums over pairs of
// their elements. Beyond, the roots outgrow the first-level cache.
constexpr int64_t kLongestPaired = 103;
inline bool is_paired(int64_t n) {
  return n > kLongestKernel && n % 4 && (n % 2 ? n : n / 2) <= kLongestPaired;
}
inline double cost_of_pairs(int64_t n, int64_t lanes) {
  if (n % 2 == 0) return 2 * cost_of_pairs(n / 2, lanes) + 7 * double(n);
  const int64_t pairs = n / 2, registers = pairs / lanes + 1;
  return 300 + 9.5 * double(pairs * registers);
}

inline Cut cut_into(int64_t across, int64_t along, int64_t lanes, int64_t workers) {
  if (across == 1 && is_paired(along)) return {across, along, cost_of_pairs(along, lanes)};
  const auto registers = [=](int64_t lines) {
    const int64_t count = (lines + lanes - 1) / lanes;
    return double((count + workers - 1) / workers * workers);
  };
  const auto group = [](int64_t n) {
    constexpr double kBringing = 5;
    return double(n) * (cost_of_group(n) + kBringing);
  };
  const bool in_registers = stays_in_registers(across, along, lanes);
  const bool is_short = in_registers || has_few_lines(across, along, lanes);
  // Between the halves numbers turn round, from register to register if these hold whole lines.
  // With a line for each lane, the second half hides behind that. Without a cut each number goes
  // out by itself.
  constexpr double kStep = 10, kThroughMemory = 35;
  const double turning = is_short || across == lanes
                             ? kStep * double(lanes) * std::log2(double(lanes))
                             : kThroughMemory * double(lanes) * registers(across);
  const double second = is_short && across == 1 ? kStep * double(along)
                        : in_registers || across == lanes
                            ? registers(along) * turning
                            : registers(along) * (turning + group(across));
  // A group should stay in the second-level cache.
  constexpr int64_t kLongGroup = 1 << 13;
  const double pace = is_short ? 0.6 : std::max(across, along) > kLongGroup ? 3 : 1;
  return {across, along, pace * (registers(across) * group(along) + second)};
}

inline Cut best_cut(int64_t n, int64_t lanes, int64_t workers = 1) {
  Cut best = cut_into(1, n, lanes, workers);
  // Of two that cost the same and go through memory, the one with more lines across is a little
  // better if these need a long odd kernel alone or, with few lanes, if the results of each line
  // fit into one register.
  const auto is_better_turned = [=](int64_t across, int64_t along) {
    const bool is_long_and_odd = along == 11 || along == 13;
    return (is_long_and_odd || (lanes <= 8 && along <= lanes)) &&
           !has_few_lines(along, across, lanes) && !stays_in_registers(along, across, lanes);
  };
  const auto consider = [&](int64_t across, int64_t along) {
    const Cut cut = cut_into(across, along, lanes, workers);
    const bool is_turned = cut.cost == best.cost && across == best.along;
    if (cut.cost < best.cost || (is_turned && is_better_turned(across, along))) best = cut;
  };
  for (int64_t divisor = 2; divisor * divisor <= n; ++divisor) {
    if (n % divisor) continue;
    consider(divisor, n / divisor);
    consider(n / divisor, divisor);
  }
  return best;
}

// How a single line is transformed: as it is, cut, or as a convolution of `room` elements, whose
// transforms are cut.
struct Way {
  int64_t room;  // 0 for none
  Cut cut;
  double cost;
};

inline Way best_way(int64_t n, int64_t lanes) {
  const Cut cut = best_cut(n, lanes);
  // Rounding errors double in a convolution, so it has to save much of the time.
  constexpr int64_t kShort = 30;
  constexpr double kLeastGain = 1.5, kElement = 18;
  if (n > kShort && kLeastGain * kElement * double(2 * n - 1) < cut.cost) {
    const int64_t room = room_for_chirp(n);
    const Cut whole = best_cut(room, lanes);
    const double cost = 2 * whole.cost + kElement * double(room);
    if (kLeastGain * cost < cut.cost) return {room, whole, cost};
  }
  return {0, cut, cut.cost};
}

// What many lines cost, one after the other or, if that is sooner done, as many as there are lanes
// together. Each beginning and each number's way into registers and back count as well.
inline double cost_of_lines(int64_t n, double count, int64_t lanes) {
  const double alone = count * (50 + best_way(n, lanes).cost);
  const double together =
      100 + std::ceil(count / double(lanes)) * double(n) * (25 + cost_of_group(n));
  return std::min(alone, together);
}

// What work on registers of that size costs, compared with the largest ones. Of the smallest there
// are few, and their products come without a sum.
constexpr double price_of_registers(int64_t bytes) {
  return bytes >= 64 ? 1 : bytes >= 32 ? 0.85 : 1.25;
}

}  // namespace dod
