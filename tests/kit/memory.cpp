/*
 * Takes the place of the library's two allocation functions: each call may switch the thread
 * count, may be refused, and otherwise forwards and fills the start of the block. The two classes
 * merely set atomics that these functions read, so their effect reaches all threads of the
 * process.
 */
#include "tests/kit/memory.hpp"

#include <dlfcn.h>
#include <dod/core/serv.h>
#include <dod/serv.h>

#include <algorithm>
#include <atomic>
#include <cstring>

namespace {

std::atomic<int> left{0};
std::atomic<bool> later{false}, refused{false}, changes{false};

bool refuse() {
  if (left <= 0 && !later) return false;
  // Each allocation draws its own turn, also across threads. With n = 2 the turns are 2 and 1, and
  // the second is refused; turns below 1 fail only with later set.
  const int turn = left.fetch_sub(1);
  const bool now = turn == 1 || (turn < 1 && later);
  if (now) refused = true;
  return now;
}

void change_threads() {
  if (changes) dod_serv_set_num_threads(dod_serv_get_max_threads() == 2 ? 8 : 2);
}

}  // namespace

// New blocks begin with NaN, so that a result shows when it comes from memory that nobody set.
#define ALLOCATION(name)                                                                 \
  extern "C" DOD_EXPORT void* name(uint64_t bytes, int32_t alignment) {                  \
    static const auto real = reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name)); \
    change_threads();                                                                    \
    void* const block = refuse() ? nullptr : real(bytes, alignment);                     \
    return block ? std::memset(block, 0xff, std::min<uint64_t>(bytes, 4096)) : nullptr;  \
  }
ALLOCATION(dod_serv_malloc)
ALLOCATION(dod_serv_allocate)

namespace test {

FailingAllocation::FailingAllocation(int n, bool and_later) {
  refused = false;
  left = n;
  later = and_later;
}

FailingAllocation::~FailingAllocation() {
  later = false;
  left = 0;
}

bool FailingAllocation::failed() const { return refused; }

ChangingThreads::ChangingThreads() {
  dod_serv_set_num_threads(2);
  changes = true;
}

ChangingThreads::~ChangingThreads() { changes = false; }

}  // namespace test
