// Sums of scaled sparse rows. An entry finds the place that its column already has in the row
// through a table, so the rows that are added may come in any order and with any columns.
#include "core/spblas/algebra.hpp"

#include <algorithm>
#include <limits>
#include <utility>

#include "core/service/arithmetic.hpp"

namespace dod {
namespace {

// Sorts n columns, and their values with them, in place.
template <class T, class I>
void sort_entries(I* column, T* value, int64_t n) {
  if (std::is_sorted(column, column + n)) return;
  constexpr int64_t kFew = 64;
  if (n <= kFew) {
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
  const auto exchange = [&](int64_t i, int64_t j) {
    std::swap(column[i], column[j]);
    std::swap(value[i], value[j]);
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

// Makes rows of c. for_entries(row, add) calls add(column, value) for all that a row is the sum of.
// Callers capture their matrices by value: the compiler then knows that no store changes them.
template <class T, class I, class ForEntries>
void make_rows(const Range& rows, Pass pass, const CsrResult<T, I> c, const ColumnTable<I> table,
               ForEntries for_entries) {
  for (int64_t row = rows.start; row < rows.end(); ++row) {
    if (pass == Pass::kCount) {
      I count = 0;
      for_entries(row, [&, least = I(row + 1)](int64_t column, T) {
        I& mark = table.mark(column, least);
        count += mark != least;
        mark = least;
      });
      c.pntr[row + 1] = count;
      continue;
    }
    // Marks are positions; those from earlier rows are lower.
    const I first = c.pntr[row];
    I next = first;
    for_entries(row, [&](int64_t column, T value) {
      I& mark = table.mark(column, first);
      if (mark >= first) {
        c.val[mark - 1] += value;
        return;
      }
      c.val[next - 1] = value;
      c.indx[next - 1] = I(column + 1);
      mark = next++;
    });
    if (c.sorted) sort_entries(&c.indx[first - 1], &c.val[first - 1], next - first);
  }
}

template <class T, class I, class Add>
void for_row(const Csr<T, I>& a, int64_t row, Add add) {
  for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
    add(a.column(entry), a.val[entry]);
  }
}

template <class T, class I>
bool ascends(const Csr<T, I>& a, int64_t row) {
  for (int64_t entry = a.begin(row) + 1, end = a.end(row); entry < end; ++entry) {
    if (a.indx[entry - 1] >= a.indx[entry]) return false;
  }
  return true;
}

// Row i of A + beta B where the columns of both ascend.
template <class T, class I>
void merge_row(const Csr<T, I>& a, T beta, const Csr<T, I>& b, int64_t row, Pass pass,
               const CsrResult<T, I>& c) {
  constexpr int64_t kNone = std::numeric_limits<int64_t>::max();
  int64_t i = a.begin(row), j = b.begin(row);
  const int64_t i_end = a.end(row), j_end = b.end(row);
  int64_t next = pass == Pass::kFill ? c.pntr[row] - 1 : 0;
  while (i < i_end || j < j_end) {
    const int64_t left = i < i_end ? a.column(i) : kNone, right = j < j_end ? b.column(j) : kNone;
    if (pass == Pass::kFill) {
      c.indx[next] = I(std::min(left, right) + 1);
      c.val[next] = right > left   ? a.val[i]
                    : left > right ? times(beta, b.val[j])
                                   : a.val[i] + times(beta, b.val[j]);
    }
    i += left <= right;
    j += right <= left;
    ++next;
  }
  if (pass == Pass::kCount) c.pntr[row + 1] = I(next);
}

template <class T, class I>
void add_rows(const Csr<T, I>& a, T beta, const Csr<T, I>& b, const Range& rows, Pass pass,
              const CsrResult<T, I>& c, const ColumnTable<I>& table) {
  for (int64_t row = rows.start; row < rows.end(); ++row) {
    if (ascends(a, row) && ascends(b, row)) {
      merge_row(a, beta, b, row, pass, c);
      continue;
    }
    make_rows({row, 1}, pass, c, table, [=](int64_t row, auto add) {
      for_row(a, row, add);
      for_row(b, row, [&](int64_t column, T value) { add(column, times(beta, value)); });
    });
  }
}

// The entries of row i of A B.
template <class T, class I, class Add>
void for_product_row(const Csr<T, I>& a, const Csr<T, I>& b, int64_t row, Add add) {
  for_row(a, row, [&](int64_t inner, T factor) {
    for_row(b, inner, [&](int64_t column, T value) { add(column, times(factor, value)); });
  });
}

}  // namespace

#define EXPORT(w, I, p, T)                                                                        \
  void dod_spblas_##w##p##csr_add(const Csr<T, I>& a, const T& beta, const Csr<T, I>& b,          \
                                  const Range& rows, Pass pass, const CsrResult<T, I>& c,         \
                                  const ColumnTable<I>& table) {                                  \
    add_rows(a, beta, b, rows, pass, c, table);                                                   \
  }                                                                                               \
  void dod_spblas_##w##p##csr_multiply(const Csr<T, I>& a, const Csr<T, I>& b, const Range& rows, \
                                       Pass pass, const CsrResult<T, I>& c,                       \
                                       const ColumnTable<I>& table) {                             \
    make_rows(rows, pass, c, table,                                                               \
              [a = a, b = b](int64_t row, auto add) { for_product_row(a, b, row, add); });        \
  }                                                                                               \
  void dod_spblas_##w##p##csr_multiply_dense(const Csr<T, I>& a, const Csr<T, I>& b,              \
                                             const Range& rows, const Dense<T>& c) {              \
    constexpr int64_t kRows = 16; /* stay in the cache from when they are cleared */              \
    for (int64_t start = rows.start; start < rows.end(); start += kRows) {                        \
      const Range some{start, std::min(kRows, rows.end() - start)};                               \
      c.clear(some);                                                                              \
      for (int64_t row = some.start; row < some.end(); ++row) {                                   \
        for_product_row(a, b, row, [&](int64_t column, T value) { c(row, column) += value; });    \
      }                                                                                           \
    }                                                                                             \
  }                                                                                               \
  void dod_spblas_##w##p##csr_multiply_dense_transposed(const Csr<T, I>& a, bool conjugate,       \
                                                        const Csr<T, I>& b, const Dense<T>& c) {  \
    c.clear({0, c.rows});                                                                         \
    const Conjugation<T> conjugated(conjugate);                                                   \
    for (int64_t inner = 0; inner < a.rows; ++inner) {                                            \
      for_row(a, inner, [&](int64_t row, T factor) {                                              \
        for_row(b, inner, [&](int64_t column, T value) {                                          \
          c(row, column) += times(conjugated(factor), value);                                     \
        });                                                                                       \
      });                                                                                         \
    }                                                                                             \
  }                                                                                               \
  void dod_spblas_##w##p##csr_sort(const Csr<T, I>& a, const Range& rows, I* indx, T* val) {      \
    for (int64_t row = rows.start; row < rows.end(); ++row) {                                     \
      const int64_t begin = a.begin(row);                                                         \
      sort_entries(indx + begin, val + begin, a.end(row) - begin);                                \
    }                                                                                             \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

}  // namespace dod
