// C = op(A) op(B) + beta C where at least one operand was packed before.
#include <dod/blas.h>

#include "core/service/profile.hpp"
#include "src/blas/gemm_depth.hpp"
#include "src/blas/gemm_pack.hpp"

namespace dod {
namespace {

// An operand as the caller gives it: a matrix, or a buffer with panels.
template <class T>
struct Given {
  Operand<T> x;
  T* panels = nullptr;
  int32_t code_path = dod_serv_cpu_detect();  // of the panels' kernels

  // A plain packed operand is a matrix like any other, and an empty one is not read.
  Given(char letter, const T* data, int64_t rows, int64_t columns, int64_t ld)
      : x(operation_of(letter), data, rows, columns, ld) {
    if (!is_letter(letter, 'P') || x.stored.empty()) return;
    T* const packed = packed_data(const_cast<T*>(data));
    x = Matrix<const T>{packed, rows, columns, padded_ld<T>(rows)};
    if (header_of(data)->format_tag != kPanelFormat) return;
    panels = packed;
    code_path = int32_t(header_of(data)->code_path);
  }
};

// One thread's part of a product of which at least one operand lies in panels. An operand without
// them goes through a slot for one: each piece of A is then packed once, and those of B are as long
// as fits a thread's part of the last-level cache.
template <class T>
void multiply_part(const GemmKernel<T>& kernel, const Given<T>& a, const Given<T>& b,
                   const Block& block, Range inner, T beta, const Matrix<T>& c) {
  constexpr int64_t kColumnBytes = 2 << 20;
  const int64_t depth = std::min(kernel.depth, a.x.columns());
  int64_t rows = kernel.rows;
  int64_t columns = a.panels ? round_up(kColumnBytes / (depth * sizeof(T)), kernel.tile.columns)
                             : block.columns.length;
  Buffer<T> slot;
  alignas(64) T spare[(128 << 10) / sizeof(T)];
  T* panel = spare;
  if (!a.panels || !b.panels) {
    slot = allocate<T>(depth * (a.panels ? columns : rows));
    if (!dod_serv_check_ptr_and_warn(slot.get(), "GEMM_COMPUTE")) {
      panel = slot.get();
    } else {  // a panel one tile wide must do
      (a.panels ? columns : rows) = a.panels ? kernel.tile.columns : kernel.tile.rows;
    }
  }
  const auto source = [&](bool is_a, const Given<T>& given, int64_t length) {
    return given.panels ? PanelSource<T>::whole(kernel, is_a, length, given.panels)
                        : PanelSource<T>::on_demand(kernel, is_a, 1, given.x, panel);
  };
  multiply_panels(kernel, source(true, a, c.rows), source(false, b, c.columns), block, inner,
                  {pieces(block.rows.length, rows), pieces(block.columns.length, columns)}, beta,
                  c);
}

// Panels of different modes, which no kernel takes together. What a panel has of some inner indices
// is also a matrix by itself, though, with a column for each.
template <class T>
class UnlikePanels {
 public:
  UnlikePanels(bool is_a, const Given<T>& given, int64_t length)
      : inner_(is_a ? given.x.columns() : given.x.rows()),
        length_(length),
        depth_(gemm_kernel<T>(given.code_path).depth),
        panels_(
            PanelSource<T>::whole(gemm_kernel<T>(given.code_path), is_a, length, given.panels)) {}

  int64_t count() const { return pieces(length_, panels_.unit()); }
  Range across(int64_t index) const {
    const int64_t start = index * panels_.unit();
    return {start, std::min(panels_.unit(), length_ - start)};
  }
  // Where the inner indices end that lie together with this one.
  int64_t end(int64_t inner) const { return std::min(inner_, (inner / depth_ + 1) * depth_); }
  Matrix<const T> part(int64_t index, Range inner) const {
    const int64_t start = inner.start / depth_ * depth_;
    const T* const panel = panels_.panel({start, end(start) - start}, across(index)).data;
    return {panel + (inner.start - start) * panels_.unit(), across(index).length, inner.length,
            panels_.unit()};
  }

 private:
  int64_t inner_, length_, depth_;
  PanelSource<T> panels_;
};

template <class T>
void multiply_unlike(const Given<T>& a, const Given<T>& b, T beta, const Matrix<T>& c) {
  const UnlikePanels<T> left(true, a, c.rows), right(false, b, c.columns);
  run_parts(right.count(), threads_for(Product<T>{1, a.x, b.x, beta, c}), [&](int64_t j) {
    for (int64_t i = 0; i < left.count(); ++i) {
      const Matrix<T> block = c.block(left.across(i), right.across(j));
      for (int64_t l = 0, end; l < a.x.columns(); l = end) {
        end = std::min(left.end(l), right.end(l));
        const Range inner{l, end - l};
        OneThread::gemm(T(1), Operand<T>(left.part(i, inner)), transposed(right.part(j, inner)),
                        l == 0 ? beta : T(1), block);
      }
    }
  });
}

template <class T>
void multiply_packed(const Given<T>& a, const Given<T>& b, T beta, const Matrix<T>& c) {
  if (a.panels && b.panels && a.code_path != b.code_path) return multiply_unlike(a, b, beta, c);
  const GemmKernel<T> kernel = gemm_kernel<T>(a.panels ? a.code_path : b.code_path);
  const Product<T> product{1, a.x, b.x, beta, c};
  const Shape s = shape_of(product);
  const int threads = threads_for(product);
  const auto run = [&](int depth) {
    const Grid grid = square_grid({s.m, s.n, s.k / depth}, threads / depth, kernel.tile);
    const auto multiply = [&](const Product<T>& part, int place, Range inner) {
      const Block block = grid_block(s.m, s.n, grid, place, kernel.tile);
      if (!block.empty()) multiply_part(kernel, a, b, block, inner, part.beta, part.c);
    };
    const auto all_rows = [&](int64_t) { return Range{0, s.m}; };
    return split_depth(product, grid.threads(), depth, kernel.depth, "GEMM_COMPUTE", multiply,
                       all_rows);
  };
  // Strictly reproducible sums are added up in the same order for any number of threads.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  const int depth = strict ? 1 : best_depth(product, threads, kernel.tile, 2 * kernel.depth);
  if (!run(depth)) run(1);
}

template <class T, class Routine>
void compute(const Given<T>& a, const Given<T>& b, T beta, const Matrix<T>& c, Routine* gemm) {
  if (c.empty()) return;
  if (a.panels || b.panels) return multiply_packed(a, b, beta, c);
  Product<T>{1, a.x, b.x, beta, c}.run(gemm);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                        \
  void dod_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m, \
                                  const int64_t* n, const int64_t* k, const T* a,           \
                                  const int64_t* lda, const T* b, const int64_t* ldb,       \
                                  const T* beta, T* c, const int64_t* ldc) {                \
    dod::compute<T>({*transa, a, *m, *k, *lda}, {*transb, b, *k, *n, *ldb}, *beta,          \
                    {c, *m, *n, *ldc}, dod_blas_##p##gemm);                                 \
  }
DOD_FOR_EACH_REAL(EXPORT)
