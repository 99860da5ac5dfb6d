// The order in which threads solve with a triangle without a barrier.
#pragma once

#include <atomic>
#include <vector>

#include "core/service/arithmetic.hpp"
#include "core/spblas/csr.hpp"
#include "src/service/team.hpp"

namespace dod::sparse {

// A row's level is one more than the highest level of the rows that it reads. The rows are taken in
// steps: a level with much work is one, cut into shares of equal work; small levels in a row are
// another, all in the first share. Each share has its rows packed in the order of its steps, and
// before each step waits only for the shares that it reads from.
template <class T, class I>
class Schedule {
 public:
  // For the rows of `a` and their entries below the diagonal, or above it. Without the diagonal's
  // values it is one of ones. Throws without memory.
  Schedule(const Csr<T, I>& a, bool lower, bool conjugated, const T* diagonal, int shares)
      : shares_(shares) {
    const Conjugation<T> conj(conjugated);
    const auto for_columns = [&](int64_t row, auto visit) {
      for (int64_t entry = a.begin(row); entry < a.end(row); ++entry) {
        const int64_t column = a.column(entry);
        if (lower ? column < row : column > row) visit(column, entry);
      }
    };

    // The rows by levels.
    std::vector<int64_t> level(a.rows), work(a.rows), level_work;
    std::vector<int64_t> level_end(1);
    for (int64_t i = 0; i < a.rows; ++i) {
      const int64_t row = lower ? i : a.rows - 1 - i;
      work[row] = 1;
      for_columns(row, [&](int64_t column, int64_t) {
        level[row] = std::max(level[row], level[column] + 1);
        ++work[row];
      });
      if (level[row] == int64_t(level_work.size())) {
        level_work.push_back(0);
        level_end.push_back(0);
      }
      level_work[level[row]] += work[row];
      ++level_end[level[row] + 1];
    }
    const auto levels = int64_t(level_work.size());
    for (int64_t i = 0; i < levels; ++i) level_end[i + 1] += level_end[i];
    std::vector<int64_t> order(a.rows), next(level_end.begin(), level_end.end());
    for (int64_t row = 0; row < a.rows; ++row) order[next[level[row]]++] = row;

    // Their steps and shares.
    constexpr int64_t kWorthWaiting = 128;  // entries for each share
    std::vector<int64_t> step(a.rows);
    std::vector<int> share(a.rows);
    int64_t shared_work = 0, all_work = 0;
    bool was_small = false;
    for (int64_t i = 0; i < levels; ++i) {
      const bool small = level_work[i] < kWorthWaiting * shares;
      if (!small || !was_small) ++steps_;
      was_small = small;
      all_work += level_work[i];
      if (!small) shared_work += level_work[i];
      int64_t done = 0;
      for (int64_t place = level_end[i]; place < level_end[i + 1]; ++place) {
        const int64_t row = order[place];
        step[row] = steps_ - 1;
        share[row] = small ? 0 : int(done * shares / level_work[i]);
        done += work[row];
      }
    }
    if (2 * shared_work < all_work) {
      steps_ = 0;
      return;
    }

    // The packed rows; a part is one step of one share.
    const auto part_of = [&](int64_t row) { return share[row] * steps_ + step[row]; };
    part_end_.resize(shares * steps_ + 1);
    for (int64_t row = 0; row < a.rows; ++row) ++part_end_[part_of(row) + 1];
    for (size_t i = 1; i < part_end_.size(); ++i) part_end_[i] += part_end_[i - 1];
    next.assign(part_end_.begin(), part_end_.end());
    rows_.resize(a.rows);
    for (const int64_t row : order) rows_[next[part_of(row)]++] = I(row);
    entry_end_.reserve(a.rows + 1);
    entry_end_.push_back(0);
    columns_.reserve(all_work - a.rows);
    values_.reserve(all_work - a.rows);
    if (diagonal) inverses_.reserve(a.rows);
    wait_end_.push_back(0);
    for (int own = 0; own < shares; ++own) {
      std::vector<int64_t> awaited(shares), needed(shares);
      for (int64_t part = own * steps_; part < (own + 1) * steps_; ++part) {
        for (int64_t place = part_end_[part]; place < part_end_[part + 1]; ++place) {
          const int64_t row = rows_[place];
          for_columns(row, [&](int64_t column, int64_t entry) {
            columns_.push_back(I(column));
            values_.push_back(conj(a.val[entry]));
            needed[share[column]] = std::max(needed[share[column]], step[column] + 1);
          });
          entry_end_.push_back(int64_t(columns_.size()));
          if (diagonal) inverses_.push_back(T(1) / conj(diagonal[row]));
        }
        for (int other = 0; other < shares; ++other) {
          if (other == own || needed[other] <= awaited[other]) continue;
          awaited[other] = needed[other];
          waits_.push_back({other, needed[other]});
        }
        wait_end_.push_back(int64_t(waits_.size()));
      }
    }
  }

  // Else natural order on one thread is as good, and nothing is kept here.
  bool is_worthwhile() const { return steps_ > 0; }

  // y = alpha M^-1 x, on any number of threads; x may be y. Throws without memory.
  void solve(T alpha, const T* x, T* y, int threads) const {
    struct alignas(64) Steps {
      std::atomic<int64_t> done{0};
    };
    std::vector<Steps> finished(shares_);
    run_team(std::min(threads, shares_), [&](Member me) {
      // Members of a smaller team have several shares each. As they take them step by step, what
      // anyone waits for is always under way.
      for (int64_t step = 0; step < steps_; ++step) {
        for (int share = me.index; share < shares_; share += me.size) {
          const int64_t part = share * steps_ + step;
          for (int64_t i = wait_end_[part]; i < wait_end_[part + 1]; ++i) {
            const Wait& wait = waits_[i];
            spin_until([&] {
              return finished[wait.share].done.load(std::memory_order_acquire) >= wait.steps;
            });
          }
          solve_part(part, alpha, x, y);
          finished[share].done.store(step + 1, std::memory_order_release);
        }
      }
    });
  }

 private:
  struct Wait {
    int share;
    int64_t steps;  // that it must have finished
  };

  void solve_part(int64_t part, T alpha, const T* x, T* y) const {
    for (int64_t place = part_end_[part]; place < part_end_[part + 1]; ++place) {
      const int64_t row = rows_[place];
      T sum = scaled(alpha, x[row]);
      for (int64_t entry = entry_end_[place]; entry < entry_end_[place + 1]; ++entry) {
        sum -= times(values_[entry], y[columns_[entry]]);
      }
      y[row] = inverses_.empty() ? sum : times(sum, inverses_[place]);
    }
  }

  int shares_;
  int64_t steps_ = 0;
  std::vector<int64_t> part_end_, entry_end_, wait_end_;  // each from 0 on
  std::vector<I> rows_, columns_;
  std::vector<T> values_, inverses_;
  std::vector<Wait> waits_;
};

}  // namespace dod::sparse
