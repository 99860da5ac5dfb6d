// Work in steps, of which each share waits only for those that it reads from.
#pragma once

#include <algorithm>
#include <atomic>
#include <vector>

#include "src/service/team.hpp"

namespace dod::sparse {

// As many shares as there are threads, with equally many steps. A part is one step of one share;
// the parts of a share follow each other.
class Steps {
 public:
  Steps() = default;
  // needed[part * shares + other] is how many steps of another share a part waits for.
  Steps(int shares, int64_t steps, const std::vector<int64_t>& needed)
      : shares_(shares), steps_(steps), wait_end_{0} {
    for (int own = 0; own < shares; ++own) {
      std::vector<int64_t> awaited(shares);
      for (int64_t part = own * steps; part < (own + 1) * steps; ++part) {
        for (int other = 0; other < shares; ++other) {
          const int64_t steps_of_other = needed[part * shares + other];
          if (other == own || steps_of_other <= awaited[other]) continue;
          awaited[other] = steps_of_other;
          waits_.push_back({other, steps_of_other});
        }
        wait_end_.push_back(int64_t(waits_.size()));
      }
    }
  }

  // Calls take(part, index of the thread) for each part, on any number of threads. From a share's
  // steps it may take a range; what these wait for before it counts as done. Where a thread has
  // lost its processor to another program, the others take its steps. Throws without memory, before
  // it begins.
  template <class Take>
  void run(int threads, const Range& steps, const Take& take) const {
    // Apart, as those who wait read only one of them; processors fetch two cache lines at a time.
    struct Progress {
      alignas(128) std::atomic<int64_t> begun;
      alignas(128) std::atomic<int64_t> done;
    };
    std::vector<Progress> progress(shares_);
    for (Progress& share : progress) share.begun = share.done = steps.start;
    threads = std::min(threads, shares_);
    run_team(threads, [&](Member me) {
      // Whether what a step waits for is there.
      const auto is_ready = [&](int share, int64_t step) {
        if (step == steps.end()) return false;
        const int64_t part = share * steps_ + step;
        return std::all_of(&waits_[wait_end_[part]], &waits_[wait_end_[part + 1]], [&](Wait wait) {
          return progress[wait.share].done.load(std::memory_order_acquire) >= wait.steps;
        });
      };
      // False when somebody has the next step of the share, or when it isn't ready.
      const auto take_steps_of = [&](int share) {
        auto& [begun, done] = progress[share];
        int64_t step = begun.load(std::memory_order_relaxed);
        if (done.load(std::memory_order_acquire) != step || !is_ready(share, step)) return false;
        if (!begun.compare_exchange_strong(step, step + 1)) return false;
        // It begins the next step before others can see that this one is done, and so needs no
        // exchange, which would wait until they have given back the elements that it writes.
        for (bool goes_on = true; goes_on; ++step) {
          take(share * steps_ + step, me.index);
          goes_on = is_ready(share, step + 1);
          if (goes_on) begun.store(step + 2, std::memory_order_relaxed);
          done.store(step + 1, std::memory_order_release);
        }
        return true;
      };
      // Takes what it can of its own share and of others at that distance from each other. Members
      // of a smaller team have several shares each.
      bool has_moved = false, is_left = true;
      const auto take_steps = [&](int distance) {
        is_left = false;
        for (int i = 0; i < shares_; i += distance) {
          const int share = (me.index + i) % shares_;
          while (take_steps_of(share)) has_moved = true;
          is_left = is_left || progress[share].done.load(std::memory_order_acquire) < steps.end();
        }
      };
      while (is_left) {
        has_moved = false;
        int turns = 0;
        spin_until([&] {
          take_steps(me.size);
          if (!is_left || ++turns > kPatience) take_steps(1);
          return has_moved || !is_left;
        });
      }
    });
  }

 private:
  struct Wait {
    int share;
    int64_t steps;  // that it must have finished
  };
  // Pauses until a thread takes steps of others: longer than any that is at work keeps it waiting.
  // With one other busy thread for each processor, a solve takes 14 ms instead of 190.
  static constexpr int kPatience = 1000;

  int shares_ = 0;
  int64_t steps_ = 0;
  std::vector<int64_t> wait_end_;  // from 0 on
  std::vector<Wait> waits_;
};

}  // namespace dod::sparse
