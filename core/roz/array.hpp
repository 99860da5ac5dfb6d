// Arrays of the solver's analysis: vectors in the library's memory. They throw std::bad_alloc where
// it is short, which whoever offers a phase to callers turns into an error. Elements that are given
// no value are not set.
#pragma once

#include <dod/core/serv.h>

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
    void* const block = dod_serv_allocate(count * sizeof(T), 128);
    return block ? static_cast<T*>(block) : throw OutOfMemory(int64_t(count * sizeof(T)));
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
