// The transpose of a matrix stored by rows.
#pragma once

#include <algorithm>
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

// Owns the arrays of the transpose. The columns of each row ascend.
template <class T, class I>
class Transpose {
 public:
  // a.columns becomes the number of rows. Without memory, made() is false.
  Transpose(const Csr<T, I>& a, bool conjugate, int threads)
      : val_(allocate<T>(a.entries())),
        indx_(allocate<I>(a.entries())),
        pntr_(allocate<I>(a.columns + 1)),
        places_(allocate<I>(threads * (a.columns + 1))),
        rows_(a.columns),
        columns_(a.rows) {
    if (!made()) return;
    const Conjugation<T> conjugated(conjugate);
    run_team(threads, [&](Member member) {
      const Range rows = rows_of(a, member);
      const int64_t begin = rows.length ? a.begin(rows.start) : 0;
      const int64_t end = rows.length ? a.end(rows.end() - 1) : 0;
      I* const place = &places_[member.index * rows_];
      std::fill_n(place, rows_, I{});
      for (int64_t entry = begin; entry < end; ++entry) ++place[a.column(entry)];
      member.meet();
      place_counts(member);
      member.meet();
      for (int64_t row = rows.start; row < rows.end(); ++row) {
        for (int64_t entry = a.begin(row); entry < a.end(row); ++entry) {
          const int64_t to = place[a.column(entry)]++ - 1;
          val_[to] = conjugated(a.val[entry]);
          indx_[to] = I(row + 1);
        }
      }
    });
  }

  bool made() const { return val_ && indx_ && pntr_ && places_; }
  Csr<T, I> matrix() const {
    return three_arrays(rows_, columns_, val_.get(), indx_.get(), pntr_.get());
  }

 private:
  // Turns the counts of each thread and column into the position where that thread's entries start.
  // Each thread does this for some of the columns, once it knows how many entries precede them.
  void place_counts(const Member& member) {
    const Range columns = balanced_range(rows_, member.index, member.size);
    I* const totals = &places_[member.size * rows_];
    I total = 0;
    for (int thread = 0; thread < member.size; ++thread) {
      const I* const counts = &places_[thread * rows_];
      total = std::accumulate(counts + columns.start, counts + columns.end(), total);
    }
    totals[member.index] = total;
    member.meet();
    I next = std::accumulate(totals, totals + member.index, I{1});
    for (int64_t column = columns.start; column < columns.end(); ++column) {
      pntr_[column] = next;
      for (int thread = 0; thread < member.size; ++thread) {
        next += std::exchange(places_[thread * rows_ + column], next);
      }
    }
    if (member.index == member.size - 1) pntr_[rows_] = next;
  }

  Buffer<T> val_;
  Buffer<I> indx_, pntr_, places_;
  int64_t rows_, columns_;
};

}  // namespace dod
