// How the BSR products are shared among threads.
#include "src/spblas/bsr_product.hpp"

#include <algorithm>

#include "src/spblas/csr_product.hpp"
#include "src/spblas/partial_sums.hpp"

namespace dod {
// Picks how a BSR product is split among threads and leaves the arithmetic to the core kernels.
// Blocks of size 1 go to the CSR product, and a diagonal matrix that isn't square is cut to its
// square part first. Variants that scatter get partial sums; the others gather, sharing either
// columns or block rows.
template <class T, class I>
void multiply(const Variant& variant, const Bsr<T, I>& a, T alpha, const Dense<const T>& b, T beta,
              const Dense<T>& c) {
  if (c.rows <= 0 || c.columns <= 0) return;
  const Csr<T, I>& blocks = a.blocks;
  if (a.size == 1) return multiply(variant, blocks, alpha, b, beta, c);
  if (variant.structure == Structure::kDiagonal &&
      std::max(blocks.rows * a.size, c.rows) > a.diagonal_rows()) {
    // A diagonal matrix that is not square may stand for its transpose.
    const int64_t order = a.diagonal_rows();
    // With 2 by 3 blocks of size 2, transposed, order is 4 and C has 6 rows: rows 4 and 5 are only
    // scaled by beta. The square call doesn't come here again, as nothing exceeds its diagonal.
    Bsr<T, I> square = a;
    square.blocks.rows = square.blocks.columns = blocks.diagonal_rows();
    scale_rows(c, {order, c.rows - order}, beta);
    return multiply<T, I>(variant, square, alpha, b, beta,
                          {c.at, c.leading, c.by_rows, order, c.columns});
  }
  const int64_t elements = blocks.entries() * a.size * a.size;
  if (scatters(variant)) {
    // Stored rows add to rows of C that other workers may add to as well, so each writes to the
    // sum it is given.
    return scatter_product(
        {elements, c.columns > 1 && is_scattered(blocks)}, b, beta, c,
        [&](Worker worker, const Dense<const T>& b, const Dense<T>& sum, Range& reach) {
          core::bsr_scatter(a, variant, rows_of(blocks, worker), alpha, b, sum, reach);
        });
  }
  const int threads = threads_for_product<T>(double(elements + c.rows), c.columns, c.by_rows);
  // Threads share the columns where there are too few block rows, and no two of them write to one
  // cache line.
  const int64_t block = column_block(c);
  // With 3 block rows, 8 threads and a block of 4 columns this takes at least 32 columns. A single
  // thread comes here too and gets them all.
  if (threads < 2 || (blocks.rows < threads && c.columns >= threads * block)) {
    return run_team(threads, [&](Member member) {
      const Range columns = member.share(c.columns, block);
      core::bsr_gather(a, variant, Range{0, blocks.rows}, alpha, b.columns_of(columns), beta,
                       c.columns_of(columns));
    });
  }
  const int parts = parts_of(elements * int64_t(sizeof(T)), threads);
  run_even_parts(parts, threads, [&](int part) {
    core::bsr_gather(a, variant, rows_of(blocks, {part, parts}), alpha, b, beta, c);
  });
}

// The header only declares the template, so other sources link to these instances.
#define INSTANTIATE(w, I, p, T)                                                               \
  template void multiply<T, I>(const Variant&, const Bsr<T, I>&, T, const Dense<const T>&, T, \
                               const Dense<T>&);
DOD_FOR_EACH_TYPE_AND_WIDTH(INSTANTIATE)

}  // namespace dod
