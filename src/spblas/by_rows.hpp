// Matrices stored by rows, made of entries in any order.
#pragma once

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/spblas/threads.hpp"

namespace dod {

// The usual three arrays, counted from 1. Sizes below 0 count as 0.
template <class T, class I>
Csr<T, I> three_arrays(int64_t rows, int64_t columns, const T* val, const I* indx, const I* pntr) {
  return {
      std::max<int64_t>(rows, 0), std::max<int64_t>(columns, 0), val, indx, pntr, pntr + 1, 1, 1};
}

// Owns the arrays.
template <class T, class I>
class ByRows {
 public:
  // deliver(worker, put) calls put(row, column, value) for each entry in the worker's share, of at
  // most so many entries in all. It does so twice, first to count them. Those of a row keep their
  // order. Without memory, or when I can't count the entries, made() is false.
  template <class Deliver>
  ByRows(int64_t rows, int64_t columns, int64_t entries, int threads, const Deliver& deliver)
      : rows_(rows), columns_(columns), pntr_(allocate<I>(rows + 1)) {
    // Each has a counter for every row, which must not be more work than the entries.
    const int workers = int(std::min<int64_t>(threads, 1 + entries / std::max<int64_t>(rows, 1)));
    // First how many entries of each row a worker has, then where its next one goes.
    const auto places = allocate<I>(workers * rows);
    const auto totals = allocate<int64_t>(workers);
    if (!pntr_ || !places || !totals) return;
    run_parts(workers, workers, [&](int64_t index) {
      I* const counts = &places[index * rows];
      std::fill_n(counts, rows, I{});
      int64_t total = 0;
      deliver(Worker{int(index), workers}, [&](int64_t row, int64_t, T) {
        ++counts[row];
        ++total;
      });
      totals[index] = total;
    });
    const int64_t count = std::accumulate(&totals[0], &totals[0] + workers, int64_t{0});
    if (count >= std::numeric_limits<I>::max()) return;
    val_ = allocate<T>(count);
    indx_ = allocate<I>(count);
    if (!made()) return;
    place_counts(workers, places.get(), totals.get());
    run_parts(workers, workers, [&](int64_t index) {
      I* const next = &places[index * rows];
      deliver(Worker{int(index), workers}, [&](int64_t row, int64_t column, T value) {
        const int64_t to = next[row]++ - 1;
        val_[to] = value;
        indx_[to] = I(column + 1);
      });
    });
  }

  bool made() const { return val_ && indx_; }
  Csr<T, I> matrix() const {
    return three_arrays(rows_, columns_, val_.get(), indx_.get(), pntr_.get());
  }

 private:
  // Turns the counts into positions. Each thread does this for some of the rows, once it knows how
  // many entries precede them.
  void place_counts(int workers, I* places, int64_t* totals) {
    run_team(workers, [&](Member me) {
      const Range mine = me.share(rows_);
      int64_t total = 0;
      for (int worker = 0; worker < workers; ++worker) {
        const I* const counts = places + worker * rows_;
        total = std::accumulate(counts + mine.start, counts + mine.end(), total);
      }
      totals[me.index] = total;
      me.meet();
      I next = I(std::accumulate(totals, totals + me.index, int64_t{1}));
      for (int64_t row = mine.start; row < mine.end(); ++row) {
        pntr_[row] = next;
        for (int worker = 0; worker < workers; ++worker) {
          next += std::exchange(places[worker * rows_ + row], next);
        }
      }
      if (me.index == me.size - 1) pntr_[rows_] = next;
    });
  }

  int64_t rows_, columns_;
  Buffer<I> pntr_, indx_;
  Buffer<T> val_;
};

// The transpose of a matrix, or its conjugate. The columns of each row ascend.
template <class T, class I>
ByRows<T, I> transpose_of(const Csr<T, I>& a, bool conjugate, int threads) {
  const Conjugation<T> conjugated(conjugate);
  return {a.columns, a.rows, a.entries(), threads, [&](Worker worker, const auto& put) {
            const Range lines = rows_of(a, worker);
            for (int64_t i = lines.start; i < lines.end(); ++i) {
              for (int64_t entry = a.begin(i); entry < a.end(i); ++entry) {
                put(a.column(entry), i, conjugated(a.val[entry]));
              }
            }
          }};
}

}  // namespace dod
