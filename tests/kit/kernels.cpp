/*
 * Keeps a call count and a set of thread ids for each kernel name, behind one mutex. The kernels
 * defined by the macros at the end pass through count_kernel_call before they forward. is_shared
 * relies on the same function: it names a routine, and callers of that routine are held back until
 * a second thread turns up.
 */
#include "tests/kit/kernels.hpp"

#include <dlfcn.h>
#include <dod/blas_reductions.h>
#include <dod/core/blas.h>
#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>

namespace test {
namespace {

struct Calls {
  int64_t count = 0;
  std::set<pid_t> threads;
};

std::mutex calls_lock;
// A child of the process counts, too.
[[gnu::constructor]] void watch_forks() {
  // A fork copies the mutex in whatever state it is. Taken before and released on both sides, it
  // leaves the child a whole map and a free lock.
  const auto go_on = [] { calls_lock.unlock(); };
  pthread_atfork([] { calls_lock.lock(); }, go_on, go_on);
}
// Never destroyed: threads may still call kernels when main has returned.
std::map<std::string, Calls>& calls = *new std::map<std::string, Calls>;
std::string awaited;  // the routine whose callers wait for a second one
std::condition_variable call_came;

}  // namespace

KernelCalls kernel_calls(const std::string& routine) {
  std::lock_guard guard(calls_lock);
  const Calls& seen = calls[routine];
  return {seen.count, int(seen.threads.size())};
}

void reset_kernel_calls() {
  std::lock_guard guard(calls_lock);
  calls.clear();
}

bool is_shared(const std::string& routine, const std::function<void()>& work) {
  reset_kernel_calls();
  awaited = routine;
  work();
  awaited.clear();
  return kernel_calls(routine).threads > 1;
}

void count_kernel_call(const char* routine) {
  std::unique_lock guard(calls_lock);
  Calls& seen = calls[routine];
  ++seen.count;
  seen.threads.insert(gettid());
  if (awaited != routine || seen.threads.size() > 1) return call_came.notify_all();
  // Waiting gives up the lock, so a second thread can come in. A routine that stays on one thread
  // waits 499 times, about ten seconds, and then runs on.
  if (seen.count < 500) call_came.wait_for(guard, std::chrono::milliseconds(20));
}

}  // namespace test

#define COUNTED(p, routine, parameters, arguments) \
  DOD_COUNT_KERNEL(dod_blas_x##p##routine, #p #routine, parameters, arguments)
DOD_BLAS_KERNELS(COUNTED)

#define COUNTED_REDUCTION(R, routine, parameters, arguments) \
  DOD_COUNT_FUNCTION(R, dod_blas_x##routine, #routine, parameters, arguments)
DOD_REDUCTIONS(COUNTED_REDUCTION)
