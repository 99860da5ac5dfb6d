// Sweeps down a band, many at a time. A sweep reduces a column and then takes what that leaves
// outside the band along it, step by step; the next one may follow a few steps behind.
#pragma once

#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>

#include "core/service/buffer.hpp"
#include "core/service/spin.hpp"
#include "src/service/team.hpp"

namespace dod {

class Sweeps {
 public:
  // width is that of the band.
  Sweeps(int64_t count, int64_t width) : count_(count), patience_(kColumnsAtOnce / width) {
    done_ = allocate<Steps>(count);
    if (done_) std::uninitialized_value_construct_n(done_.get(), count);
  }

  // One thread needs no memory for them.
  int threads(int wanted) const { return done_ ? wanted : 1; }

  // Every thread of a team calls this. steps(sweep) is how many a sweep has, step(sweep, k) does
  // one. Threads draw the sweeps in order, and each waits only for the one before it; so at least
  // one can always go on.
  template <class Count, class Step>
  void run(Member me, const Count& steps, const Step& step) {
    for (int64_t sweep; (sweep = me.next_part()) < count_;) {
      const int64_t last = steps(sweep);
      const bool follows = sweep > 0 && done_;
      for (int64_t k = 0, open = follows ? 0 : last; k < last; ++k) {
        if (k == open) open = wait_for(sweep - 1, k);
        step(sweep, k);
        if (done_) done_[sweep].count.store(k + 1, std::memory_order_release);
      }
      if (done_) done_[sweep].count.store(kAll, std::memory_order_release);
    }
  }

 private:
  // The step after the next one still touches a corner of what a step does.
  static constexpr int64_t kDistance = 3;
  // In a narrow band a step takes less time than a look at what another thread has just written.
  static constexpr int64_t kColumnsAtOnce = 64;
  static constexpr int64_t kAll = std::numeric_limits<int64_t>::max();

  struct alignas(64) Steps {
    std::atomic<int64_t> count;
  };

  // Waits until step k may follow a sweep; returns the first step that may not yet.
  int64_t wait_for(int64_t sweep, int64_t k) const {
    int64_t done;
    spin_until([&] {
      done = done_[sweep].count.load(std::memory_order_acquire);
      return done == kAll || done >= k + kDistance + patience_;
    });
    return done - kDistance + 1;
  }

  int64_t count_, patience_;
  Buffer<Steps> done_;
};

}  // namespace dod
