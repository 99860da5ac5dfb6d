// How many threads a sparse routine takes, and which rows each of them.
#pragma once

#include <dod/serv.h>

#include <algorithm>

#include "core/spblas/csr.hpp"
#include "src/service/team.hpp"

namespace dod {

// Work counts the entries read and the elements written. A thread count that the caller has fixed
// stays as it is.
inline int threads_for_entries(double work) {
  constexpr double kBytes = 16;  // of an entry: mostly a number and its place
  return dod_serv_get_dynamic() ? threads_for({.bytes = kBytes * work})
                                : dod_serv_get_max_threads();
}

// The same for a product of entries with so many columns. Where these lie side by side, an
// instruction multiplies several of them.
template <class T>
int threads_for_product(double entries, int64_t columns = 1, bool side_by_side = false) {
  const double each = double(columns) + kParts<T> - 1;
  const double together = 2 + double(columns) * sizeof(T) / 40;
  return threads_for_entries(entries * (side_by_side ? std::min(each, together) : each));
}

// The first row of the index-th of `parts` parts that all have as much to read, for a contiguous
// matrix.
template <class T, class I>
int64_t first_row(const Csr<T, I>& a, int64_t index, int64_t parts) {
  if (index == parts) return a.rows;
  const int64_t before = (a.entries() + a.rows) * index / parts;
  int64_t low = 0, high = a.rows;
  while (low < high) {
    const int64_t row = low + (high - low) / 2;
    if (a.begin(row) - a.begin(0) + row < before)
      low = row + 1;
    else
      high = row;
  }
  return low;
}

// The rows of one member or part, so that all have as much to read. Rows that do not follow each
// other in memory are counted instead.
template <class T, class I>
Range rows_of(const Csr<T, I>& a, Worker worker) {
  if (!a.contiguous()) return worker.share(a.rows);
  const int64_t start = first_row(a, worker.index, worker.size);
  return {start, first_row(a, worker.index + 1, worker.size) - start};
}

// Into how many parts a team cuts a matrix of so many bytes. Where no cache holds it, some
// processors reach the memory much faster than others: small parts let them do more.
inline int parts_of(int64_t bytes, int threads) {
  constexpr int64_t kCacheBytes = 32 << 20;
  constexpr int kPartsForThread = 16;
  return bytes > kCacheBytes ? threads * kPartsForThread : threads;
}

template <class T, class I>
int parts_of(const Csr<T, I>& a, int threads) {
  return parts_of(a.contiguous() ? a.entries() * int64_t(sizeof(T) + sizeof(I)) : 0, threads);
}

// Whether entries near each other seldom name neighbouring rows of B, and B is too large for the
// second-level cache.
template <class T, class I>
bool is_scattered(const Csr<T, I>& a) {
  constexpr int64_t kSamples = 16, kCached = 1 << 14, kSample = Csr<T, I>::kSample;
  if (!a.contiguous() || a.columns < kCached || a.entries() < kSamples * kSample) return false;
  int64_t places = 0;
  for (int64_t i = 0; i < kSamples; ++i) {
    places += a.places_from(a.begin(0) + (a.entries() - kSample) * i / (kSamples - 1));
  }
  return places > kSamples * kSample / 2;
}

}  // namespace dod
