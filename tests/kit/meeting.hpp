// Shows that threads share some work, also on a busy machine, where one could have done all of it
// before the others wake.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

namespace test {

// A test program defines a kernel of the work itself, which calls attend() and forwards.
class Meeting {
 public:
  // Whether at least two threads attend while work() runs. The first of them waits for a second.
  template <class Work>
  bool takes_place(const Work& work) {
    open();
    work();
    std::lock_guard guard(lock_);
    return std::exchange(state_, kOver) == kMet;
  }

  void attend() {
    constexpr std::chrono::seconds kPatience(20);
    std::unique_lock guard(lock_);
    if (state_ != kOpen) return;
    const auto self = std::this_thread::get_id();
    if (first_ == std::thread::id()) {
      first_ = self;
      if (!came_.wait_for(guard, kPatience, [this] { return state_ == kMet; })) state_ = kOver;
    } else if (first_ != self) {
      state_ = kMet;
      came_.notify_all();
    }
  }

 private:
  void open() {
    std::lock_guard guard(lock_);
    first_ = {};
    state_ = kOpen;
  }

  enum { kOver, kOpen, kMet } state_ = kOver;
  std::thread::id first_;
  std::mutex lock_;
  std::condition_variable came_;
};

}  // namespace test
