// How many threads a sparse routine takes, and which rows each of them.
#pragma once

#include <dod/serv.h>

#include <algorithm>

#include "core/spblas/csr.hpp"
#include "src/blas/team.hpp"

namespace dod {

// Work counts the entries read and the elements written. In the dynamic mode each thread gets
// enough of it to make up for being woken; a thread count that the caller has fixed stays as it is.
inline int threads_for_entries(double work) {
  constexpr double kWorkForThread = 16384;
  const int threads = dod_serv_get_max_threads();
  if (threads < 2 || !dod_serv_get_dynamic()) return threads;
  return int(std::clamp(work / kWorkForThread, 1.0, double(threads)));
}

// The rows of one member, so that all have as much to read. Rows that do not follow each other in
// memory are counted instead.
template <class T, class I>
Range rows_of(const Csr<T, I>& a, Member member) {
  if (!a.contiguous()) return balanced_range(a.rows, member.index, member.size);
  const auto first_row = [&](int64_t share) {
    const int64_t before = (a.entries() + a.rows) * share / member.size;
    int64_t low = 0, high = a.rows;
    while (low < high) {
      const int64_t row = low + (high - low) / 2;
      if (a.begin(row) - a.begin(0) + row < before)
        low = row + 1;
      else
        high = row;
    }
    return low;
  };
  const int64_t start = first_row(member.index);
  const int64_t end = member.index + 1 == member.size ? a.rows : first_row(member.index + 1);
  return {start, end - start};
}

}  // namespace dod
