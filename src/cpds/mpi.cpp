#include "src/cpds/mpi.hpp"

#include <dod/core/serv.h>

#include "src/service/system.hpp"

namespace dod::cpds {
namespace {

// The library must find its own MPI before a different one that the program may have. It stays
// open, because MPI may call it when the program ends.
const dod_mpi* open() {
  char named[4096];
  const bool other = dod_serv_getenv("DOD_MPI_LIBRARY", named, sizeof named) > 0;
  void* const library = open_apart(other ? named : "libdod_mpi.so.2");
  if (!library) return nullptr;
  const auto functions =
      reinterpret_cast<decltype(&dod_mpi_functions)>(module_function(library, "dod_mpi_functions"));
  return functions ? functions() : nullptr;
}

}  // namespace

bool connect(int32_t handle, Communicator& all) {
  all = {};
  if (handle == -1) return true;
  static const dod_mpi* const mpi = open();
  if (!mpi || !mpi->running()) return false;
  const int32_t copy = mpi->copy(handle);
  if (copy == -1) return false;
  all = {*mpi, copy, false};
  return true;
}

}  // namespace dod::cpds
