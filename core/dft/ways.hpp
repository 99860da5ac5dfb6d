// Which way lines of one length go: what each way costs, and the one place that compares them.
//
// A line may be transformed alone, on all lanes of the registers: by sums over its pairs, cut in
// two, or as a convolution. Several lines may be transformed together, each on a lane of its own.
// Either may take less time in registers of half the size, for which there is another plan.
//
// So in double precision and the widest registers a line of 30 is cut into 5 lines of 6, which have
// kernels. One of 31 can't be cut, and sums over its pairs cost less than a convolution.
// bench/dft/ways.cpp prints what the ways cost beside what they are taken for here.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "core/dft/factors.hpp"

namespace dod {

// ---- One line alone

// How the halves of a cut line follow each other.
enum class Way {
  kPairSums,     // not cut, but by sums over pairs of elements: see pair_sums.hpp
  kInRegisters,  // without memory between the halves
  kFewLines,     // with little memory: one register holds an element of each line
  kThroughMemory
};

// A contiguous line is cut into `across` neighbouring lines of length `along`, whose results are
// then transformed the other way. Each half is shared evenly among the workers.
struct Cut {
  int64_t across, along;
  Way way;
  double cost;
};

// Cuts of short lines that are worth kernels of their own, besides those with a line for each lane.
// clang-format off
#define DOD_FOR_EACH_CUT_ON_8_LANES(M) \
  M(5, 12) M(5, 18) M(5, 20) M(6, 18) M(7, 16) \
  M(8, 15) M(8, 18) M(8, 20) M(8, 24) M(8, 28) M(8, 30) M(8, 32)
#define DOD_FOR_EACH_CUT_ON_16_LANES(M) \
  M(10, 10) M(15, 24) M(16, 18) M(16, 20) M(16, 24) M(16, 28) M(16, 32)
// clang-format on

// Odd lengths up to this one, and twice as long ones, may be transformed by sums over pairs of
// their elements. Beyond, the roots outgrow the first-level cache.
constexpr int64_t kLongestPaired = 103;

// A line of 1 x n isn't cut at all.
inline Way way_of_cut(int64_t across, int64_t along, int64_t lanes) {
  if (across == 1 && along > kLongestKernel && along % 4 &&
      (along % 2 ? along : along / 2) <= kLongestPaired) {
    return Way::kPairSums;
  }
#define IS_CUT(a, b) \
  if (across == a && along == b) return Way::kInRegisters;
  if (lanes == 8) {
    DOD_FOR_EACH_CUT_ON_8_LANES(IS_CUT)
  } else if (lanes == 16) {
    DOD_FOR_EACH_CUT_ON_16_LANES(IS_CUT)
  }
#undef IS_CUT
  if (!has_kernel(along) && along > 1) return Way::kThroughMemory;
  return across == lanes                                         ? Way::kInRegisters
         : across < lanes && (across == 1 || has_kernel(across)) ? Way::kFewLines
                                                                 : Way::kThroughMemory;
}

inline Cut cut_into(int64_t across, int64_t along, int64_t lanes, int64_t workers) {
  const Way way = way_of_cut(across, along, lanes);
  const auto registers = [=](int64_t lines) {
    const int64_t count = (lines + lanes - 1) / lanes;
    return double((count + workers - 1) / workers * workers);
  };
  const auto group = [](int64_t n) { return double(n) * (cost_of_group(n) + kCosts.bringing); };
  const auto cost = [&] {
    const double first = registers(across) * group(along);
    const double turning = kCosts.step * double(lanes) * std::log2(double(lanes));
    switch (way) {
      case Way::kPairSums: {
        const int64_t odd = along % 2 ? along : along / 2, pairs = odd / 2;
        const double sums = kCosts.pair_sums + kCosts.pair * double(pairs * (pairs / lanes + 1));
        return odd == along ? sums : 2 * sums + kCosts.joining * double(along);
      }
      case Way::kInRegisters:
        return kCosts.short_part * (first + registers(along) * turning);
      case Way::kFewLines:
        if (across == 1) return kCosts.short_part * (first + kCosts.step * double(along));
        return kCosts.short_part * (first + registers(along) * (turning + group(across)));
      case Way::kThroughMemory:
        break;
    }
    // A group should stay in the second-level cache.
    constexpr int64_t kLongGroup = 1 << 13;
    const double pace = std::max(across, along) > kLongGroup ? 3 : 1;
    // With a line for each lane, the second half hides behind the turning.
    if (across == lanes) return pace * (first + registers(along) * turning);
    const double through_memory = kCosts.through_memory * double(lanes) * registers(across);
    return pace * (first + registers(along) * (through_memory + group(across)));
  };
  return {across, along, way, cost()};
}

inline Cut best_cut(int64_t n, int64_t lanes, int64_t workers = 1) {
  Cut best = cut_into(1, n, lanes, workers);
  // Of two that cost the same and go through memory, the one with more lines across is a little
  // better if these need a long odd kernel alone or, with few lanes, if the results of each line
  // fit into one register.
  const auto is_better_turned = [=](int64_t across, int64_t along) {
    const bool is_long_and_odd = along == 11 || along == 13;
    return (is_long_and_odd || (lanes <= 8 && along <= lanes)) &&
           way_of_cut(along, across, lanes) == Way::kThroughMemory;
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

// How a line is transformed alone: cut, or as a convolution whose transforms are.
struct LineWay {
  int64_t room;  // elements of the convolution, or 0
  Cut cut;
  double cost;
};

inline LineWay way_by_convolution(int64_t n, int64_t lanes) {
  const int64_t room = room_for_chirp(n);
  const Cut cut = best_cut(room, lanes);
  return {room, cut, 2 * cut.cost + kCosts.convolution * double(room)};
}

inline LineWay way_alone(int64_t n, int64_t lanes) {
  const Cut cut = best_cut(n, lanes);
  // Rounding errors double in a convolution, so it has to save much of the time.
  constexpr double kLeastGain = 1.5;
  if (kLeastGain * kCosts.convolution * double(2 * n - 1) < cut.cost) {
    const LineWay convolution = way_by_convolution(n, lanes);
    if (kLeastGain * convolution.cost < cut.cost) return convolution;
  }
  return {0, cut, cut.cost};
}

// ---- Several lines

// Lines of a few numbers stay in the narrowest registers from the first step to the last: see
// short_lines.hpp. Of other lengths they take less time in wide ones, or are more exact there.
// clang-format off
#define DOD_FOR_EACH_SHORT_COMPLEX_LINE(M) \
  M(1) M(2) M(3) M(4) M(5) M(6) M(7) M(8) M(9) M(10) M(11) M(13) M(14) M(15) \
  M(18) M(22) M(26)
// clang-format on

// So many of them go one after the other, before any other way is considered; more fill enough of
// wide registers.
constexpr int64_t most_short_lines(int64_t n) { return n <= 6 ? 6 : 3; }

// Whether there are gaps between the elements of each line, and whether lines lie side by side.
struct Layout {
  bool gaps, side_by_side;
};

// Which way lines of one length and layout go, by their number.
struct Choice {
  int64_t most_alone;      // up to so many one after the other,
  int64_t most_narrower;   // up to so many in narrower registers,
  int64_t least_together;  // and more in groups; at the end one by one, if there aren't so many
};

// The ways of lines of one length in registers of one size, and what they cost.
class Ways {
 public:
  Ways(int64_t n, int64_t register_bytes, int64_t real_bytes)
      : Ways(n, register_bytes, real_bytes, way_alone(n, register_bytes / real_bytes)) {}
  // With a given way for a line alone, which may not be the best.
  Ways(int64_t n, int64_t register_bytes, int64_t real_bytes, const LineWay& alone)
      : length_(n),
        bytes_(register_bytes),
        lanes_(register_bytes / real_bytes),
        alone_(alone),
        line_(price_of_registers(bytes_) * alone_.cost),
        narrower_line_(line_),
        element_(cost_of_group(n)) {
    // Longer lines fill wide registers as well.
    constexpr int64_t kShort = 1024;
    for (int64_t bytes = bytes_ / 2; n < kShort && bytes >= 16; bytes /= 2) {
      narrower_line_ = std::min(narrower_line_,
                                price_of_registers(bytes) * way_alone(n, bytes / real_bytes).cost);
    }
    for (const bool gaps : {false, true}) {
      for (const bool side_by_side : {false, true}) {
        choices[gaps][side_by_side] = choose({gaps, side_by_side});
      }
    }
  }

  // What a call looks up: with gaps or without, and side by side or not.
  Choice choices[2][2];

  const LineWay& alone() const { return alone_; }
  // Longer groups would take too much memory, of which a convolution needs several times as much.
  bool has_group() const {
    constexpr int64_t kLongest = 1 << 17, kLongestConvolution = 1 << 14;
    return length_ <= (alone_.room ? kLongestConvolution : kLongest);
  }
  // Whether some lines need a plan for registers of half the size: those that are cheaper there one
  // by one, and those that sums over pairs transform alone, of which a few are better off together.
  bool has_narrower() const {
    return narrower_line_ < line_ || (sums_pairs() && bytes_ > kNarrowest);
  }

  // What a line costs by itself.
  double cost_alone(Layout at) const { return cost_of_line(line_, at); }
  // What up to a register full of lines cost in a group.
  double cost_together(int64_t lines, Layout at) const {
    if (!has_group()) return HUGE_VAL;
    const bool full = lines == lanes_;
    return cost_of_group_in(bytes_, at.side_by_side
                                        ? (full ? kCosts.side_by_side : kCosts.side_by_side_in_part)
                                    : at.gaps ? kCosts.lane * double(lanes_)
                                              : (full ? kCosts.gapless : kCosts.gapless_in_part));
  }

 private:
  static constexpr int64_t kNarrowest = 16;

  bool sums_pairs() const { return !alone_.room && alone_.cut.way == Way::kPairSums; }

  // With gaps between its elements a line is copied.
  double cost_of_line(double work, Layout at) const {
    const double copying = at.side_by_side ? kCosts.copying_between : kCosts.copying;
    return kCosts.line + work + (at.gaps ? kCosts.copy + copying * double(length_) : 0);
  }
  double cost_of_group_in(int64_t bytes, double bringing) const {
    constexpr int64_t kNearBytes = 1 << 15;
    const double far = 2 * length_ * bytes_ < kNearBytes ? 0 : kCosts.far;
    return kCosts.group + price_of_registers(bytes) * double(length_) * (element_ + bringing + far);
  }

  // By how much narrower registers have to be cheaper for a line alone. They gain less than their
  // cost says on a line that never leaves the wide ones, and a little less on others of few lanes.
  double least_gain(Layout at) const {
    if (alone_.room || (at.gaps && !sums_pairs())) return 1;
    if (alone_.cut.way == Way::kInRegisters) return 1.22;
    return alone_.cut.way != Way::kFewLines && lanes_ <= 8 ? 1.1 : 1;
  }

  // The one place that compares the ways.
  Choice choose(Layout at) const {
    const int64_t half = lanes_ / 2;
    const double line = cost_of_line(narrower_line_, at);
    // From how many lines on a group costs less than one after the other.
    int64_t least = at.gaps ? 1 : 2;  // a line without gaps is better off by itself
    while (least <= lanes_ && cost_together(least, at) >= double(least) * line) ++least;
    // Half as many fill one in narrower registers.
    if (sums_pairs() && bytes_ > kNarrowest &&
        cost_of_group_in(bytes_ / 2, kCosts.gapless) < double(half) * line) {
      least = std::min(least, half);
    }
    const int64_t most_single = least <= lanes_ ? least - 1 : INT64_MAX;

    // Single lines stay in these registers if narrower ones don't save enough. Groups that would
    // leave half of the lanes empty don't, but the narrowest registers are few: sums run out of
    // them.
    const bool singles_stay = line_ <= least_gain(at) * narrower_line_;
    const Factors factors(length_);
    const bool halves_go =
        has_narrower() &&
        (bytes_ / 2 > kNarrowest || std::all_of(factors.begin(), factors.end(), has_kernel));
    return {singles_stay ? most_single : 0,
            std::max(singles_stay ? 0 : most_single, halves_go ? half : 0), least};
  }

  int64_t length_, bytes_, lanes_;
  LineWay alone_;
  double line_, narrower_line_;  // what a line costs in these registers, and in the best ones
  double element_;               // what each element of a group costs
};

// What many lines cost, one after the other or, if that is sooner done, as many as there are lanes
// together.
inline double cost_of_lines(int64_t n, double count, int64_t lanes) {
  const double alone = count * (kCosts.line + way_alone(n, lanes).cost);
  const double groups = std::ceil(count / double(lanes));
  return std::min(alone, kCosts.group + groups * double(n) * (kCosts.gapless + cost_of_group(n)));
}

// ---- Real lines

// How a line without gaps is transformed alone.
enum class RealWay {
  kInRegisters,  // see short_lines.hpp
  kPairSums,     // see pair_sums.hpp
  kComplex       // through complex numbers: see halves.hpp
};

struct RealWays {
  RealWay alone;
  int64_t most_alone;  // so many go one after the other, and more together
};

// clang-format off
#define DOD_FOR_EACH_SHORT_REAL_LINE(M) \
  M(1) M(2) M(3) M(4) M(5) M(6) M(7) M(8) M(9) M(10) M(11) M(12) M(13) M(14) M(15) M(16) \
  M(18) M(20) M(22) M(24) M(26) M(28) M(30) M(32)
// clang-format on

// The longest one whose sums have their roots near the first-level cache.
constexpr int64_t longest_paired_real(int64_t real_bytes) { return real_bytes == 4 ? 127 : 109; }

// The results of an even line have room for its packed numbers. An odd one takes it on the stack.
constexpr int64_t kLongestOddAlone = 256;

// How many lines are sooner done one by one was measured: any number of the shortest ones and of
// those whose length is a prime without a kernel, some if only a factor has none, and else few.
inline RealWays ways_of_real_lines(int64_t n, int64_t real_bytes) {
  constexpr int64_t kAny = INT64_MAX, kSome = 12, kFew = 4;
#define IS_LENGTH(k) || n == k
  if (false DOD_FOR_EACH_SHORT_REAL_LINE(IS_LENGTH)) {
    return {RealWay::kInRegisters, n <= kLongestKernel ? kAny : kFew};
  }
#undef IS_LENGTH
  if (n % 2 && n <= longest_paired_real(real_bytes)) {
    // Longer lines are better off as complex ones if all of their factors have kernels.
    constexpr int64_t kShort = 45;
    const int64_t factor = *Factors(n).begin();
    if (!has_kernel(factor)) return {RealWay::kPairSums, factor == n ? kAny : kSome};
    if (n <= kShort) return {RealWay::kPairSums, kFew};
  }
  return {RealWay::kComplex, n % 2 == 0 || n <= kLongestOddAlone};
}

}  // namespace dod
