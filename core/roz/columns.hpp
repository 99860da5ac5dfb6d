// A sparse matrix by columns beside its rows, so that each element of a product can be summed up by
// itself, also with the transposed matrix or a triangle.
#pragma once

#include "core/roz/graph.hpp"

namespace dod::roz {

// The entries of each column, from 0: their rows and their numbers. A triangle's diagonal, which
// its rows have, is left out.
template <class I>
struct Columns {
  Array<I> start, row, number;
  Array<I> diagonal;  // the number of each element on the diagonal; empty if one is missing
};

template <class I>
Columns<I> columns_of(const Pattern<I>& a) {
  Columns<I> columns{Array<I>(a.n + 1), {}, {}, Array<I>(a.n, I(-1))};
  const auto each = [&](auto&& entry) {
    for (int64_t row = 0; row < a.n; ++row) {
      for (int64_t k = a.begin(row), end = a.end(row); k < end; ++k) {
        const int64_t column = a.column(k);
        if (row == column) columns.diagonal[row] = I(k);
        if (!a.triangle || row != column) entry(column, row, k);
      }
    }
  };
  find_lists(a.n, I(0), columns.start.data(), each);
  columns.row.resize(columns.start[a.n]);
  columns.number.resize(columns.start[a.n]);
  fill_lists(a.n, columns.start.data(), each, [&](int64_t place, int64_t row, int64_t number) {
    columns.row[place] = I(row);
    columns.number[place] = I(number);
  });
  if (std::count(columns.diagonal.begin(), columns.diagonal.end(), I(-1)) > 0) {
    columns.diagonal.clear();
  }
  return columns;
}

}  // namespace dod::roz
