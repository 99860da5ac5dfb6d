#include "src/service/system.hpp"

#include <dlfcn.h>
#include <dod/core/serv.h>
#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <set>
#include <string>
#include <vector>

namespace dod {
namespace {

// The processors that this process may use; empty when Linux does not say.
std::vector<int> allowed_processors() {
  std::vector<int> processors;
  // The mask must be at least as long as the kernel's own, so it grows until it is.
  for (int room = 1024; room <= (1 << 20) && processors.empty(); room *= 2) {
    cpu_set_t* mask = CPU_ALLOC(room);
    if (!mask) break;
    const size_t bytes = CPU_ALLOC_SIZE(room);
    CPU_ZERO_S(bytes, mask);
    if (sched_getaffinity(0, bytes, mask) == 0) {
      for (int i = 0; i < room; ++i) {
        if (CPU_ISSET_S(i, bytes, mask)) processors.push_back(i);
      }
    }
    CPU_FREE(mask);
  }
  return processors;
}

// A processor's siblings, as the text of its topology file; the same for all processors of one
// core.
std::string siblings_of(int processor) {
  const std::string path =
      "/sys/devices/system/cpu/cpu" + std::to_string(processor) + "/topology/thread_siblings_list";
  char text[256] = "";
  if (FILE* file = std::fopen(path.c_str(), "r")) {
    if (!std::fgets(text, sizeof text, file)) text[0] = '\0';
    std::fclose(file);
  }
  return text;
}

int node_of(int processor) {
  for (int node = 0; node < 256; ++node) {
    const std::string path =
        "/sys/devices/system/cpu/cpu" + std::to_string(processor) + "/node" + std::to_string(node);
    if (access(path.c_str(), F_OK) == 0) return node;
  }
  return 0;
}

}  // namespace

Topology read_topology() {
  const std::vector<int> processors = allowed_processors();
  if (processors.empty()) {
    const int32_t count = std::max<long>(1, sysconf(_SC_NPROCESSORS_ONLN));
    return {count, count, 1};
  }
  std::set<std::string> cores;
  std::set<int> nodes;
  int32_t unknown = 0;
  for (int processor : processors) {
    const std::string siblings = siblings_of(processor);
    if (siblings.empty()) {
      ++unknown;
    } else {
      cores.insert(siblings);
    }
    nodes.insert(node_of(processor));
  }
  return {static_cast<int32_t>(processors.size()), static_cast<int32_t>(cores.size()) + unknown,
          static_cast<int32_t>(nodes.size())};
}

int current_processor() { return sched_getcpu(); }

void leave_leader(int leader_processor, int index) {
  static thread_local bool has_left = false;
  if (has_left) return;
  has_left = true;
  cpu_set_t allowed;
  if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return;
  const int count = CPU_COUNT(&allowed);
  if (count < 2) return;  // someone has bound it
  int processor = std::max(leader_processor, 0);
  for (int steps = index % count; steps > 0;) {
    processor = (processor + 1) % CPU_SETSIZE;
    steps -= CPU_ISSET(processor, &allowed) != 0;
  }
  cpu_set_t one;
  CPU_ZERO(&one);
  CPU_SET(processor, &one);
  if (sched_setaffinity(0, sizeof one, &one) == 0) sched_setaffinity(0, sizeof allowed, &allowed);
}

bool in_gnu_region() {
  // The handle stays open, so that the runtime does.
  static const auto in_parallel = [] {
    void* const runtime = dlopen("libgomp.so.1", RTLD_LAZY | RTLD_NOLOAD);
    void* const function = runtime ? dlsym(runtime, "omp_in_parallel") : nullptr;
    return reinterpret_cast<int (*)()>(function);
  }();
  return in_parallel && in_parallel();
}

bool ThreadSlot::create() { return pthread_key_create(&key_, nullptr) == 0; }
void ThreadSlot::release() { pthread_key_delete(key_); }

int32_t ThreadSlot::get() const {
  return static_cast<int32_t>(reinterpret_cast<intptr_t>(pthread_getspecific(key_)));
}

void ThreadSlot::set(int32_t value) const {
  pthread_setspecific(key_, reinterpret_cast<void*>(static_cast<intptr_t>(value)));
}

void* module_function(void* module, const char* name) { return dlsym(module, name); }

}  // namespace dod
