// Operands of a matrix product in packed form. A caller's buffer holds one either as panels in the
// kernels' own order or, where panels do not pay, as a plain matrix; its header tells which.
#pragma once

#include <optional>

#include "core/service/buffer.hpp"
#include "src/blas/product.hpp"

namespace dod {

// ---- Callers' buffers

enum FormatTag : int64_t { kPanelFormat = 0, kPlainFormat = 1 };

// The head of a buffer that holds a packed operand for later products. Words without a name are
// free for the format's writer.
struct packed_header {
  int64_t data_offset;  // from the start of the buffer, in elements
  int64_t code_path;    // of the kernels that read the panels
  int64_t reserved[10];
  int64_t format_tag;
};
inline packed_header* header_of(const void* buffer) {
  return reinterpret_cast<packed_header*>(round_up(reinterpret_cast<intptr_t>(buffer), 128));
}
template <class T>
T* packed_data(T* buffer) {
  return buffer + header_of(buffer)->data_offset;
}

constexpr int64_t kHugePage = 2 << 20, kPage = 4096;

// Columns of the plain format lie 512 bytes off a multiple of 2048, so that neighbours do not meet
// in one cache set.
template <class T>
constexpr int64_t padded_ld(int64_t rows) {
  return (round_up(rows * sizeof(T), 2048) + 512) / sizeof(T);
}

// ---- Panels

// One operand of a product, panel by panel. "Across" runs over the rows of A or the columns of B,
// "inner" over the dimension that both share; inner ranges start at multiples of the kernel's
// depth.
template <class T>
class PanelSource {
 public:
  // All panels of an operand that is length across.
  static PanelSource whole(const GemmKernel<T>& kernel, bool is_a, int64_t length, T* panels) {
    PanelSource source(kernel, is_a, panels);
    source.room_ = round_up(length, source.unit_);
    return source;
  }

  // Packs alpha op(X) on demand into a slot for one panel. The members of a group share the slot
  // and the work.
  static PanelSource on_demand(const GemmKernel<T>& kernel, bool is_a, T alpha,
                               const Operand<T>& operand, T* slot,
                               std::optional<Member> group = {}) {
    PanelSource source(kernel, is_a, slot);
    source.operand_ = operand;
    source.alpha_ = alpha;
    source.group_ = group;
    return source;
  }

  int64_t unit() const { return unit_; }
  int64_t room() const { return room_; }

  Matrix<T> panel(Range inner, Range across) const {
    const int64_t start = inner.start * room_ + across.start * inner.length;
    const Matrix<T> panel{panels_ + (room_ ? start : 0), inner.length, across.length, inner.length};
    if (room_) return panel;
    if (group_) group_->meet();  // others may still read the last panel
    const Range mine = group_ ? group_->share(across.length, unit_) : Range{0, across.length};
    if (mine.length > 0) {
      pack(alpha_, *operand_, inner, {across.start + mine.start, mine.length},
           panel.columns_of(mine));
    }
    if (group_) group_->meet();
    return panel;
  }

  void pack(T alpha, const Operand<T>& operand, Range inner, Range across,
            const Matrix<T>& panel) const {
    pack_(alpha, is_a_ ? operand.block(across, inner) : operand.block(inner, across), panel);
  }

 private:
  PanelSource(const GemmKernel<T>& kernel, bool is_a, T* panels)
      : is_a_(is_a),
        pack_(is_a ? kernel.pack_a : kernel.pack_b),
        unit_(is_a ? kernel.tile.rows : kernel.tile.columns),
        panels_(panels) {}

  bool is_a_;
  void (*pack_)(T alpha, const Operand<T>&, const Matrix<T>&);
  int64_t unit_;  // panels are cut across at multiples of this
  T* panels_;
  int64_t room_ = 0;  // what a buffer of all panels is across; 0 for a slot
  std::optional<Operand<T>> operand_;
  T alpha_{};
  std::optional<Member> group_;
};

// How many pieces a thread cuts its block of C into. Threads that share panels must agree on it.
struct Steps {
  int64_t rows, columns;
};

// A block of C = A B + beta C, summed over a range of the inner dimension.
template <class T>
void multiply_panels(const GemmKernel<T>& kernel, const PanelSource<T>& a, const PanelSource<T>& b,
                     const Block& block, Range inner, Steps steps, T beta, const Matrix<T>& c) {
  const auto piece = [](Range whole, int64_t index, int64_t count, int64_t unit) {
    const Range part = balanced_range(whole.length, index, count, unit);
    return Range{whole.start + part.start, part.length};
  };
  for (int64_t step = 0; step < steps.columns; ++step) {
    const Range across_b = piece(block.columns, step, steps.columns, b.unit());
    for (int64_t l = inner.start; l < inner.end(); l += kernel.depth) {
      const Range now{l, std::min(kernel.depth, inner.end() - l)};
      const Matrix<T> panel_b = b.panel(now, across_b);
      for (int64_t i = 0; i < steps.rows; ++i) {
        const Range across_a = piece(block.rows, i, steps.rows, a.unit());
        const Matrix<T> panel_a = a.panel(now, across_a);
        if (across_a.length <= 0 || across_b.length <= 0) continue;
        kernel.multiply({T(1), transposed(panel_a), panel_b, l == inner.start ? beta : T(1),
                         c.block(across_a, across_b)});
      }
    }
  }
}

}  // namespace dod
