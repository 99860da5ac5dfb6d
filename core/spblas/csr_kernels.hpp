// The CSR kernels: one walk through a row's entries gathers from B, scatters into C, or both. Each
// element type has a source of its own that stamps them.
#pragma once

#include <algorithm>
#include <limits>
#include <type_traits>

#include "core/spblas/columns.hpp"
#include "core/spblas/csr.hpp"
#include "core/spblas/reach.hpp"
#include "core/spblas/terms.hpp"

namespace dod {
namespace {

// How many entries ahead the kernels fetch the rows of a dense matrix, and the end of the entries
// for which they do: it costs more than it gains where the second-level cache holds the matrix.
constexpr int64_t kAhead = 16;
template <class T, class I>
DOD_INLINED inline int64_t fetching_end(const Csr<T, I>& a, const Range& rows, const auto& dense) {
  constexpr int64_t kCacheBytes = 512 << 10;
  const bool cached = dense.rows * dense.leading * int64_t(sizeof(T)) <= kCacheBytes;
  // Rows in another order may also lie before the first one.
  constexpr int64_t kNone = std::numeric_limits<int64_t>::min();
  return a.contiguous() && !cached ? a.end(rows.end() - 1) - kAhead : kNone;
}

// Rows of a general matrix times a single vector, which may be fetched ahead. Where each row begins
// is known from the one before it, if they follow each other: to look it up as well would take a
// tenth longer.
template <bool kContiguous, bool kFetches, class T, class I>
DOD_INLINED inline void gather_vector(const Terms& terms, const Csr<T, I> a, const Range& rows,
                                      T alpha, const T* b, T beta, T* y) {
  constexpr int64_t kAhead = 64;
  const int64_t fetching = kFetches ? a.end(a.rows - 1) - kAhead : 0;
  const Conjugation<T> conjugated(terms.gathered_conjugate);
  const T* const x = b - a.base;
  const auto product = [&](int64_t entry) DOD_INLINED {
    if (kFetches && entry < fetching) __builtin_prefetch(&x[a.indx[entry + kAhead]]);
    return times(conjugated(a.val[entry]), x[a.indx[entry]]);
  };
  int64_t next = rows.length > 0 ? a.begin(rows.start) : 0;
  for (int64_t row = rows.start; row < rows.end(); ++row) {
    int64_t entry = kContiguous ? next : a.begin(row);
    const int64_t end = a.end(row);
    next = end;
    T sum{}, other{};  // two, as each addition waits for the one before it
    if (entry < end) {
      // The last one is multiplied in any case, as nobody can guess which rows have an odd number.
      const T last = product(end - 1);
      sum = __builtin_unpredictable((end - entry) % 2 != 0) ? last : T{};
    }
    for (; entry < end - 3; entry += 4) {
      sum += product(entry);
      other += product(entry + 1);
      sum += product(entry + 2);
      other += product(entry + 3);
    }
    if (entry < end - 1) {
      sum += product(entry);
      other += product(entry + 1);
    }
    const T result = times(alpha, sum + other);
    // With beta 0 the old value takes no part: it may be NaN.
    y[row] = beta == T{} ? result : result + times(beta, y[row]);
  }
}

template <bool kAllEntries, bool kBByRows, bool kCByRows, class T, class I>
DOD_INLINED inline void gather(const Terms& terms, const Csr<T, I> a, const Range& all_rows,
                               T alpha, const Dense<const T>& b, T beta, const Dense<T>& c) {
  const Conjugation<T> conjugated(terms.gathered_conjugate);
  for_panels<T, kBByRows>(all_rows, c.columns,
                          [&](const Range& rows, int64_t column, auto width) DOD_INLINED {
                            const Block<const T, width, kBByRows> x(b, column);
                            const Block<T, width, kCByRows> y(c, column);
                            const int64_t fetching = fetching_end(a, rows, b);
                            for (int64_t row = rows.start; row < rows.end(); ++row) {
                              const Range counted = terms.columns(row);
                              Sum<T, width> sum, other,
                                  result;  // two sums, as each addition waits for the one before it
                              const auto add = [&](Sum<T, width>& to, int64_t entry) DOD_INLINED {
                                const int64_t j = a.column(entry);
                                if (!kAllEntries && !within(counted, j)) return;
                                if (entry < fetching) x.fetch(a.column(entry + kAhead));
                                to.add(conjugated(a.val[entry]), x[j]);
                              };
                              if (row < terms.unit_diagonal) sum.add(T{1}, x[row]);
                              int64_t entry = a.begin(row);
                              const int64_t end = a.end(row);
                              for (; entry + 2 <= end; entry += 2) {
                                add(sum, entry);
                                add(other, entry + 1);
                              }
                              if (entry < end) add(sum, entry);
                              result.add(alpha, sum.total());
                              result.add(alpha, other.total());
                              // With beta 0 the old value takes no part: it may be NaN.
                              if (beta != T{}) result.add(beta, y[row]);
                              y.put(row, result.total());
                            }
                          });
}

// Extends reach by all that the entries of some rows name, so that a scattering loop needn't look.
template <class T, class I>
DOD_INLINED inline Range extended(Range reach, const Csr<T, I>& a, const Range& rows,
                                  const Dense<T>& c) {
  if (reach.length == c.rows) return reach;
  return extended(reach, named_columns(a, rows), c);
}

// For a single vector, which needs none of the registers' width. Most rows are short, so whatever
// can be is done outside of them.
template <bool kGathers, bool kAllEntries, class T, class I>
DOD_INLINED inline void scatter_vector(const Terms& terms, const Csr<T, I> a, const Range& all_rows,
                                       T alpha, const T* x, const Dense<T>& c, Range& reach) {
  const Conjugation<T> gathered(terms.gathered_conjugate), scattered(terms.scattered_conjugate);
  const T scattered_alpha = terms.scattered_negative ? -alpha : alpha;
  T* const y = c.at;
  // With these the columns needn't be counted from 0.
  const T* const from = x - a.base;
  T* const to = y - a.base;
  for_panels<T, false>(all_rows, 1, [&](const Range& rows, int64_t, auto) DOD_INLINED {
    const Range ones{rows.start, std::min(rows.end(), terms.unit_diagonal) - rows.start};
    reach = extended(reach, a, rows, c);
    reach = extended(reach, kGathers ? rows : ones, c);
    for (int64_t row = ones.start; row < ones.end(); ++row) y[row] += times(alpha, x[row]);
    // From row to row the columns that count move on in the same way.
    Range counted = terms.columns(rows.start);
    const Range next = terms.columns(rows.start + 1);
    const int64_t step = next.start - counted.start, growth = next.length - counted.length;
    counted.start += a.base;
    for (int64_t row = rows.start; row < rows.end(); ++row) {
      const T own = times(scattered_alpha, x[row]), before = kGathers ? y[row] : T{};
      T sum{};
      for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
        const int64_t j = a.indx[entry];
        if (!kAllEntries && !within(counted, j)) [[unlikely]]
          continue;
        const T value = a.val[entry];
        if (kGathers) sum += times(gathered(value), from[j]);
        to[j] += times(scattered(value), own);
      }
      // The mirrored diagonal has been added to the row once more; this drops it.
      if (kGathers) y[row] = before + times(alpha, sum);
      counted.start += step;
      counted.length += growth;
    }
  });
}

template <bool kGathers, bool kAllEntries, bool kByRows, class T, class I>
DOD_INLINED inline void scatter(const Terms& terms, const Csr<T, I> a, const Range& all_rows,
                                T alpha, const Dense<const T>& b, const Dense<T>& c, Range& reach) {
  const Conjugation<T> gathered(terms.gathered_conjugate), scattered(terms.scattered_conjugate);
  const int64_t own_rows = kGathers ? a.rows : terms.unit_diagonal;
  for_panels<T, kByRows>(
      all_rows, c.columns, [&](const Range& rows, int64_t column, auto width) DOD_INLINED {
        if (column == 0) {
          reach = extended(reach, a, rows, c);
          reach = extended(reach, {rows.start, std::min(rows.end(), own_rows) - rows.start}, c);
        }
        const Block<const T, width, kByRows> x(b, column);
        const Block<T, width, kByRows> y(c, column);
        const int64_t fetching = fetching_end(a, rows, c);
        for (int64_t row = rows.start; row < rows.end(); ++row) {
          const Range counted = terms.columns(row);
          Sum<T, width> scaled, sum, result;
          scaled.add(terms.scattered_negative ? -alpha : alpha, x[row]);
          const Elements<T, width> own = scaled.total();
          if (row < own_rows) result.by_real = y[row];
          if (row < terms.unit_diagonal) result.by_real.lanes += own.lanes;
          const Factor<T, width> spread(own);
          for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
            const int64_t j = a.column(entry);
            if (!kAllEntries && !within(counted, j)) continue;
            if (entry < fetching) y.fetch(a.column(entry + kAhead));
            const T value = a.val[entry];
            if (kGathers) sum.add(gathered(value), x[j]);
            Elements<T, width> out = y[j];
            spread.add_to(out, scattered(value));
            y.put(j, out);
          }
          if (row >= own_rows) continue;
          // The mirrored diagonal has been added to the row once more; this drops it.
          result.add(alpha, sum.total());
          y.put(row, result.total());
        }
      });
}

template <class T, class I>
DOD_INLINED inline void gather_variant(const Variant& variant, const Csr<T, I>& a,
                                       const Range& rows, T alpha, const Dense<const T>& b, T beta,
                                       const Dense<T>& c) {
  if (variant.structure == Structure::kGeneral && c.columns == 1 && !b.by_rows && !c.by_rows) {
    // What the processor fetches by itself is enough, unless the entries are scattered.
    const bool scattered = a.outgrows_caches() && rows.length > 0 &&
                           a.places_from(a.begin(rows.start)) > a.kSample / 2;
    const auto run = [&](auto contiguous, auto fetches) DOD_INLINED {
      gather_vector<contiguous, fetches>(Terms(variant, a.diagonal_rows()), a, rows, alpha, b.at,
                                         beta, c.at);
    };
    if (!a.contiguous()) return run(std::false_type(), std::false_type());
    return fixed(scattered, [&](auto fetches) DOD_INLINED { run(std::true_type(), fetches); });
  }
  fixed(variant.structure == Structure::kGeneral, [&](auto all_entries) DOD_INLINED {
    const Terms terms(variant, a.diagonal_rows());
    if (!b.by_rows) return gather<all_entries, false, false>(terms, a, rows, alpha, b, beta, c);
    fixed(c.by_rows, [&](auto by_rows) DOD_INLINED {
      gather<all_entries, true, by_rows>(terms, a, rows, alpha, b, beta, c);
    });
  });
}

template <class T, class I>
DOD_INLINED inline void scatter_variant(const Variant& variant, const Csr<T, I>& a,
                                        const Range& rows, T alpha, const Dense<const T>& b,
                                        const Dense<T>& c, Range& reach) {
  const Terms terms(variant, a.diagonal_rows());
  const auto run = [&](auto gathers, auto all_entries) DOD_INLINED {
    if (c.columns == 1 && !c.by_rows) {
      return scatter_vector<gathers, all_entries>(terms, a, rows, alpha, b.at, c, reach);
    }
    fixed(c.by_rows, [&](auto by_rows) DOD_INLINED {
      scatter<gathers, all_entries, by_rows>(terms, a, rows, alpha, b, c, reach);
    });
  };
  if (gathers(variant)) return run(std::true_type(), std::false_type());
  fixed(variant.structure == Structure::kGeneral,
        [&](auto all_entries) DOD_INLINED { run(std::false_type(), all_entries); });
}

// Whether a column may be named among a row's entries from begin to end. Nobody can guess how many
// these are, so this looks at eight at a time, and with them at some of the next row, or for kDown
// of the one before, as long as they are the matrix's own.
template <bool kDown, class T, class I>
DOD_INLINED inline bool may_name(const Csr<T, I>& a, int64_t begin, int64_t end, int64_t column) {
  constexpr int64_t kRun = 8;
  const Range stored{a.begin(0), a.contiguous() ? a.entries() : 0};
  bool named = false;
  for (int64_t done = 0; done < end - begin; done += kRun) {
    const int64_t run = kDown ? end - done - kRun : begin + done;
    if (!within(stored, run) || !within(stored, run + kRun - 1)) return true;
    for (int64_t i = 0; i < kRun; ++i) named |= a.column(run + i) == column;
  }
  return named;
}

// Rows of X := M^-1 X, each when those that it needs are done: kStep is 1 from the first row on, or
// -1. A transposed row takes its share off the others.
//
// The entries at the diagonal's end of a row come first, so that a short loop without surprises is
// left: what the processor guesses wrong costs more than the arithmetic. Most rows also need what
// the one before them has written last, and would wait for it to come back from memory.
template <bool kTransposed, int kStep, int kWidth, bool kByRows, class T, class I>
DOD_INLINED inline void solve_rows(const Variant& variant, const Csr<T, I> a, const Range& rows,
                                   const Block<T, kWidth, kByRows>& x) {
  constexpr bool kLower = kTransposed == (kStep < 0);
  const Conjugation<T> conjugated(variant.conjugated);
  const bool unit = variant.diagonal == OnDiagonal::kOnes;
  const bool triangular = variant.structure == Structure::kTriangular;
  const Range all{0, a.rows};
  int64_t row = kStep > 0 ? rows.start : rows.end() - 1;
  const int64_t before = row - kStep;
  // The solution in the row before, or what transposed rows have left of this one.
  Elements<T, kWidth> latest = x[kTransposed || !within(all, before) ? row : before];
  for (int64_t left = rows.length; left > 0; --left, row += kStep) {
    int64_t begin = a.begin(row), end = a.end(row);
    const auto counts = [row](int64_t column)
                            DOD_INLINED { return kLower ? column < row : column > row; };
    const auto nearest = [&]() DOD_INLINED { return kLower ? end - 1 : begin; };
    const auto drop = [&]() DOD_INLINED { kLower ? --end : ++begin; };
    T diagonal{};
    const auto add_if_diagonal = [&](int64_t entry) DOD_INLINED {
      if (a.column(entry) == row) [[likely]] {
        diagonal += a.val[entry];
      }
    };
    for (; begin < end && !(triangular && counts(a.column(nearest()))); drop()) {
      add_if_diagonal(nearest());
    }
    const auto finish = [&]() DOD_INLINED {
      // Without the hint the compiler would rather divide by 1 than branch.
      if (!unit) [[unlikely]] {
        latest = quotient<kWidth>(latest, Divisor<T>(conjugated(diagonal)));
      }
      x.put(row, latest);
    };
    if (kTransposed) {
      // Parts of the diagonal may also stand elsewhere in the row.
      if (!unit && may_name<kLower>(a, begin, end, row)) [[unlikely]] {
        for (int64_t entry = begin; entry < end; ++entry) add_if_diagonal(entry);
      }
      finish();
    }
    // The neighbour's entry and what it is multiplied with, or nothing.
    T factor{};
    Elements<T, kWidth> newest;
    if (begin < end && a.column(nearest()) == (kTransposed ? row + kStep : row - kStep)) {
      factor = -conjugated(a.val[nearest()]);
      newest = latest;
      drop();
    }
    Sum<T, kWidth> sum;
    if constexpr (kTransposed) {
      const Factor<T, kWidth> spread(latest);
#pragma clang loop unroll(disable)  // whether a row has an odd number is one more guess
      for (int64_t entry = begin; entry < end; ++entry) {
        const int64_t column = a.column(entry);
        if (!counts(column)) continue;
        Elements<T, kWidth> out = x[column];
        spread.add_to(out, -conjugated(a.val[entry]));
        x.put(column, out);
      }
      if (!within(all, row + kStep)) return;
      sum.by_real = x[row + kStep];
    } else {
      sum.by_real = x[row];
      const int64_t stop = kStep > 0 ? end : begin - 1;
      for (int64_t entry = kStep > 0 ? begin : end - 1; kStep > 0 ? entry < stop : entry > stop;
           entry += kStep) {
        const int64_t column = a.column(entry);
        if (counts(column)) [[likely]] {
          sum.add(-conjugated(a.val[entry]), x[column]);
        } else {
          add_if_diagonal(entry);
        }
      }
    }
    sum.add(factor, newest);
    latest = sum.total();
    if (kTransposed) {
      x.put(row + kStep, latest);
    } else {
      finish();
    }
  }
}

template <class T, class I>
DOD_INLINED inline void solve_variant(const Variant& variant, const Csr<T, I>& a,
                                      const Dense<T>& x) {
  if (is_identity(variant)) return;
  const bool transposed = !gathers(variant);
  const bool forward = (variant.part == Part::kUpper) == transposed;
  // As for products: the next panel finds the entries of so many rows in the cache.
  constexpr int64_t kRows = 512;
  fixed(transposed, [&](auto transposes) DOD_INLINED {
    fixed(forward, [&](auto forwards) DOD_INLINED {
      fixed(x.by_rows, [&](auto by_rows) DOD_INLINED {
        constexpr int kStep = forwards ? 1 : -1;
        for (int64_t done = 0; done < a.rows; done += kRows) {
          const int64_t length = std::min(kRows, a.rows - done);
          const Range rows{kStep > 0 ? done : a.rows - done - length, length};
          for_panels<T, by_rows, 4>(rows, x.columns,
                                    [&](const Range& rows, int64_t column, auto width) DOD_INLINED {
                                      solve_rows<transposes, kStep>(
                                          variant, a, rows, Block<T, width, by_rows>(x, column));
                                    });
        }
      });
    });
  });
}

}  // namespace

#define DOD_DEFINE(w, I, p, T)                                                                    \
  void dod_spblas_##w##p##csr_gather(const Csr<T, I>& a, const Variant& variant,                  \
                                     const Range& rows, const T& alpha, const Dense<const T>& b,  \
                                     const T& beta, const Dense<T>& c) {                          \
    run_on_processor([&](auto)                                                                    \
                         DOD_INLINED { gather_variant(variant, a, rows, alpha, b, beta, c); });   \
  }                                                                                               \
  void dod_spblas_##w##p##csr_scatter(const Csr<T, I>& a, const Variant& variant,                 \
                                      const Range& rows, const T& alpha, const Dense<const T>& b, \
                                      const Dense<T>& c, Range& reach) {                          \
    run_on_processor([&](auto)                                                                    \
                         DOD_INLINED { scatter_variant(variant, a, rows, alpha, b, c, reach); }); \
  }                                                                                               \
  void dod_spblas_##w##p##csr_solve(const Csr<T, I>& a, const Variant& variant,                   \
                                    const Dense<T>& x) {                                          \
    run_on_processor([&](auto) DOD_INLINED { solve_variant(variant, a, x); });                    \
  }

}  // namespace dod

#define DOD_CSR_KERNELS(p, T)           \
  namespace dod {                       \
  DOD_FOR_BOTH_WIDTHS(DOD_DEFINE, p, T) \
  }
