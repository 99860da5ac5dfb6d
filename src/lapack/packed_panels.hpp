// The panels of a factorization by block columns, packed once for all threads. That also keeps the
// threads away from the panels themselves: a processor that reads a matrix row by row fetches
// beyond the last column that it is asked for, and would take the next panel from the thread that
// works on it.
#pragma once

#include <emmintrin.h>

#include <algorithm>

#include "core/blas/level3.hpp"
#include "core/blas/matrix.hpp"
#include "core/service/buffer.hpp"
#include "core/service/profile.hpp"
#include "src/lapack/block_columns.hpp"

namespace dod {

template <class T>
class PackedPanels {
 public:
  // Panels have at most so many rows, and the columns of their block.
  PackedPanels(int64_t rows, const BlockColumns& blocks, int threads) {
    core::initialize_kernel_info(processor_profile().code_path, kernel_);
    const int64_t width = blocks.most_width(), tile = kernel_.block_rows;
    panel_room_ = (rows + tile - 1) / tile * tile * width;
    block_room_ = (width + tile + kernel_.block_cols) * width;
    memory_ = allocate<T>(BlockColumns::kPanelsInUse * panel_room_ + threads * block_room_);
  }
  explicit operator bool() const { return memory_ != nullptr; }

  // Keeps a panel until BlockColumns makes the one that is kPanelsInUse later.
  void pack(int64_t panel, const Matrix<const T>& a, int thread) const {
    const T one(1);
    for (int64_t i = 0; i < a.rows; i += kernel_.block_rows) {
      const auto rows =
          describe('N', a.at(i, 0), std::min(kernel_.block_rows, a.rows - i), a.columns, a.ld);
      const auto packed = describe_packed(work(thread), a.columns, kernel_.block_rows);
      kernel_.pack_a(&rows, &packed, &one);
      stream(work(thread), kernel_.block_rows * a.columns, place_of(panel) + i * a.columns);
    }
    _mm_sfence();
  }

  // C -= A B for a packed panel A. B is no wider than the widest block.
  void subtract_product(int64_t panel, const Matrix<const T>& b, const Matrix<T>& c,
                        int thread) const {
    if (c.empty()) return;
    const T one(1), minus_one(-1);
    const auto packed_a = describe_packed(place_of(panel), b.rows, c.rows);
    const auto packed_b = describe_packed(work(thread), b.rows, b.columns);
    const auto from = describe('N', b.data, b.rows, b.columns, b.ld);
    const auto to = describe_result(c.data, c.rows, c.columns, c.ld);
    kernel_.pack_b(&from, &packed_b, &one);
    kernel_.compute_packed(&minus_one, &packed_a, &packed_b, &one, &to);
  }

 private:
  static blas_matrix_desc describe_packed(const T* memory, int64_t depth, int64_t length) {
    return describe_result(const_cast<T*>(memory), depth, length, depth);
  }

  // Writes past the caches. Other cores hold what lay here before, and a processor takes each line
  // from them one by one before it writes to it: that would last ten times as long.
  static void stream(const T* from, int64_t count, T* to) {
    typedef float Vec __attribute__((vector_size(16)));
    const auto* source = reinterpret_cast<const Vec*>(from);
    auto* target = reinterpret_cast<Vec*>(to);
    for (int64_t i = 0; i < count * int64_t(sizeof(T)) / 16; ++i) {
      __builtin_nontemporal_store(source[i], target + i);
    }
  }

  T* place_of(int64_t panel) const {
    return memory_.get() + panel % BlockColumns::kPanelsInUse * panel_room_;
  }
  T* work(int thread) const {
    return memory_.get() + BlockColumns::kPanelsInUse * panel_room_ + thread * block_room_;
  }

  blas_kernel_info<T> kernel_;
  int64_t panel_room_, block_room_;  // elements
  Buffer<T> memory_;
};

}  // namespace dod
