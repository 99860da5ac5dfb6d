// Runs of items, and the balanced split: n items over a team, the first n mod T threads taking one
// more.
#pragma once

#include <cstdint>

namespace dod {

struct Range {
  int64_t start, length;
  int64_t end() const { return start + length; }
};

// A run of consecutive logical elements of a vector of n.
struct Slice {
  int64_t start, length, n;

  operator Range() const { return {start, length}; }

  // A backward vector is walked from its far end.
  template <class T>
  T* of(T* v, int64_t inc) const {
    return v + inc * (inc >= 0 ? start : start + length - n);
  }
};

constexpr Range balanced_range(int64_t n, int64_t index, int64_t threads) {
  const int64_t q = n / threads, r = n % threads;
  return index < r ? Range{index * (q + 1), q + 1} : Range{index * q + r, q};
}

// The same in whole blocks; the last block may be short.
constexpr Range balanced_range(int64_t n, int64_t index, int64_t threads, int64_t block) {
  const Range blocks = balanced_range((n + block - 1) / block, index, threads);
  const int64_t start = blocks.start * block < n ? blocks.start * block : n;
  const int64_t end = blocks.end() * block < n ? blocks.end() * block : n;
  return {start, end - start};
}

}  // namespace dod
