// Sequential products of a stored BSR matrix with dense columns, and solves; a single vector is one
// column.
#pragma once

#include "core/spblas/csr.hpp"

namespace dod {

// A matrix of square blocks: a Csr of which each entry names a block, whose elements lie together.
template <class T, class I>
struct Bsr {
  Csr<T, I> blocks;  // rows, columns, indices and positions count blocks
  int64_t size;      // rows of a block
  bool by_rows;      // how its elements lie
  // For triangular and diagonal variants: whether blocks on the diagonal count as a whole.
  // Otherwise the triangle cuts through them.
  bool whole_diagonal;

  const T* block(int64_t entry) const { return blocks.val + entry * size * size; }
  int64_t place(int64_t i, int64_t j) const { return by_rows ? i * size + j : i + j * size; }
  int64_t diagonal_rows() const { return size * blocks.diagonal_rows(); }
};

// What LU with partial pivoting leaves of each diagonal block: size^2 elements by columns, and the
// rows exchanged, counted from 1. None with lu null.
template <class T>
struct BlockFactors {
  const T* lu;
  const int64_t* pivots;
};

// The kernels do for BSR what those of the same name do for CSR, but both dense matrices lie alike.
// gather and scatter take a range of block rows; reach and the dense matrices count single rows. A
// solve with whole diagonal blocks takes their factors, or factors them itself; there a diagonal
// matrix has transposes too. Without memory it leaves NaN and returns false.
#define DOD_DECLARE(w, I, p, T)                                                            \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##bsr_gather(                                \
      const Bsr<T, I>& a, const Variant& variant, const Range& block_rows, const T& alpha, \
      const Dense<const T>& b, const T& beta, const Dense<T>& c);                          \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##bsr_scatter(                               \
      const Bsr<T, I>& a, const Variant& variant, const Range& block_rows, const T& alpha, \
      const Dense<const T>& b, const Dense<T>& c, Range& reach);                           \
  extern "C" DOD_EXPORT bool dod_spblas_##w##p##bsr_solve(                                 \
      const Bsr<T, I>& a, const Variant& variant, const Dense<T>& x,                       \
      const BlockFactors<T>& factors);                                                     \
  DOD_BSR_KERNEL(w, I, p, T, gather)                                                       \
  DOD_BSR_KERNEL(w, I, p, T, scatter)                                                      \
  DOD_BSR_KERNEL(w, I, p, T, solve)
#define DOD_BSR_KERNEL(w, I, p, T, kernel)                \
  namespace core {                                        \
  auto bsr_##kernel(const Bsr<T, I>& a, auto&&... rest) { \
    return dod_spblas_##w##p##bsr_##kernel(a, rest...);   \
  }                                                       \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_BSR_KERNEL
#undef DOD_DECLARE

}  // namespace dod
