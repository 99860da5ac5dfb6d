// What a routine returns when several threads can fail.
#pragma once

#include <atomic>
#include <cstdint>
#include <limits>

namespace dod {

// Of several failures the first in the matrix counts: its info is the smallest.
class FirstFailure {
 public:
  void note(int64_t info) {
    int64_t first = first_.load();
    while (info && info < first && !first_.compare_exchange_weak(first, info)) {
    }
  }
  int64_t info() const { return first_ == kNone ? 0 : first_.load(); }

 private:
  static constexpr int64_t kNone = std::numeric_limits<int64_t>::max();
  std::atomic<int64_t> first_{kNone};
};

}  // namespace dod
