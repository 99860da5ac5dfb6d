// Everything that the library asks Linux.
#pragma once

#include <cstdint>

namespace dod {

struct Topology {
  int32_t logical_processors, physical_cores, numa_nodes;
};

// What the process may run on; where Linux does not tell the cores, each processor counts as one.
Topology read_topology();

int current_processor();

// Once in a thread's life, moves it to the index-th processor after its leader's; it may leave that
// again. Linux starts a thread beside its parent and can take many milliseconds to part them,
// during which a region of a few microseconds takes several times as long.
void leave_leader(int leader_processor, int index);

// Whether the calling thread is in a parallel region of GNU's OpenMP runtime, which programs built with
// gcc bring along: our own runtime knows nothing of its regions.
bool in_gnu_region();

// A word for each thread, 0 in a thread that never stored one.
class ThreadSlot {
 public:
  bool create();
  void release();
  int32_t get() const;
  void set(int32_t value) const;

 private:
  uint32_t key_ = 0;
};

// A function that a loaded module exports, or null.
void* module_function(void* module, const char* name);

}  // namespace dod
