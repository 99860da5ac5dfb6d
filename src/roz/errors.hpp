// What dod_roz_zazive and the steps return.
#pragma once

#include <atomic>
#include <cstdint>

namespace dod::roz {

// A caller may rely on the names with a comment.
enum Error : int32_t {
  kDone = 0,
  kBadInput = -1,
  kNoMemory = -2,     // memory is short
  kNotSolved = -3,    // the matrix is singular, or too near to that
  kNotDefinite = -4,  // the matrix is not positive definite
  kNotOrdered = -5,   // no order was found for the rows: the matrix is too large for that
  kNotStored = -11,   // the factor's file could not be written or read
  kStopped = -13      // the progress callback asked to stop
};

// The first error of a team; later ones leave it as it is.
class FirstError {
 public:
  void set(int64_t error) {
    int64_t none = kDone;
    if (error != kDone) error_.compare_exchange_strong(none, error);
  }
  int64_t get() const { return error_.load(std::memory_order_relaxed); }

 private:
  std::atomic<int64_t> error_{kDone};
};

}  // namespace dod::roz
