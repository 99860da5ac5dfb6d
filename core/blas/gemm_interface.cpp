// The hooks of the level-3 interface for the general matrix product, over our own kernels.
#include <algorithm>
#include <cstdint>

#include "core/blas/gemm_kernels.hpp"
#include "core/blas/level3.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

constexpr int32_t kPageBytes = 4096;

// ---- Panels

char* panel_addr(int64_t, int64_t j, const blas_matrix_desc* x) {
  // The row index goes unused, so only the start of a strip can be asked for: j must be a multiple
  // of the kernel's block_rows or block_cols. With ld 256 and doubles, j = 8 lies 8 * 256 * 8 =
  // 16384 bytes after the base.
  return x->base + j * x->ld * x->elem_size;
}

template <class T>
blas_matrix_desc describe_panel(int64_t depth, int64_t length) {
  // The base stays null until the owner of the memory sets it, and ld is the full depth, so a
  // shallower panel keeps the same distance between strips.
  return {nullptr, depth, length, depth, sizeof(T), 0, panel_addr};
}

// A caller's buffer starts with the header; the panels follow on the next page.
void attach_panels(void* memory, blas_gemm_buffers* buffers) {
  // The buffer's kind must be set before this call, as it decides which base is written. The
  // header starts at most 127 bytes into the memory, so adding 128 and its size before rounding
  // keeps the panels clear of it. Memory at 4196 puts the header at 4224 and the panels at 8192.
  // Up to 4327 bytes go before the panels.
  const auto address = reinterpret_cast<uintptr_t>(memory);
  buffers->header = reinterpret_cast<packed_header*>(round_up(address, 128));
  char* panels = static_cast<char*>(memory) +
                 (round_up(address + 128 + sizeof(packed_header), kPageBytes) - address);
  (buffers->kind == kPanelA ? buffers->desc_a : buffers->desc_b).base = panels;
}

template <class T>
void plan_buffers(const blas_kernel_info<T>& info, blas_gemm_buffers& buffers) {
  // This also clears kind, header and both bases, so whatever a driver sets there must come
  // afterwards. block_n shrinks with the element size: 192 columns for double, 96 for a complex
  // double.
  buffers = {};
  buffers.block_k = kDepth<T>;
  buffers.block_m = block_rows<T>(info.block_rows);
  buffers.block_n = 1536 / sizeof(T);
  buffers.desc_a = describe_panel<T>(buffers.block_k, buffers.block_m);
  buffers.desc_b = describe_panel<T>(buffers.block_k, buffers.block_n);
  buffers.attach_fn = attach_panels;
}

// ---- Hooks

// Where op(X)(i, j) lies: x[i * down + j * right].
struct Strides {
  // With ld 10, op(X)(2, 3) is element 32 of a plain matrix and element 23 of a transposed one.
  // All flags but kPlain count as transposed, even the 0 that describe_result leaves.
  int64_t down, right;
  explicit Strides(const blas_matrix_desc& x)
      : down(x.flags == kPlain ? 1 : x.ld), right(x.flags == kPlain ? x.ld : 1) {}
};

// The hooks have no argument that says which kernel they belong to, so there is a set for each.
template <class T, int32_t code_path>
struct Hooks {
  using Panel = const blas_matrix_desc*;
  static const GemmKernel<T>& kernel() { return gemm_kernel<T>(code_path); }

  static void pack_a(Panel a, Panel packed, const T* alpha) {
    const Strides at(*a);
    kernel().pack_a({a->rows, a->cols, elements<T>(*a), at.down, at.right, *alpha,
                     a->flags == kConjugated, elements<T>(*packed), packed->ld});
  }

  // Columns come before rows here, and the strides change places with them, so that the length
  // along C is first and the depth second, as for A.
  static void pack_b(Panel b, Panel packed, const T* alpha) {
    const Strides at(*b);
    kernel().pack_b({b->cols, b->rows, elements<T>(*b), at.right, at.down, *alpha,
                     b->flags == kConjugated, elements<T>(*packed), packed->ld});
  }

  // Packed panels have the inner index first, so a->rows is the depth, while C gives the size of
  // the result. Since alpha is applied here and in packing too, a driver must pass the real factor
  // in one place and 1 in the others.
  static void compute_packed(const T* alpha, Panel a, Panel b, const T* beta, Panel c) {
    kernel().multiply({c->rows, c->cols, a->rows, *alpha, elements<T>(*a), a->ld, elements<T>(*b),
                       b->ld, 1, false, *beta, elements<T>(*c), c->ld});
  }
};

template <class T, int32_t code_path>
blas_kernel_info<T> info_of() {
  using H = Hooks<T, code_path>;
  return {H::pack_a, H::pack_b, H::compute_packed, H::kernel().rows, H::kernel().cols};
}

template <class T>
blas_kernel_info<T> choose_hooks(int32_t code_path) {
  // The highest path is tested first, because it would pass the lower test as well. Each branch
  // names a constant, as plain function pointers cannot carry the path along.
  return code_path >= kAvx512 ? info_of<T, kAvx512>()
         : code_path >= kAvx2 ? info_of<T, kAvx2>()
                              : info_of<T, kBaseline>();
}

}  // namespace
}  // namespace dod::core

// The kernel info must be filled in before the buffers are planned, since the rows of a block are
// derived from its block_rows.
#define EXPORT(p, T)                                                               \
  void dod_blas_##p##gemm_initialize_kernel_info(int32_t code_path,                \
                                                 dod::blas_kernel_info<T>* info) { \
    *info = dod::core::choose_hooks<T>(code_path);                                 \
  }                                                                                \
  void dod_blas_##p##gemm_initialize_buffers(const dod::blas_kernel_info<T>* info, \
                                             dod::blas_gemm_buffers* buffers) {    \
    dod::core::plan_buffers(*info, *buffers);                                      \
  }
DOD_FOR_EACH_TYPE(EXPORT)
