#include "src/service/gnu_openmp.hpp"

#include <dlfcn.h>
#include <link.h>
#include <pthread.h>
#include <sys/single_threaded.h>

#include <algorithm>
#include <atomic>
#include <string>
#include <string_view>

#include "core/service/spin.hpp"

namespace dod {
namespace {

struct Runtime {
  void* handle;
  const char* name;  // as Linux lists it
  int (*in_parallel)();
  int (*thread_number)();
};

// Linux locks its libraries while a thread loads one. If a process is forked meanwhile, nobody
// unlocks them in the child, and who asks for them there waits for ever.
constinit bool may_be_locked = false;

// A process can have several: Python's packages each bring a copy under a name of its own.
class Runtimes {
 public:
  const Runtime* begin() const { return found_; }
  const Runtime* end() const { return found_ + count_.load(std::memory_order_acquire); }

  // Any library can be loaded at any time. Linux counts them, so that a look at their names is
  // needed only when there are new ones.
  void update() {
    if (may_be_locked) return;
    uint64_t loaded = 0;
    const auto read_count = [](dl_phdr_info* first, size_t, void* count) {
      *static_cast<uint64_t*>(count) = first->dlpi_adds;
      return 1;
    };
    std::vector<std::string> names;
    const auto read_name = [](dl_phdr_info* library, size_t, void* names) {
      const std::string_view path = library->dlpi_name;
      if (path.substr(path.rfind('/') + 1).starts_with("libgomp")) {
        static_cast<std::vector<std::string>*>(names)->emplace_back(path);
      }
      return 0;
    };
    dl_iterate_phdr(read_count, &loaded);
    if (loaded == looked_at_.load(std::memory_order_acquire)) return;
    dl_iterate_phdr(read_name, &names);
    for (const std::string& name : names) {
      if (std::none_of(begin(), end(), [&](const Runtime& r) { return r.name == name; })) add(name);
    }
    looked_at_.store(loaded, std::memory_order_release);
  }

 private:
  // A handle that is kept stays open, so that the runtime does. None is opened or closed under our
  // lock, which a library may want while another thread loads it.
  void add(const std::string& name) {
    void* const library = dlopen(name.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library && !keep(library)) dlclose(library);
  }

  bool keep(void* library) {
    const auto function = [=](const char* name) {
      return reinterpret_cast<int (*)()>(dlsym(library, name));
    };
    link_map* place;
    if (dlinfo(library, RTLD_DI_LINKMAP, &place) != 0) return false;
    const Runtime found = {library, place->l_name, function("omp_in_parallel"),
                           function("omp_get_thread_num")};
    LockGuard guard(lock_);
    const int count = count_;
    const bool known =
        std::any_of(begin(), end(), [=](const Runtime& r) { return r.handle == library; });
    if (known || !found.in_parallel || !found.thread_number || count == kRoom) return false;
    found_[count] = found;
    count_.store(count + 1, std::memory_order_release);
    return true;
  }

  static constexpr int kRoom = 8;
  Runtime found_[kRoom] = {};
  std::atomic<int> count_{0};
  std::atomic<uint64_t> looked_at_{0};
  int32_t lock_ = 0;
};

constinit Runtimes runtimes;

// A child knows the runtimes that its parent had. It looks for others only if its parent had no
// second thread that could have been loading a library.
__attribute__((constructor)) void watch_forks() {
  static constinit thread_local bool alone = true;
  pthread_atfork(
      [] {
        runtimes.update();
        alone = __libc_single_threaded;
      },
      nullptr, [] { may_be_locked |= !alone; });
}

}  // namespace

std::optional<int> gnu_thread_number() {
  runtimes.update();
  for (const Runtime& runtime : runtimes) {
    if (runtime.in_parallel()) return runtime.thread_number();
  }
  return {};
}

std::vector<void*> gnu_runtimes() {
  std::vector<void*> libraries;
  runtimes.update();
  for (const Runtime& runtime : runtimes) libraries.push_back(runtime.handle);
  return libraries;
}

}  // namespace dod
