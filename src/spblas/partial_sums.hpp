// Products whose entries scatter into C, whatever the format: threads that would meet in one
// element sum up in matrices of their own.
#pragma once

#include <algorithm>

#include "core/blas/gemm_memory.hpp"
#include "core/service/buffer.hpp"
#include "core/spblas/dense.hpp"
#include "src/spblas/threads.hpp"

namespace dod {

// So many columns are copied or summed at a time, which bounds the memory.
constexpr int64_t kColumnsAtOnce = 8;

// The columns from start on that a copy by rows takes together. Fewer than four are not worth one.
inline Range copied_columns(int64_t start, int64_t columns) {
  constexpr int64_t kFew = 4;
  const int64_t left = columns - start;
  return {start, left < kFew             ? std::min<int64_t>(left, 1)
                 : left < kColumnsAtOnce ? kFew
                                         : kColumnsAtOnce};
}

// Partial sums and copies of middle size stay at hand for the next call: to touch fresh memory
// first can take longer than the product. Near the diagonal of a matrix most of it is never
// touched.
inline constinit PanelMemory partial_memory(1, 256 << 20);

// The columns of C that no two threads may write to together: those that share a cache line.
template <class T>
int64_t column_block(const Dense<T>& c) {
  return c.by_rows ? std::max<int64_t>(64 / sizeof(T), 1) : 1;
}

// What one thread's entries scatter, in a C of its own. It holds values in the rows of reach only,
// so that a matrix whose entries lie near its diagonal costs little more than one C.
template <class T>
struct Partial {
  Dense<T> c;
  Range reach;
};

// Rows of C := beta C + the partial sums.
template <class T>
void add_partials(const Dense<T>& c, Range rows, T beta, const Partial<T>* partials, int count) {
  constexpr int64_t kRows = 512;  // stay in the cache from one partial sum to the next
  for (int64_t start = rows.start; start < rows.end(); start += kRows) {
    const int64_t end = std::min(start + kRows, rows.end());
    scale_rows(c, {start, end - start}, beta);
    for (const Partial<T>* partial = partials; partial != partials + count; ++partial) {
      const int64_t from = std::max(start, partial->reach.start);
      const int64_t length = std::min(end, partial->reach.end()) - from;
      if (length <= 0) continue;
      c.for_runs({from, length}, [&](int64_t row, int64_t column, int64_t length) {
        T* run = &c(row, column);
        const T* added = &partial->c(row, column);
        const int64_t step = partial->c.by_rows == c.by_rows ? 1 : partial->c.leading;
        for (int64_t i = 0; i < length; ++i) run[i] += added[i * step];
      });
    }
  }
}

// Shares the entries. The threads' sums lie by rows, and so must B for them. False when there is no
// memory for all this; C is then untouched.
template <class T, class Scatter>
bool scatter_partially(int threads, const Dense<const T>& b, T beta, const Dense<T>& c,
                       const Scatter& scatter) {
  const auto columns_from = [&](int64_t start) {
    return b.by_rows ? Range{start, std::min(kColumnsAtOnce, c.columns - start)}
                     : copied_columns(start, c.columns);
  };
  const int64_t widest = columns_from(0).length;
  const bool copies = !b.by_rows && widest > 1;
  const Panels<T> room(partial_memory, (threads * c.rows + copies * b.rows) * widest);
  const auto partials = allocate<Partial<T>>(threads);
  if (!room.get() || !partials) return false;
  run_team(threads, [&](Member member) {
    for (Range columns{0, 0}; (columns = columns_from(columns.end())).length > 0;) {
      const int64_t leading = columns.length;  // gaps would slow down clearing and adding
      Dense<const T> from = b.columns_of(columns);
      if (!b.by_rows && columns.length > 1) {
        T* const copy = room.get() + threads * c.rows * widest;
        copy_rows(from, member.share(b.rows),
                  Dense<T>{copy, leading, true, b.rows, columns.length});
        from = {copy, leading, true, b.rows, columns.length};
        member.meet();
      }
      T* const sums = room.get() + member.index * c.rows * widest;
      Partial<T> mine{{sums, leading, from.by_rows, c.rows, columns.length}, {0, 0}};
      scatter(member, from, mine.c, mine.reach);
      partials[member.index] = mine;
      member.meet();
      add_partials(c.columns_of(columns), member.share(c.rows), beta, partials.get(), member.size);
      member.meet();
    }
  });
  return true;
}

// What a product reads that scatters.
struct Scattered {
  int64_t entries;
  bool anywhere = false;  // whether neighbouring entries seldom name neighbouring rows of C
};

// C = beta C + what all entries of a matrix scatter. scatter(worker, b, sum, reach) adds the share
// of one worker of several to sum, with which b lies alike. Of sum only the rows in reach hold
// values when it begins; it clears those that it needs besides, and extends reach.
template <class T, class Scatter>
void scatter_product(const Scattered& work, const Dense<const T>& b, T beta, const Dense<T>& c,
                     const Scatter& scatter) {
  if (c.rows <= 0 || c.columns <= 0) return;
  // To add up what the threads have scattered takes a quarter of what they save.
  const int threads =
      threads_for_product<T>(0.75 * double(work.entries + c.rows), c.columns, c.by_rows);
  // With fewer entries than rows the sums would be more work than the product.
  const bool sums_serve = threads > 1 && work.entries >= c.rows;
  // Threads may share the columns instead. That costs no memory, but each reads the whole matrix.
  const int64_t block = column_block(c);
  if (c.columns >= threads * block && (c.by_rows || work.anywhere || !sums_serve)) {
    return run_team(threads, [&](Member member) {
      const Range columns = member.share(c.columns, block);
      const Dense<T> mine = c.columns_of(columns);
      Range reach{0, c.rows};
      scale_rows(mine, reach, beta);
      scatter(Worker{0, 1}, b.columns_of(columns), mine, reach);
    });
  }
  // In the dynamic mode no more partial sums than this make up one result.
  constexpr int kPartialSums = 8;
  const int partials = dod_serv_get_dynamic() ? std::min(threads, kPartialSums) : threads;
  if (sums_serve && scatter_partially(partials, b, beta, c, scatter)) return;
  run_team(threads, [&](Member member) { scale_rows(c, member.share(c.rows), beta); });
  Range reach{0, c.rows};
  scatter(Worker{0, 1}, b, c, reach);
}

}  // namespace dod
