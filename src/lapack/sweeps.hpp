// Sweeps down a band, many at a time. A sweep reduces a column and then takes what that leaves
// outside the band along it, step by step; the next one may follow a few steps behind.
#pragma once

#include <algorithm>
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
  explicit Sweeps(int64_t count) : count_(count) {}

  // The threads for sweeps of so many multiplications each: all have a part of every sweep, which
  // has to be worth a meeting. That takes a third of the time in which a team wakes up.
  static int threads_for_each(double multiplications) {
    return choose_for_long([=] { return threads_for({.multiplications = 3 * multiplications}); });
  }

  // steps(sweep) is how many a sweep has, step(sweep, k, work) does one, for which it gets `room`
  // elements. One thread takes those at work, several have memory of their own.
  template <class T, class Count, class Step>
  void run(int threads, int64_t room, T* work, const Count& steps, const Step& step) {
    if (count_ <= 0) return;
    threads = int(std::clamp<int64_t>(steps(0) / kLeastSteps, 1, threads));
    const int64_t apart = room + 128 / sizeof(T);  // no two threads write to one line of the cache
    const Buffer<T> own = threads > 1 ? allocate<T>(threads * apart) : nullptr;
    if (own) done_ = allocate<Steps>(count_);
    if (!done_) threads = 1;
    if (done_) std::uninitialized_value_construct_n(done_.get(), count_);
    run_team(threads, [&](Member me) {
      run(me, steps,
          [&, mine = threads > 1 ? own.get() + me.index * apart : work](int64_t sweep, int64_t k) {
            step(sweep, k, mine);
          });
    });
  }

 private:
  // The step after the next one still touches a corner of what a step does.
  static constexpr int64_t kDistance = 3;
  // With fewer steps a thread spends much of its time waiting for its neighbours, which are a sweep
  // ahead and a sweep behind.
  static constexpr int64_t kLeastSteps = 4 * kDistance;
  static constexpr int64_t kAll = std::numeric_limits<int64_t>::max();

  struct alignas(64) Steps {
    std::atomic<int64_t> count;
  };

  // Each thread keeps to its own part of the band, which its cache holds, and hands the sweeps on
  // to the next thread.
  template <class Count, class Step>
  void run(Member me, const Count& steps, const Step& step) const {
    int64_t open = 0;  // steps that the sweep before is known to have done
    for (int64_t sweep = 0; sweep < count_; ++sweep) {
      const int64_t last = steps(sweep);
      const int64_t parts = std::clamp<int64_t>(last / kLeastSteps, 1, me.size);
      if (me.index >= parts) return;  // later sweeps are shorter
      const Range own = balanced_range(last, me.index, parts);
      if (own.start > 0) wait_for(sweep, own.start);
      for (int64_t k = own.start; k < own.end(); ++k) {
        if (sweep > 0 && k + kDistance > open) open = wait_for(sweep - 1, k + kDistance);
        step(sweep, k);
        // Others look at these only.
        if (me.size > 1 && (k < own.start + kDistance || k + 1 == own.end())) {
          done_[sweep].count.store(k + 1 < last ? k + 1 : kAll, std::memory_order_release);
        }
      }
      open = own.end() < last ? own.end() : kAll;
    }
  }

  int64_t wait_for(int64_t sweep, int64_t steps) const {
    int64_t done;
    spin_until(
        [&] { return (done = done_[sweep].count.load(std::memory_order_acquire)) >= steps; });
    return done;
  }

  int64_t count_;
  Buffer<Steps> done_;
};

}  // namespace dod
