// Packs alpha op(A) or alpha op(B) into a caller's buffer, for many products with the same matrix.
#include "src/blas/gemm_pack.hpp"

#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "core/service/profile.hpp"

namespace dod {
namespace {

// Panels spare the kernels their own packing. It costs little where the operand is narrow, and a
// product that is hardly more than a matrix-vector one does without.
bool prefers_panels(int64_t length, int64_t other_length) {
  // With API version 2, a length of 96 gets panels if the other length is at least 2; a length of
  // 95 stays plain.
  constexpr int64_t kNarrow = 96;
  return dod_blas_get_kernel_api_version() == 2 && length >= kNarrow && other_length > 1;
}

// The plain format starts a page after a huge page.
template <class T, class Routine>
void pack_plain(T alpha, const Operand<T>& x, T* buffer, Routine* copy) {
  packed_header* const header = header_of(buffer);
  // A header exactly on a huge page boundary is not moved by the rounding, so the extra page is
  // what keeps the data clear of it.
  const int64_t data = round_up(reinterpret_cast<intptr_t>(header), kHugePage) + kPage;
  header->format_tag = kPlainFormat;
  // Counted from the caller's pointer, not from the header, because packed_data adds it to that
  // pointer. It must be stored before packed_data is called below.
  header->data_offset = (data - reinterpret_cast<intptr_t>(buffer)) / sizeof(T);
  const int64_t m = x.rows(), n = x.columns();
  // For 100 rows of double, 800 bytes round up to 2048, and 512 more make a leading dimension of
  // 320 elements.
  const Matrix<T> packed{packed_data(buffer), m, n, padded_ld<T>(m)};
  run_grid(m, n, square_grid({m, n, 1}, threads_for<T>(m * n)), [&](const Block& block) {
    const Operand<T> from = x.block(block.rows, block.columns);
    const Matrix<T> to = packed.block(block.rows, block.columns);
    ByValue{copy}(x.operation, to.rows, to.columns, alpha, from.stored.data, from.stored.ld,
                  to.data, to.ld);
  });
}

// Panels start on the next page after the header.
template <class T>
void pack_panels(bool is_a, T alpha, const Operand<T>& x, T* buffer) {
  packed_header* const header = header_of(buffer);
  const int64_t data = round_up(reinterpret_cast<intptr_t>(header + 1), kPage);
  header->format_tag = kPanelFormat;
  // Later products choose their kernels by this recorded mode, since the layout of the panels
  // depends on it.
  header->code_path = dod_serv_cpu_detect();
  header->data_offset = (data - reinterpret_cast<intptr_t>(buffer)) / sizeof(T);
  const GemmKernel<T> kernel = gemm_kernel<T>(header->code_path);
  const int64_t length = is_a ? x.rows() : x.columns(), k = is_a ? x.columns() : x.rows();
  const auto panels = PanelSource<T>::whole(kernel, is_a, length, packed_data(buffer));
  // Pieces are whole multiples of the panel unit, so no two threads write into the same panel.
  const int64_t width = 8 * panels.unit(), across = pieces(length, width);
  run_parts(pieces(k, kernel.depth) * across, threads_for<T>(length * k), [&](int64_t piece) {
    // Pieces run across first, then along the inner dimension: with across = 3, piece 7 is the
    // second one of the third inner block.
    const int64_t l = piece / across * kernel.depth, j = piece % across * width;
    const Range inner{l, std::min(kernel.depth, k - l)}, part{j, std::min(width, length - j)};
    // Alpha is multiplied in here, which is why a later product with these panels uses a factor of
    // 1.
    panels.pack(alpha, x, inner, part, panels.panel(inner, part));
  });
}

template <class T, class Routine>
void pack(char identifier, char trans, int64_t m, int64_t n, int64_t k, T alpha, const T* src,
          int64_t ld, T* buffer, Routine* copy) {
  const bool is_a = is_letter(identifier, 'A');
  // Any other identifier leaves the buffer untouched, header included.
  if (!is_a && !is_letter(identifier, 'B')) return;
  // Sizes are those after op: A is m by k and B is k by n.
  const Operand<T> x(operation_of(trans), src, is_a ? m : k, is_a ? k : n, ld);
  // Only the sizes of C decide, not k. A zero alpha takes the plain format whatever the sizes.
  if (prefers_panels(is_a ? m : n, is_a ? n : m) && alpha != T{}) {
    pack_panels(is_a, alpha, x, buffer);
  } else {
    pack_plain(alpha, x, buffer, copy);
  }
}

// Enough for either format in every mode, wherever the buffer starts.
template <class T>
uint64_t packed_size(char identifier, int64_t m, int64_t n, int64_t k) {
  const bool is_a = is_letter(identifier, 'A');
  const int64_t rows = is_a ? m : k, columns = is_a ? k : n;
  // Data of the plain format starts less than a huge page and a page after the buffer, even at the
  // worst alignment.
  int64_t size = kHugePage + kPage + padded_ld<T>(rows) * columns * int64_t(sizeof(T));
  for (const int32_t code_path : {kBaseline, kAvx2, kAvx512}) {
    // The null pointer is never followed, as only room() is asked: the length rounded up to the
    // unit of that mode.
    const auto panels =
        PanelSource<T>::whole(gemm_kernel<T>(code_path), is_a, is_a ? m : n, nullptr);
    // Aligning the header to 128 bytes, the header itself and the rounding to a page together stay
    // below two pages.
    size = std::max(size, 2 * kPage + panels.room() * k * int64_t(sizeof(T)));
  }
  return size;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                              \
  uint64_t dod_blas_##p##gemm_pack_get_size(const char* identifier, const int64_t* m,             \
                                            const int64_t* n, const int64_t* k) {                 \
    return dod::packed_size<T>(*identifier, *m, *n, *k);                                          \
  }                                                                                               \
  void dod_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m,       \
                               const int64_t* n, const int64_t* k, const T* alpha, const T* src,  \
                               const int64_t* ld, T* dest) {                                      \
    dod::pack(*identifier, *trans, *m, *n, *k, *alpha, src, *ld, dest, dod_blas_x##p##gemm_pack); \
  }
DOD_FOR_EACH_REAL(EXPORT)
