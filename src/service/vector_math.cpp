// Runs the kernels of the vector-math routines on all cores.
#include <dod/core/serv.h>
#include <dod/vector_math.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <limits>

#include "core/service/spin.hpp"
#include "src/service/system.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// Functions of the kernel module, which keeps this state for each thread.
struct KernelHooks {
  void* (*get_error_callback)();
  void (*set_error_callback)(void*);
  uint32_t (*get_mode)();
  void (*set_mode)(uint32_t);
  void (*set_input_vector)(const void*);  // null clears it
  int32_t (*get_status)();
  void (*set_status)(int32_t);
};
constexpr int kHooks = sizeof(KernelHooks) / sizeof(void*);

// Their names in the same order.
constexpr const char* kHookNames[kHooks] = {"dod_elw_kernel_GetErrorCallBack",
                                            "dod_elw_kernel_SetErrorCallBack",
                                            "dod_elw_kernel_GetMode",
                                            "dod_elw_kernel_SetMode",
                                            "dod_elw_kernel_SetInterfInputVectorPointer",
                                            "dod_elw_kernel_GetErrStatus",
                                            "dod_elw_kernel_SetErrStatus"};

struct {
  void* functions[kHooks];
  int32_t loaded;
  int32_t lock;
} elw_kernel_hooks;

// Several threads may resolve the hooks at the same time; all find the same functions.
void load_functions(void* module, void** const (&functions)[kHooks], int32_t* loaded) {
  constexpr int32_t kNoModule = 771, kNoFunction = 772;
  if (!module) {
    dod_serv_print(1, kNoModule, 0);
    dod_serv_exit(2);
  }
  const char* missing = nullptr;
  {
    LockGuard guard(elw_kernel_hooks.lock);
    std::atomic_ref(*loaded).store(0);
    for (int i = 0; i < kHooks; ++i) {
      void* const function = module_function(module, kHookNames[i]);
      std::atomic_ref(*functions[i]).store(function, std::memory_order_relaxed);
      if (!function && !missing) missing = kHookNames[i];
    }
  }
  if (missing) {
    dod_serv_print(1, kNoFunction, 1, missing);
    dod_serv_exit(2);
  }
  std::atomic_ref(*loaded).store(1, std::memory_order_release);
}

KernelHooks kernel_hooks(void* module) {
  auto& [functions, loaded, lock] = elw_kernel_hooks;
  if (!std::atomic_ref(loaded).load(std::memory_order_acquire)) {
    dod_elw_serv_LoadFunctions(module, &functions[0], &functions[1], &functions[2], &functions[3],
                               &functions[4], &functions[5], &functions[6], &loaded);
  }
  std::array<void*, kHooks> found;
  for (int i = 0; i < kHooks; ++i) {
    found[i] = std::atomic_ref(functions[i]).load(std::memory_order_relaxed);
  }
  return std::bit_cast<KernelHooks>(found);
}

// The threads that a unit of work deserves. Another processor adds the less, the more it shares
// with the caller's; the weights are highest for one of the same core.
float threads_per_work() {
  const int logical = dod_serv_get_nlogicalcores();
  if (logical <= 1) return 0;
  const int nodes = dod_serv_get_ncpus();
  const int cores = std::max(1, dod_serv_get_ncorespercpu()) * nodes;
  const int per_node = logical / nodes, per_core = logical / cores, cores_per_node = cores / nodes;
  // Which part of the other processors lies on other nodes, on the same core, and between.
  const double one = 1.0 / (logical - 1);
  const float far = (nodes - 1) * one * per_node;
  const float same_core = (per_core - 1) * one;
  const float same_node = (cores_per_node - 1) * per_core * one;
  return 2 / ((9000 * far + 500000 * same_core) + 60000 * same_node);
}

int32_t cap_threads(int32_t* threads, int32_t n, float cost) {
  static const float factor = threads_per_work();
  const float deserved = n * cost * factor;
  // Also where the cost makes no sense, one thread is left.
  constexpr int32_t kMost = std::numeric_limits<int32_t>::max();
  const int32_t cap = !(deserved >= 1) ? 1 : deserved < float(kMost) ? int32_t(deserved) : kMost;
  return *threads = std::min(*threads, cap);
}

// work(count, start) calls the kernel; input is the first vector as the caller gave it.
template <class Work>
void thread_kernel(int32_t n, float cost, void* module, const void* input, Work work) {
  constexpr int32_t kShort = 100;
  if (n < kShort) return work(n, 0);
  int32_t threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_ELW);
  if (threads > 1 && dod_serv_get_dynamic()) dod_elw_serv_GetMinN(&threads, n, cost);
  if (threads <= 1) return work(n, 0);
  if (!module && !std::atomic_ref(elw_kernel_hooks.loaded).load(std::memory_order_acquire)) {
    // There is no state that threads could take over.
    return split(n, threads, [=](Slice s) {
      if (s.length > 0) work(s.length, s.start);
    });
  }

  const KernelHooks hooks = kernel_hooks(module);
  void* const callback = hooks.get_error_callback();
  const uint32_t mode = hooks.get_mode();
  std::atomic<int32_t> status{0};
  run_team(threads, [&](Member member) {
    hooks.set_error_callback(callback);
    hooks.set_mode(mode);
    hooks.set_input_vector(input);
    hooks.set_status(0);
    const Range share = balanced_range(n, member.index, member.size);
    if (share.length > 0) work(share.length, share.start);
    if (const int32_t own = hooks.get_status()) status = own;
  });
  hooks.set_input_vector(nullptr);
  hooks.set_status(status);
}

}  // namespace
}  // namespace dod

#define EXPORT(name, parameters, share)                                                        \
  void dod_elw_serv_threader_##name(void (*kernel)(int32_t n, DOD_LIST parameters), int32_t n, \
                                    DOD_LIST parameters, float cost, void* module) {           \
    dod::thread_kernel(n, cost, module, a,                                                     \
                       [=](int32_t count, int64_t start) { kernel(count, DOD_LIST share); });  \
  }
DOD_FOR_EACH_VECTOR_MATH_THREADER(EXPORT)

int32_t dod_elw_serv_GetMinN(int32_t* threads, int32_t n, float cost) {
  return dod::cap_threads(threads, n, cost);
}

void dod_elw_serv_LoadFunctions(void* module, void** get_error_callback, void** set_error_callback,
                                void** get_mode, void** set_mode, void** set_input_vector,
                                void** get_status, void** set_status, int32_t* loaded) {
  dod::load_functions(module,
                      {get_error_callback, set_error_callback, get_mode, set_mode, set_input_vector,
                       get_status, set_status},
                      loaded);
}

int32_t dod_elw_serv_openmp_get_num_procs() {
  dod::introduce_to_openmp();
  return omp_get_num_procs();
}
