// The panels of a QR factorization by block columns, packed once for all threads: their vectors as
// they are and adjoined, for the two products that bring them to a block.
#pragma once

#include "src/lapack/packed_panels.hpp"
#include "src/lapack/reflectors.hpp"

namespace dod {

template <class T>
class PackedReflectors {
 public:
  // Panels have at most so many rows, and the columns of their block.
  PackedReflectors(int64_t rows, const BlockColumns& blocks, int threads)
      : blocks_(blocks), width_(round_up(blocks.most_width(), 16)) {
    const int64_t tile = std::max(kernel_.tile.rows, kernel_.tile.columns);
    depth_ = round_up(std::max(kernel_.depth, width_), kernel_.tile.rows);
    row_room_ = round_up(width_, tile);
    vectors_room_ = (rows + kernel_.tile.rows) * row_room_;  // the last tile may be short of rows
    panel_room_ = width_ * width_ + 2 * vectors_room_;
    thread_room_ = width_ * width_ + depth_ * row_room_;
    memory_ = allocate<T>(BlockColumns::kPanelsInUse * panel_room_ + threads * thread_room_);
  }
  explicit operator bool() const { return memory_ != nullptr; }

  // The place of a panel's triangular factor.
  Matrix<T> factor(int64_t panel) const {
    const int64_t count = blocks_.columns(panel).length;
    return {memory_of(panel), count, count, width_};
  }

  // Keeps the vectors below a panel's diagonal, and the factor, until BlockColumns makes the panel
  // that is kPanelsInUse later.
  void pack(int64_t panel, const Matrix<const T>& a, int thread) const {
    const int64_t count = a.columns;
    const Matrix<T> units{square_of(thread), count, count, count};
    set_columns(Part::kAll, count, {0, count}, T(0), T(1), units.data, units.ld);
    for (int64_t j = 0; j < count; ++j)
      std::copy(a.at(j + 1, j), a.at(count, j), units.at(j + 1, j));
    each_piece(count, a.rows, [&](Range rows) {
      const Operand<T> v(rows.start == 0 ? units : a.rows_of(rows));
      keep(v, vectors_of(panel, rows), thread);
      keep(adjoint(v), adjoined_of(panel, rows), thread);
    });
    _mm_sfence();
  }

  // C = Q^H C for a panel's Q and the rows of C that it reaches. C is no wider than the widest
  // block.
  void apply(int64_t panel, const Matrix<T>& c, int thread) const {
    const Matrix<T> t = factor(panel);
    const int64_t count = t.columns;
    const Matrix<T> w{square_of(thread), count, c.columns, count};
    each_piece(count, c.rows, [&](Range rows) {
      multiply(T(1), adjoined_of(panel, rows), pack_b(c.rows_of(rows), thread), T(rows.start > 0),
               w);
    });
    OneThread::trmm(Side::kLeft, Triangle::kUpper, Diagonal::kStored, T(1), adjoint<T>(t), w);
    const Matrix<T> packed_w = pack_b(w, thread);
    each_piece(count, c.rows, [&](Range rows) {
      multiply(T(-1), vectors_of(panel, rows), packed_w, T(1), c.rows_of(rows));
    });
  }

 private:
  // The first rows, where the vectors have their ones, and then as many at a time as suit the
  // caches.
  template <class Each>
  void each_piece(int64_t count, int64_t rows, Each each) const {
    each(Range{0, count});
    for (int64_t i = count; i < rows; i += depth_) each(Range{i, std::min(depth_, rows - i)});
  }

  // Packed operands have the inner dimension down.
  static Matrix<T> panels(T* memory, int64_t depth, int64_t length) {
    return {memory, depth, length, depth};
  }

  void keep(const Operand<T>& a, T* place, int thread) const {
    const Matrix<T> packed = panels(work_of(thread), a.columns(), a.rows());
    kernel_.pack_a(T(1), a, packed);
    stream(packed.data, round_up(a.rows(), kernel_.tile.rows) * a.columns(), place);
  }

  Matrix<T> pack_b(const Matrix<T>& b, int thread) const {
    const Matrix<T> packed = panels(work_of(thread), b.rows, b.columns);
    kernel_.pack_b(T(1), b, packed);
    return packed;
  }

  // C = alpha A B + beta C for packed operands.
  void multiply(T alpha, T* a, const Matrix<T>& b, T beta, const Matrix<T>& c) const {
    kernel_.multiply({alpha, transposed(panels(a, b.rows, c.rows)), b, beta, c});
  }

  T* memory_of(int64_t panel) const {
    return memory_.get() + panel % BlockColumns::kPanelsInUse * panel_room_;
  }
  // The places of some rows of its vectors, as they are and adjoined.
  T* vectors_of(int64_t panel, Range rows) const {
    return memory_of(panel) + width_ * width_ + rows.start * row_room_;
  }
  T* adjoined_of(int64_t panel, Range rows) const {
    return vectors_of(panel, rows) + vectors_room_;
  }
  T* square_of(int thread) const {
    return memory_.get() + BlockColumns::kPanelsInUse * panel_room_ + thread * thread_room_;
  }
  T* work_of(int thread) const { return square_of(thread) + width_ * width_; }

  const GemmKernel<T> kernel_ = gemm_kernel<T>();
  const BlockColumns& blocks_;
  int64_t width_, depth_;                                       // of squares; of packed operands
  int64_t row_room_, vectors_room_, panel_room_, thread_room_;  // elements
  Buffer<T> memory_;
};

}  // namespace dod
