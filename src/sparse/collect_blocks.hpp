// Matrices of blocks, made of the blocks of others in any order.
#pragma once

#include "src/spblas/by_rows.hpp"

namespace dod::sparse {

// Sorts the names of blocks, and then writes each block once. deliver is what collect takes, with a
// name for each value; write(row, column, name, block) writes so many elements, of which there may
// be none. Incomplete without memory, or when I can't count the blocks.
template <class T, class I, class Deliver, class Write>
Arrays<T, I> collect_blocks(int64_t rows, int64_t blocks, int64_t elements, int64_t base,
                            const Deliver& deliver, const Write& write) {
  const int threads = threads_for_entries(double(blocks) * double(elements + 1));
  auto [starts, indices, names] = collect<I, I>(rows, blocks, base, threads, deliver);
  Arrays<T, I> made{std::move(starts), std::move(indices), nullptr};
  if (!made.indices || !names || elements == 0) return made;
  const Csr<T, I> lines{
      rows, 0, nullptr, made.indices.get(), made.starts.get(), made.starts.get() + 1, base, base};
  made.values = allocate<T>(lines.entries() * elements);
  if (!made.values) return made;
  run_team(threads, [&, names = names.get()](Member member) {
    const Range mine = rows_of(lines, member);
    for (int64_t row = mine.start; row < mine.end(); ++row) {
      for (int64_t to = lines.begin(row); to < lines.end(row); ++to) {
        write(row, lines.column(to), names[to], &made.values[to * elements]);
      }
    }
  });
  return made;
}

}  // namespace dod::sparse
