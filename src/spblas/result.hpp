// How a sparse result comes about: its rows are counted, memory is found for them, and they are
// filled.
#pragma once

#include <atomic>
#include <limits>

#include "core/spblas/algebra.hpp"
#include "src/spblas/by_rows.hpp"

namespace dod {

// The most entries that row i of A B has, where each row of B may have so many besides those that
// are stored.
template <class T, class I>
auto product_bound(const Csr<T, I>& a, const Csr<T, I>& b, int64_t unstored = 0) {
  return [=](int64_t row) {
    int64_t entries = unstored * a.length(row);
    for (int64_t entry = a.begin(row); entry < a.end(row); ++entry) {
      entries += b.length(a.column(entry));
    }
    return entries;
  };
}

// Entries that A B reads and multiplies, were all rows like some of them. The number of rows of B
// need not be known.
template <class T, class I>
double sampled_work(const Csr<T, I>& a, const Csr<T, I>& b) {
  constexpr int64_t kSamples = 16;
  const int64_t samples = std::min(a.rows, kSamples);
  const auto products = product_bound(a, b);
  double sum = 0;
  for (int64_t i = 0; i < samples; ++i) {
    const int64_t row = i * a.rows / samples;
    sum += double(a.length(row) + products(row));
  }
  return samples ? sum * double(a.rows) / double(samples) : 0;
}

// Rows, of blocks of that size, in whose elements two threads that write to one column of C would
// hold each other up: they share its cache lines.
template <class T>
int64_t rows_together(const Dense<T>& c, int64_t size = 1) {
  constexpr int64_t kElements = 64 / sizeof(T);
  return c.by_rows ? 1 : (kElements + size - 1) / size;
}

// Threads take some rows of a result at a time, always further down, until none is left: what a row
// costs is known only when it is made. The rows cost about as much as those of A. start() gives
// each thread its work(rows). Rows that belong together stay so, if there are enough of them.
template <class T, class I, class Start>
void for_rows(const Csr<T, I>& a, int threads, Start start, int64_t together = 1) {
  constexpr int64_t kPartsForThread = 16, kRows = 64;
  const int parts = int(std::clamp<int64_t>(a.rows / kRows, threads, threads * kPartsForThread));
  const int64_t step = a.rows >= parts * together ? together : 1;
  const auto start_of = [&](int part) {
    if (part == parts) return a.rows;
    const int64_t row =
        a.contiguous() ? first_row(a, part, parts) : balanced_range(a.rows, part, parts).start;
    return row / step * step;
  };
  run_team(threads, [&](Member member) {
    auto work = start();
    for (int part; (part = int(member.next_part())) < parts;) {
      const int64_t first = start_of(part);
      work(Range{first, start_of(part + 1) - first});
    }
  });
}

// C = alpha A B + beta C for a dense C, which takes so many products.
template <class T, class I>
void add_products(double products, int threads, T alpha, const Bsr<T, I>& a, const Bsr<T, I>& b,
                  T beta, const Dense<T>& c) {
  // Of long columns that get few sums, one thread clears each as a whole in less time than for some
  // rows after the other.
  constexpr double kFew = 0.25;
  if (threads == 1 && !c.by_rows && products < kFew * double(c.rows) * double(c.columns)) {
    scale_rows(c, {0, c.rows}, beta);
    beta = 1;
  }
  const auto start = [&] {
    return [&](Range some) {
      core::bsr_multiply_dense(a, b, Range{some.start * a.size, some.length * a.size}, alpha, beta,
                               c);
    };
  };
  for_rows(a.blocks, threads, start, rows_together(c, a.size));
}

// Stands for rows that all cost the same.
template <class T, class I>
Csr<T, I> even_rows(int64_t rows) {
  static constexpr I kNowhere = 0;
  return {rows, 0, nullptr, nullptr, &kNowhere, &kNowhere, 0, 0};
}

// Makes the rows of c, which are those of A in number and cost. kernel(rows, pass, c, table) makes
// some of them; row i has at most bound(i) entries in so many columns. False without memory.
template <class T, class I, class Bound, class Kernel>
bool run_pass(Pass pass, const Csr<T, I>& a, int64_t columns, int threads, const CsrResult<T, I>& c,
              const Bound& bound, const Kernel& kernel) {
  std::atomic<bool> has_memory = true;
  // A place for each column is the fastest table, where they are few to clear for the rows that a
  // thread makes. Otherwise a table is as large as the longest row needs.
  constexpr int64_t kColumnsForRow = 8;
  const bool has_few_columns = columns <= kColumnsForRow * a.rows / threads;
  const auto table_for = [&](Range some) {
    if (has_few_columns) return ColumnTable<I>::for_all(columns);
    int64_t longest = 0;
    for (int64_t row = some.start; row < some.end(); ++row) {
      longest = std::max(longest, pass == Pass::kCount || c.appended
                                      ? int64_t{bound(row)}
                                      : int64_t{c.pntr[row + 1]} - c.pntr[row]);
    }
    return ColumnTable<I>::for_rows(longest, columns);
  };
  for_rows(a, threads, [&] {
    return [&, places = Buffer<I>(), size = int64_t{0}](Range some) mutable {
      // After an appended row that had too few places, no row has any.
      if (c.appended && c.misfit && *c.misfit) return;
      auto table = table_for(some);
      if (table.size() > size) {
        places.reset();
        places = allocate<I>(table.size());
        size = places ? table.size() : 0;
        std::fill_n(places.get(), size, I{});
      }
      if (table.size() > size) return has_memory.store(false, std::memory_order_relaxed);
      table.use(places.get());
      kernel(some, pass, c, table);
    };
  });
  return has_memory.load(std::memory_order_relaxed);
}

// The positions of a matrix stop here: they have no number for a row that ends beyond.
template <class I>
constexpr int64_t kMostEntries = std::numeric_limits<I>::max() - 1;

// Makes all rows in one pass of one thread, each where the one before it ends, in room for so many
// entries. run(pass, c) makes them. False without memory.
template <class T, class I, class Run>
bool append_rows(int64_t rows, int64_t room, CsrResult<T, I> c, const Run& run) {
  c.pntr[0] = I(c.base);
  std::fill_n(c.pntr + 1, rows, I(room + c.base));
  c.appended = true;
  return run(Pass::kFill, c);
}

// Turns the counts of a first pass into positions, and returns the number of entries.
template <class T, class I>
int64_t place_rows(int64_t rows, const CsrResult<T, I>& c) {
  int64_t end = c.pntr[0] = I(c.base);
  for (int64_t row = 1; row <= rows; ++row) {
    end += c.pntr[row];
    c.pntr[row] = I(std::min(end, kMostEntries<I> + 1));
  }
  return end - c.base;
}

// Leaves that many elements of a block, and returns where they are.
template <class T>
T* cut(Buffer<T>& block, int64_t elements) {
  void* const left = dod_serv_realloc(block.get(), uint64_t(elements) * sizeof(T), 128);
  if (left) {
    block.release();
    block.reset(static_cast<T*>(left));
  }
  return block.get();
}

enum class Wanted {
  kCounts,
  kPattern,
  kValues,  // columns that are there already stand for a pattern that is known
  kAll      // columns are made in any case
};

// Completes c as far as wanted. Arrays that it has already are kept: row pointers place the rows,
// and the others are filled. Those that are missing are made, in `own`. run(pass, c) makes all
// rows. elements is what each entry has in val. False without memory, or when I can't count the
// entries.
template <class T, class I, class Run>
bool complete(Wanted wanted, int64_t rows, int64_t elements, CsrResult<T, I>& c, Arrays<T, I>& own,
              const Run& run) {
  if (!c.pntr) {
    own.starts = allocate<I>(rows + 1);
    c.pntr = own.starts.get();
    if (!c.pntr || !run(Pass::kCount, c) || place_rows(rows, c) > kMostEntries<I> - c.base) {
      return false;
    }
  }
  if (wanted == Wanted::kCounts) return true;
  const int64_t entries = int64_t{c.pntr[rows]} - c.base;
  const bool has_pattern = c.indx && wanted == Wanted::kValues;
  if (!c.indx) {
    own.indices = allocate<I>(entries);
    c.indx = own.indices.get();
  }
  if (wanted == Wanted::kPattern) return c.indx && run(Pass::kPattern, c);
  if (!c.val) {
    // Large blocks can be more than any memory holds.
    if (elements > std::numeric_limits<int64_t>::max() / int64_t(sizeof(T)) / (entries + 1)) {
      return false;
    }
    own.values = allocate<T>(entries * elements);
    c.val = own.values.get();
  }
  return c.indx && c.val && run(has_pattern ? Pass::kValues : Pass::kFill, c);
}

// Completes c from what run_pass takes; elements is what each entry has in val. False as above.
template <class T, class I, class Bound, class Kernel>
bool complete_rows(Wanted wanted, const Csr<T, I>& a, int64_t columns, int64_t elements,
                   int threads, CsrResult<T, I>& c, Arrays<T, I>& own, const Bound& bound,
                   const Kernel& kernel) {
  const auto run = [&](Pass pass, const CsrResult<T, I>& c) {
    return run_pass(pass, a, columns, threads, c, bound, kernel);
  };
  // One thread can place each row of a new matrix where the one before it ends, and needn't count
  // them first. It takes room for the most entries that there may be: what it doesn't touch costs
  // nothing, but the caller may need some addresses, too.
  const bool appends = threads == 1 && wanted >= Wanted::kValues && !c.pntr && !c.indx && !c.val;
  const int64_t most = (1 << 26) / elements;
  int64_t room = 0;
  for (int64_t row = 0; appends && row < a.rows && room < most; ++row) {
    room += std::min<int64_t>(bound(row), columns);
  }
  if (appends && room < most) {
    own = {allocate<I>(a.rows + 1), allocate<I>(room), allocate<T>(room * elements)};
  }
  if (!own) {
    own = {};
    return complete(wanted, a.rows, elements, c, own, run);
  }
  c.pntr = own.starts.get();
  c.indx = own.indices.get();
  c.val = own.values.get();
  if (!append_rows(a.rows, room, c, run)) return false;
  const int64_t entries = int64_t{c.pntr[a.rows]} - c.base;
  c.indx = cut(own.indices, entries);
  c.val = cut(own.values, entries * elements);
  return true;
}

// The same for a product of A and B with so many columns; unstored is what product_bound takes.
template <class T, class I, class Kernel>
bool complete_product(Wanted wanted, const Bsr<T, I>& a, const Bsr<T, I>& b, int64_t columns,
                      CsrResult<T, I>& c, Arrays<T, I>& own, const Kernel& kernel,
                      int64_t unstored = 0) {
  const double products = sampled_work(a.blocks, b.blocks) * double(a.size * a.size * a.size);
  return complete_rows(wanted, a.blocks, columns, a.size * a.size, threads_for_entries(products), c,
                       own, product_bound(a.blocks, b.blocks, unstored), kernel);
}

}  // namespace dod
