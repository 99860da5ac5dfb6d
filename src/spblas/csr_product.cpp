// How the CSR products are shared among threads.
#include "src/spblas/csr_product.hpp"

#include <algorithm>

#include "src/spblas/long_rows.hpp"
#include "src/spblas/partial_sums.hpp"

namespace dod {
namespace {

// Shares the rows of C for a variant that does not scatter.
template <class T, class I>
void multiply_rows(const Variant& variant, const Csr<T, I>& a, T alpha, const Dense<const T>& b,
                   T beta, const Dense<T>& c, int threads) {
  const int parts = parts_of(a, threads);
  if (variant.structure == Structure::kGeneral) {
    LongRows<T, I> rows(a, c.columns, parts);
    if (rows) return rows.multiply(threads, variant, alpha, b, beta, c);
  }
  run_even_parts(parts, threads, [&](int part) {
    core::csr_gather(a, variant, rows_of(a, {part, parts}), alpha, b, beta, c);
  });
}

// The same for a scattered matrix and a B by columns. Several columns are copied to lie by rows, so
// that an entry meets one cache line instead of one for each of them.
template <class T, class I>
void multiply_scattered(const Variant& variant, const Csr<T, I>& a, T alpha,
                        const Dense<const T>& b, T beta, const Dense<T>& c, int threads) {
  const int64_t widest = copied_columns(0, c.columns).length;
  const Panels<T> room(partial_memory, widest > 1 ? b.rows * widest : 0);
  for (int64_t start = 0, width; start < c.columns; start += width) {
    width = room.get() ? copied_columns(start, c.columns).length : 1;
    const Range columns{start, width};
    Dense<const T> from = b.columns_of(columns);
    if (width > 1) {
      split(b.rows, threads, [&](Slice rows) {
        copy_rows(from, {rows.start, rows.length},
                  Dense<T>{room.get(), width, true, b.rows, width});
      });
      from = {room.get(), width, true, b.rows, width};
    }
    multiply_rows(variant, a, alpha, from, beta, c.columns_of(columns), threads);
  }
}

}  // namespace

template <class T, class I>
void multiply(const Variant& variant, const Csr<T, I>& a, T alpha, const Dense<const T>& b, T beta,
              const Dense<T>& c) {
  if (c.rows <= 0 || c.columns <= 0) return;
  if (variant.structure == Structure::kDiagonal && std::max(a.rows, c.rows) > a.diagonal_rows()) {
    // A diagonal matrix that is not square may stand for its transpose.
    const int64_t order = std::max<int64_t>(a.diagonal_rows(), 0);
    scale_rows(c, {order, c.rows - order}, beta);
    return multiply<T, I>(variant, {order, order, a.val, a.indx, a.pntrb, a.pntre, a.base, a.first},
                          alpha, b, beta, {c.at, c.leading, c.by_rows, order, c.columns});
  }
  if (scatters(variant)) {
    return scatter_product(
        {a.entries(), c.columns > 1 && is_scattered(a)}, b, beta, c,
        [&](Worker worker, const Dense<const T>& b, const Dense<T>& sum, Range& reach) {
          core::csr_scatter(a, variant, rows_of(a, worker), alpha, b, sum, reach);
        });
  }
  const int threads = threads_for_product<T>(double(a.entries() + c.rows), c.columns, c.by_rows);
  const bool copies = !b.by_rows && c.columns > 1 && is_scattered(a);
  // Threads share the columns where there are too few rows, and no two of them write to one cache
  // line.
  const int64_t block = column_block(c);
  if ((threads < 2 && !copies) || (a.rows < threads && c.columns >= threads * block)) {
    return run_team(threads, [&](Member member) {
      const Range columns = member.share(c.columns, block);
      core::csr_gather(a, variant, Range{0, a.rows}, alpha, b.columns_of(columns), beta,
                       c.columns_of(columns));
    });
  }
  const auto run = copies ? multiply_scattered<T, I> : multiply_rows<T, I>;
  run(variant, a, alpha, b, beta, c, threads);
}

#define INSTANTIATE(w, I, p, T)                                                               \
  template void multiply<T, I>(const Variant&, const Csr<T, I>&, T, const Dense<const T>&, T, \
                               const Dense<T>&);
DOD_FOR_EACH_TYPE_AND_WIDTH(INSTANTIATE)

}  // namespace dod
