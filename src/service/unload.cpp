#include "src/service/unload.hpp"

#include <dod/core/serv.h>

#include <cstdlib>

#include "core/service/spin.hpp"

namespace dod {
namespace {

struct UnloadRegistry {
  static constexpr int kRoom = 8;
  struct Entry {
    UnloadCallback callback;
    void* argument;
  };
  int32_t lock = 0;
  int count = 0;
  Entry entries[kRoom] = {};
};

constinit UnloadRegistry unload_registry;

// A process that exits runs its exit handlers first and the libraries' destructors after them;
// dlclose runs a library's destructors first. So a handler of ours that has run tells that the
// process exits.
constinit bool process_exits = false;

__attribute__((destructor)) void run_unload_callbacks() {
  if (process_exits) return;
  LockGuard guard(unload_registry.lock);
  while (unload_registry.count > 0) {
    const UnloadRegistry::Entry& last = unload_registry.entries[--unload_registry.count];
    last.callback(last.argument);
  }
}

}  // namespace

void register_unload_callback(UnloadCallback callback, void* argument) {
  LockGuard guard(unload_registry.lock);
  if (unload_registry.count == 0) std::atexit([] { process_exits = true; });
  if (unload_registry.count == UnloadRegistry::kRoom) dod_serv_exit(3);
  unload_registry.entries[unload_registry.count++] = {callback, argument};
}

}  // namespace dod
