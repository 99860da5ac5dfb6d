#include "tests/kit/kernels.hpp"

#include <dlfcn.h>
#include <dod/blas_reductions.h>
#include <dod/core/blas.h>
#include <unistd.h>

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
std::map<std::string, Calls> calls;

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

void count_kernel_call(const char* routine) {
  std::lock_guard guard(calls_lock);
  Calls& seen = calls[routine];
  ++seen.count;
  seen.threads.insert(gettid());
}

}  // namespace test

#define COUNTED(p, routine, parameters, arguments) \
  DOD_COUNT_KERNEL(dod_blas_x##p##routine, #p #routine, parameters, arguments)
DOD_BLAS_KERNELS(COUNTED)

#define COUNTED_REDUCTION(R, routine, parameters, arguments) \
  DOD_COUNT_FUNCTION(R, dod_blas_x##routine, #routine, parameters, arguments)
DOD_REDUCTIONS(COUNTED_REDUCTION)
