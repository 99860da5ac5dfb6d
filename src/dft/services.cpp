// The threads that a descriptor's node offers to callbacks.
#include <dod/core/serv.h>
#include <dod/dft.h>

#include <atomic>

#include "core/service/buffer.hpp"
#include "core/service/spin.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// What the threads of a team, or a group of them, share.
struct alignas(64) SharedArea {
  char bytes[128];
};

// The calling thread's place in the team that runs its task, for the barrier.
thread_local const Member* place = nullptr;

int32_t max_threads() { return dod_serv_domain_get_max_threads(DOD_DOMAIN_FFT); }

int team_size(bool capped, int64_t n) {
  const int32_t most = max_threads();
  return most > n && (capped || dod_serv_get_dynamic()) ? int(n) : most;
}

// Runs task(member) on a team and returns the status of one that failed, or 0.
template <class Task>
int64_t run(int threads, Task task) {
  std::atomic<int64_t> failure = 0;
  run_team(threads, [&](Member me) {
    const Member* outer = place;
    place = &me;
    const int64_t status = task(me);
    if (status) failure.store(status, std::memory_order_relaxed);
    place = outer;
  });
  return failure;
}

template <bool kCapped>
int64_t parallel_for(int64_t n, dod_dft_task task, void* argument) {
  if (n <= 1) return task(0, 1, argument);
  return run(team_size(kCapped, n), [=](Member me) { return task(me.index, me.size, argument); });
}

template <bool kCapped>
int64_t parallel_for_shared(int64_t n, dod_dft_shared_task task, void* argument) {
  if (n <= 1) return task(nullptr, 0, 1, argument);
  SharedArea shared = {};
  return run(team_size(kCapped, n),
             [&](Member me) { return task(&shared, me.index, me.size, argument); });
}

int64_t parallel_for_flagged(int32_t capped, int64_t n, dod_dft_task task, void* argument) {
  return capped ? parallel_for<true>(n, task, argument) : parallel_for<false>(n, task, argument);
}

// On a many-core processor threads are dealt out to the cores in turn; this numbers those of one
// core next to each other, so that they share a group.
int64_t place_by_core(Member me) {
  constexpr int32_t kManyCoreProcessor = 6;
  const int64_t cores = int64_t(dod_serv_get_ncorespercpu()) * dod_serv_get_ncpus();
  if (dod_serv_cpu_detect() != kManyCoreProcessor || me.size % cores) return me.index;
  return me.index % cores * (me.size / cores) + me.index / cores;
}

int64_t parallel_for_grouped(int32_t capped, int64_t n, int64_t groups, dod_dft_group_task task,
                             void* argument) {
  if (n <= 1) return task(nullptr, 1, 0, 1, 0, argument);
  const int threads = team_size(capped, n);
  const int64_t areas = threads >= groups ? groups : 1;
  const Buffer<SharedArea> shared(
      static_cast<SharedArea*>(dod_serv_calloc(areas, sizeof(SharedArea), 0)));
  if (!shared) return DOD_DFT_NO_MEMORY;
  return run(threads, [&](Member me) {
    const int64_t members = me.size / groups;
    if (members < 2) return task(&shared[0], me.size, me.index, 1, 0, argument);
    const int64_t index = capped ? place_by_core(me) : me.index;
    return task(shared.get() + index / members, groups, index / members, members, index % members,
                argument);
  });
}

void barrier(int64_t x) {
  if (x >= 0 && place) place->meet();
}

int64_t always_zero() { return 0; }

}  // namespace
}  // namespace dod

void dod_dft_bless_node_thr(dod_dft_node* node) {
  static constinit int32_t lock = 0;
  const dod::LockGuard guard(lock);
  dod_dft_services& services = *node->services;
  if (services.get_dynamic) return;
  services = {.get_dynamic = dod_serv_get_dynamic,
              .set_dynamic = dod_serv_set_dynamic,
              .get_max_threads = dod::max_threads,
              .get_ncorespercpu = dod_serv_get_ncorespercpu,
              .get_ncpus = dod_serv_get_ncpus,
              .cache_size = services.cache_size,
              .parallel_for = dod::parallel_for<false>,
              .parallel_for_capped = dod::parallel_for<true>,
              .parallel_for_shared = dod::parallel_for_shared<false>,
              .parallel_for_shared_capped = dod::parallel_for_shared<true>,
              .parallel_for_grouped = dod::parallel_for_grouped,
              .barrier = dod::barrier,
              .always_zero = dod::always_zero,
              .parallel_for_flagged = dod::parallel_for_flagged};
}
