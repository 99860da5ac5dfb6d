// Callers' arrays that show what a routine touches beyond them: they end at a page that can't be
// read, complex ones half an element before it, and begin as NaN (integers as -1).
#pragma once

#include <sys/mman.h>

#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>
#include <vector>

#include "tests/kit/vector.hpp"

namespace test {

template <class T>
struct GuardedAllocator {
  static_assert(std::is_trivially_copyable_v<T>);
  using value_type = T;

  GuardedAllocator() = default;
  template <class U>
  GuardedAllocator(const GuardedAllocator<U>&) {}

  T* allocate(size_t count) {
    const size_t bytes = count * sizeof(T) + kOff<T>, size = pages(bytes);
    void* const block = mmap(nullptr, size + kPage, PROT_READ | PROT_WRITE,
                             MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (block == MAP_FAILED) throw std::bad_alloc();
    char* const end = static_cast<char*>(block) + size;
    if (mprotect(end, kPage, PROT_NONE) != 0) throw std::bad_alloc();
    return static_cast<T*>(std::memset(end - bytes, 0xff, bytes));
  }
  void deallocate(T* block, size_t count) {
    const size_t bytes = count * sizeof(T) + kOff<T>, size = pages(bytes);
    munmap(reinterpret_cast<char*>(block) + bytes - size, size + kPage);
  }

  // Elements without a value stay as the block began.
  template <class U>
  void construct(U*) {}

  friend bool operator==(const GuardedAllocator&, const GuardedAllocator&) { return true; }

 private:
  static constexpr size_t kPage = 4096;
  static size_t pages(size_t bytes) { return (bytes + kPage - 1) / kPage * kPage; }
};

// Guarded<double> c(n) is all NaN. The array must have its size from the start: one that grew has
// room behind its end.
template <class T>
using Guarded = std::vector<T, GuardedAllocator<T>>;

// A guarded copy: guarded(random_vector<T>(n)).
template <class T, class Allocator>
Guarded<T> guarded(const std::vector<T, Allocator>& values) {
  return {values.begin(), values.end()};
}

}  // namespace test
