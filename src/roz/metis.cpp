#include "src/roz/metis.hpp"

#include <dlfcn.h>
#include <dod/core/serv.h>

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

}  // namespace

const Metis& Metis::get() {
  static const Metis metis = open();
  return metis;
}

}  // namespace dod::roz
