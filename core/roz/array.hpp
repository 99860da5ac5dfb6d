// Arrays of the solver's analysis: vectors in the library's memory. They throw std::bad_alloc where
// it is short, which whoever offers a phase to callers turns into an error. Elements that are given
// no value are not set.
#pragma once

#include <dod/core/serv.h>

#include <cstddef>
#include <new>
#include <utility>
#include <vector>

namespace dod::roz {

// What they throw, with the size that was wanted.
struct OutOfMemory : std::bad_alloc {
  explicit OutOfMemory(int64_t bytes) : bytes(bytes) {}
  int64_t bytes;
};

template <class T>
struct LibraryMemory {
  using value_type = T;

  LibraryMemory() = default;
  template <class U>
  LibraryMemory(const LibraryMemory<U>&) {}

  T* allocate(size_t count) {
    // A small system is solved in less time than aligned memory takes for its many arrays.
    constexpr size_t kSmall = 4096;
    const size_t bytes = count * sizeof(T);
    void* const block = dod_serv_allocate(bytes, bytes < kSmall ? alignof(std::max_align_t) : 128);
    return block ? static_cast<T*>(block) : throw OutOfMemory(int64_t(bytes));
  }
  void deallocate(T* block, size_t) { dod_serv_deallocate(block); }

  template <class U, class... Values>
  void construct(U* place, Values&&... values) {
    if constexpr (sizeof...(Values) == 0) {
      ::new (static_cast<void*>(place)) U;
    } else {
      ::new (static_cast<void*>(place)) U(std::forward<Values>(values)...);
    }
  }

  bool operator==(const LibraryMemory&) const { return true; }
};

template <class T>
using Array = std::vector<T, LibraryMemory<T>>;

}  // namespace dod::roz
