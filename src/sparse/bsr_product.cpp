#include "src/sparse/bsr_product.hpp"

#include "core/spblas/terms.hpp"
#include "src/spblas/by_rows.hpp"

namespace dod::sparse {

// Sorts the places of the blocks, and then moves each block once.
template <class T, class I>
std::optional<Matrix<T, I>> both_triangles(const Matrix<T, I>& a, const Variant& variant) {
  const Bsr<T, I> stored = a.bsr();
  const Csr<T, I>& blocks = stored.blocks;
  const Terms terms(variant, a.rows);
  const int64_t size = a.block_size, elements = a.elements(), entries = 2 * a.entries();
  const int threads = threads_for_entries(double(entries) * double(elements + 1));
  // Mirrored blocks come from the complement of their place.
  auto [starts, indices, from] =
      collect<I, I>(a.rows, entries, a.base, threads, [&](Worker worker, const auto& put) {
        const Range mine = rows_of(blocks, worker);
        for (int64_t i = mine.start; i < mine.end(); ++i) {
          for (int64_t entry = blocks.begin(i); entry < blocks.end(i); ++entry) {
            const int64_t j = blocks.column(entry);
            if (j < i ? !terms.lower : j > i && !terms.upper) continue;
            put(i, j, I(entry));
            if (i != j) put(j, i, I(~entry));
          }
        }
      });
  if (!indices || !from) return std::nullopt;
  Arrays<T, I> made{std::move(starts), std::move(indices), nullptr};
  const Csr<T, I> lines{
      a.rows, a.columns, nullptr, made.indices.get(), made.starts.get(), made.starts.get() + 1,
      a.base, a.base};
  made.values = allocate<T>(lines.entries() * elements);
  if (!made.values) return std::nullopt;
  const Conjugation<T> mirror(variant.type == 'h');
  run_team(threads, [&, from = from.get()](Member member) {
    const Range mine = rows_of(lines, member);
    for (int64_t row = mine.start; row < mine.end(); ++row) {
      for (int64_t to = lines.begin(row); to < lines.end(row); ++to) {
        const bool mirrored = from[to] < 0, cut = lines.column(to) == row;
        const T* const block = stored.block(mirrored ? ~from[to] : from[to]);
        T* const copy = &made.values[to * elements];
        for (int64_t i = 0; i < size; ++i) {
          for (int64_t j = 0; j < size; ++j) {
            const bool turns = cut ? !within(terms.columns(i), j) : mirrored;
            copy[stored.place(i, j)] =
                turns ? mirror(block[stored.place(j, i)]) : block[stored.place(i, j)];
          }
        }
      }
    }
  });
  Matrix<T, I> general = owning(Format::kBsr, a.rows, a.columns, a.base, std::move(made));
  general.block_size = size;
  general.blocks_by_columns = a.blocks_by_columns;
  return general;
}

#define INSTANTIATE(w, I, p, T) \
  template std::optional<Matrix<T, I>> both_triangles(const Matrix<T, I>&, const Variant&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
