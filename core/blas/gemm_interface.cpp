// The hooks of the level-3 interface for the general matrix product, over our own kernels.
#include <algorithm>
#include <cstdint>

#include "core/blas/gemm_kernels.hpp"
#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "core/service/buffer.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// Depth of the panels: a panel of B, one register tile wide, takes half of a 32 KB first-level cache.
// All roads cut the inner dimension alike, so that a sum is added up in the same order on each.
template <class T>
constexpr int64_t kDepth = 2048 / sizeof(Real<T>);

// Columns of B and rows of A whose panels share the second-level cache.
template <class T>
constexpr int64_t kBlockCols = 1536 / sizeof(T);
constexpr int64_t kBlockBytes = 448 << 10;

// What a thread packs of B for itself alone stays within its part of the third-level cache.
constexpr int64_t kWideBytes = 2 << 20;

// Up to this size A is read where it lies: packing it costs more than it saves.
constexpr int64_t kPlainBytes = 512 << 10;

constexpr int32_t kPageBytes = 4096;

int64_t round_up(int64_t n, int64_t unit) { return (n + unit - 1) / unit * unit; }

// ---- Panels

char* panel_addr(int64_t, int64_t j, const blas_matrix_desc* x) {
  return x->base + j * x->ld * x->elem_size;
}

template <class T>
blas_matrix_desc describe_panel(char* base, int64_t depth, int64_t length) {
  return {base, depth, length, depth, 0, 0, depth, sizeof(T), 0, panel_addr};
}

int64_t panel_bytes(int64_t length, const blas_gemm_buffers& buffers) {
  return length * buffers.block_k * buffers.desc_a.elem_size;
}

// Panels are rounded up to a register tile; reserved0 of their descriptors holds its width.
void allocate_panels(blas_gemm_buffers* buffers) {
  const int64_t a = panel_bytes(round_up(buffers->block_m, buffers->desc_a.reserved0), *buffers);
  const int64_t b = panel_bytes(round_up(buffers->block_n, buffers->desc_b.reserved0), *buffers);
  const int64_t many_a = round_up(a + buffers->a_panel_offset, buffers->a_panel_align);
  const int64_t many_b = round_up(b + buffers->panel_offset, buffers->panel_align);
  const int64_t space_a = buffers->kind == kManyA ? buffers->panel_count * many_a + kPageBytes
                          : buffers->kind == kBoth || buffers->kind == kPanelA
                              ? round_up(a, kPageBytes)
                              : 0;
  const int64_t space_b = buffers->kind == kManyB ? buffers->panel_count * many_b + kPageBytes
                          : buffers->kind == kBoth || buffers->kind == kPanelB ? b
                                                                               : 0;
  buffers->buffer = static_cast<char*>(dod_serv_allocate(space_a + space_b, kPageBytes));
  if (!buffers->buffer) return;
  buffers->desc_a.base = buffers->buffer;
  buffers->desc_b.base = buffers->buffer + space_a;
}

void release_panels(blas_gemm_buffers* buffers) {
  dod_serv_deallocate(buffers->buffer);
  buffers->buffer = nullptr;
}

// A caller's buffer starts with the header; the panels follow on the next page.
void attach_panels(void* memory, blas_gemm_buffers* buffers) {
  const auto address = reinterpret_cast<uintptr_t>(memory);
  buffers->header = reinterpret_cast<packed_header*>(round_up(address, 128));
  char* panels = static_cast<char*>(memory) +
                 (round_up(address + 128 + sizeof(packed_header), kPageBytes) - address);
  (buffers->kind == kPanelA ? buffers->desc_a : buffers->desc_b).base = panels;
}

template <class T>
void plan_buffers(const blas_thread_kernel& kernel, blas_gemm_buffers& buffers) {
  buffers = {};
  buffers.block_k = kDepth<T>;
  buffers.block_m = kBlockBytes / int64_t(kDepth<T> * sizeof(T)) / kernel.block_rows * kernel.block_rows;
  buffers.block_n = kBlockCols<T>;
  buffers.desc_a = describe_panel<T>(nullptr, buffers.block_k, buffers.block_m);
  buffers.desc_a.reserved0 = kernel.block_rows;
  buffers.desc_b = describe_panel<T>(nullptr, buffers.block_k, buffers.block_n);
  buffers.desc_b.reserved0 = kernel.block_cols;
  buffers.a_panel_align = buffers.panel_align = kPageBytes;
  buffers.attach_fn = attach_panels;
  buffers.alloc_fn = allocate_panels;
  buffers.free_fn = release_panels;
}

// ---- Hooks

template <class T>
void scale_c(const blas_matrix_desc* c, const T* beta) {
  if (*beta == T(1)) return;
  for (int64_t j = 0; j < c->cols; ++j) {
    T* column = reinterpret_cast<T*>(c->elem_addr(0, j, c));
    if (*beta == T{}) {
      std::fill_n(column, c->rows, T{});
    } else {
      for (int64_t i = 0; i < c->rows; ++i) column[i] *= *beta;
    }
  }
}

// Where op(X)(i, j) lies: x[i * down + j * right].
struct Strides {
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

  static void pack_b(Panel b, Panel packed, const T* alpha) {
    const Strides at(*b);
    kernel().pack_b({b->cols, b->rows, elements<T>(*b), at.right, at.down, *alpha,
                     b->flags == kConjugated, elements<T>(*packed), packed->ld});
  }

  static void compute_packed(const T* alpha, Panel a, Panel b, const T* beta, Panel c,
                             const int64_t* diagonal) {
    const int triangle = c->flags & kUpper ? 1 : c->flags & kLower ? -1 : 0;
    kernel().multiply({c->rows, c->cols, a->rows, *alpha, elements<T>(*a), a->ld, elements<T>(*b),
                       b->ld, 1, false, *beta, elements<T>(*c), c->ld, triangle,
                       diagonal ? *diagonal : 0});
  }

  static void fallback(const gemm_args<T>* args, Panel a, Panel b, Panel c) {
    gemm(*args->transa, *args->transb, c->rows, c->cols, a->cols, args->alpha, elements<T>(*a), a->ld,
         elements<T>(*b), b->ld, args->beta, elements<T>(*c), c->ld);
  }

  static void run(const gemm_args<T>* args, Panel a, Panel b, Panel c, blas_gemm_buffers* buffers,
                  const blas_kernel_info<T>* info) {
    const int64_t m = c->rows, n = c->cols, k = b->rows;
    if (m <= 0 || n <= 0) return;
    if (k <= 0 || args->alpha == T{}) return scale_c(c, &args->beta);
    if (buffers) return with_packed_a(*args, *b, *c, *buffers);
    if (a->flags == kPlain && m * k * int64_t(sizeof(T)) <= kPlainBytes) return plain(*args, *a, *b, *c);

    blas_gemm_buffers own;
    plan_buffers<T>(info->thread_kernel, own);
    const int64_t depth = own.block_k = std::min(k, own.block_k);
    own.desc_a.ld = own.desc_b.ld = depth;
    own.block_m = std::min(own.block_m, m);
    own.block_n = std::min(round_up(kWideBytes / int64_t(depth * sizeof(T)), kernel().cols), n);
    allocate_panels(&own);
    if (!own.buffer) return fallback(args, a, b, c);
    const T one(1);
    for (int64_t j = 0; j < n; j += own.block_n) {
      const int64_t cols = std::min(own.block_n, n - j);
      for (int64_t l = 0; l < k; l += depth) {
        own.desc_a.rows = own.desc_b.rows = std::min(depth, k - l);
        const blas_matrix_desc part_b = view(*b, l, j, own.desc_b.rows, cols);
        pack_b(&part_b, &own.desc_b, &one);
        for (int64_t i = 0; i < m; i += own.block_m) {
          const int64_t rows = std::min(own.block_m, m - i);
          const blas_matrix_desc part_a = view(*a, i, l, rows, own.desc_a.rows);
          pack_a(&part_a, &own.desc_a, &one);
          const blas_matrix_desc part_c = view(*c, i, j, rows, cols);
          compute_packed(&args->alpha, &own.desc_a, &own.desc_b, l == 0 ? &args->beta : &one, &part_c,
                         nullptr);
        }
      }
    }
    release_panels(&own);
  }

  // Operands where they lie.
  static void plain(const gemm_args<T>& args, const blas_matrix_desc& a, const blas_matrix_desc& b,
                    const blas_matrix_desc& c) {
    const Strides at(b);
    for (int64_t l = 0; l < b.rows; l += kDepth<T>) {
      kernel().multiply_plain({c.rows, c.cols, std::min(kDepth<T>, b.rows - l), args.alpha,
                               elements<T>(a) + l * a.ld, a.ld, elements<T>(b) + l * at.down, at.right,
                               at.down, b.flags == kConjugated, l == 0 ? args.beta : T(1),
                               elements<T>(c), c.ld, 0, 0});
    }
  }

  // B is packed piece by piece into the caller's panel of it.
  static void with_packed_a(const gemm_args<T>& args, const blas_matrix_desc& b,
                            const blas_matrix_desc& c, const blas_gemm_buffers& buffers) {
    const T one(1);
    for (int64_t j = 0; j < c.cols; j += buffers.block_n) {
      const int64_t cols = std::min(buffers.block_n, c.cols - j);
      const blas_matrix_desc part_b = view(b, 0, j, b.rows, cols), part_c = view(c, 0, j, c.rows, cols);
      blas_matrix_desc panel = buffers.desc_b;
      panel.rows = b.rows;
      pack_b(&part_b, &panel, &one);
      compute_packed(&args.alpha, &buffers.desc_a, &panel, &args.beta, &part_c, nullptr);
    }
  }
};

template <class T, int32_t code_path>
void set_hooks(blas_kernel_info<T>& info) {
  using H = Hooks<T, code_path>;
  info.scale_c = scale_c<T>;
  info.pack_a = H::pack_a;
  info.pack_b = H::pack_b;
  info.compute_packed = H::compute_packed;
  info.kernel = H::run;
  info.fallback = H::fallback;
}

template <class T>
void describe_kernel(int32_t code_path, blas_thread_kernel& kernel) {
  const GemmKernel<T>& own = gemm_kernel<T>(code_path);
  kernel = {code_path, 0, own.rows, own.cols, 1, own.rows, own.cols, own.rows};
}

template <class T>
void choose_hooks(const blas_thread_kernel& kernel, blas_kernel_info<T>& info) {
  if (kernel.code_path >= kAvx512) {
    set_hooks<T, kAvx512>(info);
  } else if (kernel.code_path >= kAvx2) {
    set_hooks<T, kAvx2>(info);
  } else {
    set_hooks<T, kBaseline>(info);
  }
  info.thread_kernel = kernel;
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                                 \
  void dod_blas_##p##gemm_map_thread_to_kernel(const dod::blas_kernel_record* record,                \
                                               dod::blas_thread_kernel* kernel) {                    \
    dod::core::describe_kernel<T>(record->code_path, *kernel);                                  \
  }                                                                                                  \
  void dod_blas_##p##gemm_initialize_kernel_info(                                                    \
      const dod::gemm_args<T>*, const dod::blas_matrix_desc*, const dod::blas_matrix_desc*,          \
      const dod::blas_matrix_desc*, const dod::blas_thread_kernel* kernel,                           \
      dod::blas_kernel_info<T>* info) {                                                              \
    dod::core::choose_hooks(*kernel, *info);                                               \
  }                                                                                                  \
  void dod_blas_##p##gemm_initialize_buffers(const dod::blas_matrix_desc*, const dod::blas_matrix_desc*, \
                                             const dod::blas_thread_kernel* kernel,                  \
                                             dod::blas_gemm_buffers* buffers) {                      \
    dod::core::plan_buffers<T>(*kernel, *buffers);                                             \
  }
DOD_FOR_EACH_TYPE(EXPORT)
