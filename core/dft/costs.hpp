// What the steps of transforms cost: the numbers that another processor would want measured anew.
// All are tenths of a nanosecond, as bench/dft/ways.cpp prints them, from a processor with AVX-512.
// A register here holds a complex number for each of its lanes.
#pragma once

#include <cstdint>

namespace dod {

// The lengths with kernels of their own, which keep all elements in registers.
#define DOD_FOR_EACH_KERNEL(M) M(2) M(3) M(4) M(5) M(6) M(7) M(8) M(9) M(10) M(11) M(12) M(13) M(16)

// What they cost for each register, in the last pass and before it, where results are turned. The
// long ones run out of registers then.
struct Kernel {
  int64_t length;
  double last, turning;
};
constexpr Kernel kKernels[] = {{16, 12, 20}, {13, 32, 34}, {12, 11, 17}, {11, 26, 33}, {10, 10, 17},
                               {9, 11, 16},  {8, 9, 10},   {7, 9, 12},   {6, 7, 11},   {5, 7, 9},
                               {4, 5, 7},    {3, 6, 7},    {2, 5, 6}};
constexpr int64_t kLongestKernel = kKernels[0].length;
// The least that turning kernels cost for each bit of their length: that of 8 does.
constexpr double kLeastForBit = 3.3;

struct Costs {
  // Passes without a kernel, for each register: sums, which take longer for a longer factor, and
  // the products of a convolution.
  double sums = 28, sums_by_radix = 1.5, chirp = 20;

  // A line alone. It is cut into lines whose registers are brought in; between the halves they are
  // transposed, in so many steps for each, or go through memory. Short lines take a part of that.
  double bringing = 5, step = 10, through_memory = 35, short_part = 0.6;
  // By sums over pairs: to begin, for each register and pair, and to join two lines by each number.
  double pair_sums = 300, pair = 9.5, joining = 7;
  // As a convolution, for each number besides the transforms.
  double convolution = 18;

  // Calls: to begin a line or a group; to copy a line that has gaps, for each number, and where
  // other lines lie in between.
  double line = 50, group = 100, copy = 100, copying = 4.3, copying_between = 6;
  // To bring an element of a group into its lanes and back: of lines side by side, of others that
  // have no gaps, and for each lane of those that do. Groups that aren't full pay more.
  double side_by_side = 10, side_by_side_in_part = 20, gapless = 25, gapless_in_part = 30, lane = 5;
  // More for each element of a group that outgrows the first-level cache.
  double far = 10;

  // To part a real line's transform: for each register, and to begin.
  double parting = 30, real_line = 40;
};
constexpr Costs kCosts;

// What work on registers of that size costs, compared with the largest ones. Of the smallest there
// are few, and their products come without a sum.
constexpr double price_of_registers(int64_t bytes) {
  return bytes >= 64 ? 1 : bytes >= 32 ? 0.85 : 1.25;
}

}  // namespace dod
