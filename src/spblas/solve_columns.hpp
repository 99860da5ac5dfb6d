// Solves with sparse matrices, whatever the format: threads share the right-hand sides.
#pragma once

#include "core/spblas/dense.hpp"
#include "src/spblas/partial_sums.hpp"
#include "src/spblas/threads.hpp"

namespace dod {

// How a solve wants its columns.
enum class Layout {
  kGiven,   // as those of C lie
  kByRows,  // by rows where there are several: an entry then meets one cache line, not one for each
};

// C = 0: the solution with alpha 0, for which callers need neither the matrix nor B.
template <class T>
void clear(const Dense<T>& c) {
  if (c.rows <= 0 || c.columns <= 0) return;
  run_team(threads_for_entries(double(c.rows) * double(c.columns)),
           [&](Member member) { c.clear(member.share(c.rows)); });
}

// Sets C = alpha B and calls solve(columns) for columns of C that each thread has of its own, to be
// solved in place. B and C lie alike and may be the same matrix. entries are those of the sparse
// matrix.
template <class T, class Solve>
void solve_columns(int64_t entries, T alpha, const Dense<const T>& b, const Dense<T>& c,
                   const Solve& solve, Layout layout = Layout::kGiven) {
  if (alpha == T{}) return clear(c);
  if (c.rows <= 0 || c.columns <= 0) return;
  const int threads = threads_for_entries(double(entries + c.rows) * double(c.columns));
  const int64_t block = column_block(c), blocks = (c.columns + block - 1) / block;
  if (blocks == 1) {
    // One thread solves, so what others have copied for it must be worth fetching from them.
    const int copying = threads_for_entries(double(c.rows) * double(c.columns));
    run_team(copying, [&](Member member) { copy_rows(b, member.share(c.rows), c, alpha); });
    return solve(c);
  }
  const int workers = int(std::min<int64_t>(threads, blocks));
  const bool may_copy = layout == Layout::kByRows && !c.by_rows;
  const Panels<T> room(partial_memory, may_copy ? workers * c.rows * kColumnsAtOnce : 0);
  run_team(workers, [&](Member member) {
    const Range columns = member.share(c.columns, block);
    for (int64_t start = columns.start, width; start < columns.end(); start += width) {
      width = room.get() ? copied_columns(start, columns.end()).length : columns.length;
      const Dense<const T> from = b.columns_of({start, width});
      const Dense<T> to = c.columns_of({start, width});
      if (room.get() && width > 1) {
        T* const copy = room.get() + member.index * c.rows * kColumnsAtOnce;
        const Dense<T> x{copy, width, true, c.rows, width};
        copy_rows(from, {0, c.rows}, x, alpha);
        solve(x);
        copy_rows(Dense<const T>{copy, width, true, c.rows, width}, {0, c.rows}, to);
      } else {
        copy_rows(from, {0, c.rows}, to, alpha);
        solve(to);
      }
    }
  });
}

}  // namespace dod
