// LU factorization by block columns, with or without interchanges.
#pragma once

#include <emmintrin.h>

#include <algorithm>

#include "core/blas/level3.hpp"
#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "core/service/profile.hpp"
#include "src/service/team.hpp"
#include "src/lapack/block_columns.hpp"

namespace dod {

template <class T>
struct LuMatrix {
  int64_t m, n;
  T* a;
  int64_t lda;
  int64_t info = 0;  // the first column whose pivot is zero

  T* at(int64_t i, int64_t j) const { return a + i + j * lda; }

  // Zero pivots are noted in the order of their columns.
  void note_zero_pivot(int64_t column) {
    if (!info) info = column;
  }
  // The rows of U that the factored columns give to others.
  void solve(Range factored, Range others) const {
    core::trsm('L', 'L', 'N', 'U', factored.length, others.length, 1,
               at(factored.start, factored.start), lda, at(factored.start, others.start), lda);
  }
};

// What the panels hold below their squares, packed once for all threads. That also keeps the
// threads away from the panels themselves: a processor that reads a matrix row by row fetches
// beyond the last column that it is asked for, and would take the next panel from the thread that
// works on it.
template <class T>
class PackedPanels {
 public:
  PackedPanels(const LuMatrix<T>& lu, const BlockColumns& blocks, int threads)
      : lu_(lu), blocks_(blocks) {
    core::initialize_kernel_info(processor_profile().code_path, kernel_);
    const int64_t width = blocks.most_width(), tile = kernel_.block_rows;
    panel_room_ = (lu.m + tile - 1) / tile * tile * width;
    block_room_ = (width + tile + kernel_.block_cols) * width;
    memory_ = allocate<T>(BlockColumns::kPanelsInUse * panel_room_ + threads * block_room_);
  }
  explicit operator bool() const { return memory_ != nullptr; }

  void pack(int64_t panel, int thread) const {
    const Range columns = blocks_.columns(panel);
    const T one(1);
    for (int64_t i = columns.end(); i < lu_.m; i += kernel_.block_rows) {
      const auto rows = describe('N', lu_.at(i, columns.start),
                                 std::min(kernel_.block_rows, lu_.m - i), columns.length, lu_.lda);
      const auto packed = describe_packed(work(thread), columns.length, kernel_.block_rows);
      kernel_.pack_a(&rows, &packed, &one);
      stream(work(thread), kernel_.block_rows * columns.length,
             place_of(panel) + (i - columns.end()) * columns.length);
    }
    _mm_sfence();
  }

  // Brings a panel to what a block has below the panel's square.
  void subtract_product(int64_t panel, int64_t block, int thread) const {
    const Range columns = blocks_.columns(panel), others = blocks_.columns(block);
    const int64_t rows = lu_.m - columns.end();
    if (rows == 0) return;
    const T one(1), minus_one(-1);
    const auto l = describe_packed(place_of(panel), columns.length, rows);
    const auto u = describe_packed(work(thread), columns.length, others.length);
    const auto from =
        describe('N', lu_.at(columns.start, others.start), columns.length, others.length, lu_.lda);
    const auto c =
        describe_result(lu_.at(columns.end(), others.start), rows, others.length, lu_.lda);
    kernel_.pack_b(&from, &u, &one);
    kernel_.compute_packed(&minus_one, &l, &u, &one, &c);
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

  const LuMatrix<T>& lu_;
  const BlockColumns& blocks_;
  blas_kernel_info<T> kernel_;
  int64_t panel_room_, block_room_;  // elements
  Buffer<T> memory_;
};

// Factors the first columns of a matrix and brings them to all others. factor(columns) makes them a
// panel and returns the first of them, from 1, whose pivot is zero, or 0; interchange(factored,
// others) brings the interchanges of factored columns to others. False, with nothing done, when
// memory is short.
template <class T, class Factor, class Interchange>
bool factor_by_blocks(LuMatrix<T>& lu, int64_t factored, int64_t least_width, int64_t most_width,
                      int threads, Factor factor, Interchange interchange) {
  BlockColumns blocks(lu.n, factored, least_width, most_width, threads);
  if (!blocks) return false;
  const PackedPanels<T> packed(lu, blocks, threads);
  if (!packed) return false;
  run_team(threads, [&](Member me) {
    const auto apply = [&](int64_t panel, int64_t block) {
      interchange(blocks.columns(panel), blocks.columns(block));
      lu.solve(blocks.columns(panel), blocks.columns(block));
      packed.subtract_product(panel, block, me.index);
    };
    const auto make_panel = [&](int64_t block) {
      const Range columns = blocks.columns(block);
      if (const int64_t zero = factor(columns)) lu.note_zero_pivot(columns.start + zero);
      packed.pack(block, me.index);
    };
    const auto settle = [&](int64_t panel) {
      interchange(blocks.columns_after(panel), blocks.columns(panel));
    };
    blocks.run(me, apply, make_panel, settle);
  });
  return true;
}

}  // namespace dod
