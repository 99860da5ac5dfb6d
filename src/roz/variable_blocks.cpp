// Blocks of rows with alike patterns, for callers who run the analysis step by step or want a
// matrix in such blocks.
#include "src/roz/variable_blocks.hpp"

#include <dod/roz_blocks.h>

#include "src/roz/needs.hpp"

namespace dod::roz {
namespace {

// ---- Steps on a context

// A copy in a block of its own; null when memory is short.
template <class I, class Values>
Buffer<I> copy_of(const Values& values) {
  Buffer<I> copy = allocate<I>(int64_t(values.size()));
  if (copy) std::copy(values.begin(), values.end(), copy.get());
  return copy;
}

// Lets the context show an array.
template <class I>
void show(Context<I>& c, I*& place, Buffer<I> array) {
  c.bytes_now += int64_t(dod_serv_block_size(array.get()));
  c.bytes_peak = std::max(c.bytes_peak, c.bytes_now);
  place = array.release();
}
// The same in the place of one that was the context's own.
template <class I>
void show_instead(Context<I>& c, I* Context<I>::*place, Buffer<I> array) {
  // The old block's size has to be read before replace, after which the block may be gone. As show
  // runs first, bytes_peak counts the old and the new array together, which do exist at the same
  // time.
  I *const before = c.*place, *now;
  show<I>(c, now, std::move(array));
  c.bytes_now -= int64_t(dod_serv_block_size(before));
  replace<I>(c, place, now);
}

// Builds the neighbour graph that take_blocks joins rows by, and lists the stored entries by
// column for list_whole_rows. The context must already have the arrays with a known length; only
// adjncy is replaced by a new block, since its length comes from the graph.
template <class I>
int32_t list_neighbours(Context<I>& c) {
  const bool possible = has_arrays<I>(c, c.a_row_ptr, c.a_col_index, c.xadj, c.xadj_copy, c.full_ia,
                                      c.tr_colptr, c.tr_rowind);
  if (!possible) return kBadInput;
  const Pattern<I> a{c.n, c.a_row_ptr, c.a_col_index, 0, c.store_u == 0};
  if (!a.sound()) return kBadInput;
  Graph<I> graph = graph_of(a);
  if (!a.triangle) sort_neighbours(graph, threads_for_entries(graph.start[a.n]));
  // This copy is made before any array of the context is written, so that kNoMemory here leaves
  // the context as it was.
  Buffer<I> adjncy = copy_of<I>(graph.neighbour);
  if (!adjncy) return kNoMemory;
  show_instead<I>(c, &Context<I>::adjncy, std::move(adjncy));
  // The graph leaves out the diagonal, so in a triangle full_ia gets one more place for each row:
  // neighbour starts 0, 1, 3, 4 become 0, 2, 5, 7. A whole matrix already has its row starts in
  // a.ia.
  for (int64_t i = 0; i <= a.n; ++i) {
    c.xadj[i] = c.xadj_copy[i] = I(graph.start[i]);
    c.full_ia[i] = a.triangle ? c.xadj[i] + I(i) : a.ia[i];
  }
  c.offdiag_count = a.triangle ? c.xadj[a.n] : a.ia[a.n] - I(a.n);

  // Goes through the rows in ascending order, which list_whole_rows relies on when it takes the
  // last row of a column for the diagonal. Rows {0, 2}, {1}, {2} give tr_colptr 0, 1, 2, 4 and
  // tr_rowind 0, 1, 0, 2.
  const auto by_columns = [&](auto&& entry) {
    for (int64_t row = 0; row < a.n; ++row) {
      for (int64_t k = a.begin(row); k < a.end(row); ++k) entry(a.column(k), I(row));
    }
  };
  find_lists(a.n, I(0), c.tr_colptr, by_columns);
  fill_lists(a.n, c.tr_colptr, by_columns, [&](int64_t place, I row) { c.tr_rowind[place] = row; });
  return kDone;
}

// Makes blocks the unit of the analysis: afterwards n, xadj, adjncy and full_ia speak of blocks,
// while a_row_ptr and a_col_index still speak of rows.
template <class I>
int32_t take_blocks(Context<I>& c) {
  // Once rows have been joined, n_expanded holds the count of rows and is above n, the count of
  // blocks. The graph then no longer has rows to compare, so another run returns kBadInput.
  const bool has_blocks = c.vbsr_blk_start && c.n_expanded > c.n;
  if (has_blocks || !has_arrays<I>(c, c.vazav, c.a_row_ptr, c.a_col_index, c.xadj, c.adjncy)) {
    return kBadInput;
  }
  // With a setting of -80, rows of 10 and 9 neighbours that share 9 are alike: 8/9 and 9/10 both
  // reach 0.8.
  const Likeness alike(c.xadj, c.adjncy, c.vazav[kBlocks]);
  // Marks count only if one of these two settings is on. A row marked 1 then joins neither the row
  // before it nor the one after, so no block mixes marked rows with others.
  const I* const marks = c.vazav[kPartial] || c.vazav[kSchur] ? c.row_mark : nullptr;
  const RowBlocks<I> blocks =
      find_blocks<I>(c.n, threads_for_entries(c.xadj[c.n]), false, [&](int64_t a, int64_t b) {
        return !(marks && (marks[a] == 1 || marks[b] == 1)) && alike(a, b);
      });
  const Graph<I> graph = list_blocks(blocks, c.xadj, c.adjncy, 0, false);
  const bool whole = c.store_u != 0;
  const Graph<I> pattern =
      whole ? list_blocks(blocks, c.a_row_ptr, c.a_col_index, 0, true) : Graph<I>();

  // Everything that can run out of memory comes before the first change to the context, so a
  // failure leaves it whole. The two block arrays stay null for a triangle.
  Buffer<I> start = copy_of<I>(blocks.start), of_row = copy_of<I>(blocks.of_row),
            xadj = copy_of<I>(graph.start), xadj_copy = copy_of<I>(graph.start),
            adjncy = copy_of<I>(graph.neighbour),
            full_ia = copy_of<I>(whole ? pattern.start : graph.start), block_ptr, block_index;
  if (whole) {
    block_ptr = copy_of<I>(pattern.start);
    block_index = copy_of<I>(pattern.neighbour);
  }
  if (!start || !of_row || !xadj || !xadj_copy || !adjncy || !full_ia ||
      (whole && (!block_ptr || !block_index))) {
    return kNoMemory;
  }
  // The block graph has no entry for a block itself, so each block row of a triangle gets one more
  // place, as the rows do in list_neighbours.
  if (!whole) {
    for (int64_t b = 0; b <= blocks.size(); ++b) full_ia[b] += I(b);
  }

  // The arrays by rows of xadj_copy and full_ia live on under their scalar names. That is why
  // their successors go through show: show_instead would replace blocks that the scalar names
  // still point to.
  c.n_expanded = std::exchange(c.n, I(blocks.size()));
  c.scalar_xadj_copy = c.xadj_copy;
  c.scalar_full_ia = c.full_ia;
  show<I>(c, c.vbsr_blk_start, std::move(start));
  show<I>(c, c.row_block, std::move(of_row));
  show_instead<I>(c, &Context<I>::xadj, std::move(xadj));
  show<I>(c, c.xadj_copy, std::move(xadj_copy));
  show_instead<I>(c, &Context<I>::adjncy, std::move(adjncy));
  show<I>(c, c.full_ia, std::move(full_ia));
  show<I>(c, c.vbsr_blk_ptr, std::move(block_ptr));
  show<I>(c, c.vbsr_blk_index, std::move(block_index));
  return kDone;
}

// Writes the full column list of every row, in the order of vbsr_perm but with columns in their
// old numbers. It needs tr_colptr and tr_rowind from list_neighbours, and counts by n_expanded
// because n may by now be the count of blocks.
template <class I>
int32_t list_whole_rows(Context<I>& c) {
  const bool possible =
      has_arrays<I>(c, c.a_row_ptr, c.a_col_index, c.tr_colptr, c.tr_rowind, c.vbsr_perm);
  if (!possible) return kBadInput;
  const int64_t n = c.n_expanded;
  // Of a triangle, the rows above one have the rest of it. The last of them is the row itself if it
  // has a diagonal.
  const auto above = [&](I row) {
    // The diagonal is taken off because the row's own part has it too. In a triangle with rows {0,
    // 2}, {1}, {2}, column 2 holds rows 0 and 2, so one row is above row 2 and its full list is 0,
    // 2.
    const I begin = c.tr_colptr[row], end = c.tr_colptr[row + 1];
    return c.store_u ? I(0) : end - begin - I(end > begin && c.tr_rowind[end - 1] == row);
  };
  Array<int64_t> start{0};
  for (int64_t k = 0; k < n; ++k) {
    const I row = c.vbsr_perm[k];
    start.push_back(start[k] + above(row) + c.a_row_ptr[row + 1] - c.a_row_ptr[row]);
  }
  Buffer<I> all = allocate<I>(start[n]);
  if (!all) return kNoMemory;
  // Row k writes only from start[k] up to start[k + 1], so the threads never meet.
  split(n, threads_for_entries(start[n]), [&](Slice some) {
    for (int64_t k = some.start; k < some.start + some.length; ++k) {
      const I row = c.vbsr_perm[k];
      I* const rest = c.store_u
                          ? &all[start[k]]
                          : std::copy_n(c.tr_rowind + c.tr_colptr[row], above(row), &all[start[k]]);
      std::copy(c.a_col_index + c.a_row_ptr[row], c.a_col_index + c.a_row_ptr[row + 1], rest);
    }
  });
  show<I>(c, c.full_ja, std::move(all));
  return kDone;
}

// ---- A matrix in blocks

// An array that the caller has brought, or a new one that becomes his.
template <class T>
class Output {
 public:
  // Until hand_over, a new array belongs to this object: a return before that frees it and leaves
  // the caller's pointer null. data() is null only if the allocation failed.
  Output(T** callers, int64_t count)
      : callers_(callers), own_(*callers ? nullptr : allocate<T>(count)) {}

  T* data() const { return own_ ? own_.get() : *callers_; }
  void hand_over() {
    if (own_) *callers_ = own_.release();
  }

 private:
  T** const callers_;
  Buffer<T> own_;
};

// The exported function fills this by position, so the order of the fields must match its list.
template <class T, class I>
struct BlockMatrix {
  I* count;
  T** values;
  I **start_of_row, **column, **first_row;
  // positions counts places in the blocks, zeros included; values holds `parts` numbers for each
  // of them.
  I *largest, *positions;
};

// A row joins the one before it if they differ, in A + A^T, by no more than that part of the
// latter.
template <class I>
RowBlocks<I> blocks_of(const Pattern<I>& a, double most) {
  Graph<I> graph = graph_of(a);
  const int threads = threads_for_entries(graph.start[a.n]);
  sort_neighbours(graph, threads);
  // The graph doesn't tell whether a row stores its diagonal, so this is noted here for overlap to
  // count.
  Array<char> diagonal(a.n, 0);
  for (int64_t row = 0; row < a.n; ++row) {
    for (int64_t k = a.begin(row); k < a.end(row); ++k) diagonal[row] |= a.column(k) == row;
  }
  return find_blocks<I>(a.n, threads, false, [&](int64_t before, int64_t row) {
    const Overlap found = overlap(graph.start.data(), graph.neighbour.data(), before, row,
                                  [&](int64_t i) { return diagonal[i]; });
    // Divides by the count of the earlier row, which is tested first to be above 0; empty rows
    // thus stay alone. With most at 0.2, a row of 9 that shares 9 with one of 10 joins it, and a
    // row of 13 doesn't, as 3/10 is too much.
    const auto part = [&](int64_t count) { return double(count) / double(found.a); };
    return found.a > 0 && found.b > 0 && part(std::abs(found.a - found.b)) <= most &&
           part(found.a - found.common) <= most;
  });
}

// Finds the blocks, sizes them, then scatters the values into dense blocks. Each early return
// comes before anything of the caller's is written, the counts included.
template <class T, class I>
void convert(const Pattern<I>& a, const T* values, int64_t parts, double most,
             const BlockMatrix<T, I>& result) {
  if (!a.sound() || !a.ascends()) return;
  const RowBlocks<I> blocks = blocks_of(a, most);
  const Graph<I> lists = list_blocks(blocks, a.ia, a.ja, a.base, true);
  Array<int64_t> first{0};  // where each block row's values begin
  int64_t largest = 1;
  for (int64_t b = 0; b < blocks.size(); ++b) {
    int64_t width = 0;
    for (int64_t k = lists.start[b]; k < lists.start[b + 1]; ++k) {
      width += blocks.rows(lists.neighbour[k]);
    }
    // Two rows that meet blocks of 2 and 3 columns take 2 * 5 = 10 positions. The sums are kept in
    // 64 bits so that the test below can tell when they don't fit I.
    first.push_back(first[b] + width * blocks.rows(b));
    largest = std::max(largest, blocks.rows(b));
  }
  if (first.back() > std::numeric_limits<I>::max()) return;

  Output<T> blocked(result.values, parts * first.back());
  Output<I> start_of_row(result.start_of_row, blocks.size() + 1);
  Output<I> column(result.column, int64_t(lists.neighbour.size()));
  Output<I> first_row(result.first_row, blocks.size() + 1);
  if (!blocked.data() || !start_of_row.data() || !column.data() || !first_row.data()) return;
  // The lists here count from 0, the caller's arrays from 1.
  const auto from_one = [](const auto& numbers, I* to) {
    std::transform(numbers.begin(), numbers.end(), to, [](int64_t i) { return I(i + 1); });
  };
  from_one(lists.start, start_of_row.data());
  from_one(lists.neighbour, column.data());
  from_one(blocks.start, first_row.data());

  split(blocks.size(), threads_for_entries(parts * first.back()), [&](Slice some) {
    T* const all = blocked.data();
    // Blocks are dense, so positions without an entry in the matrix must hold zero.
    std::fill(all + parts * first[some.start], all + parts * first[some.start + some.length], T(0));
    for (int64_t b = some.start; b < some.start + some.length; ++b) {
      const int64_t height = blocks.rows(b);
      for (int64_t row = blocks.start[b]; row < blocks.start[b + 1]; ++row) {
        int64_t place = first[b];
        const I* other = lists.neighbour.data() + lists.start[b];
        for (int64_t k = a.begin(row); k < a.end(row); ++k) {
          // The search for the block only moves forward and has no test for the end. It relies on
          // ascending columns, checked at the start, and on the block row listing every block that
          // one of its rows meets.
          const int64_t j = a.column(k), block = blocks.of_row[j];
          while (*other != block) place += height * blocks.rows(*other++);
          // Values run down the columns of a block. With 2 rows from row 0 and blocks of 2 and 3
          // columns, row 1 and column 3 skip the first block's 4 positions and land at 4 + (3 - 2)
          // * 2 + 1 = 7.
          const int64_t at = place + (j - blocks.start[block]) * height + row - blocks.start[b];
          std::copy_n(values + parts * k, parts, all + parts * at);
        }
      }
    }
  });

  // The caller gets the new arrays only once they are filled.
  blocked.hand_over();
  start_of_row.hand_over();
  column.hand_over();
  first_row.hand_over();
  *result.count = I(blocks.size());
  *result.largest = I(largest);
  *result.positions = I(first.back());
}

// Growing arrays throw when memory is short; this turns it into an error code, so that
// std::bad_alloc doesn't leave an exported function.
template <class Step>
int32_t run(const Step& step) try {
  return step();
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

}  // namespace
}  // namespace dod::roz

// The steps build on each other in this order, and vbsr_perm must be there before the last one.
#define EXPORT(p, I, Context)                                               \
  int32_t dod_roz_##p##roz_create_pattern_for_metis_omp(Context* c) {       \
    return dod::roz::run([=] { return dod::roz::list_neighbours<I>(*c); }); \
  }                                                                         \
  int32_t dod_roz_##p##roz_create_vbsr_omp(Context* c) {                    \
    return dod::roz::run([=] { return dod::roz::take_blocks<I>(*c); });     \
  }                                                                         \
  int32_t dod_roz_##p##roz_create_full_ja_omp(Context* c) {                 \
    return dod::roz::run([=] { return dod::roz::list_whole_rows<I>(*c); }); \
  }
DOD_ROZ_FOR_EACH_COPY(EXPORT)
#undef EXPORT

#define EXPORT(p, I, T)                                                                           \
  void dod_roz_##p##convert_to_vbsr(const I* n, const T* a, const I* ia, const I* ja, I* nblocks, \
                                    T** bvalues, I** bia, I** bja, I** bstart, I* max_bs,         \
                                    I similarity, I* nvalues, I nreal) {                          \
    const T part = T(double(T(similarity)) * 0.01);                                               \
    dod::roz::run([=] {                                                                           \
      dod::roz::convert<T, I>({*n, ia, ja, 1, false}, a, nreal, double(1 - part),                 \
                              {nblocks, bvalues, bia, bja, bstart, max_bs, nvalues});             \
      return dod::roz::kDone;                                                                     \
    });                                                                                           \
  }
DOD_ROZ_FOR_EACH_PRECISION(EXPORT)
