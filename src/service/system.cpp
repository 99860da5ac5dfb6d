#include "src/service/system.hpp"

#include <dlfcn.h>
#include <dod/core/serv.h>
#include <gnu/lib-names.h>
#include <omp.h>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "src/service/gnu_openmp.hpp"
#include "src/service/launcher.hpp"
#include "src/service/unload.hpp"

namespace dod {
namespace {

// The processors that a thread may use.
class ProcessorMask {
 public:
  // Those of the calling thread (0) or another one; empty when Linux does not say.
  static ProcessorMask of(pid_t thread) {
    ProcessorMask mask;
    // The mask must be at least as long as the kernel's own, so it grows until it is.
    for (size_t words = 16; words <= (1 << 14); words *= 2) {
      mask.words_.assign(words, 0);
      if (sched_getaffinity(thread, mask.bytes(), mask.set()) == 0) return mask;
    }
    mask.words_.clear();
    return mask;
  }

  bool operator==(const ProcessorMask&) const = default;

  void give_to_caller() { sched_setaffinity(0, bytes(), set()); }

  void add(const std::vector<int>& processors) {
    for (int processor : processors) CPU_SET_S(processor, bytes(), set());
  }

  std::vector<int> processors() {
    std::vector<int> numbers;
    for (size_t i = 0; i < 8 * bytes(); ++i) {
      if (CPU_ISSET_S(i, bytes(), set())) numbers.push_back(i);
    }
    return numbers;
  }

 private:
  size_t bytes() const { return words_.size() * sizeof(words_[0]); }
  cpu_set_t* set() { return reinterpret_cast<cpu_set_t*>(words_.data()); }

  std::vector<__cpu_mask> words_;
};

// The processors to which an OpenMP runtime binds threads; none when it leaves them alone.
std::vector<int> bound_processors(void* runtime) {
  const auto binding = reinterpret_cast<int (*)()>(dlsym(runtime, "omp_get_proc_bind"));
  const auto places = reinterpret_cast<int (*)()>(dlsym(runtime, "omp_get_num_places"));
  const auto size = reinterpret_cast<int (*)(int)>(dlsym(runtime, "omp_get_place_num_procs"));
  const auto read = reinterpret_cast<void (*)(int, int*)>(dlsym(runtime, "omp_get_place_proc_ids"));
  std::vector<int> processors;
  if (!binding || !places || !size || !read || binding() == omp_proc_bind_false) return processors;
  for (int place = 0; place < places(); ++place) {
    const size_t known = processors.size();
    processors.resize(known + size(place));
    read(place, processors.data() + known);
  }
  return processors;
}

// Where a parent has used our OpenMP runtime, that can't end in a child that hasn't: it looks for a
// file that only the parent has, and waits for ever. So each process calls it once more when it
// exits, also if this library has been unloaded by then; the runtime has to stay for that.
void let_children_exit() {
  using Handler = void (*)(int status, void* argument);
  const auto handler = reinterpret_cast<Handler>(omp_get_max_threads);
  Dl_info runtime;
  if (dladdr(reinterpret_cast<void*>(handler), &runtime)) {
    dlopen(runtime.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
  }
  on_exit(handler, nullptr);
}

// What the process may use: the processors of its main thread, and where an OpenMP runtime has
// bound that thread to a few of them, all those that the runtime uses. Our own runtime takes the
// mask of the first thread that asks it for the process's, so it is asked under this one. Threads
// may still begin to call the library while the process exits.
ProcessorMask& process_mask() {
  static ProcessorMask& mask = []() -> ProcessorMask& {
    ProcessorMask caller = ProcessorMask::of(0);
    ProcessorMask& process = *new ProcessorMask(ProcessorMask::of(getpid()));
    register_unload_callback([](void* mask) { delete static_cast<ProcessorMask*>(mask); },
                             &process);
    let_children_exit();
    std::vector<void*> runtimes = gnu_runtimes();
    runtimes.push_back(RTLD_DEFAULT);  // the program's, or our own
    for (void* runtime : runtimes) {
      process.give_to_caller();
      process.add(bound_processors(runtime));
    }
    process.give_to_caller();
    omp_get_max_threads();
    caller.give_to_caller();
    return process;
  }();
  return mask;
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

// The caller of the library only gets the code of an error, which can't say that a file is missing.
void* open_or_complain(const char* name, int way) {
  // The C library's own function. A program with a sanitizer has another one before it, which ends
  // the program at RTLD_DEEPBIND and doesn't look beside this library.
  void* const own = dlopen(LIBC_SO, RTLD_LAZY | RTLD_NOLOAD);
  const auto open = reinterpret_cast<decltype(&dlopen)>(dlsym(own, "dlopen"));
  void* const library = open(name, RTLD_NOW | RTLD_LOCAL | way);
  if (!library) std::fprintf(stderr, "DOD ERROR: %s.\n", dlerror());
  return library;
}

}  // namespace

Topology read_topology() {
  const std::vector<int> processors = process_mask().processors();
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

int launcher_processors() { return int(ProcessorMask::of(getppid()).processors().size()); }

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

double time_lost() {
  struct Account {
    double time, work;  // in seconds
    long sleeps;
  };
  static thread_local Account last = {0, 0, -1};
  const auto seconds = [](clockid_t clock) {
    timespec time;
    clock_gettime(clock, &time);
    return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
  };
  rusage usage;
  getrusage(RUSAGE_THREAD, &usage);
  const Account now = {seconds(CLOCK_MONOTONIC), seconds(CLOCK_THREAD_CPUTIME_ID), usage.ru_nvcsw};
  const Account before = std::exchange(last, now);
  const double lost = 1 - (now.work - before.work) / (now.time - before.time);
  return now.sleeps == before.sleeps && lost > 1. / 3 ? lost : 0;
}

void introduce_to_openmp() {
  static thread_local bool introduced = false;
  if (introduced) return;
  introduced = true;
  ProcessorMask caller = ProcessorMask::of(0);
  if (caller == process_mask()) return;
  omp_get_max_threads();
  caller.give_to_caller();
}

int program_max_threads() {
  static const auto get = reinterpret_cast<int (*)()>(dlsym(RTLD_DEFAULT, "omp_get_max_threads"));
  return get ? get() : omp_get_max_threads();
}

bool ThreadSlot::create() { return pthread_key_create(&key_, nullptr) == 0; }
void ThreadSlot::release() { pthread_key_delete(key_); }

int32_t ThreadSlot::get() const {
  return static_cast<int32_t>(reinterpret_cast<intptr_t>(pthread_getspecific(key_)));
}

void ThreadSlot::set(int32_t value) const {
  pthread_setspecific(key_, reinterpret_cast<void*>(static_cast<intptr_t>(value)));
}

void* open_library(const char* name) { return open_or_complain(name, 0); }
void* open_apart(const char* name) { return open_or_complain(name, RTLD_DEEPBIND); }

void* module_function(void* module, const char* name) { return dlsym(module, name); }

}  // namespace dod
