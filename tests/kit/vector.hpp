// The arrays that tests hand to routines.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>
#include <vector>

namespace test {

// A complex number is aligned like a real one, so that a caller's matrix can begin where only its
// real parts would be expected: behind a number in a struct, or within a real work array. So all
// arrays of the tests lie this many bytes, half an element, off a multiple of their elements' size.
template <class T>
constexpr size_t kOff = alignof(T) % sizeof(T);

template <class T>
struct OffAllocator {
  using value_type = T;

  OffAllocator() = default;
  template <class U>
  OffAllocator(const OffAllocator<U>&) {}

  T* allocate(size_t count) {
    char* const block = static_cast<char*>(operator new(count * sizeof(T) + kOff<T>));
    return reinterpret_cast<T*>(block + kOff<T>);
  }
  void deallocate(T* block, size_t) { operator delete(reinterpret_cast<char*>(block) - kOff<T>); }

  friend bool operator==(const OffAllocator&, const OffAllocator&) { return true; }
};

template <class T>
using Vector = std::vector<T, std::conditional_t<kOff<T> == 0, std::allocator<T>, OffAllocator<T>>>;

}  // namespace test
