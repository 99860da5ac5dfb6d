// Packs alpha op(A) or alpha op(B) into a caller's buffer, for many products with the same matrix.
#include "src/blas/gemm_pack.hpp"

#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "src/blas/product.hpp"

namespace dod {
namespace {

// Panels spare the kernels their own packing. It costs little where the operand is narrow, and a
// product that is hardly more than a matrix-vector one does without.
bool prefers_panels(int64_t length, int64_t other_length) {
  constexpr int64_t kNarrow = 96;
  return dod_blas_get_kernel_api_version() == 2 && length >= kNarrow && other_length > 1;
}

#define COPY(p, T)                                                                                 \
  void copy(char trans, int64_t rows, int64_t columns, T alpha, const T* x, int64_t ld, T* packed, \
            int64_t packed_ld) {                                                                   \
    dod_blas_x##p##gemm_pack(&trans, &rows, &columns, &alpha, x, &ld, packed, &packed_ld);         \
  }
DOD_FOR_EACH_REAL(COPY)

template <class T>
void pack_plain(char trans, const blas_matrix_desc& operand, T alpha, T* dest) {
  packed_header* header = header_of(dest);
  const int64_t huge_page = round_up(reinterpret_cast<intptr_t>(header), kHugePage);
  header->format_tag = kPlainFormat;
  header->data_offset = (huge_page + kPage - reinterpret_cast<intptr_t>(dest)) / sizeof(T);
  const int64_t ld = padded_ld<T>(operand.rows);
  run_team(threads_for<T>(operand.rows * operand.cols), [&](Member member) {
    const Grid grid = square_grid(operand.rows, operand.cols, member.size);
    const Range rows =
        balanced_range(operand.rows, member.index % grid.rows, grid.rows, 64 / sizeof(T));
    const Range columns = balanced_range(operand.cols, member.index / grid.rows, grid.columns);
    if (rows.length <= 0 || columns.length <= 0) return;
    copy(trans, rows.length, columns.length, alpha,
         elements<T>(view(operand, rows.start, columns.start, 0, 0)), operand.ld,
         dest + header->data_offset + rows.start + columns.start * ld, ld);
  });
}

template <class T>
void pack_panels(bool is_a, const blas_matrix_desc& operand, T alpha, T* dest) {
  PanelKernel<T> kernel;
  kernel.buffers.kind = is_a ? kPanelA : kPanelB;
  kernel.buffers.attach_fn(dest, &kernel.buffers);
  kernel.buffers.header->format_tag = kPanelFormat;
  const int64_t length = is_a ? operand.rows : operand.cols, k = is_a ? operand.cols : operand.rows;
  const auto panels = PanelSource<T>::whole(kernel, is_a, length);
  const int64_t depth = kernel.buffers.block_k, width = 8 * panels.unit();
  const int64_t across = pieces(length, width), count = pieces(k, depth) * across;
  run_team(threads_for<T>(length * k), [&](Member member) {
    for (int64_t piece = member.index; piece < count; piece += member.size) {
      const int64_t l = piece / across * depth, j = piece % across * width;
      const Range inner{l, std::min(depth, k - l)}, part{j, std::min(width, length - j)};
      panels.pack(operand, inner, part, alpha, panels.panel(inner, part));
    }
  });
}

template <class T>
void pack(char identifier, char trans, int64_t m, int64_t n, int64_t k, T alpha, const T* src,
          int64_t ld, T* dest) {
  const bool is_a = is_letter(identifier, 'A');
  if (!is_a && !is_letter(identifier, 'B')) return;
  const blas_matrix_desc operand =
      is_a ? describe(trans, src, m, k, ld) : describe(trans, src, k, n, ld);
  if (prefers_panels(is_a ? m : n, is_a ? n : m) && alpha != T{}) {
    pack_panels(is_a, operand, alpha, dest);
  } else {
    pack_plain(trans, operand, alpha, dest);
  }
}

// Enough for either format, wherever the buffer starts.
template <class T>
uint64_t packed_size(char identifier, int64_t m, int64_t n, int64_t k) {
  const bool is_a = is_letter(identifier, 'A');
  const int64_t rows = is_a ? m : k, columns = is_a ? k : n;
  const PanelKernel<T> kernel;
  const auto panels = PanelSource<T>::whole(kernel, is_a, is_a ? m : n);
  const int64_t plain = kHugePage + kPage + padded_ld<T>(rows) * columns * int64_t(sizeof(T));
  return std::max(plain, 2 * kPage + panels.room() * k * int64_t(sizeof(T)));
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  uint64_t dod_blas_##p##gemm_pack_get_size(const char* identifier, const int64_t* m,            \
                                            const int64_t* n, const int64_t* k) {                \
    return dod::packed_size<T>(*identifier, *m, *n, *k);                                         \
  }                                                                                              \
  void dod_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m,      \
                               const int64_t* n, const int64_t* k, const T* alpha, const T* src, \
                               const int64_t* ld, T* dest) {                                     \
    dod::pack(*identifier, *trans, *m, *n, *k, *alpha, src, *ld, dest);                          \
  }
DOD_FOR_EACH_REAL(EXPORT)
