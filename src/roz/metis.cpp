#include "src/roz/metis.hpp"

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>

#include "core/service/spin.hpp"
#include "src/service/system.hpp"
#include "src/service/unload.hpp"

namespace dod::roz {
namespace {

Metis open() {
  // What the library defines is for METIS alone, and METIS must find it before anything else.
  void* const library = open_apart("libdod_metis.so.2");
  if (!library) return {};
  register_unload_callback([](void* library) { dlclose(library); }, library);
#define FIND(name) reinterpret_cast<decltype(&name)>(module_function(library, #name))
  const dod_metis_memory memory{dod_serv_allocate, dod_serv_realloc, dod_serv_deallocate};
  const bool own = FIND(dod_metis_start)(&memory);
  return {FIND(dod_metis_order), FIND(dod_metis_separate), FIND(dod_metis_refine), !own};
}

constinit Metis metis;
constinit std::atomic<bool> opened{false};

// A process is forked before METIS is opened or after that: the child could never go on with what a
// thread of its parent has begun.
constinit int32_t opening = 0;
__attribute__((constructor)) void watch_forks() {
  const auto go_on = [] { dod_serv_unlock(&opening); };
  pthread_atfork([] { dod_serv_lock(&opening); }, go_on, go_on);
}

}  // namespace

const Metis& Metis::get() {
  if (!opened.load(std::memory_order_acquire)) {
    const LockGuard guard(opening);
    if (!opened) metis = open();
    opened.store(true, std::memory_order_release);
  }
  return metis;
}

}  // namespace dod::roz
