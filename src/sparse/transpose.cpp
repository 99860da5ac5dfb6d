// The transpose of a matrix, by a counting sort of its entries or blocks.
#include "src/sparse/transpose.hpp"

#include <dod/sparse_convert.h>

#include "src/sparse/collect_blocks.hpp"
#include "src/sparse/entries.hpp"

namespace dod::sparse {
namespace {

template <class T, class I>
Arrays<T, I> transpose_blocks(const Matrix<T, I>& a) {
  const Csr<T, I> lines = a.csr();
  const int64_t size = a.block_size, elements = a.elements();
  return collect_blocks<T, I>(
      lines.columns, a.entries(), elements, a.base,
      [&](Worker worker, const auto& put) {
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
          for (int64_t j = 0; j < size; ++j) to[i * size + j] = block[i + j * size];
        }
      });
}

template <class T>
void conjugate(const T* from, int64_t n, T* to) {
  split(n, threads_for_entries(double(n)), [=](Slice mine) {
    const T* const first = mine.of(from, 1);
    std::transform(first, first + mine.length, mine.of(to, 1), Conjugation<T>(true));
  });
}

template <class T>
struct Conjugates {
  Buffer<T> values;
};

}  // namespace

template <class T, class I>
std::optional<Matrix<T, I>> transpose(const Matrix<T, I>& a) {
  const Csr<T, I> lines = a.csr();
  Arrays<T, I> arrays;
  if (a.values && a.block_size == 1) {
    const int64_t entries = a.entries();
    arrays = collect<T, I>(lines.columns, entries, a.base, threads_for_entries(double(entries)),
                           turned_entries(lines, false));
  } else {
    arrays = transpose_blocks(a);
  }
  if (!arrays.indices || (a.has_values() && !arrays.values)) return std::nullopt;
  Matrix<T, I> made = owning(a.format == Format::kBsr ? Format::kBsr : Format::kCsr, lines.columns,
                             lines.rows, a.base, std::move(arrays));
  made.block_size = a.block_size;
  made.blocks_by_columns = a.blocks_by_columns;
  made.sorted = true;
  return made;
}

template <class T, class I>
const Matrix<T, I>* transposed(const Matrix<T, I>& a) {
  return a.derived.template get<Matrix<T, I>>({{'t', 'g', '_', '_'}}, [&] { return transpose(a); });
}

template <class T, class I>
void conjugate(Matrix<T, I>& a) {
  if (kParts<T> == 1) return;
  conjugate(a.values, a.entries() * a.elements(), a.values);
}

template <class T, class I>
const T* conjugates(const Matrix<T, I>& a) {
  if (kParts<T> == 1 || !a.values) return a.values;
  const auto* kept = a.derived.template get<Conjugates<T>>({}, [&] {
    // Of everything up to the end of the last line, wherever that is.
    const I end = a.lines() ? *std::max_element(a.ends, a.ends + a.lines()) : I(a.base);
    const int64_t length = (end - a.base) * a.elements();
    std::optional<Conjugates<T>> made = {{allocate<T>(length)}};
    if (!made->values) return std::optional<Conjugates<T>>();
    conjugate(a.values, length, made->values.get());
    return made;
  });
  return kept ? kept->values.get() : nullptr;
}

#define INSTANTIATE(w, I, p, T)                                          \
  template std::optional<Matrix<T, I>> transpose(const Matrix<T, I>& a); \
  template const Matrix<T, I>* transposed(const Matrix<T, I>& a);        \
  template void conjugate(Matrix<T, I>& a);                              \
  template const T* conjugates(const Matrix<T, I>& a);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

#define EXPORT(w, I)                                                            \
  int32_t dod_sparse_transposeMatrix_##w(sparse_handle* a, int32_t operation) { \
    using namespace dod::sparse;                                                \
    return with_handle<I>(a, [&](auto& handle) {                                \
      if (handle.matrix.format == Format::kCoo) return kUnsupported;            \
      if (operation != 11 && operation != 12) return kInvalid;                  \
      return lines_of(handle.matrix, operation) ? kDone : kNoMemory;            \
    });                                                                         \
  }
DOD_FOR_EACH_INDEX(EXPORT)
