// Makes OpenBLAS a set of sequential kernels: its own threads would spin beside ours.
#include "core/blas/openblas.hpp"

#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "core/service/spin.hpp"

extern "C" {
extern int blas_cpu_number;  // the threads that OpenBLAS's routines may use
void gotoblas_init();
int openblas_get_parallel();
}

namespace {

// What a call of OpenBLAS's kernels divides up among its operands.
constexpr size_t kWorkSpace = 128 << 20;
constexpr int kMostKept = 64;

std::atomic<void*> kept[kMostKept];
std::atomic<int> existing{0};

void* take_kept() {
  for (auto& slot : kept) {
    void* const block = slot.load(std::memory_order_relaxed) ? slot.exchange(nullptr) : nullptr;
    if (block) return block;
  }
  return nullptr;
}

void* take_or_create() {
  if (void* const block = take_kept()) return block;
  void* const block =
      mmap(nullptr, kWorkSpace, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (block == MAP_FAILED) return nullptr;
  ++existing;
  return block;
}

void drop(void* block) {
  munmap(block, kWorkSpace);
  --existing;
}

void give_back(void* block) {
  for (auto& slot : kept) {
    void* none = nullptr;
    if (!slot.load(std::memory_order_relaxed) && slot.compare_exchange_strong(none, block)) return;
  }
  drop(block);
}

// Threads that are still in a call when the process ends have their blocks, which aren't here.
__attribute__((destructor)) void drop_kept() {
  for (auto& slot : kept) {
    if (void* const block = slot.exchange(nullptr)) drop(block);
  }
}

// What a parent's other threads have at a fork never comes back in the child.
__attribute__((constructor)) void watch_forks() {
  pthread_atfork(nullptr, nullptr, [] {
    existing = int(std::size(kept) - std::count(std::begin(kept), std::end(kept), nullptr));
  });
}

}  // namespace

// The linker puts these in the place of OpenBLAS's functions.
extern "C" {
// The destructor clears the table of kernels and the memory, which threads that are still in a call
// when main returns have need of. The system reclaims everything.
void __wrap_gotoblas_quit() {}

// There are no threads to start.
int __wrap_blas_thread_init() { return 0; }

// Where memory is short, OpenBLAS would ask the system for another block until it gets one. Here a
// call waits for another one to end; none has two blocks. Without any block it waits only for a
// while, since others may have the addresses for a moment, as malloc has when a thread begins.
void* __wrap_blas_memory_alloc(int) {
  constexpr int kPatience = 100'000;
  void* block = nullptr;
  int refusals = 0;
  dod::spin_until([&] {
    block = take_or_create();
    refusals = existing > 0 ? 0 : refusals + 1;
    return block || refusals == kPatience;
  });
  if (!block) {
    std::fputs("DOD FATAL ERROR: There is no room for the 128 MB that BLAS works with.\n", stderr);
    std::abort();
  }
  return block;
}
void __wrap_blas_memory_free(void* block) { give_back(block); }

// Nor does anybody call these. OpenBLAS's own ones would take 60 KB of every thread's stack.
#define DOD_WITHOUT_THREADS(name) \
  void name() { std::abort(); }
DOD_WITHOUT_THREADS(sgemv_thread_n)
DOD_WITHOUT_THREADS(dgemv_thread_n)
DOD_WITHOUT_THREADS(cgemv_thread_n)
DOD_WITHOUT_THREADS(cgemv_thread_r)
DOD_WITHOUT_THREADS(cgemv_thread_o)
DOD_WITHOUT_THREADS(cgemv_thread_s)
DOD_WITHOUT_THREADS(zgemv_thread_n)
DOD_WITHOUT_THREADS(zgemv_thread_r)
DOD_WITHOUT_THREADS(zgemv_thread_o)
DOD_WITHOUT_THREADS(zgemv_thread_s)
}

int32_t dod_blas_provide_memory() {
  if (existing > 0) return 1;
  void* const block = take_or_create();
  if (block) give_back(block);
  return block != nullptr;
}

__attribute__((constructor)) static void keep_openblas_sequential() {
  gotoblas_init();  // a constructor too, which may come after this one; the second run does nothing
  if (openblas_get_parallel() != 1) {
    std::fputs(
        "dod_core was built with a variant of OpenBLAS that several threads cannot call at once; "
        "it needs the pthread variant.\n",
        stderr);
    std::abort();
  }
  blas_cpu_number = 1;
}
