// The process-wide thread settings, filled once from the environment and the machine.
#pragma once

#include <atomic>
#include <cstdint>

namespace dod {

// Every word can be stored by a setter while others read it; -1 means unset.
struct ThreadSettings {
  using Word = std::atomic<int32_t>;
  Word count[5] = {-1, -1, -1, -1, -1};  // requested threads by domain code
  Word not_read = 1;
  Word physical_cores = -1;
  Word mpi_per_node = -1;
  Word openmp_request = -1;
  Word mpi_thread_level = -1;
  Word stripes = -1;
  Word dynamic = -1;
  Word logical_processors = 1;
  Word numa_nodes = -1;
  Word cores_per_node = -1;
  Word hyper_threading = -1;
};

extern ThreadSettings thread_settings;

// The settings with every field filled; the first call reads the environment and probes the
// machine.
const ThreadSettings& read_settings();

// The threads for a routine of this domain whose threads never call MPI: the processes that MPI has
// started on a node then share its cores, whatever level of threads it supports.
int32_t threads_beside_mpi(int32_t domain);

}  // namespace dod
