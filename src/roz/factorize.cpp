// The numerical factorization on all threads.
#include "src/roz/factorize.hpp"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <optional>

#include "core/blas/openblas.hpp"
#include "core/roz/assemble.hpp"
#include "core/service/buffer.hpp"
#include "src/roz/panel_update.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// The first error of a team; later ones leave it as it is.
class FirstError {
 public:
  void set(int64_t error) {
    int64_t none = 0;
    if (error != 0) error_.compare_exchange_strong(none, error);
  }
  int64_t get() const { return error_.load(std::memory_order_relaxed); }

 private:
  std::atomic<int64_t> error_{0};
};

// Tells the progress callback how far all threads have come and, if asked, the user.
class Progress {
 public:
  Progress(int64_t total, bool prints, const char* stage)
      : total_(std::max<int64_t>(total, 1)), prints_(prints), stage_(stage) {
    if (prints_) print();
  }

  void advance(int64_t work) { done_.fetch_add(work, std::memory_order_relaxed); }

  // False when the callback asks to stop. For one thread only.
  bool report() {
    const int64_t thread = 0, percent = done_.load(std::memory_order_relaxed) * 100 / total_;
    const bool goes_on =
        dod_serv_progress(&thread, &percent, stage_, int32_t(std::strlen(stage_) + 1)) == 0;
    if (percent > percent_) {
      percent_ = percent;
      if (prints_) print();
    }
    return goes_on;
  }

  void finish(bool complete) {
    if (!prints_) return;
    if (complete && percent_ < 100) {
      percent_ = 100;
      print();
    }
    std::puts("");
  }

 private:
  void print() const {
    std::printf("\rFactorized: %3d %%", int(percent_));
    std::fflush(stdout);
  }

  const int64_t total_;
  const bool prints_;
  const char* const stage_;
  int64_t percent_ = 0;
  std::atomic<int64_t> done_{0};
};

// The most that a supernode asks of a thread's work space.
struct Sizes {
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
  Workspaces(int threads, int64_t n, const Sizes& sizes)
      : n_(n),
        sizes_(sizes),
        indices_(allocate<I>(threads * (n + sizes.height))),
        values_(allocate<T>(threads * value_count())),
        pivots_(allocate<int64_t>(threads * sizes.width)) {}

  explicit operator bool() const { return indices_ && values_ && pivots_; }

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
  int64_t value_count() const {
    return (sizes_.height + sizes_.width) * kUpdateColumns + PanelScratch<T>::size(sizes_.width);
  }

  int64_t n_;
  Sizes sizes_;
  Buffer<I> indices_;
  Buffer<T> values_;
  Buffer<int64_t> pivots_;
};

template <class I>
std::atomic_ref<I> flag(I* done, int64_t s) {
  return std::atomic_ref<I>(done[s]);
}

// The factorization of a factor in a file. Its supernodes come into memory in windows: runs of
// them, each of which first takes what all earlier ones change in it, batch by batch.
template <class T, class I>
class Windows {
 public:
  // With none of this for a factor in memory.
  explicit Windows(const FactorizationTask<T, I>& task) : task_(task), f_(task.factor) {
    if (!task.store) return;
    stored_.emplace(f_, *task.store);
    const Range all{0, f_.nsuper};
    const int64_t bytes = panel_memory();
    // Larger windows let the others be read less often.
    window_bytes_ = stored_->bytes_for(all, PanelPart::kAll, bytes / 5 * 4);
    batch_bytes_ = stored_->bytes_for(all, PanelPart::kAll, bytes / 5) + 2 * kAligned;
    if (window_bytes_ >= stored_->room(all, PanelPart::kAll)) batch_bytes_ = 0;
    copy_size_ = stored_->largest_copy();
    window_ = allocate<char>(window_bytes_);
    batch_ = allocate<char>(batch_bytes_);
    copies_ = allocate<T>(task.threads * copy_size_);
    rows_ = allocate<int64_t>(f_.nsuper);
    places_ = allocate<int64_t>(f_.nsuper);
    sources_ = allocate<int64_t>(f_.nsuper);
    ends_ = allocate<int64_t>(f_.nsuper);
  }
  explicit operator bool() const {
    return !stored_ || (window_ && batch_ && copies_ && rows_ && places_ && sources_ && ends_);
  }

  // Calls run(factor, supernodes) in every thread, for a factor in memory with all supernodes. In a
  // window, earlier ones have changed what they change. All threads go the whole way, also after an
  // error.
  template <class Run>
  void run(Member me, int64_t begin, const Workspace<T, I>& work, FirstError& error,
           const Run& run) {
    if (!stored_) return run(f_, Range{begin, f_.nsuper - begin});
    for (int64_t s = begin; s < f_.nsuper;) {
      const Range window = stored_->run_from(s, f_.nsuper, PanelPart::kAll, window_bytes_);
      s = window.end();
      if (!wants_any(window)) continue;
      const Supernodes<T, I> f = stored_->in(window_.get(), window, PanelPart::kAll);
      const auto share = [&](Range some, const auto& item) {
        for (int64_t i; (i = me.next_part()) < some.length;) {
          if (error.get() == 0) item(some.start + i);
        }
        me.meet();
      };
      if (me.index == 0) plan(window);
      share(window, [&](int64_t i) {
        if (!begin_panel(f, i)) error.set(-11);
      });
      for (int64_t b = 0, start = 0; b < batches_; start = ends_[b++]) {
        const Range batch{start, ends_[b] - start};
        share(batch, [&](int64_t i) {
          if (!read_source(sources_[i])) error.set(-11);
        });
        if (b + 1 < batches_) announce(me, {batch.end(), ends_[b + 1] - batch.end()});
        share(window, [&](int64_t i) { update(f, i, batch, work); });
      }
      run(f, window);
      me.meet();
    }
  }

  // Stores a supernode that is finished.
  bool write(const Supernodes<T, I>& f, int64_t s, bool factored, int thread) const {
    if (!stored_) return true;
    const Panel<T, I> panel = f.panel(s);
    if (factored && task_.kind.has_d()) stored_->keep_pivots(s, panel);
    return stored_->write(s, panel, copies_.get() + thread * copy_size_);
  }

 private:
  bool wants_any(Range some) const {
    for (int64_t s = some.start; s < some.end(); ++s) {
      if (task_.wants(s)) return true;
    }
    return false;
  }

  // Finds how many rows of each earlier supernode a window needs, and how they come into memory.
  void plan(Range window) {
    std::fill_n(rows_.get(), window.start, 0);
    for (int64_t s = window.start; s < window.end(); ++s) {
      if (!task_.wants(s)) continue;
      for (int64_t u = task_.updates.xupd[s]; u < task_.updates.xupd[s + 1]; ++u) {
        const int64_t source = task_.updates.updsn[u] - 1;
        if (source >= window.start || !task_.changes(source, s)) continue;
        rows_[source] = std::max<int64_t>(rows_[source], task_.updates.updlen[u]);
      }
    }
    int64_t used = 0, count = 0;
    batches_ = 0;
    for (int64_t s = 0; s < window.start; ++s) {
      if (rows_[s] == 0) continue;
      const int64_t room = l_of(s).room() + u_of(s).room();
      if (used + room > batch_bytes_) {
        ends_[batches_++] = count;
        used = 0;
      }
      sources_[count++] = s;
      places_[s] = used;
      used += room;
    }
    if (count > 0) ends_[batches_++] = count;
  }

  // Fills a panel with the matrix's values, or with what an earlier call has left.
  bool begin_panel(const Supernodes<T, I>& f, int64_t s) const {
    if (task_.trailing || !task_.wants(s)) return stored_->read(s, f.panel(s));
    assemble(task_.kind, f, task_.entries, s, task_.matrix_diagonal);
    return true;
  }

  Strip<T> l_of(int64_t source) const { return stored_->last_of_l(source, rows_[source]); }
  Strip<T> u_of(int64_t source) const { return stored_->last_of_u(source, rows_[source]); }
  char* memory_of_l(int64_t source) const { return batch_.get() + places_[source]; }
  char* memory_of_u(int64_t source) const { return memory_of_l(source) + l_of(source).room(); }

  bool read_source(int64_t s) const {
    const TemporaryFile& file = task_.store->file();
    return l_of(s).read(file, memory_of_l(s)) && u_of(s).read(file, memory_of_u(s));
  }
  void announce(Member me, Range batch) const {
    const Range share = me.share(batch.length);
    for (int64_t i = share.start; i < share.end(); ++i) {
      const int64_t source = sources_[batch.start + i];
      l_of(source).announce(task_.store->file());
      u_of(source).announce(task_.store->file());
    }
  }

  // Lets a batch change a supernode.
  void update(const Supernodes<T, I>& f, int64_t s, Range batch,
              const Workspace<T, I>& work) const {
    const Updates<I>& all = task_.updates;
    const int64_t first = sources_[batch.start] + 1, last = sources_[batch.end() - 1] + 1;
    const I* const end = all.updsn + all.xupd[s + 1];
    const I* next = std::lower_bound(all.updsn + all.xupd[s], end, first);
    if (!task_.wants(s) || next == end || *next > last) return;
    const PanelUpdater<T, I> updater(task_.kind, f, s, work);
    for (; next < end && *next <= last; ++next) {
      const int64_t source = *next - 1;
      if (!task_.changes(source, s)) continue;
      updater.update(source, all.updlen[next - all.updsn],
                     {l_of(source).in(memory_of_l(source)), u_of(source).in(memory_of_u(source)),
                      stored_->pivots(source), f.panel(source).ipiv});
    }
  }

  const FactorizationTask<T, I>& task_;
  const Supernodes<T, I>& f_;
  std::optional<StoredFactor<T, I>> stored_;
  int64_t window_bytes_ = 0, batch_bytes_ = 0, copy_size_ = 0;
  Buffer<char> window_, batch_;
  Buffer<T> copies_;  // of diagonal blocks, one for each thread
  // Of each supernode before a window: how many of its last rows that needs, and where they are in
  // their batch.
  Buffer<int64_t> rows_, places_;
  Buffer<int64_t> sources_, ends_;  // those that it needs, and where each batch of them ends
  int64_t batches_ = 0;
};

// What a thread does with one supernode, which those before `first` have changed already. Returns
// an error as factorize does.
template <class T, class I>
int64_t finish_supernode(const FactorizationTask<T, I>& task, const Supernodes<T, I>& f,
                         int64_t first, int64_t s, I* done, const Workspace<T, I>& work,
                         Pivots& pivots) {
  const Panel<T, I> panel = f.panel(s);
  if (task.entries.ia && !task.trailing && !task.store) {
    assemble(task.kind, f, task.entries, s, task.matrix_diagonal);
  }
  if (task.updates.nupd[s] != 0) {
    const PanelUpdater<T, I> updater(task.kind, f, s, work);
    for (int64_t u = task.updates.xupd[s]; u < task.updates.xupd[s + 1]; ++u) {
      const int64_t source = task.updates.updsn[u] - 1;
      if (source < first || !task.changes(source, s)) continue;
      spin_until([&] { return flag(done, source).load(std::memory_order_acquire) != 0; });
      updater.update(source, task.updates.updlen[u], Source<T, I>::of(f.panel(source)));
    }
  }
  if (!task.factors(s)) return 0;

  const int64_t info = factor_panel(task.kind, panel, task.least_pivot, work.scratch, pivots);
  if (task.pivots) {
    const bool squares = task.kind.factorization == Factorization::kCholesky;
    for (int64_t j = 0; j < panel.l.columns; ++j) {
      const T pivot = panel.l(j, j);
      task.pivots[panel.first + j] = squares ? times(pivot, pivot) : pivot;
    }
  }
  return info > 0 ? panel.first + info : info;
}

}  // namespace

template <class T, class I>
FactorizationResult factorize(const FactorizationTask<T, I>& task) {
  const Supernodes<T, I>& f = task.factor;
  const Workspaces<T, I> workspaces(task.threads, f.n, Sizes(f));
  const Buffer<I> own_flags = task.done ? nullptr : allocate<I>(f.nsuper);
  I* const done = task.done ? task.done : own_flags.get();
  Windows<T, I> windows(task);
  if (!workspaces || !done || !windows || !dod_blas_provide_memory()) return {-2, {}};
  const int64_t begin = task.trailing ? task.schur : 0;
  for (int64_t s = begin; s < f.nsuper; ++s) done[s] = task.wants(s) ? 0 : 1;

  const auto work_of = [&](int64_t s) {
    return task.wants(s) ? f.columns(s).length * f.row_count(s) : 0;
  };
  int64_t total = task.total;
  for (int64_t s = 0; s < f.nsuper && task.total == 0; ++s) total += work_of(s);
  Progress progress(total, task.prints_progress && !task.trailing, task.stage);
  FirstError error;
  Pivots all;
  int32_t adding = 0;

  run_team(task.threads, [&](Member me) {
    const Workspace<T, I> work = workspaces.of(me.index);
    Pivots own;
    windows.run(me, begin, work, error, [&](const Supernodes<T, I>& inside, Range window) {
      for (int64_t i; (i = me.next_part()) < task.schedule.count;) {
        const Range run = common(task.schedule[i], window);
        for (int64_t s = run.start; s < run.end(); ++s) {
          if (!task.wants(s)) continue;
          if (error.get() == 0) {
            Pivots pivots;
            error.set(finish_supernode(task, inside, window.start, s, done, work, pivots));
            if (!windows.write(inside, s, task.factors(s), me.index)) error.set(-11);
            if (task.outcomes) task.outcomes[s] = pivots;
            own += pivots;
            progress.advance(work_of(s));
            if (me.index == 0 && !task.trailing && !progress.report()) error.set(-13);
          }
          // Also after an error, so that nobody waits for ever.
          if (error.get() != 0 || task.factors(s)) {
            flag(done, s).store(1, std::memory_order_release);
          }
        }
      }
    });
    const LockGuard guard(adding);
    all += own;
  });
  progress.finish(error.get() == 0);
  return {error.get(), all};
}

#define INSTANTIATE(p, T)                                                            \
  template FactorizationResult factorize(const FactorizationTask<T, int32_t>& task); \
  template FactorizationResult factorize(const FactorizationTask<T, int64_t>& task);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
