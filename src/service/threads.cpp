// How many threads a routine may use, and the setters that decide it.
#include <dod/serv.h>
#include <omp.h>

#include <algorithm>

#include "core/service/spin.hpp"
#include "src/service/gnu_openmp.hpp"
#include "src/service/launcher.hpp"
#include "src/service/settings.hpp"
#include "src/service/system.hpp"
#include "src/service/unload.hpp"

namespace dod {
namespace {

// The calling thread's own request, which wins over every setting; 0 or less means none.
struct LocalCount {
  ThreadSlot slot;
  std::atomic<bool> created{false};
  int32_t lock = 0;

  // False while Linux has no slot left; then no thread has a request of its own.
  bool ensure() {
    if (created.load(std::memory_order_acquire)) return true;
    LockGuard guard(lock);
    if (!created && slot.create()) {
      created.store(true, std::memory_order_release);
      register_unload_callback(release, this);
    }
    return created;
  }

  static void release(void* self) {
    auto* local = static_cast<LocalCount*>(self);
    if (local->created.exchange(false)) local->slot.release();
  }
};

constinit LocalCount tls_num_threads_slot;

int32_t local_count() {
  return tls_num_threads_slot.ensure() ? tls_num_threads_slot.slot.get() : 0;
}

bool in_parallel_region() {
  introduce_to_openmp();
  return omp_in_parallel() || gnu_thread_number();
}

// What the processes of a node share: more than this one's cores if MPI has bound it to some.
int32_t cores_of_node(const ThreadSettings& s) {
  static const int64_t launcher = launcher_processors();
  return std::max<int32_t>(s.physical_cores, launcher * s.physical_cores / s.logical_processors);
}

// MPI must allow threads that may call it.
int32_t max_threads(int32_t domain, bool may_call_mpi = true) {
  introduce_to_openmp();
  if (const int32_t own = local_count(); own > 0) return own;
  const ThreadSettings& s = read_settings();

  int32_t requested = domain >= 0 && domain <= 4 ? s.count[domain].load() : 0;
  if (requested <= 0) requested = s.count[DOD_DOMAIN_ALL];
  int32_t threads = requested > 0 ? requested : program_max_threads();
  if (s.dynamic != 1) return threads;

  threads = std::min<int32_t>(threads, s.physical_cores);
  // Nobody asked for a count: the processes of one node share its cores.
  const int32_t processes = s.mpi_per_node;
  if (processes != -1 && requested <= 0 && s.openmp_request < 1) {
    if (may_call_mpi && s.mpi_thread_level < 1) return 1;
    threads = std::max(1, std::min(threads, cores_of_node(s) / processes));
  }
  return threads > 1 && in_parallel_region() ? 1 : threads;
}

int32_t set_local(int32_t count) {
  const int32_t previous = local_count();
  if (tls_num_threads_slot.ensure()) tls_num_threads_slot.slot.set(count);
  return previous;
}

int32_t set_domain(int32_t count, int32_t domain) {
  if (count < 0 || domain < 0 || domain > 4) return 0;
  thread_settings.count[domain] = count;
  return 1;
}

}  // namespace

int32_t threads_beside_mpi(int32_t domain) { return max_threads(domain, false); }

}  // namespace dod

using dod::read_settings;
using dod::thread_settings;

#define EXPORT(prefix)                                                                        \
  int32_t prefix##domain_get_max_threads(int32_t domain) { return dod::max_threads(domain); } \
  int32_t prefix##get_max_threads() { return dod::max_threads(-1); }                          \
  void prefix##set_num_threads(int32_t count) {                                               \
    if (count > 0) thread_settings.count[DOD_DOMAIN_ALL] = count;                             \
  }                                                                                           \
  int32_t prefix##domain_set_num_threads(int32_t count, int32_t domain) {                     \
    return dod::set_domain(count, domain);                                                    \
  }                                                                                           \
  int32_t prefix##set_num_threads_local(int32_t count) { return dod::set_local(count); }      \
  int32_t prefix##get_dynamic() { return read_settings().dynamic; }                           \
  void prefix##set_dynamic(int32_t flag) { thread_settings.dynamic = flag != 0; }
EXPORT(dod_serv_)
EXPORT(dod_serv_dod_)

int32_t dod_serv_get_num_stripes() { return read_settings().stripes; }

void dod_serv_set_num_stripes(int32_t count) {
  if (count >= 0) thread_settings.stripes = count;
}

int32_t dod_serv_get_ncpus() { return read_settings().numa_nodes; }
int32_t dod_serv_get_ncorespercpu() { return read_settings().cores_per_node; }
int32_t dod_serv_get_ht() { return read_settings().hyper_threading; }
int32_t dod_serv_get_nlogicalcores() { return read_settings().logical_processors; }
int32_t dod_serv_omp_in_parallel() { return dod::in_parallel_region(); }
int32_t dod_serv_get_thread_layer() { return 0; }
