// Matrices stored by rows, made of entries in any order.
#pragma once

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "core/blas/gemm_memory.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/spblas/threads.hpp"

namespace dod {

// The arrays of a matrix that the library made itself. Row i begins at starts[i] and ends where the
// next one begins.
template <class T, class I>
struct Arrays {
  Buffer<I> starts, indices;
  Buffer<T> values;
  explicit operator bool() const { return starts && indices && values; }
};

// The counters of a sort stay at hand for the next one: to touch fresh memory first can take as
// long as the sort.
inline constinit PanelMemory counter_memory(1, 64 << 20), entry_memory(2, 64 << 20);

// deliver(worker, put) calls put(row, column, value) for each entry in the worker's share, of at
// most so many entries in all. It does so twice, first to count them. Those of a row keep their
// order. Positions and columns count from base. Incomplete without memory, or when I can't count
// the entries. The entries lie in the given memory, if there is any.
template <class T, class I, class Deliver>
Arrays<T, I> collect(int64_t rows, int64_t entries, int64_t base, int threads,
                     const Deliver& deliver, PanelMemory* memory = nullptr) {
  Arrays<T, I> made{allocate<I>(rows + 1), nullptr, nullptr};
  // Each has a counter for every row, which must not be more work than the entries.
  const int workers =
      int(std::clamp<int64_t>(1 + entries / std::max<int64_t>(rows, 1), 1, threads));
  // First how many entries of each row a worker has, then where its next one goes.
  const Panels<I> room(counter_memory, std::max<int64_t>(workers * rows, 1));
  I* const places = room.get();
  const auto totals = allocate<int64_t>(workers);
  if (!made.starts || !places || !totals) return made;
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
  if (count >= std::numeric_limits<I>::max()) return made;
  if (memory) {
    made.indices.reset(static_cast<I*>(memory->take(uint64_t(count) * sizeof(I))));
    made.values.reset(static_cast<T*>(memory->take(uint64_t(count) * sizeof(T))));
  } else {
    made.indices = allocate<I>(count);
    made.values = allocate<T>(count);
  }
  if (!made) return made;

  // Each thread turns the counts of some rows into positions, once it knows how many entries
  // precede them.
  run_team(workers, [&](Member me) {
    const Range mine = me.share(rows);
    int64_t total = 0;
    for (int worker = 0; worker < workers; ++worker) {
      const I* const counts = &places[worker * rows];
      total = std::accumulate(counts + mine.start, counts + mine.end(), total);
    }
    totals[me.index] = total;
    me.meet();
    I next = I(std::accumulate(&totals[0], &totals[me.index], int64_t{0}));
    for (int64_t row = mine.start; row < mine.end(); ++row) {
      made.starts[row] = I(next + base);
      for (int worker = 0; worker < workers; ++worker) {
        next += std::exchange(places[worker * rows + row], next);
      }
    }
  });
  made.starts[rows] = I(count + base);
  run_parts(workers, workers, [&](int64_t index) {
    I* const next = &places[index * rows];
    // By value: the compiler then knows that no store changes them.
    deliver(Worker{int(index), workers},
            [next, base, indices = made.indices.get(), values = made.values.get()](
                int64_t row, int64_t column, T value) {
              const I to = next[row]++;
              values[to] = value;
              indices[to] = I(column + base);
            });
  });
  return made;
}

// The usual three arrays, counted from 1. Sizes below 0 count as 0.
template <class T, class I>
Csr<T, I> three_arrays(int64_t rows, int64_t columns, const T* val, const I* indx, const I* pntr) {
  return {
      std::max<int64_t>(rows, 0), std::max<int64_t>(columns, 0), val, indx, pntr, pntr + 1, 1, 1};
}

// What collect makes, as a matrix counted from 1, for the length of a call: its memory stays at
// hand like that of the counters.
template <class T, class I>
class ByRows {
 public:
  template <class Deliver>
  ByRows(int64_t rows, int64_t columns, int64_t entries, int threads, const Deliver& deliver)
      : rows_(rows),
        columns_(columns),
        arrays_(collect<T, I>(rows, entries, 1, threads, deliver, &entry_memory)) {}
  ~ByRows() {
    if (arrays_.indices) entry_memory.give_back(arrays_.indices.release());
    if (arrays_.values) entry_memory.give_back(arrays_.values.release());
  }
  ByRows(ByRows&&) = default;

  bool made() const { return bool(arrays_); }
  Csr<T, I> matrix() const {
    return three_arrays(rows_, columns_, arrays_.values.get(), arrays_.indices.get(),
                        arrays_.starts.get());
  }

 private:
  int64_t rows_, columns_;
  Arrays<T, I> arrays_;
};

// Calls put(column, row, value) for the entries in a worker's share of the rows: what collect takes
// for the transpose, or its conjugate. The columns of each row then ascend.
template <class T, class I>
auto turned_entries(const Csr<T, I>& matrix, bool conjugate) {
  return [=, conjugated = Conjugation<T>(conjugate)](Worker worker, const auto& put) {
    const Range lines = rows_of(matrix, worker);
    const Csr<T, I> a = matrix;  // a copy of its own, which no store can change
    for (int64_t i = lines.start; i < lines.end(); ++i) {
      for (int64_t entry = a.begin(i); entry < a.end(i); ++entry) {
        put(a.column(entry), i, conjugated(a.val[entry]));
      }
    }
  };
}

template <class T, class I>
ByRows<T, I> transpose_of(const Csr<T, I>& a, bool conjugate, int threads) {
  return {a.columns, a.rows, a.entries(), threads, turned_entries(a, conjugate)};
}

}  // namespace dod
