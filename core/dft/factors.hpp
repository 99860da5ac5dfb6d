// How lengths fall into factors, and what transforms of them cost. Costs count vector operations.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/dft/roots.hpp"

namespace dod {

// Primes up to this one are transformed by their sums, longer ones as a convolution.
constexpr int64_t kLongestSum = 200;

// The factors of a length in the order of their passes: those with kernels of their own first.
struct Factors {
  int64_t factor[64];
  int count = 0;

  explicit Factors(int64_t n) {
    int twos = 0;
    for (; n % 2 == 0; n /= 2) ++twos;
    for (; twos >= 5 || twos == 3; twos -= 3) add(8);
    for (; twos >= 2; twos -= 2) add(4);
    if (twos == 1) add(2);
    for (int64_t prime = 3; prime * prime <= n; prime += 2) {
      for (; n % prime == 0; n /= prime) add(prime);
    }
    if (n > 1) add(n);
  }
  const int64_t* begin() const { return factor; }
  const int64_t* end() const { return factor + count; }

 private:
  void add(int64_t f) { factor[count++] = f; }
};

// Of a transform along the lanes, for each element.
inline double cost_of_group(int64_t n);

// The length of a convolution that transforms n elements: the cheapest of those with few and small
// factors.
inline int64_t room_for_chirp(int64_t n) {
  int64_t best = 0;
  for (const int64_t odd : {1, 3, 5, 9, 15}) {
    int64_t room = odd;
    while (room < 2 * n - 1) room *= 2;
    if (!best || room * cost_of_group(room) < best * cost_of_group(best)) best = room;
  }
  return best;
}

inline double cost_of_group(int64_t n) {
  double cost = 0;
  for (const int64_t radix : Factors(n)) {
    constexpr double kMemory = 4, kTurns = 4;
    cost += kMemory + kTurns;
    if (radix % 2 == 0) {
      cost += radix;
    } else if (radix <= kLongestSum) {
      cost += double(radix) + 3;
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
inline Cut best_cut(int64_t n, int64_t lanes, int64_t workers = 1) {
  Cut best = {};
  const auto consider = [&](int64_t across, int64_t along) {
    const auto registers = [&](int64_t lines) {
      const int64_t count = (lines + lanes - 1) / lanes;
      return double((count + workers - 1) / workers * workers);
    };
    // A group should stay in the second-level cache.
    constexpr int64_t kLongGroup = 1 << 13;
    const double slow = std::max(across, along) > kLongGroup ? 3 : 1;
    const double cost = slow * (registers(across) * along * cost_of_group(along) +
                                registers(along) * across * cost_of_group(across) +
                                registers(across) * registers(along) * lanes * 16);
    if (!best.across || cost < best.cost) best = {across, along, cost};
  };
  for (int64_t divisor = 1; divisor * divisor <= n; ++divisor) {
    if (n % divisor) continue;
    consider(divisor, n / divisor);
    consider(n / divisor, divisor);
  }
  return best;
}

}  // namespace dod
