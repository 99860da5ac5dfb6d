// Rows of sparse matrices that are sums of terms, each for a column. An entry finds the place that
// its column already has in the row through a table, so the terms may come in any order.
#pragma once

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

#include "core/service/buffer.hpp"
#include "core/spblas/algebra.hpp"

namespace dod {

// Calls add(column, value) for the entries of a row.
template <class T, class I, class Add>
void for_row(const Csr<T, I>& a, int64_t row, Add add) {
  for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
    add(a.column(entry), a.val[entry]);
  }
}

// The elements of a single row of a matrix of blocks.
template <class T, class I, class Add>
void for_row(const Bsr<T, I>& a, int64_t row, Add add) {
  const int64_t block_row = row / a.size, i = row % a.size;
  for (int64_t entry = a.blocks.begin(block_row), end = a.blocks.end(block_row); entry < end;
       ++entry) {
    const int64_t column = a.blocks.column(entry) * a.size;
    const T* const block = a.block(entry);
    for (int64_t j = 0; j < a.size; ++j) add(column + j, block[a.place(i, j)]);
  }
}

// Sorts entries whose columns lie close together: each sets a bit, and the bits are read in their
// order. False, with nothing changed, where they lie apart or two have one column.
template <class T, class I>
bool sort_by_bits(I* column, T* value, int64_t n) {
  constexpr int64_t kMost = 256, kBits = 64;  // entries that a byte can number, and places for each
  const auto [least, greatest] = std::minmax_element(column, column + n);
  const int64_t first = *least, words = (*greatest - first) / kBits + 1;
  if (n > kMost || words > n) return false;
  uint64_t bits[kMost];
  uint8_t from[kMost * kBits];
  T moved[kMost];
  std::fill_n(bits, words, 0);
  uint64_t met = 0;
  for (int64_t i = 0; i < n; ++i) {
    const int64_t place = column[i] - first;
    const uint64_t bit = uint64_t{1} << place % kBits;
    met |= bits[place / kBits] & bit;
    bits[place / kBits] |= bit;
    from[place] = uint8_t(i);
    moved[i] = value[i];
  }
  if (met) return false;
  for (int64_t word = 0; word < words; ++word) {
    for (uint64_t left = bits[word]; left; left &= left - 1) {
      const int64_t place = word * kBits + std::countr_zero(left);
      *column++ = I(first + place);
      *value++ = moved[from[place]];
    }
  }
  return true;
}

// Sorts entries by one digit of their columns after the other, the lowest first; those of one
// column keep their order. False without memory.
template <class T, class I>
bool sort_by_digits(I* columns, T* values, int64_t n) {
  constexpr int kMost = 11;  // the counters then stay in the first-level cache
  const int bits = n < 1 << kMost ? 8 : kMost;
  const auto other_columns = allocate<I>(n);
  const auto other_values = allocate<T>(n);
  if (!other_columns || !other_values) return false;
  I *from = columns, *to = other_columns.get();
  T *from_values = values, *to_values = other_values.get();
  int shift = 0;
  for (int64_t left = *std::max_element(columns, columns + n); left > 0; left >>= bits) {
    const auto digit = [=](I column) { return (column >> shift) & ((1 << bits) - 1); };
    int64_t next[(1 << kMost) + 1];
    std::fill_n(next, (1 << bits) + 1, 0);
    for (int64_t i = 0; i < n; ++i) ++next[digit(from[i]) + 1];
    std::partial_sum(next, next + (1 << bits), next);
    for (int64_t i = 0; i < n; ++i) {
      const int64_t place = next[digit(from[i])]++;
      to[place] = from[i];
      to_values[place] = from_values[i];
    }
    std::swap(from, to);
    std::swap(from_values, to_values);
    shift += bits;
  }
  if (from != columns) {
    std::copy_n(from, n, columns);
    std::copy_n(from_values, n, values);
  }
  return true;
}

// Sorts n columns in place, and with each the elements that lie at its place in value. Those of one
// column keep their order, unless there is no memory for a copy.
template <class T, class I>
void sort_entries(I* column, T* value, int64_t n, int64_t elements = 1) {
  if (std::is_sorted(column, column + n)) return;
  if (elements == 0) return std::sort(column, column + n);
  // From kSome on, bits sort them sooner than insertions do; beyond kFew, digits do, too.
  constexpr int64_t kSome = 32, kFew = 64;
  if (n >= kSome && elements == 1 && sort_by_bits(column, value, n)) return;
  if (n <= kFew && elements == 1) {
    for (int64_t i = 1; i < n; ++i) {
      const I next = column[i];
      const T moved = value[i];
      int64_t j = i;
      for (; j > 0 && next < column[j - 1]; --j) {
        column[j] = column[j - 1];
        value[j] = value[j - 1];
      }
      column[j] = next;
      value[j] = moved;
    }
    return;
  }
  if (elements == 1 && sort_by_digits(column, value, n)) return;
  using Place = std::pair<I, I>;  // a column, and where it stands now
  const auto order = allocate<Place>(n);
  const auto moved = allocate<T>(n * elements);
  if (order && moved) {
    for (int64_t i = 0; i < n; ++i) order[i] = {column[i], I(i)};
    std::sort(&order[0], &order[0] + n);
    std::copy_n(value, n * elements, &moved[0]);
    for (int64_t i = 0; i < n; ++i) {
      column[i] = order[i].first;
      std::copy_n(&moved[order[i].second * elements], elements, value + i * elements);
    }
    return;
  }
  const auto exchange = [&](int64_t i, int64_t j) {
    std::swap(column[i], column[j]);
    std::swap_ranges(value + i * elements, value + (i + 1) * elements, value + j * elements);
  };
  // A heap with the largest column at its root; the root goes to the end of what is left.
  const auto sink = [&](int64_t i, int64_t size) {
    for (int64_t child; (child = 2 * i + 1) < size; i = child) {
      if (child + 1 < size && column[child] < column[child + 1]) ++child;
      if (column[i] >= column[child]) return;
      exchange(i, child);
    }
  };
  for (int64_t i = n / 2; i-- > 0;) sink(i, n);
  for (int64_t size = n - 1; size > 0; --size) {
    exchange(0, size);
    sink(0, size);
  }
}

// The values of a matrix under construction. What make_rows takes for them sets an entry to its
// first term, adds another one, and clears entries whose terms are all still to come.
template <class T>
struct Numbers {
  T* val;
  static constexpr int64_t elements = 1;
  void set(int64_t entry, T value) const { val[entry] = value; }
  void add(int64_t entry, T value) const { val[entry] += value; }
  void clear(int64_t entry, int64_t count) const { std::fill_n(val + entry, count, T{}); }
};

// Of a matrix of which only the places are made.
struct NoValues {
  void set(int64_t, const auto&) const {}
  void add(int64_t, const auto&) const {}
};

// Fills rows whose places are known, where kFinds is not set, or finds the places too.
template <bool kFinds, class T, class I, class Marks, class ForTerms, class Values>
void fill_rows(const Range& rows, const CsrResult<T, I> c, const Marks mark_of, ForTerms for_terms,
               const Values values) {
  for (int64_t row = rows.start; row < rows.end(); ++row) {
    // Marks are positions, counted from 1; those from earlier rows are lower.
    const I first = I(c.pntr[row] - c.base + 1), end = I(c.pntr[row + 1] - c.base + 1);
    I next = first;
    bool is_full = false;
    if constexpr (!kFinds) {
      for (; next < end; ++next) {
        mark_of(c.indx[next - 1] - c.base, first) = next;
      }
      values.clear(first - 1, next - first);
    }
    for_terms(row, [&](int64_t column, const auto& term) {
      I& mark = mark_of(column, first);
      if (mark >= first) {
        values.add(mark - 1, term);
      } else if (kFinds && next == end) {
        is_full = true;
      } else if constexpr (kFinds) {
        values.set(next - 1, term);
        c.indx[next - 1] = I(column + c.base);
        mark = next++;
      }
    });
    if (kFinds) c.end_row(row, next - 1 + is_full);
    if constexpr (kFinds && requires { values.val; }) {
      if (c.sorted) {
        sort_entries(&c.indx[first - 1], values.val + (first - 1) * values.elements, next - first,
                     values.elements);
      }
    } else if (kFinds && c.sorted) {
      std::sort(&c.indx[first - 1], &c.indx[next - 1]);
    }
  }
}

// Makes rows of c. for_terms(row, add) calls add(column, term) for all that a row is the sum of.
// Callers capture their matrices by value: the compiler then knows that no store changes them.
template <class T, class I, class ForTerms, class Values>
void make_rows(const Range& rows, Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table,
               ForTerms for_terms, const Values& values) {
  table.with_marks([&](const auto& mark_of) {
    switch (pass) {
      case Pass::kCount:
        for (int64_t row = rows.start; row < rows.end(); ++row) {
          I count = 0;
          for_terms(row, [&, mark_of, least = I(row + 1)](int64_t column, const auto&) {
            I& mark = mark_of(column, least);
            count += mark != least;
            mark = least;
          });
          c.pntr[row + 1] = count;
        }
        return;
      case Pass::kFill:
        return fill_rows<true>(rows, c, mark_of, for_terms, values);
      case Pass::kPattern:
        return fill_rows<true>(rows, c, mark_of, for_terms, NoValues{});
      case Pass::kValues:
        return fill_rows<false>(rows, c, mark_of, for_terms, values);
    }
  });
}

}  // namespace dod
