#include "src/cpds/mpi.hpp"

#include <dod/core/serv.h>

#include <cstdio>

#include "src/service/system.hpp"

namespace dod::cpds {
namespace {

// Linkers put copies of MPI's own objects into programs, and MPI works with those; so the library
// must see what the program sees. It stays open, because MPI may call it when the program ends.
const dod_mpi* open() {
  char named[4096];
  const bool other = dod_serv_getenv("DOD_MPI_LIBRARY", named, sizeof named) > 0;
  const char* const name = other ? named : "libdod_mpi.so.2";
  void* const library = open_library(name);
  if (!library) return nullptr;
  // The functions of a different MPI would not know what the library gives them.
  void* const programs = module_function(nullptr, "PMPI_Init");
  const bool same = !programs || programs == module_function(library, "PMPI_Init");
  const auto functions =
      reinterpret_cast<decltype(&dod_mpi_functions)>(module_function(library, "dod_mpi_functions"));
  if (same && functions) return functions();
  std::fprintf(stderr, "DOD ERROR: %s is not for the MPI of this program.\n", name);
  return nullptr;
}

}  // namespace

bool connect(int32_t handle, Communicator& all) {
  all = {};
  if (handle == -1) return true;
  static const dod_mpi* const mpi = open();
  if (!mpi || !mpi->running()) return false;
  const int64_t copy = mpi->copy(handle);
  if (copy == -1) return false;
  all = {*mpi, copy, false};
  return true;
}

}  // namespace dod::cpds
