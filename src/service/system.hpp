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

// The part of the calling thread's time that other work had since the last call, from a third on.
// Less counts as nothing, and who has slept meanwhile can't tell.
double time_lost();

// To be called before the calling thread asks our OpenMP runtime for anything. The runtime counts
// the processors of the first thread that it meets, and takes every thread's own mask away: this
// shows it the process's processors, and gives the thread its mask back.
void introduce_to_openmp();

// The threads that the program's OpenMP runtime would take: GNU's where gcc built the program.
int program_max_threads();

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

// Opens a library, or returns null and prints why it can't. Names that the program has, too, mean
// the program's; with open_apart, they mean what the library and its own libraries define.
void* open_library(const char* name);
void* open_apart(const char* name);

// A function that a loaded module exports, or null. Without a module, it is the program's.
void* module_function(void* module, const char* name);

}  // namespace dod
