// The numerical part of a sparse QR factorization: fronts are filled, factored with Householder
// reflectors, and packed for solves.
#pragma once

#include <atomic>

#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/spin.hpp"
#include "src/sparse/qr_order.hpp"

namespace dod::sparse {

// Memory that threads fill piece by piece. All of it is kept for the next factorization: the system
// would take long to give it anew.
class PackedMemory {
 public:
  // Where a thread goes on.
  struct End {
    char *next = nullptr, *last = nullptr;
    int64_t bytes() const { return last - next; }
  };

  // Everything is free again.
  void clear() { taken_ = 0; }

  int64_t bytes() const {
    int64_t sum = 0;
    for (const Block& block : blocks_) sum += block.bytes;
    return sum;
  }

  // Room for so many elements, or null.
  template <class E>
  E* take(End& end, int64_t count) {
    const int64_t bytes = (count * int64_t(sizeof(E)) + 63) / 64 * 64;
    char* place = end.next;
    if (bytes > end.bytes()) {
      const End block = next_block(bytes);
      if (!block.next) return nullptr;
      place = block.next;
      // A large piece leaves the rest of the block before it to smaller ones.
      if (block.bytes() - bytes < end.bytes()) return reinterpret_cast<E*>(place);
      end.last = block.last;
    }
    end.next = place + bytes;
    return reinterpret_cast<E*>(place);
  }

 private:
  struct Block {
    Buffer<char> memory;
    int64_t bytes = 0;
  };

  End next_block(int64_t bytes) {
    const LockGuard guard(lock_);
    size_t best = blocks_.size();
    for (size_t i = taken_; i < blocks_.size(); ++i) {
      const bool fits = blocks_[i].bytes >= bytes;
      if (fits && (best == blocks_.size() || blocks_[i].bytes < blocks_[best].bytes)) best = i;
    }
    if (best == blocks_.size()) {
      // Blocks grow with the factor, up to a size that has large pages.
      constexpr int64_t kLeast = 64 << 10, kMost = 16 << 20;
      const int64_t size = std::max(bytes, std::clamp(this->bytes() / 4, kLeast, kMost));
      Buffer<char> memory = allocate<char>(size);
      if (!memory) return {};
      try {
        blocks_.push_back({std::move(memory), size});
      } catch (const std::bad_alloc&) {
        return {};
      }
    }
    std::swap(blocks_[best], blocks_[taken_]);
    const Block& block = blocks_[taken_++];
    return {block.memory.get(), block.memory.get() + block.bytes};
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
// than its tolerance is left of it: at least this, and what errors make. `tolerances` has each
// column's own errors, and gets the tolerances of dependent columns. False without memory.
template <class T, class I>
bool factor_fronts(const FrontTree<I>& tree, const Csr<T, I>& a, T least, T* tolerances,
                   QrFactor<T, I>& factor);

}  // namespace dod::sparse
