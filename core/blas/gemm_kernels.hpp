// Our own arithmetic of the matrix product: panels, and products of panels or of plain operands,
// for each element type and instruction set.
#pragma once

#include <cstdint>

#include "core/service/arithmetic.hpp"

namespace dod::core {

// A piece of an operand to be packed, width x depth: element (i, l) is x[i * across + l * along].
// The width is cut into panels as wide as a register tile; panel by panel, all i of one l lie
// together. A panel has room for pitch elements of depth; a narrow last one is filled up with
// zeros.
template <class T>
struct Piece {
  int64_t width, depth;
  const T* x;
  int64_t across, along;
  T scale;
  bool conjugate;
  T* panels;
  int64_t pitch;
};

// C = alpha A B + beta C, m x n with inner dimension k. C is not read where beta is 0. Packed
// operands have the pitch of their panels; plain ones are A(i, l) = a[i + l * a_pitch] and B(l, j)
// = b[l * b_step + j * b_pitch], or its conjugate.
template <class T>
struct Product {
  int64_t m, n, k;
  T alpha;
  const T* a;
  int64_t a_pitch;
  const T* b;
  int64_t b_pitch, b_step;
  bool conjugate_b;
  T beta;
  T* c;
  int64_t ldc;
};

template <class T>
struct GemmKernel {
  int64_t rows, cols;  // of a register tile, and so the widths of the panels of A and B
  void (*pack_a)(const Piece<T>&);
  void (*pack_b)(const Piece<T>&);
  void (*multiply)(const Product<T>&);          // packed operands
  void (*multiply_plain_b)(const Product<T>&);  // B where it lies: for a C with few rows
  void (*multiply_plain)(const Product<T>&);    // both: for small products
};

// The kernel for a code path of the processor profile.
template <class T>
const GemmKernel<T>& gemm_kernel(int32_t code_path);

// Depth of the panels: one tile's width of B takes half of a 32 KB first-level cache. All roads cut
// the inner dimension alike, so that a sum is added up in the same order on each.
template <class T>
constexpr int64_t kDepth = 2048 / sizeof(Real<T>);

inline int64_t round_up(int64_t n, int64_t unit) { return (n + unit - 1) / unit * unit; }

// Rows of A whose panels stay in the second-level cache while columns of B pass by.
template <class T>
constexpr int64_t block_rows(int64_t tile_rows) {
  constexpr int64_t kBytes = 448 << 10;
  return kBytes / int64_t(kDepth<T> * sizeof(T)) / tile_rows * tile_rows;
}

}  // namespace dod::core
