// Solves with sparse matrices, whatever the format: threads share the right-hand sides.
#pragma once

#include "core/spblas/dense.hpp"
#include "src/spblas/partial_sums.hpp"
#include "src/spblas/threads.hpp"

namespace dod {

// Sets C = alpha B and calls solve(columns) on each thread's columns of C, to be solved in place. B
// and C lie alike and may be the same matrix. entries are those of the sparse matrix, which with
// alpha 0 is not read.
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
  run_team(int(std::min<int64_t>(threads, blocks)), [&](Member member) {
    const Range columns = member.share(c.columns, block);
    const Dense<T> mine = c.columns_of(columns);
    copy_rows(b.columns_of(columns), {0, c.rows}, mine, alpha);
    solve(mine);
  });
}

}  // namespace dod
