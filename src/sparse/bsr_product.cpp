/*
 * Writes out a matrix, of which one triangle of blocks counts, as a general one that holds both. A
 * pass over the block rows puts only a name for each block: its number, the complement of that for
 * its mirror image, or kIdentity for an extra diagonal block. collect_blocks() brings the names to
 * their places, and the second lambda then turns each into elements read from the stored blocks.
 */
#include "src/sparse/bsr_product.hpp"

#include "core/spblas/terms.hpp"
#include "src/sparse/collect_blocks.hpp"

namespace dod::sparse {

template <class T, class I>
std::optional<Matrix<T, I>> both_triangles(const Matrix<T, I>& a, const Variant& variant) {
  const Bsr<T, I> stored = a.bsr();
  const Csr<T, I>& blocks = stored.blocks;
  const Terms terms(variant, a.rows);
  const int64_t size = a.block_size, elements = size * size;
  constexpr I kIdentity = std::numeric_limits<I>::max();
  const Conjugation<T> mirror(variant.structure == Structure::kHermitian);
  // Mirrored blocks come from the complement of their place.
  Arrays<T, I> made = collect_blocks<T, I>(
      a.rows, 2 * a.entries() + terms.unit_diagonal, elements, a.base,
      [&](Worker worker, const auto& put) {
        const Range mine = rows_of(blocks, worker);
        for (int64_t i = mine.start; i < mine.end(); ++i) {
          if (i < terms.unit_diagonal) put(i, i, kIdentity);
          for (int64_t entry = blocks.begin(i); entry < blocks.end(i); ++entry) {
            const int64_t j = blocks.column(entry);
            // Diagonal blocks always pass. If only the lower triangle counts, block (2, 0) is put
            // there and mirrored at (0, 2), while a stored (0, 2) is skipped.
            if (j < i ? !terms.lower : j > i && !terms.upper) continue;
            put(i, j, I(entry));
            // The complement tells even block 0 from its mirror image: 0 becomes -1 and 5 becomes
            // -6.
            if (i != j) put(j, i, I(~entry));
          }
        }
      },
      [&](int64_t row, int64_t column, I entry, T* to) {
        if (entry == kIdentity) {
          std::fill_n(to, elements, T{});
          for (int64_t i = 0; i < size; ++i) to[stored.place(i, i)] = T{1};
          return;
        }
        const bool mirrored = entry < 0, cut = column == row;
        const T* const block = stored.block(mirrored ? ~entry : entry);
        for (int64_t i = 0; i < size; ++i) {
          for (int64_t j = 0; j < size; ++j) {
            // A diagonal block has parts of both triangles, so each element is decided by itself:
            // outside the columns that count in row i, (i, j) comes from (j, i).
            const bool turns = cut ? !within(terms.columns(i), j) : mirrored;
            to[stored.place(i, j)] =
                turns ? mirror(block[stored.place(j, i)]) : block[stored.place(i, j)];
          }
          // The ones of a unit diagonal are in the identity.
          if (cut && terms.unit_diagonal) to[stored.place(i, i)] = T{};
        }
      });
  if (!made) return std::nullopt;
  Matrix<T, I> general = owning(Format::kBsr, a.rows, a.columns, a.base, std::move(made));
  general.block_size = size;
  general.blocks_by_columns = a.blocks_by_columns;
  return general;
}

#define INSTANTIATE(w, I, p, T) \
  template std::optional<Matrix<T, I>> both_triangles(const Matrix<T, I>&, const Variant&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
