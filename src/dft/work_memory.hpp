// Work memory that a call leaves to the next one: the system clears new pages, which for a large
// array takes longer than to transform it.
#pragma once

#include <atomic>

#include "core/service/buffer.hpp"

namespace dod {

class WorkMemory {
 public:
  ~WorkMemory() { Release()(spare_); }

  // Null when memory is short. Calls at the same time get blocks of their own.
  Buffer<char> take(int64_t bytes) {
    Buffer<char> work(spare_.exchange(nullptr));
    if (!work || int64_t(dod_serv_block_size(work.get())) < bytes) work = allocate<char>(bytes);
    return work;
  }
  void give_back(Buffer<char> work) { work.reset(spare_.exchange(work.release())); }

 private:
  std::atomic<char*> spare_ = nullptr;
};

}  // namespace dod
