// The BSR kernels, element by element.
#include "core/spblas/bsr.hpp"

#include <cmath>
#include <utility>

#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "core/spblas/divisor.hpp"
#include "core/spblas/terms.hpp"

namespace dod {
namespace {

// Calls visit(row, column, value, mirrored) for the elements that count in some block rows;
// mirrored tells whether the element also stands on the other side of the diagonal.
template <class T, class I, class Visit>
void for_elements(const Bsr<T, I>& a, const Variant& variant, const Terms& terms,
                  const Range& block_rows, Visit visit) {
  const Csr<T, I>& blocks = a.blocks;
  // A diagonal block that counts as a whole is passed over entirely when the diagonal is 'u' or
  // the type is 'a'.
  const bool whole_counts = variant.diagonal != 'u' && variant.type != 'a';
  for (int64_t block_row = block_rows.start; block_row < block_rows.end(); ++block_row) {
    for (int64_t entry = blocks.begin(block_row); entry < blocks.end(block_row); ++entry) {
      const int64_t block_column = blocks.column(entry);
      const bool whole = a.whole_diagonal && block_column == block_row;
      if (whole && !whole_counts) continue;
      for (int64_t i = 0; i < a.size; ++i) {
        const int64_t row = block_row * a.size + i;
        // The range is asked for by single row, not block row, so a triangle can cut through a
        // block: with size 3, i = 1 of block row 2 is row 7.
        const Range counted = terms.columns(row);
        for (int64_t j = 0; j < a.size; ++j) {
          const int64_t column = block_column * a.size + j;
          // A whole block bypasses the range, so its elements on both sides of the diagonal are
          // visited.
          if (!whole && !within(counted, column)) continue;
          // Elements of whole blocks and of the diagonal itself are never mirrored, or a variant
          // that gathers and scatters would add them twice.
          visit(row, column, a.block(entry)[a.place(i, j)], !whole && row != column);
        }
      }
    }
  }
}

// C += alpha times what the elements of some block rows contribute.
template <class T, class I>
void add_product(const Bsr<T, I>& a, const Variant& variant, const Range& block_rows, T alpha,
                 const Dense<const T>& b, const Dense<T>& c) {
  const Terms terms(variant, a.diagonal_rows());
  const Conjugation<T> gathered(terms.gathered_conjugate), scattered(terms.scattered_conjugate);
  const bool gathers_row = gathers(variant), scatters_row = scatters(variant);
  const T scattered_alpha = terms.scattered_negative ? -alpha : alpha;
  for_elements(a, variant, terms, block_rows,
               [&](int64_t row, int64_t column, T value, bool mirrored) {
                 for (int64_t k = 0; k < c.columns; ++k) {
                   if (gathers_row) c(row, k) += times(times(alpha, gathered(value)), b(column, k));
                   // A variant that does both scatters just the mirrored elements, as the gather
                   // has taken the others; one that only scatters takes every visited element.
                   if (scatters_row && (mirrored || !gathers_row)) {
                     c(column, k) += times(times(scattered_alpha, scattered(value)), b(row, k));
                   }
                 }
               });
  // Ones on the diagonal aren't visited as elements, so they are added here, up to unit_diagonal.
  // With size 3, block rows 1 and 2 and unit_diagonal 5, these are rows 3 and 4.
  const int64_t end = std::min(block_rows.end() * a.size, terms.unit_diagonal);
  for (int64_t row = block_rows.start * a.size; row < end; ++row) {
    for (int64_t k = 0; k < c.columns; ++k) c(row, k) += times(alpha, b(row, k));
  }
}

// The block on the diagonal of one block row, by columns, as a solve needs it.
template <class T>
struct DiagonalBlock {
  // Element (i, j) is at i + j * size, however the matrix lays out its blocks.
  T* values;
  int64_t* pivots;  // null: a triangle
  int64_t size;
  Variant variant;

  // One column of X, from the block's first row on.
  void solve(const Dense<T>& x, int64_t first, int64_t k) const {
    const bool transposed = !gathers(variant);
    const auto exchange = [&](int64_t i) {
      // Pivots count from 1 within the block: with first = 6, pivots[0] = 3 swaps rows 6 and 8.
      std::swap(x(first + i, k), x(first + pivots[i] - 1, k));
    };
    if (!pivots) return substitute(x, first, k, variant.triangle == 'l', variant.diagonal == 'u');
    // The factors are those of the block with its rows exchanged, so the right-hand side needs the
    // same exchanges, in the same order, before L.
    if (!transposed) {
      for (int64_t i = 0; i < size; ++i) exchange(i);
    }
    // Untransposed, this is L with its ones and then U; transposed, it is U and then L, each read
    // across the diagonal.
    substitute(x, first, k, !transposed, !transposed);
    substitute(x, first, k, transposed, transposed);
    if (transposed) {
      // Transposed, the exchanges come last and are undone backwards, since later ones may move
      // rows that earlier ones have moved.
      for (int64_t i = size; i-- > 0;) exchange(i);
    }
  }

 private:
  void substitute(const Dense<T>& x, int64_t first, int64_t k, bool lower, bool unit) const {
    // Transposing a lower triangle makes it an upper one, so it is then solved from the last row
    // up.
    const bool transposed = !gathers(variant), forward = lower != transposed;
    const Conjugation<T> conjugated(variant.operation == 'c' || variant.operation == 's');
    for (int64_t done = 0; done < size; ++done) {
      const int64_t i = forward ? done : size - 1 - done;
      T sum = x(first + i, k);
      // Only rows already solved are taken off. Backwards with size 3, i = 0 comes last and uses j
      // = 2, then 1.
      for (int64_t other = 0; other < done; ++other) {
        const int64_t j = forward ? other : size - 1 - other;
        sum -= times(conjugated(values[transposed ? j + i * size : i + j * size]), x(first + j, k));
      }
      // The diagonal lies at i * (size + 1), for size 3 at 0, 4 and 8. With unit it isn't read:
      // after LU that place belongs to U.
      x(first + i, k) = unit ? sum : Divisor<T>(conjugated(values[i * (size + 1)]))(sum);
    }
  }
};

// Solves in place: x holds the right-hand sides and ends as the solution. Block rows are taken in
// an order in which each depends only on those before it.
template <class T, class I>
void solve(const Bsr<T, I>& a, const Variant& variant, const Dense<T>& x,
           const BlockFactors<T>& factors) {
  if (variant.type == 'd' && variant.diagonal == 'u') return;
  const Csr<T, I>& blocks = a.blocks;
  const int64_t size = a.size;
  const auto values = allocate<T>(size * size);
  const auto pivots = allocate<int64_t>(size);
  if (!values || !pivots) {
    return x.for_runs({0, x.rows}, [&](int64_t row, int64_t column, int64_t length) {
      std::fill_n(&x(row, column), length, T(NAN));
    });
  }
  const bool transposed = !gathers(variant), lower = variant.triangle == 'l';
  // Block rows of type 'd' don't depend on each other, so any order would do.
  const bool forward = variant.type == 'd' || lower != transposed;
  const bool whole = a.whole_diagonal && variant.diagonal == 'n';
  const Conjugation<T> conjugated(variant.operation == 'c' || variant.operation == 's');
  for (int64_t done = 0; done < blocks.rows; ++done) {
    const int64_t block_row = forward ? done : blocks.rows - 1 - done, first = block_row * size;
    // Takes the blocks beside the diagonal off the rows that they stand for.
    const auto subtract = [&] {
      for (int64_t entry = blocks.begin(block_row); entry < blocks.end(block_row); ++entry) {
        const int64_t column = blocks.column(entry);
        // Skips the diagonal block, which is solved apart, and blocks outside the triangle; for
        // type 'd' nothing is left.
        if (variant.type == 'd' || (lower ? column >= block_row : column <= block_row)) continue;
        for (int64_t i = 0; i < size; ++i) {
          for (int64_t j = 0; j < size; ++j) {
            const T value = conjugated(a.block(entry)[a.place(i, j)]);
            const int64_t row = first + i, other = column * size + j;
            for (int64_t k = 0; k < x.columns; ++k) {
              // A stored block row is a block column of the transposed matrix, so its solved rows
              // are taken off rows still to be solved.
              if (transposed) {
                x(other, k) -= times(value, x(row, k));
              } else {
                x(row, k) -= times(value, x(other, k));
              }
            }
          }
        }
      }
    };
    // Untransposed, the row must lose what solved rows contribute before its own block is solved.
    if (!transposed) subtract();
    if (whole && factors.lu) {
      // Copied to where the block would otherwise be factored. For size 3, block row 2 has its
      // factors from 18 on and its pivots from 6 on.
      std::copy_n(factors.lu + block_row * size * size, size * size, values.get());
      std::copy_n(factors.pivots + first, size, pivots.get());
    } else {
      // Zeros first, because repeated entries for the diagonal block are summed and a block row
      // may have none.
      std::fill_n(values.get(), size * size, T{});
      for (int64_t entry = blocks.begin(block_row); entry < blocks.end(block_row); ++entry) {
        if (blocks.column(entry) != block_row) continue;
        for (int64_t i = 0; i < size; ++i) {
          for (int64_t j = 0; j < size; ++j) {
            // Only the diagonal elements count here; the zeros left beside them make the
            // triangular substitution a plain division.
            if (!whole && variant.type == 'd' && i != j) continue;
            values[i + j * size] += a.block(entry)[a.place(i, j)];
          }
        }
      }
      if (whole) Lapack<T>::getrf(size, size, values.get(), size, pivots.get());
    }
    // Whole blocks whose diagonal isn't 'n' need no solve, and the rows stay as they are.
    if (whole || !a.whole_diagonal) {
      const DiagonalBlock<T> diagonal{values.get(), whole ? pivots.get() : nullptr, size, variant};
      for (int64_t k = 0; k < x.columns; ++k) diagonal.solve(x, first, k);
    }
    // Transposed, this has to wait until the rows of this block are final, as it spreads their
    // values.
    if (transposed) subtract();
  }
}

}  // namespace

// Gather scales its own rows by beta before adding to them. Scatter takes no beta and may write to
// any row of c, so it extends reach to all of them, unless there are no block rows.
#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##p##bsr_gather(const Bsr<T, I>& a, const Variant& variant,                   \
                                     const Range& block_rows, const T& alpha,                      \
                                     const Dense<const T>& b, const T& beta, const Dense<T>& c) {  \
    scale_rows(c, {block_rows.start * a.size, block_rows.length * a.size}, beta);                  \
    add_product(a, variant, block_rows, alpha, b, c);                                              \
  }                                                                                                \
  void dod_spblas_##w##p##bsr_scatter(const Bsr<T, I>& a, const Variant& variant,                  \
                                      const Range& block_rows, const T& alpha,                     \
                                      const Dense<const T>& b, const Dense<T>& c, Range& reach) {  \
    if (block_rows.length > 0) reach = extended(reach, {0, c.rows}, c);                            \
    add_product(a, variant, block_rows, alpha, b, c);                                              \
  }                                                                                                \
  void dod_spblas_##w##p##bsr_solve(const Bsr<T, I>& a, const Variant& variant, const Dense<T>& x, \
                                    const BlockFactors<T>& factors) {                              \
    solve(a, variant, x, factors);                                                                 \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

}  // namespace dod
