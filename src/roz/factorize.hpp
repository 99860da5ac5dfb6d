// The numerical factorization on all threads. Each supernode is finished by one of them: it fetches
// what earlier supernodes change in it, in an order of their own, so that the factor has the same
// bits whatever their number.
#pragma once

#include "core/roz/panel_factor.hpp"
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
  // The supernode with which a Schur complement begins, or -1. It only receives what the earlier
  // ones change; a second call with `trailing` set factorizes what the first one left there.
  int64_t schur = -1;
  bool trailing = false;

  bool prints_progress = false;
  int64_t total = 0;  // what stands for 100 %: rows times columns of all panels, in blocks; 0: that
  Progress* progress = nullptr;  // that of a larger whole; null: the call reports its own

  // The supernodes to factorize have a 1 here; the others are as an earlier call has left them.
  // Null for all.
  const char* wanted = nullptr;
  // What became of each one's pivots; null for nothing.
  Pivots* outcomes = nullptr;

  // What is wanted of the diagonals of the matrix and of the factor; null for nothing.
  T *matrix_diagonal = nullptr, *pivots = nullptr;
  // A word for each supernode, which becomes 1 when it is finished; null: the call has its own.
  I* done = nullptr;

  bool wants(int64_t s) const { return !wanted || wanted[s] == 1; }
  // Whether this call factorizes it, or only brings it up to date.
  bool factors(int64_t s) const { return schur < 0 || s < schur || trailing; }
  // Whether this call lets an earlier supernode change one.
  bool changes(int64_t source, int64_t s) const {
    return schur < 0 || s < schur || (source >= schur) == trailing;
  }
};

struct FactorizationResult {
  // 0; the column, from 1 in the factor's order, that spoils a Cholesky factorization; -1 for
  // another failure; -2 when memory is short; -11 when the file could not be read or written; -13
  // when the progress callback asked to stop.
  int64_t error = 0;
  Pivots pivots;
};

// Compiled in factorize.cpp for every element and integer type.
template <class T, class I>
FactorizationResult factorize(const FactorizationTask<T, I>& task);

// Calls work(factor, supernodes) for some supernodes, as many at a time as are in memory. Returns
// 0, -2 or -11.
template <class T, class I, class Work>
int64_t with_panels(const FactorizationTask<T, I>& task, Range some, const Work& work) {
  if (!task.store) {
    work(task.factor, some);
    return 0;
  }
  const StoredFactor<T, I> stored(task.factor, *task.store);
  PanelMemory given;
  const int64_t bytes = stored.bytes_for(some, PanelPart::kAll, given.bytes());
  given.keep(bytes);
  const Buffer<char> memory = allocate<char>(bytes);
  if (!memory) return -2;
  for (int64_t s = some.start; s < some.end();) {
    const Range run = stored.run_from(s, some.end(), PanelPart::kAll, bytes);
    if (!stored.read(run, PanelPart::kAll, memory.get())) return -11;
    work(stored.in(memory.get(), run, PanelPart::kAll), run);
    s = run.end();
  }
  return 0;
}

}  // namespace dod::roz
