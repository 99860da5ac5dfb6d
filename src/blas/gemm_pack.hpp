// Operands of a matrix product in packed form. A caller's buffer holds one either as panels in the
// kernels' own order or, where panels do not pay, as a plain matrix; its header tells which.
#pragma once

#include <optional>

#include "core/blas/level3.hpp"
#include "core/service/buffer.hpp"
#include "src/blas/product.hpp"

namespace dod {

enum FormatTag : int64_t { kPanelFormat = 0, kPlainFormat = 1 };

constexpr int64_t pieces(int64_t n, int64_t size) { return (n + size - 1) / size; }
constexpr int64_t round_up(int64_t n, int64_t unit) { return pieces(n, unit) * unit; }

inline packed_header* header_of(const void* buffer) {
  return reinterpret_cast<packed_header*>(round_up(reinterpret_cast<intptr_t>(buffer), 128));
}

// The plain format starts a page after the first huge page, and its columns lie 512 bytes off a
// multiple of 2048, so that neighbours do not meet in one cache set.
constexpr int64_t kHugePage = 2 << 20, kPage = 4096;
template <class T>
constexpr int64_t padded_ld(int64_t rows) {
  return (round_up(rows * sizeof(T), 2048) + 512) / sizeof(T);
}

// The kernels that work on panels, and the blocks that suit them.
template <class T>
struct PanelKernel {
  blas_kernel_info<T> info;
  blas_gemm_buffers buffers;

  PanelKernel() {
    core::initialize_kernel_info(dod_serv_cpu_detect(), info);
    core::initialize_buffers(info, buffers);
  }

  // Panels are cut at multiples of it.
  Tile tile() const { return {info.block_rows, info.block_cols}; }
};

// One operand of a product, panel by panel. "Across" runs over the rows of op(A) or the columns of
// op(B), "inner" over the dimension that both share; inner ranges start at multiples of block_k.
template <class T>
class PanelSource {
 public:
  // All panels of an operand that is length across, in the buffer that the kernel is attached to.
  static PanelSource whole(const PanelKernel<T>& kernel, bool is_a, int64_t length) {
    PanelSource source(kernel, is_a);
    source.room_ = round_up(length, source.unit_);
    return source;
  }

  // Packs alpha op(X) on demand into a slot for one panel. The members of a group share the slot
  // and the work.
  static PanelSource on_demand(const PanelKernel<T>& kernel, bool is_a,
                               const blas_matrix_desc& operand, T alpha, T* slot,
                               std::optional<Member> group = {}) {
    PanelSource source(kernel, is_a);
    source.panel_.base = reinterpret_cast<char*>(slot);
    source.operand_ = operand;
    source.alpha_ = alpha;
    source.group_ = group;
    return source;
  }

  int64_t unit() const { return unit_; }
  int64_t room() const { return room_; }

  blas_matrix_desc panel(Range inner, Range across) const {
    blas_matrix_desc panel = panel_;
    panel.rows = panel.ld = inner.length;
    panel.cols = across.length;
    if (room_) {
      panel.base += (inner.start * room_ + across.start * inner.length) * sizeof(T);
      return panel;
    }
    if (group_) group_->meet();  // others may still read the last panel
    const Range mine = group_ ? group_->share(across.length, unit_) : Range{0, across.length};
    if (mine.length > 0) {
      pack(operand_, {inner.start, inner.length}, {across.start + mine.start, mine.length}, alpha_,
           view(panel, 0, mine.start, panel.rows, mine.length));
    }
    if (group_) group_->meet();
    return panel;
  }

  void pack(const blas_matrix_desc& operand, Range inner, Range across, T alpha,
            const blas_matrix_desc& panel) const {
    const blas_matrix_desc piece =
        is_a_ ? view(operand, across.start, inner.start, across.length, inner.length)
              : view(operand, inner.start, across.start, inner.length, across.length);
    pack_(&piece, &panel, &alpha);
  }

 private:
  PanelSource(const PanelKernel<T>& kernel, bool is_a)
      : is_a_(is_a),
        pack_(is_a ? kernel.info.pack_a : kernel.info.pack_b),
        unit_(is_a ? kernel.info.block_rows : kernel.info.block_cols),
        panel_(is_a ? kernel.buffers.desc_a : kernel.buffers.desc_b) {}

  bool is_a_;
  void (*pack_)(const blas_matrix_desc*, const blas_matrix_desc*, const T*);
  int64_t unit_;            // panels are cut across at multiples of this
  blas_matrix_desc panel_;  // at the start of the buffer or the slot
  int64_t room_ = 0;        // what a buffer of all panels is across; 0 for a slot
  blas_matrix_desc operand_{};
  T alpha_{};
  std::optional<Member> group_;
};

// How many pieces a thread cuts its block of C into. Threads that share panels must agree on it.
struct Steps {
  int64_t rows, columns;
};

// The block of C = A B + beta C with these rows and columns, summed over a range of the inner
// dimension.
template <class T>
void multiply_panels(const PanelKernel<T>& kernel, const PanelSource<T>& a, const PanelSource<T>& b,
                     Range rows, Range columns, Range inner, Steps steps, T beta,
                     const blas_matrix_desc& c) {
  const T one(1);
  const int64_t depth = kernel.buffers.block_k;
  const auto piece = [](Range whole, int64_t index, int64_t count, int64_t unit) {
    const Range part = balanced_range(whole.length, index, count, unit);
    return Range{whole.start + part.start, part.length};
  };
  for (int64_t step = 0; step < steps.columns; ++step) {
    const Range across_b = piece(columns, step, steps.columns, b.unit());
    for (int64_t l = inner.start; l < inner.end(); l += depth) {
      const Range now{l, std::min(depth, inner.end() - l)};
      const auto panel_b = b.panel(now, across_b);
      for (int64_t i = 0; i < steps.rows; ++i) {
        const Range across_a = piece(rows, i, steps.rows, a.unit());
        const auto panel_a = a.panel(now, across_a);
        if (across_a.length <= 0 || across_b.length <= 0) continue;
        const auto part = view(c, across_a.start, across_b.start, across_a.length, across_b.length);
        kernel.info.compute_packed(&one, &panel_a, &panel_b, l == inner.start ? &beta : &one,
                                   &part);
      }
    }
  }
}

}  // namespace dod
