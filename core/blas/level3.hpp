// What level-3 drivers and the core library's kernels exchange: operands, packed panels and the
// entry points that work on them. One set serves every matrix-matrix routine.
#pragma once

#include <dod/core/serv.h>

#include <cstdint>

#include "core/service/letter.hpp"
#include "core/service/share.hpp"

namespace dod {

// ---- Operands

// One operand as the operation uses it: op(X), so that rows and cols are those after transposition.
// A piece of an operand is a copy with another base, rows and cols.
struct blas_matrix_desc {
  char* base;  // address of element (0, 0)
  int64_t rows, cols;
  int64_t ld;         // of the stored matrix, in elements
  int64_t elem_size;  // bytes
  uint32_t flags;     // DescFlags
  char* (*elem_addr)(int64_t i, int64_t j, const blas_matrix_desc*);  // address of op(X)(i, j)
};

enum DescFlags : uint32_t {
  kPlain = 1,
  kTransposed = 2,
  kConjugated = 4  // and transposed
};

inline char* elem_addr_n(int64_t i, int64_t j, const blas_matrix_desc* x) {
  return x->base + (i + j * x->ld) * x->elem_size;
}
inline char* elem_addr_t(int64_t i, int64_t j, const blas_matrix_desc* x) {
  return x->base + (i * x->ld + j) * x->elem_size;
}

// Describes op(X), rows x cols, of a matrix stored by columns; any letter but N counts as a
// transposition.
template <class T>
blas_matrix_desc describe(char trans, const T* x, int64_t rows, int64_t cols, int64_t ld) {
  const uint32_t flags = is_letter(trans, 'N')   ? kPlain
                         : is_letter(trans, 'T') ? kTransposed
                         : is_letter(trans, 'C') ? kConjugated
                                                 : 0;
  return {reinterpret_cast<char*>(const_cast<T*>(x)), rows, cols, ld, sizeof(T), flags,
          flags == kPlain ? elem_addr_n : elem_addr_t};
}

// The same for a result, which is never transposed.
template <class T>
blas_matrix_desc describe_result(T* c, int64_t rows, int64_t cols, int64_t ld) {
  blas_matrix_desc result = describe('N', c, rows, cols, ld);
  result.flags = 0;
  return result;
}

// The rows x cols piece of x that starts at (i, j).
inline blas_matrix_desc view(const blas_matrix_desc& x, int64_t i, int64_t j, int64_t rows,
                             int64_t cols) {
  blas_matrix_desc piece = x;
  piece.base = x.elem_addr(i, j, &x);
  piece.rows = rows;
  piece.cols = cols;
  return piece;
}

template <class T>
T* elements(const blas_matrix_desc& x) {
  return reinterpret_cast<T*>(x.base);
}

// ---- Kernels

// The head of a buffer that holds a packed operand for later products. Word 0 and those without a
// name are free for the format's writer.
struct packed_header {
  int64_t data_offset;
  int64_t block_m, block_n, block_k;
  int64_t packed_block_rows, packed_block_cols, packed_block_depth;
  int64_t reserved[4];
  int64_t operand;     // 0 A, 1 B
  int64_t format_tag;  // 0 panels of the kernels, 1 a plain matrix
};

enum BufferKind : int32_t { kPanelA = 1, kPanelB = 2 };

// The blocks that suit the caches, and the panels that hold them: desc_a for block_m rows of A,
// desc_b for block_n columns of B, both block_k deep. A packed panel is addressed as (inner index,
// row of A or column of B): its element (0, j) lies j * ld elements after its base, for every j
// that is a multiple of the kernel's block_rows or block_cols. So ld is the depth that a panel has
// room for, and rows the depth it holds. Whoever has the memory sets base.
struct blas_gemm_buffers {
  blas_matrix_desc desc_a, desc_b;
  int64_t block_m, block_n, block_k;
  // Takes a caller's buffer for the panels of kind: its header is found, and the panels' base set.
  void (*attach_fn)(void* memory, blas_gemm_buffers*);
  int32_t kind;  // BufferKind
  packed_header* header;
};

// The entry points of the kernels for a code path of the processor profile.
template <class T>
struct blas_kernel_info {
  using Panel = const blas_matrix_desc*;
  // Copies alpha op(X) into a panel.
  void (*pack_a)(Panel a, Panel packed, const T* alpha);
  void (*pack_b)(Panel b, Panel packed, const T* alpha);
  // C = alpha A B + beta C from packed panels.
  void (*compute_packed)(const T* alpha, Panel a, Panel b, const T* beta, Panel c);
  // The rows and columns of C that one kernel step computes; panels are cut at multiples of them.
  int64_t block_rows, block_cols;
};

}  // namespace dod

// What the core library answers for each precision.
#define DOD_DECLARE_KERNEL_INTERFACE(p, T)                                                    \
  DOD_EXPORT void dod_blas_##p##gemm_initialize_kernel_info(int32_t code_path,                \
                                                            dod::blas_kernel_info<T>* info);  \
  DOD_EXPORT void dod_blas_##p##gemm_initialize_buffers(const dod::blas_kernel_info<T>* info, \
                                                        dod::blas_gemm_buffers* buffers);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE_KERNEL_INTERFACE)
DOD_END_C
#undef DOD_DECLARE_KERNEL_INTERFACE

namespace dod::core {

// The same as overloads over the element type.
#define DOD_OVERLOADS(p, T)                                                                     \
  inline void initialize_kernel_info(int32_t code_path, blas_kernel_info<T>& info) {            \
    dod_blas_##p##gemm_initialize_kernel_info(code_path, &info);                                \
  }                                                                                             \
  inline void initialize_buffers(const blas_kernel_info<T>& info, blas_gemm_buffers& buffers) { \
    dod_blas_##p##gemm_initialize_buffers(&info, &buffers);                                     \
  }
DOD_FOR_EACH_TYPE(DOD_OVERLOADS)
#undef DOD_OVERLOADS

}  // namespace dod::core
