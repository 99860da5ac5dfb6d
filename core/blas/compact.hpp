// Compact arrays: many small matrices of one shape, one in each lane of a vector, and their
// products and solves.
//
// A block has as many matrices as lanes. The same element of all of them lies side by side; of
// complex ones first the real parts, then the imaginary ones. Elements and blocks follow each other
// as the elements of a single matrix and single matrices do.
#pragma once

#include <dod/blas_compact.h>

#include <utility>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"

namespace dod {

constexpr bool is_compact(int32_t format) {
  return format >= DOD_COMPACT_128 && format <= DOD_COMPACT_512;
}

// The matrices of a block. In an unknown format they stand alone.
template <class T>
constexpr int64_t compact_lanes(int32_t format) {
  return is_compact(format) ? (16 << (format - DOD_COMPACT_128)) / sizeof(Real<T>) : 1;
}

template <class T>
struct Compact {
  T* data;
  int64_t lanes;
  int64_t rows, columns, down, right;  // of each matrix, and the steps between its elements
  int64_t extent;                      // the elements that it takes
  bool conjugated = false;

  // Matrices that lie by columns.
  Compact(int64_t lanes, T* data, int64_t rows, int64_t columns, int64_t ld)
      : data(data),
        lanes(lanes),
        rows(rows),
        columns(columns),
        down(1),
        right(ld),
        extent(ld * columns) {}

  T* block(int64_t index) const { return data + index * lanes * extent; }
  int64_t blocks(int64_t matrices) const { return (matrices + lanes - 1) / lanes; }

  Compact transposed() const {
    Compact turned = *this;
    std::swap(turned.rows, turned.columns);
    std::swap(turned.down, turned.right);
    return turned;
  }
  // With the last element of each matrix first: an upper triangle becomes a lower one.
  Compact reversed() const {
    Compact turned = *this;
    if (rows > 0 && columns > 0) {
      turned.data += ((rows - 1) * down + (columns - 1) * right) * lanes;
    }
    turned.down = -down;
    turned.right = -right;
    return turned;
  }
};

// C = alpha A B + beta C.
template <class T>
struct CompactProduct {
  T alpha;
  Compact<const T> a, b;
  T beta;
  Compact<T> c;
};

// X = alpha A^-1 X with lower triangles A.
template <class T>
struct CompactSolve {
  T alpha;
  Compact<const T> a;
  Diagonal diagonal;
  Compact<T> x;
};

// Separate matrices, whose columns lie ld elements apart, and a compact array.
template <class T, class Packed>
struct CompactCopy {
  T* const* matrices;
  int64_t count, ld;
  Compact<Packed> packed;
};

}  // namespace dod

// Each does some of the blocks.
#define DOD_DECLARE(p, T)                                                                       \
  DOD_EXPORT void dod_blas_x##p##gemm_compact(const dod::CompactProduct<T>* all, int64_t first, \
                                              int64_t count);                                   \
  DOD_EXPORT void dod_blas_x##p##trsm_compact(const dod::CompactSolve<T>* all, int64_t first,   \
                                              int64_t count);                                   \
  DOD_EXPORT void dod_blas_x##p##gepack_compact(const dod::CompactCopy<const T, T>* all,        \
                                                int64_t first, int64_t count);                  \
  DOD_EXPORT void dod_blas_x##p##geunpack_compact(const dod::CompactCopy<T, const T>* all,      \
                                                  int64_t first, int64_t count);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

#define DOD_KERNELS(p, T)                                                    \
  inline void run_blocks(const CompactProduct<T>& all, Range blocks) {       \
    dod_blas_x##p##gemm_compact(&all, blocks.start, blocks.length);          \
  }                                                                          \
  inline void run_blocks(const CompactSolve<T>& all, Range blocks) {         \
    dod_blas_x##p##trsm_compact(&all, blocks.start, blocks.length);          \
  }                                                                          \
  inline void run_blocks(const CompactCopy<const T, T>& all, Range blocks) { \
    dod_blas_x##p##gepack_compact(&all, blocks.start, blocks.length);        \
  }                                                                          \
  inline void run_blocks(const CompactCopy<T, const T>& all, Range blocks) { \
    dod_blas_x##p##geunpack_compact(&all, blocks.start, blocks.length);      \
  }
DOD_FOR_EACH_TYPE(DOD_KERNELS)
#undef DOD_KERNELS

}  // namespace dod
