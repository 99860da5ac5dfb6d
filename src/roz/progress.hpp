// How far a factorization has come.
#pragma once

#include <dod/core/serv.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>

namespace dod::roz {

// Tells the progress callback how far all threads have come and, if asked, the user. One thread
// reports.
class Progress {
 public:
  Progress(int64_t total, bool prints, const char* stage)
      : total_(std::max<int64_t>(total, 1)), prints_(prints), stage_(stage) {
    if (prints_) print();
  }

  void advance(int64_t work) { done_.fetch_add(work, std::memory_order_relaxed); }

  // False when the callback asks to stop.
  bool report() {
    const int64_t thread = 0, percent = done_.load(std::memory_order_relaxed) * 100 / total_;
    const bool goes_on =
        dod_serv_progress(&thread, &percent, stage_, int32_t(std::strlen(stage_) + 1)) == 0;
    if (percent > percent_) {
      percent_ = percent;
      if (prints_) print();
    }
    return goes_on;
  }

  // The end, which is the last report if all is done.
  bool finish(bool complete) {
    if (complete) done_ = total_;
    const bool goes_on = !complete || report();
    if (prints_) std::puts("");
    return goes_on;
  }

 private:
  void print() const {
    std::printf("\rFactorized: %3d %%", int(percent_));
    std::fflush(stdout);
  }

  const int64_t total_;
  const bool prints_;
  const char* const stage_;
  int64_t percent_ = 0;
  std::atomic<int64_t> done_{0};
};

}  // namespace dod::roz
