// Solves with sparse matrices, whatever the format: threads share the right-hand sides.
#pragma once

#include "core/spblas/dense.hpp"
#include "src/spblas/partial_sums.hpp"
#include "src/spblas/threads.hpp"

namespace dod {

// Sets C = alpha B and calls solve(x) for some columns at a time, which each thread has of its own,
// to be solved in place; x may lie by rows where C lies by columns. B and C lie alike and may be
// the same matrix. entries are those of the sparse matrix, which with alpha 0 is not read.
template <class T, class Solve>
void solve_columns(int64_t entries, T alpha, const Dense<const T>& b, const Dense<T>& c,
                   const Solve& solve) {
  if (c.rows <= 0 || c.columns <= 0) return;
  const int threads = threads_for_entries(double(entries + c.rows) * double(c.columns));
  const int64_t block = column_block(c), blocks = (c.columns + block - 1) / block;
  if (alpha == T{} || blocks == 1) {
    run_team(threads, [&](Member member) { copy_rows(b, member.share(c.rows), c, alpha); });
    if (alpha != T{}) solve(c);
    return;
  }
  // Columns that lie apart are solved in a copy by rows, so that an entry meets one cache line
  // instead of one for each of them.
  const int workers = int(std::min<int64_t>(threads, blocks));
  const Panels<T> room(partial_memory, c.by_rows ? 0 : workers * c.rows * kColumnsAtOnce);
  run_team(workers, [&](Member member) {
    const Range columns = member.share(c.columns, block);
    for (int64_t start = columns.start, width; start < columns.end(); start += width) {
      width = c.by_rows    ? columns.length
              : room.get() ? copied_columns(start, columns.end()).length
                           : 1;
      const Dense<T> some = c.columns_of({start, width});
      const bool copies = !c.by_rows && width > 1;
      const Dense<T> x = copies ? Dense<T>{room.get() + member.index * c.rows * kColumnsAtOnce,
                                           width, true, c.rows, width}
                                : some;
      copy_rows(b.columns_of({start, width}), {0, c.rows}, x, alpha);
      solve(x);
      if (copies) copy_rows({x.at, x.leading, true, x.rows, width}, {0, c.rows}, some);
    }
  });
}

}  // namespace dod
