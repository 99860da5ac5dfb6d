// Memory for packed panels that outlives the product: fresh memory costs a page fault for every 4
// KB, and a product of middle size would spend a good part of its time on them.
#pragma once

#include <dod/core/serv.h>

#include <atomic>
#include <cstdint>
#include <span>

namespace dod {

class PanelMemory {
 public:
  // Keeps at most that many blocks, none of them larger than that.
  constexpr explicit PanelMemory(int blocks, uint64_t most_bytes = UINT64_MAX)
      : blocks_(blocks), most_bytes_(most_bytes) {}
  ~PanelMemory() {
    for (auto& slot : slots()) dod_serv_deallocate(slot.exchange(nullptr));
  }

  // A block of at least that many bytes, or null.
  void* take(uint64_t bytes) {
    for (auto& slot : slots()) {
      void* block = slot.load(std::memory_order_relaxed) ? slot.exchange(nullptr) : nullptr;
      if (!block) continue;
      if (dod_serv_block_size(block) >= bytes) return block;
      dod_serv_deallocate(block);
      break;
    }
    return dod_serv_allocate(bytes, 4096);
  }

  void give_back(void* block) {
    for (auto& slot : slots()) {
      if (dod_serv_block_size(block) > most_bytes_) break;
      void* none = nullptr;
      if (slot.compare_exchange_strong(none, block)) return;
    }
    dod_serv_deallocate(block);
  }

 private:
  static constexpr int kMostBlocks = 64;

  std::span<std::atomic<void*>> slots() { return {kept_, size_t(blocks_)}; }

  const int blocks_;
  const uint64_t most_bytes_;
  std::atomic<void*> kept_[kMostBlocks] = {};
};

// Room for count elements for the length of a product.
template <class T>
class Panels {
 public:
  Panels(PanelMemory& memory, int64_t count)
      : memory_(memory),
        panels_(count ? static_cast<T*>(memory.take(uint64_t(count) * sizeof(T))) : nullptr) {}
  ~Panels() {
    if (panels_) memory_.give_back(panels_);
  }
  Panels(const Panels&) = delete;
  Panels& operator=(const Panels&) = delete;
  T* get() const { return panels_; }

 private:
  PanelMemory& memory_;
  T* panels_;
};

}  // namespace dod
