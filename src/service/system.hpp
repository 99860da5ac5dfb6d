// Everything that the library asks Linux.
#pragma once

#include <cstdint>

namespace dod {

struct Topology {
  int32_t logical_processors, physical_cores, numa_nodes;
};

// What the process may run on; where Linux does not tell the cores, each processor counts as one.
Topology read_topology();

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
