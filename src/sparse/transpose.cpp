// The transpose of a matrix, by a counting sort of its entries or blocks.
#include "src/sparse/transpose.hpp"

#include <dod/sparse_convert.h>

#include "src/sparse/collect_blocks.hpp"
#include "src/sparse/prepare.hpp"

namespace dod::sparse {
namespace {

// Sorts the positions of blocks instead of the blocks themselves, so that each block is turned
// straight into its final place.
template <class T, class I>
Arrays<T, I> transpose_blocks(const Matrix<T, I>& a, bool conjugated) {
  const Csr<T, I> lines = a.csr();
  const int64_t size = a.block_size, elements = a.elements();
  const Conjugation<T> conj(conjugated);
  return collect_blocks<T, I>(
      lines.columns, a.entries(), elements, a.base,
      [&](Worker worker, const auto& put) {
        // Each worker delivers its own range of lines in ascending order, with the line number as
        // the new index.
        const Range mine = rows_of(lines, worker);
        for (int64_t i = mine.start; i < mine.end(); ++i) {
          for (int64_t entry = lines.begin(i); entry < lines.end(i); ++entry) {
            put(lines.column(entry), i, I(entry));
          }
        }
      },
      [&](int64_t, int64_t, I entry, T* to) {
        const T* const block = a.values + entry * elements;
        for (int64_t i = 0; i < size; ++i) {
          // With size 2, to[1] comes from block[2] and to[2] from block[1]. Swapping the two
          // indices transposes a block whether it is stored by rows or by columns, so the result
          // keeps the order of A's blocks.
          for (int64_t j = 0; j < size; ++j) to[i * size + j] = conj(block[i + j * size]);
        }
      });
}

}  // namespace

template <class T, class I>
std::optional<Matrix<T, I>> transpose(const Matrix<T, I>& a, bool conjugated) {
  const Csr<T, I> lines = a.csr();
  Arrays<T, I> arrays;
  // Single values travel with their entries through the sort. Larger blocks, and matrices without
  // values, go by position.
  if (a.values && a.block_size == 1) {
    const int64_t entries = a.entries();
    arrays = collect<T, I>(lines.columns, entries, a.base, threads_for_entries(double(entries)),
                           turned_entries(lines, conjugated));
  } else {
    arrays = transpose_blocks(a, conjugated);
  }
  // Missing values mean failure only if A has some; a bare pattern gives a bare pattern.
  if (!arrays.indices || (a.has_values() && !arrays.values)) return std::nullopt;
  Matrix<T, I> made = owning(a.format == Format::kBsr ? Format::kBsr : Format::kCsr, lines.columns,
                             lines.rows, a.base, std::move(arrays));
  made.block_size = a.block_size;
  made.blocks_by_columns = a.blocks_by_columns;
  made.sorted = true;
  return made;
}

#define INSTANTIATE(w, I, p, T) \
  template std::optional<Matrix<T, I>> transpose(const Matrix<T, I>&, bool);
// The template is defined in this file, so callers elsewhere can link only to the types listed
// here.
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

namespace {

template <class T, class I>
Status keep_transpose(Matrix<T, I>& a, Operation operation) {
  follow_values(a);
  const auto make = [&] { return transpose(a, operation == Operation::kConjugated); };
  // The key is the one that lines_of looks up, so later products with op(A) find this transpose.
  // For real types turned() gives one key for both operations, as conjugation changes nothing
  // there.
  return a.derived.template get<Matrix<T, I>>(turned<T>(operation), make) ? kDone : kNoMemory;
}

}  // namespace
}  // namespace dod::sparse

// The operation is checked before operation_of converts it, and the plain one is refused because
// it leaves nothing to transpose.
#define EXPORT(w, I)                                                                  \
  int32_t dod_sparse_transposeMatrix_##w(sparse_handle* a, int32_t operation) {       \
    using namespace dod::sparse;                                                      \
    return with_handle<I>(a, [&](auto& handle) {                                      \
      if (handle.matrix.format == Format::kCoo) return kUnsupported;                  \
      if (!is_operation(operation) || operation == DOD_SPARSE_PLAIN) return kInvalid; \
      return keep_transpose(handle.matrix, operation_of(operation));                  \
    });                                                                               \
  }
DOD_FOR_EACH_INDEX(EXPORT)
