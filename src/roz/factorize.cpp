// The numerical factorization on all threads.
#include "src/roz/factorize.hpp"

#include <atomic>
#include <optional>

#include "core/blas/openblas.hpp"
#include "core/roz/assemble.hpp"
#include "core/service/buffer.hpp"
#include "src/roz/quality.hpp"
#include "src/roz/windows.hpp"

namespace dod::roz {
namespace {

// The most that a supernode asks of a thread's work space.
struct Sizes {
  // Both start at 1, so the sizes stay positive even for a factor without supernodes.
  int64_t height = 1, width = 1;

  template <class T, class I>
  explicit Sizes(const Supernodes<T, I>& f) {
    for (int64_t s = 0; s < f.nsuper; ++s) {
      const Panel<T, I> panel = f.panel(s);
      height = std::max(height, panel.l.rows);
      width = std::max(width, panel.l.columns);
    }
  }
};

// The memory of all threads' work spaces; what one of them has doesn't depend on the others.
template <class T, class I>
class Workspaces {
 public:
  // Each buffer is one block cut into equal shares by thread number. A thread needs n + height
  // indices, since its list of places has an entry for each row of the matrix and a second list
  // follows it.
  Workspaces(int threads, int64_t n, const Sizes& sizes)
      : n_(n),
        sizes_(sizes),
        indices_(allocate<I>(threads * (n + sizes.height))),
        values_(allocate<T>(threads * value_count())),
        pivots_(allocate<int64_t>(threads * sizes.width)) {}

  // To be asked before of(), which computes addresses without a check.
  explicit operator bool() const { return indices_ && values_ && pivots_; }

  // With n = 1000 and a height of 50, thread 2 has its indices from 2100 on and the second list
  // from 3100. Its values lie in the order product, scaled, scratch.
  Workspace<T, I> of(int thread) const {
    I* const place = indices_.get() + thread * (n_ + sizes_.height);
    T* const product = values_.get() + thread * value_count();
    T* const scaled = product + sizes_.height * kUpdateColumns;
    return {place,
            place + n_,
            product,
            scaled,
            {scaled + sizes_.width * kUpdateColumns, pivots_.get() + thread * sizes_.width}};
  }

 private:
  // Must cover the three pieces that of() lays out one behind the other; if one grows there but
  // not here, threads write into each other's values.
  int64_t value_count() const {
    return (sizes_.height + sizes_.width) * kUpdateColumns + PanelScratch<T>::size(sizes_.width);
  }

  int64_t n_;
  Sizes sizes_;
  Buffer<I> indices_;
  Buffer<T> values_;
  Buffer<int64_t> pivots_;
};

// The flags are plain integers, so that a caller can provide them and read them later; while the
// team runs they are reached through this.
template <class I>
std::atomic_ref<I> flag(I* done, int64_t s) {
  return std::atomic_ref<I>(done[s]);
}

// What a thread does with one supernode, which those before `first` have changed already. Returns
// an error as factorize does.
template <class T, class I>
int64_t finish_supernode(const FactorizationTask<T, I>& task, const Supernodes<T, I>& f,
                         int64_t first, int64_t s, I* done, const Workspace<T, I>& work,
                         Pivots& pivots) {
  const Panel<T, I> panel = f.panel(s);
  // With a store the panels are not assembled here. Without entries, as in rest(), the panel
  // already holds its values and only receives updates.
  if (task.entries.ia && !task.store) {
    assemble(task.kind, f, task.entries, s, task.matrix_diagonal);
  }
  if (task.updates.nupd[s] != 0) {
    const PanelUpdater<T, I> updater(task.kind, f, s, work);
    // The sources are taken in the order of the list and not as they become ready: rounding
    // depends on the order of the sums.
    for (int64_t u = task.updates.xupd[s]; u < task.updates.xupd[s + 1]; ++u) {
      const int64_t source = task.updates.updsn[u] - 1;
      // What comes before `first` is already in the panel, and a second update would subtract it
      // twice. A source that is not eliminated has nothing to give.
      if (source < first || !task.eliminates(source)) continue;
      // Pairs with the release in factorize(), so the source's finished values are visible once
      // its flag is seen.
      spin_until([&] { return flag(done, source).load(std::memory_order_acquire) != 0; });
      updater.update(source, task.updates.updlen[u], Source<T, I>::of(f.panel(source)));
    }
  }
  // A supernode of the Schur complement ends here, with its updates but without pivots.
  if (!task.eliminates(s)) return kDone;

  const int64_t info = factor_panel(task.kind, panel, task.least_pivot, work.scratch, pivots);
  if (task.matrix_diagonal && info == 0) {
    const T* const diagonal = task.matrix_diagonal + panel.first;
    if (task.kind.factorization == Factorization::kCholesky) {
      compare_pivots(panel.l, diagonal, pivots);
    } else if (sizeof(Real<T>) == 8 && task.kind.hermitian && task.entries.ia) {
      // In single precision, singular matrices can have such pivots, too.
      count_sure_pivots(panel.l, panel.ipiv, diagonal, pivots);
    }
  }
  // A Cholesky factor has the roots of the pivots on its diagonal: 3 there is reported as 9.
  if (task.pivots) {
    const bool squares = task.kind.factorization == Factorization::kCholesky;
    for (int64_t j = 0; j < panel.l.columns; ++j) {
      const T pivot = panel.l(j, j);
      task.pivots[panel.first + j] = squares ? times(pivot, pivot) : pivot;
    }
  }
  // A positive info counts columns from 1 within the panel: with first = 40 and info = 3 the
  // result is 43. Negative errors pass unchanged.
  return info > 0 ? panel.first + info : info;
}

}  // namespace

template <class T, class I>
FactorizationResult factorize(const FactorizationTask<T, I>& task) {
  const Supernodes<T, I>& f = task.factor;
  const Workspaces<T, I> workspaces(task.threads, f.n, Sizes(f));
  const Buffer<I> own_flags = task.done ? nullptr : allocate<I>(f.nsuper);
  I* const done = task.done ? task.done : own_flags.get();
  FirstError error;
  std::optional<Windows<T, I>> windows;
  if (task.store) windows.emplace(task, error);
  if (!workspaces || !done || (windows && !*windows) || !dod_blas_provide_memory()) {
    return {kNoMemory, {}};
  }
  const int64_t begin = task.eliminated.start;
  // Supernodes that an earlier call has made count as finished from the start, or those that wait
  // for them would never go on. No thread runs yet, so plain writes do.
  for (int64_t s = begin; s < f.nsuper; ++s) done[s] = task.wants(s) ? 0 : 1;

  Pivots all;
  int32_t adding = 0;

  run_team(task.threads, [&](Member me) {
    const Workspace<T, I> work = workspaces.of(me.index);
    Pivots own;
    const auto finish = [&](const Supernodes<T, I>& inside, int64_t first, Range run) {
      int64_t work_done = 0;
      for (int64_t s = run.start; s < run.end(); ++s) {
        if (!task.wants(s)) continue;
        if (error.get() == kDone) {
          Pivots pivots;
          error.set(finish_supernode(task, inside, first, s, done, work, pivots));
          if (task.outcomes) task.outcomes[s] = pivots;
          own += pivots;
          work_done += task.work_of(s);
        }
        // Also after an error, so that nobody waits for ever.
        if (error.get() != kDone || task.eliminates(s)) {
          // A supernode of the Schur complement keeps its 0 unless there was an error.
          flag(done, s).store(1, std::memory_order_release);
        }
      }
      // All threads count together, and would wait for each other after every supernode.
      if (!task.progress || error.get() != kDone) return;
      task.progress->advance(work_done);
      // Only the first member reports. A stop is set like another error, so the others skip their
      // remaining work but still raise their flags.
      if (me.index == 0 && !task.progress->report()) error.set(kStopped);
    };
    if (windows) {
      windows->run(me, begin, work, finish);
    } else {
      // Threads fetch the next part when they are ready for it. Parts are clipped to what begins
      // with the first eliminated supernode, so one that lies wholly before it leaves nothing to
      // do.
      for (int64_t i; (i = me.next_part()) < task.schedule.count;) {
        finish(f, begin, common(task.schedule[i], {begin, f.nsuper - begin}));
      }
    }
    // Each thread has summed its own pivots and adds them once, so the lock is hardly contended.
    const LockGuard guard(adding);
    all += own;
  });
  return {error.get(), all};
}

#define INSTANTIATE(p, T)                                                            \
  template FactorizationResult factorize(const FactorizationTask<T, int32_t>& task); \
  template FactorizationResult factorize(const FactorizationTask<T, int64_t>& task);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
