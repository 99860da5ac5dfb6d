// Packed triangles, and their copies in a square, where the threaded routines do the work.
#pragma once

#include <algorithm>

#include "core/blas/matrix.hpp"
#include "core/blas/triangle.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod {

// One triangle of a square matrix, packed by columns. It owns nothing.
template <class T>
struct PackedTriangle {
  Triangle triangle;
  T* data;
  int64_t n;

  // The rows that column j has, and where it lies: element (i, j) is column(j)[i].
  Range rows(int64_t j) const { return StoredTriangle(triangle, n).stored(j); }
  T* column(int64_t j) const {
    return data + (triangle == Triangle::kUpper ? j * (j + 1) / 2 : j * (2 * n - j - 1) / 2);
  }
  int64_t elements() const { return n * (n + 1) / 2; }

  operator PackedTriangle<const T>() const { return {triangle, data, n}; }
};

// Calls copy(packed, full, step, count) for all runs of stored elements in a block of a packed
// triangle; full holds the block as operation has it, and its elements of a run are step apart.
template <class T, class F, class Copy>
void copy_block(const PackedTriangle<T>& packed, Range rows, Range columns, Operation operation,
                F* full, int64_t ld, const Copy& copy) {
  if (rows.length <= 0 || columns.length <= 0) return;
  constexpr int64_t kTile = 24;  // so many cache lines on either side of a transposition
  const bool plain = operation == Operation::kPlain;
  const int64_t down = plain ? 1 : ld, right = plain ? ld : 1;
  const int64_t height = plain ? rows.length : kTile;
  const int64_t across = (columns.length + kTile - 1) / kTile;
  const int64_t tiles = (rows.length + height - 1) / height * across;
  const double elements =
      std::min(double(rows.length) * double(columns.length), double(packed.elements()));
  run_parts(tiles, threads_for({.bytes = elements * 2 * sizeof(T)}), [&](int64_t tile) {
    const int64_t top = rows.start + tile / across * height;
    const int64_t left = columns.start + tile % across * kTile;
    const int64_t bottom = std::min(top + height, rows.end());
    for (int64_t j = left; j < std::min(left + kTile, columns.end()); ++j) {
      const Range stored = packed.rows(j);
      const int64_t first = std::max(top, stored.start), end = std::min(bottom, stored.end());
      if (first >= end) continue;
      copy(packed.column(j) + first,
           full + (first - rows.start) * down + (j - columns.start) * right, down, end - first);
    }
  });
}

// A square with the triangle in it; the rest is not set. Null when memory is short.
template <class T>
class FullStorage {
 public:
  explicit FullStorage(const PackedTriangle<const T>& packed)
      : n_(packed.n), buffer_(allocate<T>(n_ * n_)) {
    if (!buffer_) return;
    copy_block(packed, {0, n_}, {0, n_}, Operation::kPlain, buffer_.get(), n_,
               [](const T* from, T* to, int64_t, int64_t count) { std::copy_n(from, count, to); });
  }

  explicit operator bool() const { return buffer_ != nullptr; }
  Matrix<T> matrix() const { return {buffer_.get(), n_, n_, n_}; }

  // Packs the leading rows and columns again.
  void pack(int64_t leading, const PackedTriangle<T>& to) const {
    copy_block(
        to, {0, leading}, {0, leading}, Operation::kPlain, buffer_.get(), n_,
        [](T* target, const T* from, int64_t, int64_t count) { std::copy_n(from, count, target); });
  }

 private:
  int64_t n_;
  Buffer<T> buffer_;
};

// The first zero on a diagonal, counted from 1, or 0. diagonal(j) is its element j.
template <class DiagonalElement>
int64_t first_zero(int64_t n, DiagonalElement diagonal) {
  for (int64_t j = 0; j < n; ++j) {
    if (diagonal(j) == decltype(diagonal(j)){}) return j + 1;
  }
  return 0;
}

}  // namespace dod
