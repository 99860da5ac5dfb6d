// The factorization of a factor in a file.
//
// Supernodes come into memory in windows: as many at a time as fit. What earlier ones change in a
// window comes from the file in batches. Threads take the window's runs through one batch after the
// other, and finish them with the last. There is room for two batches, so that nobody waits for the
// slowest thread after each of them.
#pragma once

#include <atomic>
#include <optional>
#include <utility>

#include "core/roz/assemble.hpp"
#include "core/service/buffer.hpp"
#include "src/roz/errors.hpp"
#include "src/roz/factorize.hpp"
#include "src/roz/panel_update.hpp"
#include "src/service/team.hpp"

namespace dod::roz {

template <class T, class I>
class Windows {
 public:
  Windows(const FactorizationTask<T, I>& task, FirstError& error)
      : task_(task), f_(task.factor), stored_(f_, *task.store), error_(error) {
    const Range all{0, f_.nsuper};
    const int64_t bytes = memory_.bytes();
    // Small batches suffice. Larger windows let the others be read less often.
    if (bytes < stored_.room(all, PanelPart::kAll)) {
      batch_bytes_ =
          round_to_aligned(stored_.bytes_for(all, PanelPart::kAll, bytes / 10)) + 2 * kAligned;
    }
    window_bytes_ = stored_.bytes_for(all, PanelPart::kAll, bytes - 2 * batch_bytes_);
    memory_.keep(window_bytes_ + 2 * batch_bytes_);
    window_ = allocate<char>(window_bytes_);
    batch_memory_ = allocate<char>(2 * batch_bytes_);
    copy_ = allocate<T>(stored_.largest_copy());
    needs_ = allocate<Need>(f_.nsuper);
    sources_ = allocate<int64_t>(f_.nsuper);
    batches_ = allocate<Batch>(f_.nsuper + 1);
    runs_ = allocate<Run>(f_.nsuper);
    finished_ = allocate<Range>(f_.nsuper);
  }
  explicit operator bool() const {
    return window_ && batch_memory_ && copy_ && needs_ && sources_ && batches_ && runs_ &&
           finished_;
  }

  // Calls finish(factor, first, run) for each run of supernodes from `begin` on, when those before
  // `first` have changed it. All threads go the whole way, also after an error.
  template <class Finish>
  void run(Member me, int64_t begin, const Workspace<T, I>& work, const Finish& finish) {
    for (int64_t s = begin; s < f_.nsuper;) {
      const Range window = stored_.run_from(s, f_.nsuper, PanelPart::kAll, window_bytes_);
      s = window.end();
      if (!wants_any(window)) continue;
      if (me.index == 0) plan(window);
      me.meet();
      const Supernodes<T, I> f = stored_.in(window_.get(), window, PanelPart::kAll);
      const int64_t first = batches_[0].sources.length;
      for (int64_t i; (i = me.next_part()) < first + window.length;) {
        if (i < first) {
          read_ahead(0, {int(i), int(first)});
        } else {
          attempt([&] { return begin_panel(f, window.start + i - first); });
        }
      }
      me.meet();

      int64_t i = me.next_part(), start = 0;
      for (int64_t b = 0; b < batch_count_; ++b) {
        for (; i - start < run_count_; i = me.next_part()) {
          Run& run = runs_[i - start];
          use_batch(f, run, b, work);
          if (b + 1 < batch_count_) continue;
          finish(f, window.start, run.supernodes);
          // After an error some may have no pivots.
          if (error_.get() == kDone) write(f, run.supernodes);
        }
        start += run_count_;
        // By now all threads have left the last batch, so that there is room for the next one.
        const int64_t reads = b + 1 < batch_count_ ? batches_[b + 1].sources.length : 0;
        for (; i - start < reads; i = me.next_part()) {
          read_ahead(b + 1, {int(i - start), int(reads)});
        }
        start += reads;
      }
      me.meet();
    }
  }

 private:
  // What a window needs of an earlier supernode: its last rows, and where they are in memory.
  struct Need {
    int64_t rows, place;
  };
  // Earlier supernodes that are in memory together, how many of them have yet to be read, and how
  // many runs have yet to use them.
  struct Batch {
    Range sources;
    int64_t unread, users;
  };
  // Supernodes that a thread takes together, and how many batches have changed them.
  struct Run {
    Range supernodes;
    int64_t batches;
  };

  static void await(int64_t& word, int64_t value) {
    const std::atomic_ref<int64_t> now(word);
    spin_until([&] { return now.load(std::memory_order_acquire) == value; });
  }
  static void add(int64_t& word, int64_t value) {
    std::atomic_ref<int64_t>(word).fetch_add(value, std::memory_order_acq_rel);
  }
  template <class Access>
  void attempt(const Access& access) {
    if (error_.get() == kDone && !access()) error_.set(kNotStored);
  }

  bool wants_any(Range some) const {
    for (int64_t s = some.start; s < some.end(); ++s) {
      if (task_.wants(s)) return true;
    }
    return false;
  }

  // ---- The plan of a window

  void plan(Range window) {
    run_count_ = finished_count_ = written_ = 0;
    for (int64_t i = 0; i < task_.schedule.count; ++i) {
      const Range run = common(task_.schedule[i], window);
      if (wants_any(run)) runs_[run_count_++] = {run, 0};
    }
    std::fill_n(needs_.get(), window.start, Need{});
    for (int64_t s = window.start; s < window.end(); ++s) {
      if (!task_.wants(s)) continue;
      for (int64_t u = task_.updates.xupd[s]; u < task_.updates.xupd[s + 1]; ++u) {
        const int64_t source = task_.updates.updsn[u] - 1;
        if (source >= window.start || !task_.eliminates(source)) continue;
        needs_[source].rows = std::max<int64_t>(needs_[source].rows, task_.updates.updlen[u]);
      }
    }
    // There is one batch at least, be it empty.
    int64_t used = 0, count = 0;
    batches_[0] = {{0, 0}, 0, run_count_};
    batch_count_ = 1;
    for (int64_t s = 0; s < window.start; ++s) {
      if (needs_[s].rows == 0) continue;
      const int64_t room = l_of(s).room() + u_of(s).room();
      if (used + room > batch_bytes_) {
        batches_[batch_count_++] = {{count, 0}, 0, run_count_};
        used = 0;
      }
      Batch& batch = batches_[batch_count_ - 1];
      ++batch.sources.length;
      ++batch.unread;
      sources_[count++] = s;
      needs_[s].place = (batch_count_ - 1) % 2 * batch_bytes_ + used;
      used += room;
    }
  }

  // ---- What earlier supernodes change

  Strip<T> l_of(int64_t source) const { return stored_.last_of_l(source, needs_[source].rows); }
  Strip<T> u_of(int64_t source) const { return stored_.last_of_u(source, needs_[source].rows); }
  char* memory_of_l(int64_t source) const { return batch_memory_.get() + needs_[source].place; }
  char* memory_of_u(int64_t source) const { return memory_of_l(source) + l_of(source).room(); }

  bool read_source(int64_t i) const {
    const TemporaryFile& file = task_.store->file();
    const int64_t s = sources_[i];
    return l_of(s).read(file, memory_of_l(s)) && u_of(s).read(file, memory_of_u(s));
  }

  // Reads one of a batch's sources, as soon as there is room, and lets the system prepare some of
  // the batch behind it.
  void read_ahead(int64_t b, Worker reader) {
    Batch& batch = batches_[b];
    if (b > 1) await(batches_[b - 2].users, 0);
    attempt([&] { return read_source(batch.sources.start + reader.index); });
    add(batch.unread, -1);
    if (b + 1 == batch_count_) return;
    const Range later = batches_[b + 1].sources, share = reader.share(later.length);
    for (int64_t i = share.start; i < share.end(); ++i) {
      const int64_t s = sources_[later.start + i];
      l_of(s).announce(task_.store->file());
      u_of(s).announce(task_.store->file());
    }
  }

  // Lets a batch change a run, when all earlier ones have.
  void use_batch(const Supernodes<T, I>& f, Run& run, int64_t b, const Workspace<T, I>& work) {
    await(batches_[b].unread, 0);
    await(run.batches, b);
    for (int64_t s = run.supernodes.start; s < run.supernodes.end(); ++s) {
      if (error_.get() == kDone) update(f, s, b, work);
    }
    add(run.batches, 1);
    add(batches_[b].users, -1);
  }

  // Lets a batch change a supernode.
  void update(const Supernodes<T, I>& f, int64_t s, int64_t b, const Workspace<T, I>& work) const {
    const Range batch = batches_[b].sources;
    if (batch.length == 0 || !task_.wants(s)) return;
    const Updates<I>& all = task_.updates;
    const int64_t first = sources_[batch.start] + 1, last = sources_[batch.end() - 1] + 1;
    const I* const end = all.updsn + all.xupd[s + 1];
    const I* next = std::lower_bound(all.updsn + all.xupd[s], end, first);
    if (next == end || *next > last) return;
    const PanelUpdater<T, I> updater(task_.kind, f, s, work);
    for (; next < end && *next <= last; ++next) {
      const int64_t source = *next - 1;
      if (!task_.eliminates(source)) continue;
      updater.update(source, all.updlen[next - all.updsn],
                     {l_of(source).in(memory_of_l(source)), u_of(source).in(memory_of_u(source)),
                      stored_.pivots(source), f.panel(source).ipiv});
    }
  }

  // ---- A window's own supernodes

  // Fills a panel with the matrix's values, or with what an earlier call has left.
  bool begin_panel(const Supernodes<T, I>& f, int64_t s) const {
    if (!task_.entries.ia || !task_.wants(s)) return stored_.read(s, f.panel(s));
    assemble(task_.kind, f, task_.entries, s, task_.matrix_diagonal);
    return true;
  }

  // Stores a run that is finished. The system lets only one thread at a time write into a file, so
  // that the one that does writes what the others finish meanwhile.
  void write(const Supernodes<T, I>& f, Range run) {
    {
      const LockGuard guard(lock_);
      finished_[finished_count_++] = run;
      if (std::exchange(is_writing_, true)) return;
    }
    while (const std::optional<Range> next = next_to_write()) {
      for (int64_t s = next->start; s < next->end(); ++s) {
        if (task_.kind.has_d() && task_.eliminates(s)) stored_.keep_pivots(s, f.panel(s));
      }
      attempt([&] { return stored_.write(f, *next, copy_.get()); });
    }
  }
  std::optional<Range> next_to_write() {
    const LockGuard guard(lock_);
    is_writing_ = written_ < finished_count_;
    return is_writing_ ? std::optional(finished_[written_++]) : std::nullopt;
  }

  const FactorizationTask<T, I>& task_;
  const Supernodes<T, I>& f_;
  const StoredFactor<T, I> stored_;
  FirstError& error_;

  PanelMemory memory_;
  int64_t window_bytes_ = 0, batch_bytes_ = 0;
  Buffer<char> window_, batch_memory_;
  Buffer<T> copy_;  // of a diagonal block

  Buffer<Need> needs_;       // of each earlier supernode
  Buffer<int64_t> sources_;  // those that are needed at all
  Buffer<Batch> batches_;
  Buffer<Run> runs_;
  int64_t batch_count_ = 0, run_count_ = 0;

  Buffer<Range> finished_;  // runs as they are written
  int64_t finished_count_ = 0, written_ = 0;
  bool is_writing_ = false;
  int32_t lock_ = 0;
};

}  // namespace dod::roz
