// The CSR kernels: one walk through a row's entries gathers from B, scatters into C, or both. Each
// element type has a source of its own that stamps them.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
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
                                to.add(a.val[entry], x[j]);
                              };
                              if (row < terms.unit_diagonal) sum.add(T{1}, x[row]);
                              int64_t entry = a.begin(row);
                              const int64_t end = a.end(row);
                              for (; entry + 2 <= end; entry += 2) {
                                add(sum, entry);
                                add(other, entry + 1);
                              }
                              if (entry < end) add(sum, entry);
                              result.add(alpha, sum.total(conjugated));
                              result.add(alpha, other.total(conjugated));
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
    Range counted = terms.columns(a.base + rows.start);
    for (int64_t row = rows.start; row < rows.end(); ++row) {
      const T own = times(scattered_alpha, x[row]), before = kGathers ? y[row] : T{};
      const Factor<T, 1> spread(elements<1>(&own), scattered);
      Sum<T, 1> sum;
      for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
        const int64_t j = a.indx[entry];
        if (!kAllEntries && !within(counted, j)) [[unlikely]]
          continue;
        const T value = a.val[entry];
        if (kGathers) sum.add(value, elements<1>(from + j));
        Elements<T, 1> out = elements<1>(to + j);
        spread.add_to(out, value);
        put<1>(out, to + j);
      }
      // The mirrored diagonal has been added to the row once more; this drops it.
      if (kGathers) {
        T gathered_sum;
        put<1>(sum.total(gathered), &gathered_sum);
        y[row] = before + times(alpha, gathered_sum);
      }
      ++counted.start;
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
          const Factor<T, width> spread(own, scattered);
          for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
            const int64_t j = a.column(entry);
            if (!kAllEntries && !within(counted, j)) continue;
            if (entry < fetching) y.fetch(a.column(entry + kAhead));
            const T value = a.val[entry];
            if (kGathers) sum.add(value, x[j]);
            Elements<T, width> out = y[j];
            spread.add_to(out, value);
            y.put(j, out);
          }
          if (row >= own_rows) continue;
          // The mirrored diagonal has been added to the row once more; this drops it.
          result.add(alpha, sum.total(gathered));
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

// So many entries fill the widest registers with their columns.
constexpr int kRun = 16;

// Whether one of the entries from begin to end names this column or, for kSide -1 or 1, one before
// or after it. Nobody can guess how many entries a row has left, so this looks at whole runs, with
// some entries of the next row or, for kDown, of the one before. Where there is no run of the
// matrix's own, it says yes.
template <bool kDown, int kSide, class I>
DOD_INLINED inline bool may_name(const I* indx, const Range& runs, int64_t begin, int64_t end,
                                 I column) {
  using Columns = I __attribute__((ext_vector_type(kRun)));
  using Bits = bool __attribute__((ext_vector_type(kRun)));
  uint32_t named = 0;
  for (; begin < end; kDown ? end -= kRun : begin += kRun) {
    const int64_t run = kDown ? end - kRun : begin;
    if (!within(runs, run)) [[unlikely]] {
      return true;
    }
    Columns columns;
    std::memcpy(&columns, indx + run, sizeof columns);
    const auto are_meant = kSide == 0  ? columns == column
                           : kSide < 0 ? columns <= column
                                       : columns >= column;
    const uint32_t bits = std::bit_cast<uint16_t>(__builtin_convertvector(are_meant, Bits));
    const int others = kRun - int(std::min<int64_t>(end - begin, kRun));
    named |= kDown ? bits >> others : uint16_t(bits << others);
  }
  return named != 0;
}

// Rows of X := M^-1 X for a triangle, each when those that it needs are done: kStep is 1 from the
// first row on, or -1. A transposed row takes its share off the others.
//
// What the processor guesses wrong costs more than the arithmetic, and it can't guess how many
// entries a row has. So there is one loop over these, and what ends it is known early: the end of
// the row, or the diagonal where rows go on beyond it. Most rows also need what the one before them
// has written last, and would wait for it to come back from memory.
template <bool kTransposed, int kStep, int kWidth, bool kByRows, class T, class I>
DOD_INLINED inline void solve_rows(const Variant& variant, const Csr<T, I>& a, const Range& rows,
                                   Block<T, kWidth, kByRows> x) {
  constexpr bool kLower = kTransposed == (kStep < 0), kUpper = !kLower;
  constexpr int kInside = kLower ? -1 : 1;  // where columns of the triangle lie
  const Conjugation<T> conjugated(variant.conjugated);
  const bool unit = variant.diagonal == OnDiagonal::kOnes;
  // Rows, columns and entries are counted as the caller's arrays count them.
  const T* const val = a.val - a.first;
  const I *const indx = a.indx - a.first, *const pntrb = a.pntrb - a.base,
                 *const pntre = a.pntre - a.base;
  x.at -= a.base * (kByRows ? x.leading : 1);
  const int64_t last_run = a.contiguous() ? a.entries() - kRun : -1;
  const Range all{a.base, a.rows}, runs{pntrb[a.base], std::max<int64_t>(last_run + 1, 0)};
  int64_t row = a.base + (kStep > 0 ? rows.start : rows.end() - 1);
  const int64_t before = row - kStep;
  // The solution in the row before, or what transposed rows have left of this one.
  Elements<T, kWidth> latest = x[kTransposed || !within(all, before) ? row : before];
  bool goes_beyond = false;  // whether some row did
  for (int64_t left = rows.length; left > 0; --left, row += kStep) {
    int64_t begin = pntrb[row], end = pntre[row];
    // What is left of the row, from the far end of the triangle to the diagonal.
    const auto farthest = [&]() DOD_INLINED { return kLower ? begin : end - 1; };
    const auto nearest = [&]() DOD_INLINED { return kLower ? end - 1 : begin; };
    const auto drop_farthest = [&]() DOD_INLINED { kLower ? ++begin : --end; };
    const auto drop_nearest = [&]() DOD_INLINED { kLower ? --end : ++begin; };
    const auto counts = [=](int64_t entry)
                            DOD_INLINED { return kLower ? indx[entry] < row : indx[entry] > row; };
    T diagonal{};
    Sum<T, kWidth> sum;
    const auto subtract = [&](int64_t entry) DOD_INLINED { sum.add(-val[entry], x[indx[entry]]); };
    // The neighbour's entry and what it is multiplied with, or nothing.
    const int64_t neighbour = kTransposed ? row + kStep : row - kStep;
    T factor{};
    Factor<T, kWidth> newest{{}};
    const auto subtract_neighbour = [&](int64_t entry) DOD_INLINED {
      factor -= conjugated(val[entry]);  // the next row waits for the other factor
      newest = Factor<T, kWidth>(latest);
    };

    if (!kTransposed) sum.by_real = x[row];
    if (!kTransposed && goes_beyond) {
      for (; begin < end && counts(farthest()); drop_farthest()) {
        if (indx[farthest()] == neighbour) {
          subtract_neighbour(farthest());
        } else {
          subtract(farthest());
        }
      }
      if (begin < end && indx[farthest()] == row) [[likely]] {
        diagonal = val[farthest()];
        drop_farthest();
      }
      // Entries in another order come to the loops below.
      const bool is_done = !may_name<kUpper, kInside>(indx, runs, begin, end, I(row));
      if (is_done) [[likely]] {
        begin = end;
      }
    }
    for (; begin < end && !counts(nearest()); drop_nearest()) {
      if (indx[nearest()] == row) [[likely]] {
        diagonal += val[nearest()];
      } else {
        goes_beyond = true;
      }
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
      if (!unit && may_name<kLower, 0>(indx, runs, begin, end, I(row))) [[unlikely]] {
        for (int64_t entry = begin; entry < end; ++entry) {
          if (indx[entry] == row) diagonal += val[entry];
        }
      }
      finish();
    }
    if (begin < end && indx[nearest()] == neighbour) {
      subtract_neighbour(nearest());
      drop_nearest();
    }
    if constexpr (kTransposed) {
      const Factor<T, kWidth> spread(latest, conjugated);
#pragma clang loop unroll(disable)  // whether a row has an odd number is one more guess
      for (int64_t entry = begin; entry < end; ++entry) {
        if (counts(entry)) [[likely]] {
          Elements<T, kWidth> out = x[indx[entry]];
          spread.add_to(out, -val[entry]);
          x.put(indx[entry], out);
        }
      }
      if (!within(all, neighbour)) return;
    } else {
      for (int64_t entry = begin; entry < end; ++entry) {
        if (counts(entry)) [[likely]] {
          subtract(entry);
        } else if (indx[entry] == row) {
          diagonal += val[entry];
        }
      }
    }
    latest = kTransposed ? x[neighbour] : sum.total(conjugated);
    newest.add_to(latest, factor);
    if (kTransposed) {
      x.put(neighbour, latest);
    } else {
      finish();
    }
  }
}

// The same for a diagonal.
template <int kWidth, bool kByRows, class T, class I>
DOD_INLINED inline void divide_rows(const Variant& variant, const Csr<T, I>& a, const Range& rows,
                                    const Block<T, kWidth, kByRows>& x) {
  const Conjugation<T> conjugated(variant.conjugated);
  for (int64_t row = rows.start; row < rows.end(); ++row) {
    T diagonal{};
    for (int64_t entry = a.begin(row); entry < a.end(row); ++entry) {
      if (a.column(entry) == row) diagonal += a.val[entry];
    }
    x.put(row, quotient<kWidth>(x[row], Divisor<T>(conjugated(diagonal))));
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
  fixed(x.by_rows, [&](auto by_rows) DOD_INLINED {
    if (variant.structure == Structure::kDiagonal) {
      return for_panels<T, by_rows>(
          {0, a.rows}, x.columns, [&](const Range& rows, int64_t column, auto width) DOD_INLINED {
            divide_rows(variant, a, rows, Block<T, width, by_rows>(x, column));
          });
    }
    fixed(transposed, [&](auto transposes) DOD_INLINED {
      fixed(forward, [&](auto forwards) DOD_INLINED {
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
