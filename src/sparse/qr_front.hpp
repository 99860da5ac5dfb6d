// The numerical part of a sparse QR factorization: fronts are filled, factored with Householder
// reflectors, and packed for solves.
#pragma once

#include <atomic>

#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/spin.hpp"
#include "src/sparse/qr_order.hpp"

namespace dod::sparse {

// Memory that threads fill piece by piece. It is kept for the next factorization.
class PackedMemory {
 public:
  // Where a thread goes on.
  struct End {
    char *next = nullptr, *last = nullptr;
  };

  // Everything is free again.
  void clear() { taken_ = 0; }

  int64_t bytes() const {
    int64_t sum = 0;
    for (const Block& block : blocks_) sum += block.bytes;
    return sum;
  }

  // Null without memory.
  char* take(End& end, int64_t bytes) {
    bytes = (bytes + 63) / 64 * 64;
    if (end.last - end.next < bytes) {
      const Block* const block = next_block(bytes);
      if (!block) return nullptr;
      // A large piece leaves the rest of the block before it to smaller ones.
      if (block->bytes - bytes < end.last - end.next) return block->memory.get();
      end = {block->memory.get(), block->memory.get() + block->bytes};
    }
    return std::exchange(end.next, end.next + bytes);
  }

 private:
  struct Block {
    Buffer<char> memory;
    int64_t bytes = 0;
  };

  const Block* next_block(int64_t bytes) {
    const LockGuard guard(lock_);
    for (size_t i = taken_; i < blocks_.size(); ++i) {
      if (blocks_[i].bytes < bytes) continue;
      std::swap(blocks_[i], blocks_[taken_]);
      return &blocks_[taken_++];
    }
    try {
      blocks_.reserve(blocks_.size() + 1);
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
    // The blocks grow with the factor, up to a size that has large pages.
    constexpr int64_t kLeast = 64 << 10, kMost = 16 << 20;
    Block made{nullptr, std::max(bytes, std::clamp(this->bytes() / 4, kLeast, kMost))};
    made.memory = allocate<char>(made.bytes);
    if (!made.memory) return nullptr;
    blocks_.push_back(std::move(made));
    std::swap(blocks_.back(), blocks_[taken_]);
    return &blocks_[taken_++];
  }

  Array<Block> blocks_;
  size_t taken_ = 0;  // blocks in use come first
  int32_t lock_ = 0;
};

// What solves need of a front. Reflector i begins in row i.
template <class T, class I>
struct FactoredFront {
  int64_t rows = 0, width = 0;
  int64_t own = 0, rank = 0;  // columns that it eliminates, and how many don't depend on others
  int64_t reflectors = 0;
  // First the independent own ones, in whose order R is triangular, then the dependent ones.
  const I* columns = nullptr;
  I* sources = nullptr;  // the row of the matrix whose place each row takes
  I* ends = nullptr;     // the row behind the last one that a reflector touches
  T* r = nullptr;        // rank x width, by columns
  T* tau = nullptr;
  T* vectors = nullptr;  // one behind the other, without the ones that they begin with
};

template <class T, class I>
struct QrFactor {
  Array<FactoredFront<T, I>> fronts;
  PackedMemory memory;
};

// Factors a matrix after its plan, on all threads. A column depends on others when nothing longer
// than its tolerance is left of it. False without memory.
template <class T, class I>
bool factor_fronts(const FrontTree<I>& tree, const Csr<T, I>& a, const T* tolerances,
                   QrFactor<T, I>& factor);

}  // namespace dod::sparse
