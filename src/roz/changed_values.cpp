// What other values change in a factor.
#include "src/roz/changed_values.hpp"

#include <atomic>
#include <cstring>

#include "src/service/team.hpp"

namespace dod::roz {

// Finds which supernodes new matrix values touch and factorizes just those and the ones that
// depend on them. The marks from find_changes go into factorize_changes, which adds supernodes
// whose pivots no longer suit the threshold and passes marks up towards the root. The outcome
// carries pivots, threshold and kind of factorization from one call to the next, so it must stay
// with the same factor.
template <class I>
Array<char> find_changes(const Layout<I>& layout, Pattern<I> pattern, const char* before,
                         const char* now, int64_t size, int threads) {
  const Structure<I>& f = layout.structure;
  // The pattern came by value, so this affects the local copy alone.
  if (!layout.moved_to.empty()) pattern.moved = layout.moved_to.data();
  Array<char> changed(f.nsuper, 0);
  // Compares bytes, not numbers: 0.0 and -0.0 count as different, while a NaN with the same bits
  // counts as unchanged.
  const auto differ = [=](int64_t from, int64_t to) {
    return std::memcmp(before + from * size, now + from * size, (to - from) * size) != 0;
  };
  // A row is compared as a whole first, so that unchanged rows cost one comparison and no look at
  // their columns.
  split(pattern.n, threads, [&](Slice rows) {
    for (int64_t i = rows.start; i < rows.start + rows.length; ++i) {
      if (!differ(pattern.begin(i), pattern.end(i))) continue;
      const int64_t row = f.iperm[pattern.place(i)];
      for (int64_t k = pattern.begin(i); k < pattern.end(i); ++k) {
        if (!differ(k, k + 1)) continue;
        // An entry belongs to whichever of its row and column is eliminated first. With the row at
        // 7 and the column at 3, the supernode of 3 is marked. The numbers in supernode_of count
        // from one.
        const int64_t first = std::min<int64_t>(row, f.iperm[pattern.column(k)]);
        // Rows of different threads may mark the same supernode. As they all store 1, no order
        // among them is needed.
        std::atomic_ref<char>(changed[layout.supernode_of[first] - 1])
            .store(1, std::memory_order_relaxed);
      }
    }
  });
  return changed;
}

namespace {

// The multiplications of a supernode's columns, and of those before it that bring it up to date but
// aren't factorized themselves.
template <class T, class I>
double multiplications_of(const FactorizationTask<T, I>& task, int64_t s,
                          const Array<char>& changed) {
  const Supernodes<T, I>& f = task.factor;
  // For height 4 and width 2 the squares are 16 and 9, so the sum below is 12.5.
  const double height = double(f.row_count(s)), width = double(f.columns(s).length);
  // Half of the squares from height down, one for each column.
  double sum = width * (height * (height - width + 1) + (width - 1) * (2 * width - 1) / 6) / 2;
  for (int64_t u = task.updates.xupd[s]; u < task.updates.xupd[s + 1]; ++u) {
    const int64_t source = task.updates.updsn[u] - 1, length = task.updates.updlen[u];
    // A source that is factorized again has these updates in its own sum already.
    if (changed[source]) continue;
    const I *const end = f.rows(source) + f.row_count(source), *const begin = end - length;
    // The source's last rows are sorted, so this counts those that fall into the columns of s.
    const int64_t columns = std::lower_bound(begin, end, f.xsuper[s + 1]) - begin;
    // The average height of the updated columns, whose upper triangle is left out. A length of 5
    // with 2 columns gives 4; a source of width 3 then adds 3 * 2 * 4 = 24.
    const double rows = double(length) - double(columns) / 2;
    sum += double(f.columns(source).length) * double(columns) * rows;
  }
  return sum;
}

}  // namespace

template <class T, class I>
FactorizationResult factorize_changes(const FactorizationTask<T, I>& task, bool prints,
                                      Array<char>& changed, Outcome& outcome) try {
  const Supernodes<T, I>& f = task.factor;
  // Empty marks ask for everything, and pivots of another kind of factorization can't be kept.
  const bool all = changed.empty() || outcome.factorization != task.kind.factorization;
  if (all) {
    changed.assign(f.nsuper, 1);
    outcome.pivots.assign(f.nsuper, Pivots());
  }
  const double least = task.least_pivot;
  for (int64_t s = 0; s < f.nsuper; ++s) {
    // With another threshold, a supernode stands if no pivot was replaced and its smallest reaches
    // the new one. A smallest of 1e-7 survives a change to 1e-8 but not to 1e-6.
    const Pivots& pivots = outcome.pivots[s];
    const bool stands =
        least == outcome.least_pivot || (pivots.replaced == 0 && pivots.smallest >= least);
    if (!stands) changed[s] = 1;
    if (changed[s] == 0) continue;
    outcome.multiplications += multiplications_of(task, s, changed);
    // The first supernode that it changes does the same to the others.
    const int64_t width = f.columns(s).length;
    // The first row below the diagonal block names the next supernode to mark. It lies further on,
    // so one pass forward reaches all that follow. With xsuper 1, 4, 6 and row 5, the search stops
    // at the 6, and the supernode at place 1 is marked.
    if (!all && f.row_count(s) > width) {
      const I* const end = f.xsuper + f.nsuper;
      changed[std::upper_bound(f.xsuper + s, end, f.rows(s)[width]) - f.xsuper - 1] = 1;
    }
  }
  outcome.factorization = task.kind.factorization;
  outcome.least_pivot = least;

  // A copy, so that the caller's task stays free of pointers to these marks and pivots.
  FactorizationTask<T, I> changes = task;
  changes.wanted = changed.data();
  changes.outcomes = outcome.pivots.data();
  FactorizationResult result = factorize_and_report(changes, prints);
  // Cleared but not emptied, since empty marks would ask for a whole factorization next time.
  changed.assign(f.nsuper, 0);
  // The run covers the changed supernodes alone, so the totals are added up anew from the pivots
  // kept for all of them.
  result.pivots = {};
  for (const Pivots& pivots : outcome.pivots) result.pivots += pivots;
  return result;
} catch (const std::bad_alloc&) {
  return {kNoMemory, {}};
}

// Comparing bytes needs no value type, so find_changes is instantiated by index width alone, and
// factorize_changes for each value type with both widths.
#define INSTANTIATE(p, I)                                                                   \
  template Array<char> find_changes(const Layout<I>&, Pattern<I>, const char*, const char*, \
                                    int64_t, int);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)
#undef INSTANTIATE

#define INSTANTIATE(p, T)                                                                    \
  template FactorizationResult factorize_changes(const FactorizationTask<T, int32_t>&, bool, \
                                                 Array<char>&, Outcome&);                    \
  template FactorizationResult factorize_changes(const FactorizationTask<T, int64_t>&, bool, \
                                                 Array<char>&, Outcome&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
