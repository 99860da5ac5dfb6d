// The order in which threads solve with a triangle without a barrier.
#pragma once

#include <optional>
#include <vector>

#include "core/service/buffer.hpp"
#include "core/spblas/bsr.hpp"
#include "core/spblas/columns.hpp"
#include "src/sparse/steps.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {

// The rows of a triangle in runs, each of which one thread takes in natural order, and the runs by
// levels. A run ends where it is long enough or the next row reads nothing of it. Its level is one
// more than the highest level of the others that it reads.
template <class I>
struct Levels {
  bool lower;
  std::vector<I> run;                    // of each row
  std::vector<int64_t> level, run_work;  // of each run; work counts rows and entries
  std::vector<int64_t> runs, work;       // of each level

  // for_columns(row, visit) calls visit(column, entry) for what the row reads. Throws without
  // memory.
  template <class ForColumns>
  Levels(int64_t rows, bool lower, int64_t longest_run, const ForColumns& for_columns)
      : lower(lower), run(rows) {
    int64_t length = longest_run;
    for_rows([&](int64_t row) {
      int64_t entries = 1;
      bool reads_last = false;
      const int64_t last = int64_t(level.size()) - 1;
      for_columns(row, [&](int64_t column, int64_t) {
        reads_last |= run[column] == last;
        ++entries;
      });
      if (!reads_last || length == longest_run) {
        level.push_back(0);
        run_work.push_back(0);
        length = 0;
      }
      ++length;
      const int64_t own = int64_t(level.size()) - 1;
      run[row] = I(own);
      run_work[own] += entries;
      for_columns(row, [&](int64_t column, int64_t) {
        if (run[column] != own) level[own] = std::max(level[own], level[run[column]] + 1);
      });
    });
    for (size_t i = 0; i < level.size(); ++i) {
      if (level[i] == int64_t(work.size())) {
        runs.push_back(0);
        work.push_back(0);
      }
      ++runs[level[i]];
      work[level[i]] += run_work[i];
    }
  }

  // Calls visit(row) in natural order, which for an upper triangle is backwards.
  template <class Visit>
  void for_rows(const Visit& visit) const {
    const int64_t rows = int64_t(run.size());
    for (int64_t i = 0; i < rows; ++i) visit(lower ? i : rows - 1 - i);
  }
};

// What a team spends besides the entries, in entries of the blocks' size: to wait for each other,
// and to begin a run, whose elements lie apart from those before.
struct Overhead {
  int64_t waiting, run;

  explicit Overhead(int64_t size)
      : waiting(std::max<int64_t>(1024 / (size * size), 1)), run(4 / (size * size)) {}

  // For one level.
  template <class I>
  int64_t together(const Levels<I>& levels, size_t level, int shares) const {
    const int64_t runs = levels.runs[level];
    return (runs + shares - 1) / shares * (levels.work[level] / runs + run) + waiting;
  }
  template <class I>
  int64_t total(const Levels<I>& levels, int shares) const {
    int64_t sum = 0;
    for (size_t i = 0; i < levels.work.size(); ++i) {
      sum += std::min(levels.work[i], together(levels, i, shares));
    }
    return sum;
  }
};

// What solves take for each block on the diagonal: its inverse by rows or, where products with that
// would lose digits, the factors of the stored block.
template <class T>
struct Divisors {
  Buffer<T> elements;      // null where the blocks are identities
  Buffer<int64_t> pivots;  // those of factors, and 0 beside inverses; null where all are inverses
  Variant variant;         // with which factors solve
};

// The rows are taken in steps: a level that is worth it is one, cut into shares of equal work;
// other levels in a row are another, all in the first share. Each share has its rows packed in the
// order of its steps, and before each step waits only for the shares that it reads from. Where a
// thread has lost its processor to another program, the others take its steps. A row, a column and
// an entry are those of the blocks.
template <class T, class I>
class Schedule {
 public:
  // For the rows of `a` and what they have below the diagonal, or above it, and for solves on as
  // many threads as there are shares. Throws without memory.
  Schedule(const Bsr<T, I>& a, bool lower, bool conjugated, const Divisors<T>& divisors, int shares)
      : shares_(shares), size_(a.size), diagonal_(divisors.variant) {
    const auto for_columns = [&blocks = a.blocks, lower](int64_t row, auto visit) {
      for (int64_t entry = blocks.begin(row); entry < blocks.end(row); ++entry) {
        const int64_t column = blocks.column(entry);
        if (lower ? column < row : column > row) visit(column, entry);
      }
    };
    const Levels<I> levels = best_levels(a.blocks, lower, for_columns);
    const std::vector<Place> places = take_steps(levels);
    if (is_worthwhile()) pack(a, levels, places, for_columns, Conjugation<T>(conjugated), divisors);
  }

  // For solves that are better done in natural order.
  Schedule() = default;

  // Else natural order on one thread is as good, and nothing is kept here.
  bool is_worthwhile() const { return steps_ > 0; }

  // to = b - alpha S x for the rows without their diagonals, of single elements. x has to stay as
  // it is meanwhile.
  void subtract(const T* b, T alpha, const T* x, T* to, int threads) const {
    split(int64_t(rows_.size()), threads, [=, this](Slice mine) {
      run_on_processor([=, this](auto) DOD_INLINED {
        const I *const ends = entry_end_.data(), *const columns = columns_.data();
        const T* const values = values_.data();
        for (int64_t place = mine.start; place < mine.start + mine.length; ++place) {
          T sum{};
          for (int64_t entry = ends[place]; entry < ends[place + 1]; ++entry) {
            sum += times(values[entry], x[columns[entry]]);
          }
          to[rows_[place]] = b[rows_[place]] + times(alpha, sum);
        }
      });
    });
  }

  // Y = alpha M^-1 X for a few columns, on any number of threads. Both lie alike, and X may be Y.
  // A call may bring inverses of its own, in the order of the rows. Throws without memory, before
  // it writes to Y.
  void solve(T alpha, const Dense<const T>& x, const Dense<T>& y, int threads,
             const T* inverses = nullptr) const {
    threads = std::min(threads, shares_);
    const int64_t room_size = size_ > kSmall ? size_ * kWidest : 0;
    const Buffer<T> room = allocate<T>(threads * room_size);
    if (!room) throw std::bad_alloc();
    order_.run(threads, {0, steps_}, [&](int64_t part, int thread) {
      solve_part(part, alpha, x, y, inverses, room.get() + thread * room_size);
    });
  }

 private:
  struct Place {
    int share;
    int64_t step;
  };
  static constexpr int kWidest = 8;     // columns that one walk through the entries serves
  static constexpr int64_t kSmall = 3;  // blocks up to here stay in registers

  // Long runs are faster to walk through, short ones leave more to share out.
  template <class ForColumns>
  Levels<I> best_levels(const Csr<T, I>& a, bool lower, const ForColumns& for_columns) const {
    constexpr int64_t kLongest[] = {1, 16, 64, 256, 1024};
    std::optional<Levels<I>> all[std::size(kLongest)];
    const double work = 2.0 * std::size(kLongest) * double(a.entries());  // each reads them twice
    run_parts(std::size(kLongest), threads_for_entries(work), [&](int64_t i) {
      try {
        all[i].emplace(a.rows, lower, kLongest[i], for_columns);
      } catch (const std::bad_alloc&) {  // must not leave the team
      }
    });
    const Overhead overhead(size_);
    const auto time = [&](const auto& levels) {
      if (!levels) throw std::bad_alloc();
      return overhead.total(*levels, shares_);
    };
    return std::move(**std::min_element(std::begin(all), std::end(all),
                                        [&](auto& a, auto& b) { return time(a) < time(b); }));
  }

  // Gives each run its place, and counts the steps; none where little is left to share out.
  std::vector<Place> take_steps(const Levels<I>& levels) {
    const Overhead overhead(size_);
    const size_t count = levels.work.size();
    std::vector<int64_t> step(count), done(count);
    int64_t shared_work = 0, all_work = 0;
    bool was_shared = true;
    for (size_t i = 0; i < count; ++i) {
      const int64_t work = levels.work[i];
      const bool is_shared = overhead.together(levels, i, shares_) < work;
      if (is_shared || was_shared) ++steps_;
      was_shared = is_shared;
      step[i] = steps_ - 1;
      all_work += work;
      if (is_shared) shared_work += work;
    }
    if (2 * shared_work < all_work) steps_ = 0;

    std::vector<Place> places;
    places.reserve(levels.level.size());
    for (size_t run = 0; run < levels.level.size(); ++run) {
      const int64_t level = levels.level[run], work = levels.work[level];
      const bool is_shared = overhead.together(levels, level, shares_) < work;
      places.push_back({is_shared ? int(done[level] * shares_ / work) : 0, step[level]});
      done[level] += levels.run_work[run];
    }
    return places;
  }

  // Lays the rows out part by part; a part is one step of one share.
  template <class ForColumns>
  void pack(const Bsr<T, I>& a, const Levels<I>& levels, const std::vector<Place>& places,
            const ForColumns& for_columns, const Conjugation<T>& conj,
            const Divisors<T>& divisors) {
    const int64_t rows = a.blocks.rows, elements = size_ * size_, parts = shares_ * steps_;
    const int threads = threads_for_entries(double(a.blocks.entries()) * double(elements));
    const auto part_of = [&](int64_t row) {
      const Place& place = places[levels.run[row]];
      return place.share * steps_ + place.step;
    };
    part_end_.resize(parts + 1);
    for (int64_t row = 0; row < rows; ++row) ++part_end_[part_of(row) + 1];
    for (int64_t i = 0; i < parts; ++i) part_end_[i + 1] += part_end_[i];
    std::vector<int64_t> next(part_end_);
    rows_.resize(rows);
    levels.for_rows([&](int64_t row) { rows_[next[part_of(row)]++] = I(row); });
    entry_end_.resize(rows + 1);
    run_parts(parts, threads, [&](int64_t part) {
      for (int64_t place = part_end_[part]; place < part_end_[part + 1]; ++place) {
        for_columns(rows_[place], [&](int64_t, int64_t) { ++entry_end_[place + 1]; });
      }
    });
    for (int64_t i = 0; i < rows; ++i) entry_end_[i + 1] += entry_end_[i];

    columns_.resize(entry_end_[rows]);
    values_.resize(entry_end_[rows] * elements);
    if (divisors.elements) divisors_.resize(rows * elements);
    if (divisors.pivots) pivots_.resize(rows * size_);
    std::vector<int64_t> needed(parts * shares_);  // the steps of each share that a part reads
    run_parts(parts, threads, [&](int64_t part) {
      int64_t* const steps = &needed[part * shares_];
      for (int64_t place = part_end_[part]; place < part_end_[part + 1]; ++place) {
        const int64_t row = rows_[place];
        // The nearest rows come last, as they may have been solved just before.
        int64_t next = levels.lower ? entry_end_[place] : entry_end_[place + 1] - 1;
        for_columns(row, [&](int64_t column, int64_t entry) {
          const Place& read = places[levels.run[column]];
          const int64_t to = levels.lower ? next++ : next--;
          steps[read.share] = std::max(steps[read.share], read.step + 1);
          columns_[to] = I(column);
          T* const packed = &values_[to * elements];
          for (int64_t i = 0; i < size_; ++i) {
            for (int64_t j = 0; j < size_; ++j) {
              packed[i * size_ + j] = -conj(a.block(entry)[a.place(i, j)]);
            }
          }
        });
        if (divisors.elements) {
          std::copy_n(&divisors.elements[row * elements], elements, &divisors_[place * elements]);
        }
        if (divisors.pivots) {
          std::copy_n(&divisors.pivots[row * size_], size_, &pivots_[place * size_]);
        }
      }
    });
    order_ = Steps(shares_, steps_, needed);
  }

  // room is for the rows of one block, where these are large.
  void solve_part(int64_t part, T alpha, const Dense<const T>& x, const Dense<T>& y, const T* given,
                  T* room) const {
    const Range places{part_end_[part], part_end_[part + 1] - part_end_[part]};
    run_on_processor([=, this](auto) DOD_INLINED {
      fixed(y.by_rows, [=, this](auto by_rows) DOD_INLINED {
        constexpr int kWidth = by_rows ? kWidest : kWidest / 2;
        for_widths<kWidth>(places, 0, y.columns,
                           [=, this](const Range& places, int64_t column, auto width) DOD_INLINED {
                             const Block<const T, width, by_rows> from(x, column);
                             const Block<T, width, by_rows> to(y, column);
                             if (size_ == 1) {
                               solve_places<1>(places, alpha, from, to, given, room);
                             } else if (size_ == kSmall) {
                               solve_places<kSmall>(places, alpha, from, to, given, room);
                             } else {
                               solve_places<0>(places, alpha, from, to, given, room);
                             }
                           });
      });
    });
  }

  // With the size of the blocks, or 0 for any.
  template <int64_t kSize, int kWidth, bool kByRows>
  DOD_INLINED void solve_places(const Range& places, T alpha,
                                const Block<const T, kWidth, kByRows>& x,
                                const Block<T, kWidth, kByRows>& y, const T* given, T* room) const {
    using Some = Elements<T, kWidth>;
    const int64_t size = kSize ? kSize : size_, elements = size * size;
    // What is written to Y could be these members, for all the compiler knows.
    const I *const rows = rows_.data(), *const ends = entry_end_.data(),
                   *const columns = columns_.data();
    const T* const values = values_.data();
    const T* const inverses = given ? given : divisors_.empty() ? nullptr : divisors_.data();
    const int64_t* const pivots = kSize == 1 || pivots_.empty() ? nullptr : pivots_.data();
    Some own[kSmall];
    Some* const left = size <= kSmall ? own : reinterpret_cast<Some*>(room);
    // Most rows read the one before, and would wait for it to come back from memory.
    int64_t last = -1;
    Some latest;
    for (int64_t place = places.start; place < places.end(); ++place) {
      const int64_t first = rows[place] * size, begin = ends[place], end = ends[place + 1];
      each_run<kSize ? int(kSize) : 4>(0, size, [&](auto count, int64_t start) DOD_INLINED {
        Sum<T, kWidth> sums[count];
#pragma unroll
        for (int i = 0; i < count; ++i) sums[i].add(alpha, x[first + start + i]);
        for (int64_t entry = begin; entry < end; ++entry) {
          const T* const block = values + entry * elements + start * size;
          const int64_t column = columns[entry] * size;
          for (int64_t j = 0; j < size; ++j) {
            const Some other = kSize == 1 && column == last ? latest : y[column + j];
#pragma unroll
            for (int i = 0; i < count; ++i) sums[i].add(block[i * size + j], other);
          }
        }
#pragma unroll
        for (int i = 0; i < count; ++i) left[start + i] = sums[i].total();
      });
      const int64_t at = given ? int64_t{rows[place]} : place;
      for (int64_t i = 0; i < size; ++i) {
        Sum<T, kWidth> sum;
        if (inverses) {
          const T* const inverse = inverses + at * elements + i * size;
          for (int64_t j = 0; j < size; ++j) sum.add(inverse[j], left[j]);
        }
        latest = inverses ? sum.total() : left[i];
        y.put(first + i, latest);
      }
      if (pivots && pivots[place * size] != 0) [[unlikely]] {
        for (int64_t i = 0; i < size; ++i) y.put(first + i, left[i]);
        solve_with_factors({inverses + place * elements, pivots + place * size}, y, first);
      }
      last = first;
    }
  }

  // Solves for one row of blocks, as natural order does.
  template <int kWidth, bool kByRows>
  void solve_with_factors(const BlockFactors<T>& block, Block<T, kWidth, kByRows> y,
                          int64_t first) const {
    const Bsr<T, I> one{{.rows = 1, .columns = 1}, size_, false, true};
    const Dense<T> rows{y.run(first, 0), y.leading, kByRows, size_, kWidth - y.repeated};
    core::bsr_solve(one, diagonal_, rows, block);
  }

  int shares_ = 0;
  int64_t size_ = 1, steps_ = 0;
  std::vector<int64_t> part_end_;  // from 0 on
  std::vector<I> rows_, entry_end_, columns_;
  std::vector<T> values_, divisors_;  // blocks by rows; the values as they are added
  std::vector<int64_t> pivots_;       // as in Divisors, for each row of rows_
  Variant diagonal_;
  Steps order_;
};

}  // namespace dod::sparse
