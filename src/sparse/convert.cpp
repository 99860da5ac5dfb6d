// CSR matrices made of matrices in any format.
#include "src/sparse/convert.hpp"

#include <dod/sparse_convert.h>

#include "core/service/simd.hpp"
#include "core/spblas/make_rows.hpp"
#include "src/sparse/transpose.hpp"
#include "src/sparse/use.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {
namespace {

// Sorts up to kFew entries of a row, which stand in no order at all. Each goes where as many come
// before it: the processor counts all of them sooner than it guesses for each where to stop.
constexpr int64_t kFew = 64;
// Needs n <= kFew, the room in its arrays. Each pair is compared once and raises the rank of one
// of the two, so the ranks are a permutation of 0 to n - 1. Columns 5, 2, 5 get ranks 1, 0, 2.
template <class T, class I>
void sort_by_rank(I* columns, T* values, int64_t n) {
  I from[kFew], rank[kFew];
  T from_values[kFew];
  std::copy_n(columns, n, from);
  std::copy_n(values, n, from_values);
  for (int64_t i = 0; i < n; ++i) {
    I before = 0;
    for (int64_t j = 0; j < i; ++j) {
      // Equal columns count the earlier entry as the one before, so they get different ranks and
      // keep their order.
      const I follows = from[j] <= from[i];
      before += follows;
      rank[j] += 1 - follows;
    }
    rank[i] = before;
  }
  for (int64_t i = 0; i < n; ++i) {
    columns[rank[i]] = from[i];
    values[rank[i]] = from_values[i];
  }
}

// Sorts the entries of a row and adds up those for one place. Returns how many are left.
template <class T, class I>
int64_t combine(I* columns, T* values, int64_t n) {
  // Works in place, and leaves what lies behind the returned count without meaning.
  I* const end = columns + n;
  // Looks for equal neighbours as well as falling ones: only a row that ascends strictly has
  // nothing to sort or to add up.
  I* const unordered = std::adjacent_find(columns, end, std::greater_equal<I>());
  if (unordered == end) return n;
  // All up to and including `unordered` ascends already, so the rest decides. Columns 1, 3, 3, 7
  // need no sorting, only the adding up below.
  if (!std::is_sorted(unordered, end)) {
    if (n <= kFew) {
      sort_by_rank(columns, values, n);
    } else {
      sort_entries(columns, values, n);
    }
  }
  // kept never passes i, so no entry is overwritten before it is read. Columns 1, 3, 3, 7 with
  // values 1, 2, 3, 4 become 1, 3, 7 with 1, 5, 4, and 3 is returned.
  int64_t kept = 0;
  for (int64_t i = 0; i < n; ++i) {
    if (kept > 0 && columns[i] == columns[kept - 1]) {
      values[kept - 1] += values[i];
    } else {
      columns[kept] = columns[i];
      values[kept++] = values[i];
    }
  }
  return kept;
}

// Whether the columns of each row ascend as the entries come: by rows, or by columns.
template <class T, class I>
bool is_in_order(const Coo<T, I>& a) {
  const I *const rows = a.rowind, *const columns = a.colind;
  // If the columns never fall over all entries, they don't within a row either, however the rows
  // are mixed.
  if (std::is_sorted(columns, columns + a.entries)) return true;
  for (int64_t i = 1; i < a.entries; ++i) {
    if (rows[i] < rows[i - 1] || (rows[i] == rows[i - 1] && columns[i] < columns[i - 1])) {
      return false;
    }
  }
  return true;
}

// Brings entries into rows whose columns ascend: it counts them out to their columns, then from
// there to their rows. No comparison makes the processor guess, but all should lie in a cache.
template <class T, class I>
Arrays<T, I> count_out(const Coo<T, I>& a) {
  // The two passes work as a radix sort: the first orders by column, and the second keeps that
  // order within each row. Entries for one place end up side by side, still to be added up by
  // combine_rows().
  Arrays<T, I> made{allocate<I>(a.rows + 1), allocate<I>(a.entries), allocate<T>(a.entries)};
  // One allocation holds three arrays in a row: a counter for each row, a counter for each column,
  // and the entries' numbers ordered by column.
  const Panels<I> room(counter_memory, a.rows + a.columns + a.entries + 1);
  if (!made || !room.get()) return {};
  I* const next_in_row = room.get();
  I* const next_in_column = next_in_row + a.rows;
  I* const by_columns = next_in_column + a.columns;
  std::fill_n(next_in_row, a.rows + a.columns, I{});
  for (int64_t entry = 0; entry < a.entries; ++entry) {
    ++next_in_row[a.row(entry)];
    ++next_in_column[a.column(entry)];
  }
  // Counts become the places where each row or column starts. Rows with 2, 0 and 1 entries get 0,
  // 2, 2.
  std::exclusive_scan(next_in_row, next_in_column, next_in_row, I{});
  std::exclusive_scan(next_in_column, by_columns, next_in_column, I{});
  for (int64_t entry = 0; entry < a.entries; ++entry) {
    by_columns[next_in_column[a.column(entry)]++] = I(entry);
  }
  I* const indices = made.indices.get();
  T* const values = made.values.get();
  for (int64_t i = 0; i < a.entries; ++i) {
    // Taking the entries by ascending column fills each row from left to right. The counter moves
    // on with each entry, so it ends up where the next row begins.
    const I entry = by_columns[i], to = next_in_row[a.row(entry)]++;
    indices[to] = a.colind[entry];
    values[to] = a.val[entry];
  }
  made.starts[0] = I(a.base);
  // Each counter now stands at the end of its row, which is the start of the next: 2, 2, 3 for the
  // rows of 2, 0 and 1 entries, so the starts are 0, 2, 2, 3 plus the base.
  for (int64_t row = 0; row < a.rows; ++row) made.starts[row + 1] = I(next_in_row[row] + a.base);
  return made;
}

template <class T, class I>
Arrays<T, I> rows_of(const Coo<T, I>& a, int threads) {
  // count_out() fetches entries from all over the arrays, which takes too long beyond the cache.
  constexpr int64_t kCachedBytes = 4 << 20;
  // With 8-byte values and 4-byte indices an entry takes 16 bytes, so fewer than 262144 entries
  // pass.
  const bool is_cached = a.entries * int64_t(sizeof(T) + 2 * sizeof(I)) < kCachedBytes;
  // count_out() runs on one thread and goes through a counter for every column, which doesn't pay
  // when columns far outnumber rows and entries. The order is tested last because that reads the
  // entries themselves.
  if (threads == 1 && is_cached && a.columns <= a.rows + a.entries && !is_in_order(a)) {
    return count_out(a);
  }
  return collect<T, I>(a.rows, a.entries, a.base, threads, [&](Worker worker, const auto& put) {
    // Workers share the entries by number, not by row, so several of them may put entries into the
    // same row.
    const Range mine = worker.share(a.entries);
    for (int64_t i = mine.start; i < mine.end(); ++i) put(a.row(i), a.column(i), a.val[i]);
  });
}

// Sorts the rows of a new matrix, and adds up the entries for one place. False without memory.
template <class T, class I>
bool combine_rows(Matrix<T, I>& made) {
  // Rows shrink in place at first, each within its old bounds, so threads don't touch each other's
  // entries. `ends` notes where each row now stops.
  const auto ends = allocate<I>(made.rows);
  if (!ends) return false;
  std::atomic<bool> combined = false;
  for_rows(made.csr(), threads_for_entries(double(made.entries())), [&] {
    return [&](Range some) {
      for (int64_t row = some.start; row < some.end(); ++row) {
        const int64_t begin = made.starts[row] - made.base;
        const int64_t length = made.starts[row + 1] - made.starts[row];
        const int64_t left = combine(made.indices + begin, made.values + begin, length);
        ends[row] = I(made.starts[row] + left);
        // Relaxed order is enough: threads only ever set the flag, and it is read once their work
        // is over.
        if (left < length) combined.store(true, std::memory_order_relaxed);
      }
    };
  });
  // Only if a row got shorter are there gaps to close. Otherwise the arrays stay, sorted where
  // they are.
  if (combined) {
    // closed_up() takes the row lengths from these ends. They belong to this function, so the
    // matrix must get its new arrays before it returns; after a failure callers drop the matrix.
    made.ends = ends.get();
    auto closed = closed_up(made);
    if (!closed) return false;
    adopt(made, std::move(*closed));
  }
  made.sorted = true;
  return true;
}

template <class T, class I>
std::optional<Matrix<T, I>> csr_of_coo(Coo<T, I> a, bool turned) {
  // Swapping the roles of rows and columns transposes the entries without moving any. `a` is the
  // function's own view, so the caller's matrix keeps its shape.
  if (turned) {
    std::swap(a.rows, a.columns);
    std::swap(a.rowind, a.colind);
  }
  Arrays<T, I> arrays = rows_of(a, threads_for_entries(double(a.entries)));
  if (!arrays) return std::nullopt;
  Matrix<T, I> made = owning(Format::kCsr, a.rows, a.columns, a.base, std::move(arrays));
  if (!combine_rows(made)) return std::nullopt;
  return made;
}

// Where lines begin that follow each other without gaps, and the end; `size` lines come of each
// stored one, and have so many entries for each of its own. Null without memory, or when I can't
// count them.
template <class T, class I>
Buffer<I> starts_of(const Csr<T, I>& a, int64_t size = 1) {
  auto starts = allocate<I>(a.rows * size + 1);
  if (!starts) return nullptr;
  // Summed in 64 bits, so that the total can be compared with the limit before it is narrowed to
  // I.
  int64_t end = starts[0] = I(a.base);
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t line = i * size; line < (i + 1) * size; ++line) {
      // Each block adds `size` entries to each of its `size` lines. With blocks of 2 and block
      // rows of 3 and 1 blocks, the starts are 0, 6, 12, 14, 16 from base 0.
      end += a.length(i) * size;
      if (end > kMostEntries<I>) return nullptr;
      starts[line + 1] = I(end);
    }
  }
  return starts;
}

template <class T, class I>
std::optional<Matrix<T, I>> csr_of_bsr(const Matrix<T, I>& a) {
  const Bsr<T, I> blocks = a.bsr();
  const int64_t size = a.block_size, rows = a.rows * size;
  Arrays<T, I> made{starts_of(a.csr(), size), nullptr, nullptr};
  if (!made.starts) return std::nullopt;
  const int64_t entries = int64_t{made.starts[rows]} - a.base;
  made.indices = allocate<I>(entries);
  made.values = allocate<T>(entries);
  if (!made) return std::nullopt;
  // Two blocks in one place give rows whose columns start anew.
  std::atomic<bool> sorted = a.sorted;
  for_rows(blocks.blocks, threads_for_entries(double(entries)), [&] {
    return [&](Range some) {
      // Two blocks of size 2 in block column 0 give the columns 0, 1, 0, 1, which fall. With size
      // 1 they give 0, 0, which still counts as sorted, so the test is left out. Comparing
      // neighbours suffices, since the flag is already false if the blocks aren't sorted.
      for (int64_t i = some.start; i < some.end() && size > 1; ++i) {
        const I* const first = a.indices + blocks.blocks.begin(i);
        const I* const end = first + blocks.blocks.length(i);
        if (std::adjacent_find(first, end) != end) sorted = false;
      }
      // Threads share block rows, and each block row owns `size` rows of the result. These begin
      // where starts_of() put them, so the threads write to separate ranges.
      for (int64_t row = some.start * size; row < some.end() * size; ++row) {
        int64_t to = made.starts[row] - a.base;
        for_row(blocks, row, [&](int64_t column, T value) {
          made.indices[to] = I(column + a.base);
          made.values[to++] = value;
        });
      }
    };
  });
  Matrix<T, I> result = owning(Format::kCsr, rows, a.columns * size, a.base, std::move(made));
  result.sorted = sorted;
  return result;
}

template <class T, class I>
void conjugate(Matrix<T, I>& a) {
  // Real values are their own conjugates, and a mere pattern has none to change.
  if (kParts<T> == 1 || !a.values) return;
  // Covers the first a.entries() values, so it relies on rows without gaps between them.
  const int64_t n = a.entries();
  split(n, threads_for_entries(double(n)), [&](Slice mine) {
    T* const first = mine.of(a.values, 1);
    std::transform(first, first + mine.length, first, Conjugation<T>(true));
  });
}

template <class T, class I>
std::optional<Matrix<T, I>> csr_of(const Matrix<T, I>& a, bool turned) {
  // The stored lines of a CSC matrix are its columns, and read as rows they already are the
  // transpose. So CSC copies where CSR transposes, and the other way round.
  switch (a.format) {
    case Format::kCoo:
      return csr_of_coo(a.coo(), turned);
    case Format::kCsr:
      return turned ? transpose(a) : copy_of_lines(a);
    case Format::kCsc:
      return turned ? copy_of_lines(a) : transpose(a);
    case Format::kBsr: {
      if (!turned) return csr_of_bsr(a);
      // The blocks are transposed while they are still blocks, and only the result is spread out
      // into rows.
      const auto made = transpose(a);
      return made ? csr_of_bsr(*made) : std::nullopt;
    }
  }
}

}  // namespace

template <class T, class I>
std::optional<Matrix<T, I>> to_csr(const Matrix<T, I>& a, Operation operation) {
  // Both the transposed and the conjugated operation turn the matrix. Conjugation then changes the
  // new values in place, never those of `a`.
  auto made = csr_of(a, operation != Operation::kPlain);
  if (made && operation == Operation::kConjugated) conjugate(*made);
  return made;
}

template <class T, class I>
std::optional<Arrays<T, I>> closed_up(const Matrix<T, I>& a) {
  const Csr<T, I> lines = a.csr();
  // Lines are counted as they are stored, so for BSR these are starts of blocks, and `elements`
  // scales the offsets into the values.
  Arrays<T, I> made{starts_of(lines), nullptr, nullptr};
  if (!made.starts) return std::nullopt;
  const int64_t entries = int64_t{made.starts[lines.rows]} - a.base, elements = a.elements();
  made.indices = allocate<I>(entries);
  if (a.has_values()) made.values = allocate<T>(entries * elements);
  if (!made.indices || (a.has_values() && !made.values)) return std::nullopt;
  for_rows(lines, threads_for_entries(double(entries) * double(elements + 1)), [&] {
    return [&](Range some) {
      for (int64_t i = some.start; i < some.end(); ++i) {
        // `from` may skip gaps in the old arrays, while `to` follows the new starts. The order
        // within a line stays as it was.
        const int64_t from = lines.begin(i), to = made.starts[i] - a.base;
        const int64_t length = lines.length(i);
        std::copy_n(a.indices + from, length, &made.indices[to]);
        if (a.values) {
          std::copy_n(a.values + from * elements, length * elements, &made.values[to * elements]);
        }
      }
    };
  });
  return made;
}

template <class T, class I>
std::optional<Matrix<T, I>> copy_of_lines(const Matrix<T, I>& a) {
  auto arrays = closed_up(a);
  if (!arrays) return std::nullopt;
  // The columns of a CSC matrix become rows here, so the result is its transpose. lines() and
  // line_length() give the shape to match.
  const Format format = a.format == Format::kBsr ? Format::kBsr : Format::kCsr;
  Matrix<T, I> made = owning(format, a.lines(), a.line_length(), a.base, std::move(*arrays));
  made.block_size = a.block_size;
  made.blocks_by_columns = a.blocks_by_columns;
  // Holds for the copy too, because closed_up() moves whole lines and reorders nothing.
  made.sorted = a.sorted;
  return made;
}

#define INSTANTIATE(w, I, p, T)                                                  \
  template std::optional<Matrix<T, I>> to_csr(const Matrix<T, I>& a, Operation); \
  template std::optional<Matrix<T, I>> copy_of_lines(const Matrix<T, I>& a);     \
  template std::optional<Arrays<T, I>> closed_up(const Matrix<T, I>& a);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

namespace {

// Whether lines that follow each other have one entry for each place, and these in order. It counts
// all indices that fall and takes off those where a line begins: so the processor needn't guess
// where lines end.
template <class T, class I>
bool is_strictly_sorted(const Csr<T, I>& lines) {
  // The count below compares neighbours across the whole array, which only makes sense if no gaps
  // lie between the lines.
  if (!lines.contiguous()) return false;
  const int64_t first = lines.begin(0), entries = lines.entries();
  constexpr double kIndex = 0.25;  // beside its value, to read
  std::atomic<int64_t> falls = 0;
  run_team(threads_for_entries(kIndex * double(entries)), [&](Member me) {
    // n entries have n - 1 pairs of neighbours, and the maximum keeps an empty matrix from asking
    // for -1. Pairs and lines are shared out separately, so one thread's count may be negative;
    // only the sum over all threads tells.
    const Range mine = me.share(std::max<int64_t>(entries - 1, 0)), own = me.share(lines.rows);
    falls += run_on_processor([=](auto) DOD_INLINED {
      const I* const indices = lines.indx;
      I count = 0;
      for (int64_t i = first + mine.start; i < first + mine.end(); ++i) {
        // Equal neighbours count as a fall, so a place with two entries is found as well.
        count += indices[i + 1] <= indices[i];
      }
      for (int64_t line = std::max<int64_t>(own.start, 1); line < own.end(); ++line) {
        const int64_t begin = lines.begin(line);
        // An empty line begins where the next one does, and would take off the same fall twice. At
        // the end of the array it would even read past the last index.
        const bool has_both = begin > first && lines.end(line) > begin;
        count -= has_both && indices[begin] <= indices[begin - 1];
      }
      return count;
    });
  });
  return falls == 0;
}

template <class T, class I>
Status convert_csr(const Matrix<T, I>& a, Operation operation, sparse_handle** handle) {
  if (!a.has_values()) return kUnsupported;
  auto made = to_csr(a, operation);
  // COO has been combined by csr_of_coo(), and CSR isn't combined here, so its entries for one
  // place stay separate. For the other two, the rows are combined only if neither the source nor
  // the result ascends strictly.
  const bool changes = a.format == Format::kCsc || a.format == Format::kBsr;
  // Transposed lines are in order, whatever they were made of.
  if (made && changes && !is_strictly_sorted(a.csr()) && !is_strictly_sorted(made->csr()) &&
      !combine_rows(*made)) {
    return kNoMemory;
  }
  return hand_over(std::move(made), handle);
}

}  // namespace
}  // namespace dod::sparse

// The operation's code is checked before operation_of() turns it into an Operation. The lambda is
// generic, so one function for each index type serves the matrices of every value type.
#define EXPORT(w, I)                                                            \
  int32_t dod_sparse_convert_csr_##w(const sparse_handle* a, int32_t operation, \
                                     sparse_handle** made) {                    \
    using namespace dod::sparse;                                                \
    if (!made) return kMissing;                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                \
      if (!is_operation(operation)) return kInvalid;                            \
      return convert_csr(handle.matrix, operation_of(operation), made);         \
    });                                                                         \
  }
DOD_FOR_EACH_INDEX(EXPORT)

#define EXPORT_COO(w, I, p, T)                                                                 \
  int32_t dod_sparse_##p##_convert_coo_to_csr_##w(const sparse_handle* a, I** row_starts,      \
                                                  I** column_indices, T** values, I* sorted) { \
    using namespace dod::sparse;                                                               \
    if (!row_starts || !column_indices || !values || !sorted) return kMissing;                 \
    return with_handle<T, I>(a, [&](auto& handle) {                                            \
      if (handle.matrix.format != Format::kCoo) return kUnsupported;                           \
      if (!handle.matrix.has_values()) return kUnsupported;                                    \
      auto made = to_csr(handle.matrix, dod::Operation::kPlain);                               \
      if (!made) return kNoMemory;                                                             \
      *row_starts = made->own.starts.release();                                                \
      *column_indices = made->own.indices.release();                                           \
      *values = made->own.values.release();                                                    \
      *sorted = 1;                                                                             \
      return kDone;                                                                            \
    });                                                                                        \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT_COO)
