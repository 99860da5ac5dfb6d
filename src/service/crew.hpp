// Short parallel steps inside one parallel region: the leader runs a sequential algorithm and calls
// the others for its long loops. A helper that the system has put to sleep is not waited for: the
// leader takes its part.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "core/service/buffer.hpp"
#include "core/service/spin.hpp"
#include "src/service/team.hpp"

namespace dod {

class Crew {
 public:
  // Takes a team, runs lead(crew) on its first thread and serves it with the others. False, with
  // nothing done, when memory is short.
  template <class Lead>
  static bool run(int threads, Lead lead) {
    const Buffer<Seat> seats = allocate<Seat>(threads);
    if (!seats) return false;
    std::uninitialized_value_construct_n(seats.get(), threads);
    Crew crew(seats.get());
    run_team(threads, [&](Member me) {
      if (me.index > 0) return crew.help(me.index);
      crew.size_ = me.size;
      lead(crew);
      crew.call_.store(kDismissed, std::memory_order_release);
    });
    return true;
  }

  int size() const { return size_; }

  // Runs work(worker) once for each of size() workers and returns when all of it is done.
  template <class Work>
  void each(const Work& work) {
    if (size_ == 1) return work(Worker{0, 1});
    run_ = [](const void* context, Worker worker) { (*static_cast<const Work*>(context))(worker); };
    context_ = &work;
    const uint32_t call = call_.load(std::memory_order_relaxed) + 1;
    call_.store(call, std::memory_order_release);
    // The leader's own part comes first: meanwhile a helper that is awake begins with its part, of
    // which it still has the last call's data in its cache.
    for (int index = 0; index < size_; ++index) take(index, call);
    for (int index = 0; index < size_; ++index) {
      spin_until([&] { return seats_[index].finished.load(std::memory_order_acquire) == call; });
    }
  }

 private:
  static constexpr uint32_t kDismissed = ~0u;

  struct alignas(64) Seat {
    std::atomic<uint32_t> taken, finished;  // the last call whose part was begun, and done
  };

  explicit Crew(Seat* seats) : seats_(seats) {}

  void help(int index) {
    for (uint32_t last = 0, call;; last = call) {
      spin_until([&] { return (call = call_.load(std::memory_order_acquire)) != last; });
      if (call == kDismissed) return;
      take(index, call);
    }
  }

  // A part that is taken holds the leader back, so that the call's work stays as it is meanwhile.
  void take(int index, uint32_t call) {
    Seat& seat = seats_[index];
    uint32_t before = call - 1;
    if (seat.taken.load(std::memory_order_relaxed) != before ||
        !seat.taken.compare_exchange_strong(before, call, std::memory_order_acq_rel)) {
      return;
    }
    run_(context_, Worker{index, size_});
    seat.finished.store(call, std::memory_order_release);
  }

  Seat* seats_;
  int size_ = 1;
  void (*run_)(const void*, Worker) = nullptr;
  const void* context_ = nullptr;
  alignas(64) std::atomic<uint32_t> call_{0};
};

// A crew of one, which needs no memory.
struct OneWorker {
  int size() const { return 1; }

  template <class Work>
  void each(const Work& work) const {
    work(Worker{0, 1});
  }
};

}  // namespace dod
