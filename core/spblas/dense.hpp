// Dense matrices beside a sparse one; a single vector is a matrix of one column.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/service/arithmetic.hpp"
#include "core/service/share.hpp"

namespace dod {

template <class T>
struct Dense {
  T* at;
  int64_t leading;
  bool by_rows;
  int64_t rows, columns;

  T& operator()(int64_t row, int64_t column) const {
    return by_rows ? at[row * leading + column] : at[row + column * leading];
  }
  Dense columns_of(Range share) const {
    return {&(*this)(0, share.start), leading, by_rows, rows, share.length};
  }
  // Calls work(row, column, length) for each run of elements of the rows that lie side by side.
  template <class Work>
  void for_runs(Range of_rows, Work work) const {
    if (by_rows && columns == leading) {
      work(of_rows.start, int64_t{0}, of_rows.length * columns);
    } else if (by_rows) {
      for (int64_t i = 0; i < of_rows.length; ++i) work(of_rows.start + i, int64_t{0}, columns);
    } else {
      for (int64_t i = 0; i < columns; ++i) work(of_rows.start, i, of_rows.length);
    }
  }
  void clear(Range of_rows) const {
    for_runs(of_rows, [this](int64_t row, int64_t column, int64_t length) {
      std::fill_n(&(*this)(row, column), length, T{});
    });
  }
};

// Rows of C := beta C. With beta 0 the old values take no part: they may be NaN.
template <class T>
void scale_rows(const Dense<T>& c, Range rows, T beta) {
  if (beta == T{1}) return;
  if (beta == T{}) return c.clear(rows);
  c.for_runs(rows, [&](int64_t row, int64_t column, int64_t length) {
    T* run = &c(row, column);
    for (int64_t i = 0; i < length; ++i) run[i] = times(beta, run[i]);
  });
}

// The same rows of another matrix, which may lie otherwise, times a factor.
template <class T>
void copy_rows(const Dense<const T>& from, Range rows, const Dense<T>& to, T factor = 1) {
  const auto copy = [&](int64_t row, int64_t column) {
    to(row, column) = scaled(factor, from(row, column));
  };
  if (to.by_rows) {
    for (int64_t row = rows.start; row < rows.end(); ++row) {
      for (int64_t column = 0; column < to.columns; ++column) copy(row, column);
    }
  } else {
    for (int64_t column = 0; column < to.columns; ++column) {
      for (int64_t row = rows.start; row < rows.end(); ++row) copy(row, column);
    }
  }
}

// Rows of C := C + alpha B: what ones on the diagonal of a matrix add.
template <class T>
void add_rows(T alpha, const Dense<const T>& b, Range rows, const Dense<T>& c) {
  for (int64_t column = 0; column < c.columns; ++column) {
    for (int64_t row = rows.start; row < rows.end(); ++row) {
      c(row, column) += times(alpha, b(row, column));
    }
  }
}

constexpr bool within(const Range& range, int64_t i) {
  return uint64_t(i - range.start) < uint64_t(range.length);
}

// For kernels that add to rows of c of which only those in reach hold values: clears more of them
// until row is in reach; a good many at once, as neighbours will follow.
template <class T>
Range extended(Range reach, int64_t row, const Dense<T>& c) {
  if (within(reach, row)) return reach;
  constexpr int64_t kRows = 512;
  const int64_t start = row / kRows * kRows, end = std::min(start + kRows, c.rows);
  if (reach.length == 0) reach.start = start;
  const Range cleared =
      row < reach.start ? Range{start, reach.start - start} : Range{reach.end(), end - reach.end()};
  c.clear(cleared);
  return {std::min(reach.start, start), reach.length + cleared.length};
}

template <class T>
Range extended(Range reach, Range rows, const Dense<T>& c) {
  return rows.length > 0 ? extended(extended(reach, rows.start, c), rows.end() - 1, c) : reach;
}

}  // namespace dod
