// C = op(A) op(B) + beta C where at least one operand was packed before.
#include <dod/blas.h>

#include "core/service/profile.hpp"
#include "src/blas/gemm_pack.hpp"
#include "src/blas/product.hpp"

namespace dod {
namespace {

bool in_panels(char trans) { return is_letter(trans, 'P'); }

// A plain packed operand is a matrix like any other.
template <class T>
void open_plain(char& trans, const T*& x, int64_t& ld, int64_t rows) {
  if (!in_panels(trans) || header_of(x)->format_tag != kPlainFormat) return;
  trans = 'N';
  x += header_of(x)->data_offset;
  ld = padded_ld<T>(rows);
}

// The team as a grid over C and, where C is too small for all threads, over parts of the inner
// dimension.
struct Parts {
  Grid grid;
  int depth;
};

// The product of operands of which at least one lies in panels.
template <class T>
class PackedProduct {
 public:
  explicit PackedProduct(const Product<T>& p) : p_(p) {
    attach(p.transa, p.a, kPanelA);
    attach(p.transb, p.b, kPanelB);
  }

  void run() {
    const int threads = threads_for_work(work_of(p_));
    // Strictly reproducible sums are added up in the same order for any number of threads.
    const bool strict = dod_serv_cbwr_get(-1) & kStrict;
    int most_depth = strict ? 1 : split(threads, threads).depth;
    if (most_depth > 1) {
      partial_ = allocate<T>((most_depth - 1) * p_.m * p_.n);
      if (dod_serv_check_ptr_and_warn(partial_.get(), "GEMM_COMPUTE")) most_depth = 1;
    }
    run_team(threads, [&](Member member) {
      const Parts parts = split(member.size, most_depth);
      multiply(parts, member.index);
      if (parts.depth == 1) return;
      member.meet();
      add_partial_sums(parts.depth, balanced_range(p_.n, member.index, member.size));
    });
  }

 private:
  void attach(char trans, const T* buffer, BufferKind kind) {
    if (!in_panels(trans)) return;
    kernel_.buffers.kind = kind;
    kernel_.buffers.attach_fn(const_cast<T*>(buffer), &kernel_.buffers);
  }

  Parts split(int threads, int most_depth) const {
    constexpr int64_t kBlock = 64, kLeastDepth = 512;
    int depth = 1;
    while (depth < most_depth && threads % (2 * depth) == 0 && p_.k / (2 * depth) >= kLeastDepth &&
           p_.m / kBlock + p_.n / kBlock < threads / depth) {
      depth *= 2;
    }
    return {square_grid(p_.m, p_.n, threads / depth, kernel_.tile()), depth};
  }

  void multiply(const Parts& parts, int index) const {
    const Tile tile = kernel_.tile();
    const Grid grid = parts.grid;
    const int place = index % grid.threads(), part = index / grid.threads();
    const Range rows = balanced_range(p_.m, place % grid.rows, grid.rows, tile.rows);
    const Range columns = balanced_range(p_.n, place / grid.rows, grid.columns, tile.columns);
    const Range inner = balanced_range(p_.k, part, parts.depth, kernel_.buffers.block_k);
    if (rows.length <= 0 || columns.length <= 0) return;

    // An operand without panels goes through a slot for one. Each piece of A is then packed once,
    // and those of B are as long as fits a thread's part of the last-level cache.
    constexpr int64_t kColumnBytes = 2 << 20;
    const bool packs_a = !in_panels(p_.transa), packs_b = !in_panels(p_.transb);
    const int64_t depth = std::min(kernel_.buffers.block_k, p_.k);
    int64_t row_block = kernel_.buffers.block_m;
    int64_t column_block =
        packs_a ? columns.length : round_up(kColumnBytes / (depth * sizeof(T)), tile.columns);
    Buffer<T> slot;
    alignas(64) T spare[(128 << 10) / sizeof(T)];
    T* panel = spare;
    if (packs_a || packs_b) {
      slot = allocate<T>(depth * (packs_a ? row_block : column_block));
      if (!dod_serv_check_ptr_and_warn(slot.get(), "GEMM_COMPUTE")) {
        panel = slot.get();
      } else {  // a panel one tile wide must do
        (packs_a ? row_block : column_block) = packs_a ? tile.rows : tile.columns;
      }
    }

    const auto a = packs_a
                       ? PanelSource<T>::on_demand(
                             kernel_, true, describe(p_.transa, p_.a, p_.m, p_.k, p_.lda), 1, panel)
                       : PanelSource<T>::whole(kernel_, true, p_.m);
    const auto b =
        packs_b ? PanelSource<T>::on_demand(kernel_, false,
                                            describe(p_.transb, p_.b, p_.k, p_.n, p_.ldb), 1, panel)
                : PanelSource<T>::whole(kernel_, false, p_.n);
    const Steps steps{pieces(rows.length, row_block), pieces(columns.length, column_block)};
    const auto result = part == 0 ? describe_result(p_.c, p_.m, p_.n, p_.ldc)
                                  : describe_result(partial(part), p_.m, p_.n, p_.m);
    multiply_panels(kernel_, a, b, rows, columns, inner, steps, part == 0 ? p_.beta : T{}, result);
  }

  void add_partial_sums(int depth, Range columns) const {
    for (int part = 1; part < depth; ++part) {
      for (int64_t j = columns.start; j < columns.end(); ++j) {
        const T* sums = partial(part) + j * p_.m;
        T* out = p_.c + j * p_.ldc;
        for (int64_t i = 0; i < p_.m; ++i) out[i] += sums[i];
      }
    }
  }

  // The product over a part of the inner dimension; the first one lies in C itself.
  T* partial(int part) const { return partial_.get() + (part - 1) * p_.m * p_.n; }

  const Product<T> p_;
  PanelKernel<T> kernel_;
  Buffer<T> partial_;
};

template <class T, class Gemm>
void compute(Product<T> p, Gemm gemm) {
  if (p.m <= 0 || p.n <= 0) return;
  if (p.k <= 0) {  // nothing to read: C is only scaled
    p.transa = p.transb = 'N';
    p.a = p.b = p.c;
    p.lda = p.ldb = p.ldc;
    return p.run(gemm);
  }
  open_plain(p.transa, p.a, p.lda, p.m);
  open_plain(p.transb, p.b, p.ldb, p.k);
  if (in_panels(p.transa) || in_panels(p.transb)) return PackedProduct<T>(p).run();
  p.run(gemm);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                        \
  void dod_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m, \
                                  const int64_t* n, const int64_t* k, const T* a,           \
                                  const int64_t* lda, const T* b, const int64_t* ldb,       \
                                  const T* beta, T* c, const int64_t* ldc) {                \
    const dod::Product<T> product{*transa, *transb, *m,   *n,    *k, 1,   a,                \
                                  *lda,    b,       *ldb, *beta, c,  *ldc};                 \
    dod::compute(product, dod_blas_##p##gemm);                                              \
  }
DOD_FOR_EACH_REAL(EXPORT)
