// The numerical factorization on all threads. Each supernode is finished by one of them: it fetches
// what earlier supernodes change in it, in an order of their own, so that the factor has the same
// bits whatever their number.
#pragma once

#include "core/roz/panel_factor.hpp"
#include "src/roz/errors.hpp"
#include "src/roz/panel_store.hpp"
#include "src/roz/progress.hpp"

namespace dod::roz {

template <class T, class I>
struct FactorizationTask {
  Kind kind;
  Supernodes<T, I> factor;
  Updates<I> updates;
  Entries<T, I> entries;
  Schedule<I> schedule;
  int threads;
  // Has the factor's values, which are not in memory then. Null: they are.
  const PanelStore* store = nullptr;
  Real<T> least_pivot = 0;  // smaller pivots are replaced by it, but for Cholesky

  // The supernodes that are eliminated. Those behind them receive what they change, and are left as
  // a Schur complement.
  Range eliminated{0, 0};
  // Of all these, only those with a 1 here are to be made; the others are as an earlier call has
  // left them. Null for all.
  const char* wanted = nullptr;

  Progress* progress = nullptr;  // null: nobody hears of it
  // What became of each supernode's pivots; null for nothing.
  Pivots* outcomes = nullptr;
  // What is wanted of the diagonals of the matrix and of the factor; null for nothing.
  T *matrix_diagonal = nullptr, *pivots = nullptr;
  // A word for each supernode, which becomes 1 when it is finished; null: the call has its own.
  I* done = nullptr;

  bool wants(int64_t s) const { return !wanted || wanted[s] == 1; }
  bool eliminates(int64_t s) const { return s >= eliminated.start && s < eliminated.end(); }
  // How a supernode counts for the progress.
  int64_t work_of(int64_t s) const {
    return wants(s) ? factor.columns(s).length * factor.row_count(s) : 0;
  }

  Range schur() const { return {eliminated.end(), factor.nsuper - eliminated.end()}; }
  // The elimination of that, when this task has run.
  FactorizationTask rest() const {
    FactorizationTask rest = *this;
    rest.eliminated = schur();
    rest.entries.ia = nullptr;
    rest.progress = nullptr;
    return rest;
  }
};

struct FactorizationResult {
  // 0 or another of errors.hpp; the column, from 1 in the factor's order, that spoils a Cholesky
  // factorization; or -1 for another failure.
  int64_t error = kDone;
  Pivots pivots;
};

// Compiled in factorize.cpp for every element and integer type.
template <class T, class I>
FactorizationResult factorize(const FactorizationTask<T, I>& task);

// The same, and reports the progress. `total` is the work that stands for 100 %, or 0 for the
// task's own.
template <class T, class I>
FactorizationResult factorize_and_report(FactorizationTask<T, I> task, bool prints,
                                         int64_t total = 0) {
  if (total == 0) {
    for (int64_t s = 0; s < task.factor.nsuper; ++s) total += task.work_of(s);
  }
  Progress progress(total, prints, "Zazive: factorization phase");
  task.progress = &progress;
  FactorizationResult result = factorize(task);
  if (!progress.finish(result.error == kDone)) result.error = kStopped;
  return result;
}

// Calls work(factor, supernodes) for some supernodes, as many at a time as are in memory. Returns
// an error if memory is short or the file can't be read.
template <class T, class I, class Work>
int64_t with_panels(const FactorizationTask<T, I>& task, Range some, const Work& work) {
  if (!task.store) {
    work(task.factor, some);
    return kDone;
  }
  const StoredFactor<T, I> stored(task.factor, *task.store);
  PanelMemory given;
  const int64_t bytes = stored.bytes_for(some, PanelPart::kAll, given.bytes());
  given.keep(bytes);
  const Buffer<char> memory = allocate<char>(bytes);
  if (!memory) return kNoMemory;
  for (int64_t s = some.start; s < some.end();) {
    const Range run = stored.run_from(s, some.end(), PanelPart::kAll, bytes);
    if (!stored.read(run, PanelPart::kAll, memory.get())) return kNotStored;
    work(stored.in(memory.get(), run, PanelPart::kAll), run);
    s = run.end();
  }
  return kDone;
}

}  // namespace dod::roz
