// The panels of a factorization by block columns, packed once for all threads. That also keeps the
// threads away from the panels themselves: a processor that reads a matrix row by row fetches
// beyond the last column that it is asked for, and would take the next panel from the thread that
// works on it.
#pragma once

#include <emmintrin.h>

#include <algorithm>

#include "core/blas/gemm.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/block_columns.hpp"

namespace dod {

// Writes past the caches. Other cores hold what lay here before, and a processor takes each line
// from them one by one before it writes to it: that would last ten times as long. Whole groups of
// 16 bytes are written; a fence has to follow.
template <class T>
void stream(const T* from, int64_t count, T* to) {
  typedef float Vec __attribute__((vector_size(16)));
  const auto* source = reinterpret_cast<const Vec*>(from);
  auto* target = reinterpret_cast<Vec*>(to);
  for (int64_t i = 0; i < count * int64_t(sizeof(T)) / 16; ++i) {
    __builtin_nontemporal_store(source[i], target + i);
  }
}

template <class T>
class PackedPanels {
 public:
  // Panels have at most so many rows, and the columns of their block.
  PackedPanels(int64_t rows, const BlockColumns& blocks, int threads) {
    const int64_t width = blocks.most_width(), tile = kernel_.tile.rows;
    panel_room_ = (rows + tile - 1) / tile * tile * width;
    block_room_ = (width + tile + kernel_.tile.columns) * width;
    memory_ = allocate<T>(BlockColumns::kPanelsInUse * panel_room_ + threads * block_room_);
  }
  explicit operator bool() const { return memory_ != nullptr; }

  // Keeps a panel until BlockColumns makes the one that is kPanelsInUse later.
  void pack(int64_t panel, const Matrix<const T>& a, int thread) const {
    const int64_t tile = kernel_.tile.rows;
    for (int64_t i = 0; i < a.rows; i += tile) {
      const Matrix<const T> rows = a.rows_of({i, std::min(tile, a.rows - i)});
      kernel_.pack_a(T(1), rows, panels(work(thread), a.columns, rows.rows));
      stream(work(thread), tile * a.columns, place_of(panel) + i * a.columns);
    }
    _mm_sfence();
  }

  // C -= A B for a packed panel A. B is no wider than the widest block.
  void subtract_product(int64_t panel, const Matrix<const T>& b, const Matrix<T>& c,
                        int thread) const {
    if (c.empty()) return;
    const Matrix<T> packed_a = panels(place_of(panel), b.rows, c.rows);
    const Matrix<T> packed_b = panels(work(thread), b.rows, b.columns);
    kernel_.pack_b(T(1), b, packed_b);
    kernel_.multiply({T(-1), transposed(packed_a), packed_b, T(1), c});
  }

 private:
  static Matrix<T> panels(T* memory, int64_t depth, int64_t length) {
    return {memory, depth, length, depth};
  }

  T* place_of(int64_t panel) const {
    return memory_.get() + panel % BlockColumns::kPanelsInUse * panel_room_;
  }
  T* work(int thread) const {
    return memory_.get() + BlockColumns::kPanelsInUse * panel_room_ + thread * block_room_;
  }

  const GemmKernel<T> kernel_ = gemm_kernel<T>();
  int64_t panel_room_, block_room_;  // elements
  Buffer<T> memory_;
};

}  // namespace dod
