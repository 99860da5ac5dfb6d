// Matrices cut into square blocks, and blocks into others.
#include <dod/sparse_convert.h>

#include "core/spblas/make_rows.hpp"
#include "src/sparse/convert.hpp"
#include "src/sparse/transpose.hpp"
#include "src/sparse/use.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {
namespace {

// How the blocks of a matrix under construction lie.
struct Layout {
  int64_t size, elements;  // elements from one block to the next: size^2 at least
  bool by_columns;

  // For size 3, the element in row 1 and column 2 lies at 1 * 3 + 2 = 5 by rows and at 1 + 2 * 3 =
  // 7 by columns. Places from size^2 up to the next block are never produced.
  int64_t place(int64_t i, int64_t j) const { return by_columns ? i + j * size : i * size + j; }
};

// What make_rows takes for their values. A term is an element and its place in the block.
template <class T>
struct Elements {
  T* val;
  int64_t size, elements;

  void clear(int64_t entry, int64_t count) const {
    // Only the size^2 elements that belong to a block are zeroed; what lies between it and the
    // next block keeps its content.
    for (; count > 0; --count) std::fill_n(val + entry++ * elements, size * size, T{});
  }
  void add(int64_t entry, const std::pair<int64_t, T>& term) const {
    // Adds instead of storing, so elements given twice are summed. The block must have been
    // cleared or set before.
    val[entry * elements + term.first] += term.second;
  }
  void set(int64_t entry, const std::pair<int64_t, T>& term) const {
    // The first element to reach a block must zero the others, because the matrix may have no
    // entries for them.
    clear(entry, 1);
    add(entry, term);
  }
};

// Makes rows of blocks out of a CSR or BSR matrix. Takes what run_pass does for all of them.
// Entries for one place are added up.
template <class T, class I>
bool cut(Pass pass, const Bsr<T, I>& a, const Layout& layout, const CsrResult<T, I>& c) {
  // Two block sizes meet here: a.size is that of the given matrix, size that of the result. Rows
  // are counted in single elements, so that neither needs to divide the other.
  const int64_t size = layout.size, rows = a.blocks.rows * a.size;
  // The first element row of a block row, capped at the end: 10 rows in blocks of 4 start at 0, 4
  // and 8, and the last block row ends at 10, not 12.
  const auto first_rows = [=](int64_t row) { return std::min(row * size, rows); };
  // An upper limit for the blocks in a row, as if each element fell into a block of its own. With
  // size 4 over given blocks of 2, three of them in each row, that is 4 * 3 * 2 = 24.
  const auto bound = [=](int64_t row) {
    int64_t entries = 0;
    for (int64_t i = first_rows(row); i < first_rows(row + 1); ++i) {
      entries += a.blocks.length(i / a.size) * a.size;
    }
    return entries;
  };
  // Feeds make_rows with the elements of one block row, in the order of the given rows. Several of
  // them may name the same block; Elements then gathers them in it.
  const auto for_terms = [=](int64_t row, auto add) {
    const int64_t first = first_rows(row), end = first_rows(row + 1);
    const auto add_element = [&](int64_t i, int64_t column, T value) {
      // Column 7 in blocks of 3 belongs to block 2 and is column 7 - 2 * 3 = 1 within it.
      const int64_t block = column / size;
      add(block, std::pair(layout.place(i - first, column - block * size), value));
    };
    for (int64_t i = first; i < end; ++i) {
      // A CSR matrix need not have values where only the places of the blocks are asked for.
      if (a.size > 1) {
        // Walks one element row across the given blocks, whose values are needed for this.
        for_row(a, i, [&](int64_t column, T value) { add_element(i, column, value); });
      } else {
        for (int64_t entry = a.blocks.begin(i); entry < a.blocks.end(i); ++entry) {
          add_element(i, a.blocks.column(entry), a.blocks.val ? a.blocks.val[entry] : T{});
        }
      }
    }
  };
  // The number of stored elements, not of blocks, measures the work for choosing the threads.
  const int64_t entries = a.blocks.entries() * a.size * a.size;
  // The number of block rows is rounded up, so rows left over at the end get a block row too: 10
  // rows in blocks of 4 make (10 + 3) / 4 = 3.
  return run_pass(
      pass, even_rows<T, I>((rows + size - 1) / size), ColumnTable<I>::kAny,
      threads_for_entries(double(entries)), c, bound,
      [&](Range some, Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table) {
        make_rows(some, pass, c, table, for_terms, Elements<T>{c.val, size, layout.elements});
      });
}

template <class T, class I>
std::optional<Matrix<T, I>> bsr_of(const Matrix<T, I>& a, const Layout& layout) {
  const int64_t size = layout.size;
  // Turns a count of given blocks into one of new blocks, rounded up: 5 blocks of 2 are 10
  // elements and need 3 blocks of 4. The places beyond the old edge hold zeros.
  const auto blocks_in = [=, given = a.block_size](int64_t n) {
    return (n * given + size - 1) / size;
  };
  const int64_t rows = blocks_in(a.rows);
  Arrays<T, I> arrays;
  // Starts without arrays, unlike the conversion of the caller's arrays below, which writes into
  // given ones.
  CsrResult<T, I> c{nullptr, nullptr, nullptr, true, a.base};
  if (!complete(
          Wanted::kValues, rows, layout.elements, c, arrays,
          [&](Pass pass, const CsrResult<T, I>& c) { return cut(pass, a.bsr(), layout, c); })) {
    return std::nullopt;
  }
  Matrix<T, I> made = owning(Format::kBsr, rows, blocks_in(a.columns), a.base, std::move(arrays));
  made.block_size = size;
  made.blocks_by_columns = layout.by_columns;
  made.sorted = true;
  return made;
}

}  // namespace

template <class T, class I>
std::optional<Matrix<T, I>> to_bsr(const Matrix<T, I>& a, Operation operation, int64_t size,
                                   bool blocks_by_columns) {
  int64_t elements;
  // Guards the distance between blocks, which all later places are computed from. A size of 2^32,
  // for example, has a square that 64 bits cannot hold. The caller gets the same empty result as
  // when memory runs out.
  if (__builtin_mul_overflow(size, size, &elements)) return std::nullopt;
  const Layout layout{size, elements, blocks_by_columns};
  // Rows that can be read as they are need no copy in between; all other cases first build a
  // temporary matrix.
  if (operation == Operation::kPlain && (a.format == Format::kCsr || a.format == Format::kBsr)) {
    return bsr_of(a, layout);
  }
  // A BSR matrix gets here only if it is to be turned, so transposing it is right for both
  // remaining operations and only the conjugation has to be chosen. Other formats become CSR, with
  // the operation applied on the way.
  const auto turned = a.format == Format::kBsr ? transpose(a, operation == Operation::kConjugated)
                                               : to_csr(a, operation);
  return turned ? bsr_of(*turned, layout) : std::nullopt;
}

// The template is defined in this file, so other files can only link to the instances made here.
#define INSTANTIATE(w, I, p, T) \
  template std::optional<Matrix<T, I>> to_bsr(const Matrix<T, I>& a, Operation, int64_t, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

namespace {

// ---- The caller's arrays

// What the caller asks for.
struct Job {
  bool to_csr;
  int64_t base;
  bool by_columns;   // how the elements of a block lie
  bool drops_zeros;  // to CSR only
  int64_t mode;      // 0: no values; to BSR also -1: count the blocks only
};

// The counting call leaves the number of blocks in place of the first position.
template <class T, class I>
Status blocks_of_arrays(const Job& job, int64_t rows, int64_t size, int64_t stride, const T* val,
                        const I* indx, const I* pntr, T* block_val, I* block_indx, I* block_pntr) {
  // Requires size^2 <= stride by dividing, which cannot overflow: size 3 with stride 8 fails as 8
  // / 3 = 2, with stride 9 it passes. The first test also keeps the division from having a zero
  // divisor.
  if (size < 1 || size > stride / size) return kInvalid;
  // A view of the caller's arrays, without a copy. The end of a row is the start of the next,
  // hence pntr + 1. A negative number of rows counts as none, and values are left out unless the
  // mode is positive, so that val is then not read.
  const Csr<T, I> a{std::max<int64_t>(rows, 0),
                    0,
                    job.mode > 0 ? val : nullptr,
                    indx,
                    pntr,
                    pntr + 1,
                    job.base,
                    job.base};
  const Layout layout{size, stride, job.by_columns};
  const CsrResult<T, I> c{block_val, block_indx, block_pntr, true, job.base};
  const auto run = [&](Pass pass) { return cut(pass, of_elements(a), layout, c); };
  // Lets the caller learn how much room the blocks need before allocating it.
  if (job.mode == -1) {
    if (!run(Pass::kCount)) return kNoMemory;
    const int64_t blocks = place_rows((a.rows + size - 1) / size, c);
    // The positions run up to blocks + base, which must still fit the index type.
    if (blocks > kMostEntries<I> - job.base) return kNoMemory;
    block_pntr[0] = I(blocks);
    return kDone;
  }
  // Puts back the first position, which a counting call has replaced by the number of blocks.
  block_pntr[0] = I(job.base);
  return run(job.mode > 0 ? Pass::kFill : Pass::kPattern) ? kDone : kNoMemory;
}

template <class T, class I>
Status arrays_of_blocks(const Job& job, int64_t block_rows, int64_t size, int64_t stride, T* val,
                        I* indx, I* pntr, const T* block_val, const I* block_indx,
                        const I* block_pntr) {
  const Layout layout{size, stride, job.by_columns};
  // Counts the entries written so far from zero; the base is added only where a position or column
  // is stored.
  int64_t next = 0;
  pntr[0] = I(job.base);
  for (int64_t i = 0; i < block_rows; ++i) {
    // Going through all blocks of the block row once for each r writes the CSR rows one after
    // another, each complete before the next begins. Within a row, the entries follow the order of
    // the blocks.
    for (int64_t r = 0; r < size; ++r) {
      for (int64_t entry = block_pntr[i] - job.base; entry < block_pntr[i + 1] - job.base;
           ++entry) {
        const T* const block = block_val + entry * stride;
        for (int64_t j = 0; j < size; ++j) {
          // Without dropping, each block gives size^2 entries, zeros included. A negative zero is
          // dropped as well, while a NaN compares unequal and stays.
          if (job.drops_zeros && block[layout.place(r, j)] == T{}) continue;
          // With base 1 and size 3, column 1 of a block in block column 2 becomes (2 - 1) * 3 + 1
          // + 1 = 5.
          indx[next] = I((block_indx[entry] - job.base) * size + j + job.base);
          if (job.mode != 0) val[next] = block[layout.place(r, j)];
          ++next;
        }
      }
      // Stores the end of row i * size + r, which is also the start of the next. So pntr needs
      // room for block_rows * size + 1 positions.
      pntr[i * size + r + 1] = I(next + job.base);
    }
  }
  return kDone;
}

template <class T, class I>
Status convert_arrays(const I* job, I rows, I size, I stride, T* val, I* indx, I* pntr,
                      T* block_val, I* block_indx, I* block_pntr) {
  // The direction also decides what rows means: block rows when going to CSR, rows of single
  // elements when going to BSR.
  const Job given{job[0] != 0, job[1], job[2] != 0, job[3] == 1, job[5]};
  if (given.to_csr) {
    return arrays_of_blocks(given, rows, size, stride, val, indx, pntr, block_val, block_indx,
                            block_pntr);
  }
  return blocks_of_arrays(given, rows, size, stride, val, indx, pntr, block_val, block_indx,
                          block_pntr);
}

// ---- Handles

// The codes that re-blocking has of its own.
enum { kNoMemoryForBlocks = -2, kNoMultiple = -9, kLeftOver = -10, kNotMade = -20 };

template <class T, class I>
int32_t change_blocks(const Matrix<T, I>& a, int64_t size, int32_t layout, sparse_handle** made) {
  if (a.format != Format::kBsr || !a.has_values()) return kFailed;
  // One size must divide the other: blocks of 6 may become 2, 3 or 12, but not 4. Sizes below 1
  // are sorted out first, since the second remainder divides by size.
  if (size < 1 || (size % a.block_size != 0 && a.block_size % size != 0)) return kNoMultiple;
  // How many given blocks are joined along each side: 12 / 6 = 2 when merging. Splitting gives 2 /
  // 6 = 0, which is raised to 1.
  const int64_t merged = std::max<int64_t>(size / a.block_size, 1);
  // Merging may leave no incomplete block, so 5 block rows cannot be joined in pairs. When
  // splitting, merged is 1 and this never fails. to_bsr itself would fill up with zeros instead.
  if (a.rows % merged != 0 || a.columns % merged != 0) return kLeftOver;
  if (!is_layout(layout)) return kNotMade;
  return hand_over(to_bsr(a, Operation::kPlain, size, layout == DOD_SPARSE_BY_COLUMNS), made);
}

}  // namespace
}  // namespace dod::sparse

// The re-blocking entry point translates kNoMemory into its own code and passes other statuses on.
// The transposing one takes only BSR and conjugates for DOD_SPARSE_CONJUGATED alone; any other
// operation gives the plain transpose.
#define EXPORT(w, I, p, T)                                                                      \
  int32_t dod_sparse_##p##_csrbsr_##w(const I* job, const I* rows, const I* block_size,         \
                                      const I* block_stride, T* val, I* indx, I* pntr,          \
                                      T* block_val, I* block_indx, I* block_pntr) {             \
    using namespace dod::sparse;                                                                \
    return convert_arrays(job, *rows, *block_size, *block_stride, val, indx, pntr, block_val,   \
                          block_indx, block_pntr);                                              \
  }                                                                                             \
  I dod_sparse_##p##_bsrbsr_##w(const sparse_handle* a, I block_size, int32_t block_layout,     \
                                int32_t, sparse_handle** made) {                                \
    using namespace dod::sparse;                                                                \
    if (!made) return kMissing;                                                                 \
    const int32_t status = with_handle<T, I>(a, [&](auto& handle) {                             \
      return change_blocks(handle.matrix, block_size, block_layout, made);                      \
    });                                                                                         \
    return status == kNoMemory ? kNoMemoryForBlocks : status;                                   \
  }                                                                                             \
  int32_t dod_sparse_##p##_convert_bsr_transpose_##w(const sparse_handle* a, I, int32_t,        \
                                                     int32_t operation, sparse_handle** made) { \
    using namespace dod::sparse;                                                                \
    if (!made) return kMissing;                                                                 \
    return with_handle<T, I>(a, [&](auto& handle) {                                             \
      if (handle.matrix.format != Format::kBsr) return kUnsupported;                            \
      return hand_over(transpose(handle.matrix, operation == DOD_SPARSE_CONJUGATED), made);     \
    });                                                                                         \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)

#define EXPORT_CONVERT(w, I)                                                                     \
  int32_t dod_sparse_convert_bsr_##w(const sparse_handle* a, I block_size, int32_t block_layout, \
                                     int32_t operation, sparse_handle** made) {                  \
    using namespace dod::sparse;                                                                 \
    if (!made) return kMissing;                                                                  \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      if (block_size < 1 || !is_layout(block_layout)) return kInvalid;                           \
      if (!is_operation(operation)) return kInvalid;                                             \
      if (!handle.matrix.has_values()) return kUnsupported;                                      \
      const bool by_columns = block_layout == DOD_SPARSE_BY_COLUMNS;                             \
      return hand_over(to_bsr(handle.matrix, operation_of(operation), block_size, by_columns),   \
                       made);                                                                    \
    });                                                                                          \
  }
DOD_FOR_EACH_INDEX(EXPORT_CONVERT)
