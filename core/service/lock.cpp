// Locks on 32-bit words and the yield of the spin waits.
#include <sched.h>

#include <atomic>

#include "core/service/spin.hpp"

void dod_serv_lock(int32_t* word) {
  std::atomic_ref<int32_t> lock(*word);
  dod::spin_until([&] {
    int32_t free = 0;
    return lock.load(std::memory_order_relaxed) == 0 &&
           lock.compare_exchange_weak(free, 1, std::memory_order_acquire);
  });
}

void dod_serv_unlock(int32_t* word) {
  std::atomic_ref<int32_t>(*word).store(0, std::memory_order_release);
}

void dod_serv_thread_yield() { sched_yield(); }
