// The CSR product kernels: one walk through a row's entries gathers from B, scatters into C, or
// both.
#include "core/spblas/csr.hpp"

#include <algorithm>
#include <limits>
#include <type_traits>

#include "core/service/arithmetic.hpp"

namespace dod {
namespace {

// What the variant's letters ask of every row.
struct Terms {
  bool gathered_conjugate, scattered_conjugate, scattered_negative;
  bool lower, upper;        // whether entries before, and after, the diagonal count
  int64_t stored_diagonal;  // 1 when the stored diagonal counts
  bool unit_diagonal;

  explicit Terms(const Variant& v)
      : gathered_conjugate(v.operation == 'c' || v.operation == 's' ||
                           (v.type == 'h' && v.operation == 't')),
        scattered_conjugate(gathered_conjugate != (v.type == 'h')),
        scattered_negative(v.type == 'a'),
        lower(v.triangle != 'u' && v.type != 'd'),
        upper(v.triangle != 'l' && v.type != 'd'),
        stored_diagonal(v.diagonal == 'n'),
        unit_diagonal(v.diagonal == 'u') {}

  // The columns whose entries count in a row.
  Range columns(int64_t row) const {
    const int64_t start = lower ? 0 : row + 1 - stored_diagonal;
    const int64_t end = upper ? std::numeric_limits<int64_t>::max() : row + stored_diagonal;
    return {start, std::max<int64_t>(end - start, 0)};
  }
};

inline bool within(const Range& range, int64_t i) {
  return uint64_t(i - range.start) < uint64_t(range.length);
}

// kColumns neighbouring columns of a dense matrix, held by the row or by the column.
template <class T, int kColumns, bool kByRows>
struct Block {
  T* at;
  int64_t leading;

  Block(const Dense<T>& dense, int64_t column) : at(&dense(0, column)), leading(dense.leading) {}
  T& operator()(int64_t row, int column) const {
    return kByRows ? at[row * leading + column] : at[row + column * leading];
  }
  // Rows that neighbouring entries name may lie far apart; single columns are dense enough without.
  void fetch(int64_t row) const {
    if (kByRows && kColumns > 1) __builtin_prefetch(&(*this)(row, 0));
  }
};

// Calls work(rows, column, width) for panels of a few columns: each takes one walk through the
// entries, and the rows of a panel are few enough that the next one finds their entries in the
// cache.
template <int kWidth, class Work>
void for_widths(const Range& rows, int64_t column, int64_t columns, Work work) {
  for (; column + kWidth <= columns; column += kWidth) {
    work(rows, column, std::integral_constant<int, kWidth>());
  }
  if constexpr (kWidth > 1) for_widths<kWidth / 2>(rows, column, columns, work);
}

template <bool kByRows, class Work>
void for_panels(const Range& rows, int64_t columns, Work work) {
  constexpr int64_t kRows = 512;
  constexpr int kWidth =
      kByRows ? 8 : 4;  // each column that lies apart is a stream of its own to fetch
  for (int64_t start = rows.start; start < rows.end(); start += kRows) {
    for_widths<kWidth>({start, std::min(kRows, rows.end() - start)}, 0, columns, work);
  }
}

// How many entries ahead the kernels fetch, and the end of the entries for which they do.
constexpr int64_t kAhead = 16;
template <class T, class I>
int64_t fetching_end(const Csr<T, I>& a, const Range& rows) {
  return a.contiguous() ? a.end(rows.end() - 1) - kAhead : 0;
}

template <bool kAllEntries, bool kByRows, class T, class I>
void gather(const Terms& terms, const Csr<T, I>& a, const Range& all_rows, T alpha,
            const Dense<const T>& b, T beta, const Dense<T>& c) {
  const Conjugation<T> conjugated(terms.gathered_conjugate);
  for_panels<kByRows>(all_rows, c.columns, [&](const Range& rows, int64_t column, auto width) {
    const Block<const T, width, kByRows> x(b, column);
    const Block<T, width, kByRows> y(c, column);
    const int64_t fetching = fetching_end(a, rows);
    for (int64_t row = rows.start; row < rows.end(); ++row) {
      const Range counted = terms.columns(row);
      T sum[width] = {};
      if (terms.unit_diagonal) {
        for (int i = 0; i < width; ++i) sum[i] = x(row, i);
      }
      for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
        const int64_t j = a.column(entry);
        if (!kAllEntries && !within(counted, j)) continue;
        if (entry < fetching) x.fetch(a.column(entry + kAhead));
        const T value = conjugated(a.val[entry]);
        for (int i = 0; i < width; ++i) sum[i] += times(value, x(j, i));
      }
      // With beta 0 the old value takes no part: it may be NaN.
      for (int i = 0; i < width; ++i) {
        const T product = times(alpha, sum[i]);
        y(row, i) = beta == T{} ? product : product + times(beta, y(row, i));
      }
    }
  });
}

// Clears rows of c until row is in reach; a good many at once, as neighbours will follow.
template <class T>
[[gnu::noinline]] Range extended(Range reach, int64_t row, const Dense<T>& c) {
  constexpr int64_t kRows = 512;
  const int64_t start = row / kRows * kRows, end = std::min(start + kRows, c.rows);
  if (reach.length == 0) reach.start = start;
  const Range cleared =
      row < reach.start ? Range{start, reach.start - start} : Range{reach.end(), end - reach.end()};
  c.clear(cleared);
  return {std::min(reach.start, start), reach.length + cleared.length};
}

template <bool kGathers, bool kAllEntries, bool kByRows, class T, class I>
void scatter(const Terms& terms, const Csr<T, I>& a, const Range& all_rows, T alpha,
             const Dense<const T>& b, const Dense<T>& c, Range& reached) {
  const Conjugation<T> gathered(terms.gathered_conjugate), scattered(terms.scattered_conjugate);
  const bool own_row = kGathers || terms.unit_diagonal;
  Range reach = reached;
  for_panels<kByRows>(all_rows, c.columns, [&](const Range& rows, int64_t column, auto width) {
    const Block<const T, width, kByRows> x(b, column);
    const Block<T, width, kByRows> y(c, column);
    const int64_t fetching = fetching_end(a, rows);
    for (int64_t row = rows.start; row < rows.end(); ++row) {
      const Range counted = terms.columns(row);
      if (own_row && !within(reach, row)) reach = extended(reach, row, c);
      T sum[width] = {}, own[width], before[width];
      for (int i = 0; i < width; ++i) {
        own[i] = times(alpha, x(row, i));
        if (own_row) before[i] = y(row, i);
        if (terms.unit_diagonal) before[i] += own[i];
        if (terms.scattered_negative) own[i] = -own[i];
      }
      for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
        const int64_t j = a.column(entry);
        if (!kAllEntries && !within(counted, j)) continue;
        if (!within(reach, j)) reach = extended(reach, j, c);
        if (entry < fetching) y.fetch(a.column(entry + kAhead));
        const T value = a.val[entry];
        for (int i = 0; i < width; ++i) {
          if (kGathers) sum[i] += times(gathered(value), x(j, i));
          y(j, i) += times(scattered(value), own[i]);
        }
      }
      if (!own_row) continue;
      // The mirrored diagonal has been added to the row once more; this drops it.
      for (int i = 0; i < width; ++i) y(row, i) = before[i] + times(alpha, sum[i]);
    }
  });
  reached = reach;
}

// Calls work with a constant, for which the compiler makes a loop of its own.
template <class Work>
void fixed(bool value, Work work) {
  if (value) return work(std::true_type());
  work(std::false_type());
}

}  // namespace

#define EXPORT(w, I, p, T)                                                                        \
  void dod_spblas_##w##p##csr_gather(const Csr<T, I>& a, const Variant& variant,                  \
                                     const Range& rows, const T& alpha, const Dense<const T>& b,  \
                                     const T& beta, const Dense<T>& c) {                          \
    fixed(variant.type == 'g', [&](auto all_entries) {                                            \
      fixed(c.by_rows, [&](auto by_rows) {                                                        \
        gather<all_entries, by_rows>(Terms(variant), a, rows, alpha, b, beta, c);                 \
      });                                                                                         \
    });                                                                                           \
  }                                                                                               \
  void dod_spblas_##w##p##csr_scatter(const Csr<T, I>& a, const Variant& variant,                 \
                                      const Range& rows, const T& alpha, const Dense<const T>& b, \
                                      const Dense<T>& c, Range& reach) {                          \
    fixed(c.by_rows, [&](auto by_rows) {                                                          \
      const Terms terms(variant);                                                                 \
      if (gathers(variant)) {                                                                     \
        scatter<true, false, by_rows>(terms, a, rows, alpha, b, c, reach);                        \
      } else {                                                                                    \
        fixed(variant.type == 'g', [&](auto all_entries) {                                        \
          scatter<false, all_entries, by_rows>(terms, a, rows, alpha, b, c, reach);               \
        });                                                                                       \
      }                                                                                           \
    });                                                                                           \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

}  // namespace dod
