// A matrix of which every process has some rows, put together on process 0.
#pragma once

#include <limits>
#include <numeric>

#include "src/cpds/pieces.hpp"
#include "src/service/team.hpp"

namespace dod::cpds {

// The arrays of a matrix by rows. An entry has `width` numbers.
template <class R, class I>
struct Assembled {
  Buffer<I> ia, ja;
  Buffer<R> a;
};

// Entries that several processes have are added, if each row's columns ascend.
template <class R, class I>
class Assembler {
 public:
  Assembler(Pieces& pieces, int64_t width) : pieces_(pieces), width_(width) {}

  // Takes this process's rows. Process 0 gets the matrix of n rows, whose numbers count from base
  // as those of its parts do, and its values if everybody has them. All return the worst error.
  int32_t run(int64_t n, int64_t base, const I* ia, const I* ja, const R* a,
              Assembled<R, I>& whole) {
    const Communicator& all = pieces_.everybody();
    const Piece& own = pieces_.own();
    const bool valued = all.least(int32_t(a || own.entries == 0)) != 0;
    const int32_t error = together(all, [&] {
      if (all.first()) make_room(valued);
      return roz::kDone;
    });
    if (error != roz::kDone) return error;
    const I none = 0;
    pieces_.collect(own.rows > 0 ? ia : &none, own.rows + 1, [&](int p) {
      return std::span(&starts_[parts_[p].start], parts_[p].rows + 1);
    });
    pieces_.collect(ja, own.entries, [&](int p) {
      return std::span(ja_.get() + parts_[p].entry, parts_[p].entries);
    });
    if (valued) {
      pieces_.collect(a, own.entries * width_, [&](int p) {
        return std::span(a_.get() + parts_[p].entry * width_, parts_[p].entries * width_);
      });
    }
    return together(all, [&] { return all.first() ? merge(n, base, whole) : roz::kDone; });
  }

 private:
  // What one process has sent, and where that begins.
  struct Part : Piece {
    int64_t start, entry;
  };
  // Its entries in a row.
  struct Run {
    const Part* part;
    int64_t next, end;
  };

  // If no two processes have the same row, what they send lies as it does in the whole matrix.
  void make_room(bool valued) {
    const int64_t count = int64_t(pieces_.all().size());
    parts_.resize(count);
    Array<int64_t> order(count);
    std::iota(order.begin(), order.end(), 0);
    const auto first = [&](int64_t p) { return pieces_.all()[p].first; };
    std::stable_sort(order.begin(), order.end(),
                     [&](int64_t p, int64_t q) { return first(p) < first(q); });
    int64_t start = 0, entry = 0, end = 0;
    for (const int64_t p : order) {
      const Piece& piece = pieces_.all()[p];
      parts_[p] = {piece, start, entry};
      start += piece.rows + 1;
      entry += piece.entries;
      if (piece.rows == 0) continue;
      overlap_ |= piece.first < end;
      end = std::max(end, piece.end());
    }
    starts_.resize(start);
    get(ja_, entry);
    if (valued) get(a_, entry * width_);
  }
  template <class T>
  static void get(Buffer<T>& buffer, int64_t count) {
    buffer = allocate<T>(count);
    if (!buffer) throw std::bad_alloc();
  }

  int32_t merge(int64_t n, int64_t base, Assembled<R, I>& whole) {
    const int threads = thread_count();
    runs_.resize(threads * parts_.size());
    get(whole.ia, n + 1);
    I* const ia = whole.ia.get();
    each_row(n, threads, [&](int64_t row, std::span<Run> runs) {
      int64_t count = 0;
      if (runs.size() == 1) {
        count = runs[0].end - runs[0].next;
      } else {
        each_entry(runs, [&](int64_t, bool fresh) { count += fresh; });
      }
      ia[row] = I(count);
    });
    int64_t entries = 0;
    for (int64_t row = 0; row < n; ++row) entries += std::exchange(ia[row], I(entries + base));
    if (entries + base > std::numeric_limits<I>::max()) return roz::kNotOrdered;
    ia[n] = I(entries + base);
    if (!overlap_) {
      whole.ja = std::move(ja_);
      whole.a = std::move(a_);
      return roz::kDone;
    }
    get(whole.ja, entries);
    if (a_) get(whole.a, entries * width_);
    each_row(n, threads, [&](int64_t row, std::span<Run> runs) {
      int64_t next = ia[row] - base;
      each_entry(runs, [&](int64_t entry, bool fresh) {
        next += fresh;
        whole.ja[next - 1] = ja_[entry];
        if (!a_) return;
        const R* const from = &a_[entry * width_];
        R* const to = &whole.a[(next - 1) * width_];
        for (int64_t i = 0; i < width_; ++i) to[i] = fresh ? from[i] : to[i] + from[i];
      });
    });
    return roz::kDone;
  }

  // Calls work(row, runs) for each row with what the processes have of it.
  template <class Work>
  void each_row(int64_t n, int threads, const Work& work) {
    run_team(threads, [&](Member me) {
      Run* const runs = runs_.data() + me.index * parts_.size();
      const Range rows = me.share(n);
      int64_t count = 0, change = rows.start;  // the row from which on other processes have some
      for (int64_t row = rows.start; row < rows.end(); ++row) {
        if (row == change) {
          count = 0;
          change = rows.end();
          for (const Part& part : parts_) {
            if (row >= part.end()) continue;
            if (row >= part.first) runs[count++].part = &part;
            change = std::min(change, row < part.first ? part.first : part.end());
          }
        }
        for (Run* run = runs; run < runs + count; ++run) {
          const I* const starts = &starts_[run->part->start];
          const I* const own = starts + row - run->part->first;
          run->next = run->part->entry + own[0] - starts[0];
          run->end = run->part->entry + own[1] - starts[0];
        }
        work(row, std::span(runs, count));
      }
    });
  }

  // Calls take(entry, fresh) for the entries of a row by columns; fresh is the first one in each.
  template <class Take>
  void each_entry(std::span<Run> runs, const Take& take) const {
    for (;;) {
      const Run* least = nullptr;
      for (const Run& run : runs) {
        if (run.next < run.end && (!least || ja_[run.next] < ja_[least->next])) least = &run;
      }
      if (!least) return;
      const I column = ja_[least->next];
      bool fresh = true;
      for (Run& run : runs) {
        if (run.next == run.end || ja_[run.next] != column) continue;
        take(run.next++, std::exchange(fresh, false));
      }
    }
  }

  Pieces& pieces_;
  const int64_t width_;
  // On process 0:
  Array<Part> parts_;
  bool overlap_ = false;
  Array<I> starts_;
  Buffer<I> ja_;
  Buffer<R> a_;
  Array<Run> runs_;
};

}  // namespace dod::cpds
