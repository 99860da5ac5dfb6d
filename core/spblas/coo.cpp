// The COO product kernel.
#include "core/spblas/coo.hpp"

#include <limits>

#include "core/spblas/columns.hpp"
#include "core/spblas/terms.hpp"

namespace dod {
namespace {

// Extends reach by all rows that the entries may add to, so that the loop needn't look.
template <class T, class I>
DOD_INLINED inline Range extended(Range reach, const Coo<T, I>& a, const Range& entries,
                                  bool mirrors, const Dense<T>& c) {
  // Once reach covers C there is nothing to add, which saves a scan for every later batch of
  // entries.
  if (reach.length == c.rows) return reach;
  // Any index replaces these, and for_panels hands over no empty range, so both are set before
  // use. With base 1 and rows named 3 to 7, start is 2 and end 7, or 5 if C has only 5 rows.
  I low = std::numeric_limits<I>::max(), high = std::numeric_limits<I>::min();
  const auto look = [&](const I* indices) DOD_INLINED {
    for (int64_t entry = entries.start; entry < entries.end(); ++entry) {
      low = std::min(low, indices[entry]);
      high = std::max(high, indices[entry]);
    }
  };
  look(a.rowind);
  // A mirrored entry also writes to the row of C that its column names.
  if (mirrors) look(a.colind);
  // A diagonal matrix that is not square may stand for its transpose, which has fewer rows.
  const int64_t start = low - a.base, end = std::min(high - a.base + 1, c.rows);
  return extended(reach, Range{start, end - start}, c);
}

// What neighbouring entries add to one row of C is summed up in registers.
template <bool kMirrors, bool kAllEntries, int kWidth, bool kByRows, class T, class I>
DOD_INLINED inline void scatter(const Terms& terms, const Coo<T, I> a, const Range& entries,
                                T alpha, const Block<const T, kWidth, kByRows>& x,
                                const Block<T, kWidth, kByRows>& y) {
  const Conjugation<T> gathered(terms.gathered_conjugate), scattered(terms.scattered_conjugate);
  const T mirrored = terms.scattered_negative ? -alpha : alpha;
  const int64_t end = entries.end();
  // Each pass takes one run of entries that name the same row and moves entry past it. A row that
  // comes up again later starts from what its earlier run stored.
  for (int64_t entry = entries.start; entry < end;) {
    const I named = a.rowind[entry];
    const int64_t i = named - a.base;
    const Range counted = terms.columns(i);
    // C may have no row for entries that don't count.
    if (!kAllEntries && !within(counted, a.column(entry))) {
      ++entry;
      continue;
    }
    Sum<T, kWidth> sum, other, result{y[i], {}};  // two sums, as each addition waits for the last
    Sum<T, kWidth> scaled;
    // Taken once for the whole run: with alpha 2, negated for mirroring, and a value of 3, row j
    // gets -6 times x[i].
    if (kMirrors) scaled.add(mirrored, x[i]);
    const Factor<T, kWidth> own(scaled.total(), scattered);
    const auto add = [&](Sum<T, kWidth>& to, int64_t entry) DOD_INLINED {
      const int64_t j = a.column(entry);
      if (!kAllEntries && !within(counted, j)) return;
      const T value = a.val[entry];
      to.add(value, x[j]);
      // Row i is held in result until the run ends, so a write to y[i] here would be lost.
      // Skipping i == j prevents that and counts the diagonal once.
      if (kMirrors && i != j) {
        Elements<T, kWidth> out = y[j];
        own.add_to(out, value);
        y.put(j, out);
      }
    };
    // The test against end comes first, so that rowind is not read beyond the range.
    const auto stays = [&](int64_t entry)
                           DOD_INLINED { return entry < end && a.rowind[entry] == named; };
    add(sum, entry++);
    // The first entry went to sum, so pairs begin with other: a run of four alternates sum, other,
    // sum, other.
    for (; stays(entry) && stays(entry + 1); entry += 2) {
      add(other, entry);
      add(sum, entry + 1);
    }
    if (stays(entry)) add(other, entry++);
    sum.add(other);
    // Only the matrix values are conjugated, not alpha, which is applied once per run.
    result.add(alpha, sum.total(gathered));
    y.put(i, result.total());
  }
}

template <class T, class I>
DOD_INLINED inline void scatter_variant(const Variant& variant, const Coo<T, I>& a,
                                        const Range& all_entries, T alpha, const Dense<const T>& b,
                                        const Dense<T>& c, Range& reach) {
  const Terms terms(variant, a.diagonal_rows());
  const auto run = [&](auto mirrors, auto counts_all) DOD_INLINED {
    fixed(c.by_rows, [&](auto by_rows) DOD_INLINED {
      for_panels<T, by_rows>(all_entries, c.columns,
                             [&](const Range& entries, int64_t column, auto width) DOD_INLINED {
                               // Here the rows of a panel are entries. All columns of a batch are
                               // done before the next batch, so reach is extended just once, ahead
                               // of the first write.
                               if (column == 0) reach = extended(reach, a, entries, mirrors, c);
                               scatter<mirrors, counts_all>(
                                   terms, a, entries, alpha,
                                   Block<const T, width, by_rows>(b, column),
                                   Block<T, width, by_rows>(c, column));
                             });
    });
  };
  // Mirrored variants test the column of each entry; for a general matrix the test is compiled
  // away.
  if (scatters(variant)) return run(std::true_type(), std::false_type());
  fixed(variant.structure == Structure::kGeneral,
        [&](auto counts_all) DOD_INLINED { run(std::false_type(), counts_all); });
}

}  // namespace

// Names with C linkage can't be overloaded, so each element type and index width gets a function
// of its own.
#define EXPORT(w, I, p, T)                                                                        \
  void dod_spblas_##w##p##coo_scatter(const Coo<T, I>& a, const Variant& variant,                 \
                                      const Range& entries, const T& alpha,                       \
                                      const Dense<const T>& b, const Dense<T>& c, Range& reach) { \
    run_on_processor(                                                                             \
        [&](auto) DOD_INLINED { scatter_variant(variant, a, entries, alpha, b, c, reach); });     \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

}  // namespace dod
