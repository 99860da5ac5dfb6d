// The library's one way of waiting for another thread, and its locks.
#pragma once

#include <dod/core/serv.h>

namespace dod {

// Waits until ready() holds: short waits stay on the processor, longer ones give it up, so that a
// team larger than the machine still moves on.
template <class Ready>
void spin_until(Ready ready) {
  constexpr int kPauses = 5000;
  for (int turn = 0; !ready(); ++turn) {
    if (turn < kPauses) {
      __builtin_ia32_pause();
    } else {
      dod_serv_thread_yield();
    }
  }
}

// Holds one of the library's lock words for a scope.
class LockGuard {
 public:
  explicit LockGuard(int32_t& word) : word_(word) { dod_serv_lock(&word_); }
  ~LockGuard() { dod_serv_unlock(&word_); }
  LockGuard(const LockGuard&) = delete;
  LockGuard& operator=(const LockGuard&) = delete;

 private:
  int32_t& word_;
};

}  // namespace dod
