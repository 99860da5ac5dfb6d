// A block of the library's memory that releases itself; null when it could not be had.
#pragma once

#include <dod/core/serv.h>

#include <cstdint>
#include <memory>

namespace dod {

struct Release {
  void operator()(void* block) const { dod_serv_deallocate(block); }
};

template <class T>
using Buffer = std::unique_ptr<T[], Release>;

// Room for count elements, uninitialised.
template <class T>
Buffer<T> allocate(int64_t count, int32_t alignment = 128) {
  return Buffer<T>(static_cast<T*>(dod_serv_allocate(uint64_t(count) * sizeof(T), alignment)));
}

}  // namespace dod
