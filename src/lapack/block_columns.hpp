// A factorization by block columns without a common step: every thread takes the leftmost block that
// has factored panels to catch up with. So the next panel never waits for the rest of the matrix, and
// the blocks far to the right see many panels while they are in a thread's cache.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>

#include "core/service/buffer.hpp"
#include "core/service/share.hpp"
#include "core/service/spin.hpp"

namespace dod {

class BlockColumns {
 public:
  // Cuts n columns into blocks of the given width; the panels end after the first factored columns.
  BlockColumns(int64_t n, int64_t factored, int64_t width)
      : n_(n),
        factored_(factored),
        width_(width),
        panels_((factored + width - 1) / width),
        blocks_(panels_ + (n - factored + width - 1) / width),
        state_(allocate<State>(blocks_)) {
    if (state_) std::uninitialized_value_construct_n(state_.get(), blocks_);
  }

  explicit operator bool() const { return state_ != nullptr; }

  // Every thread of a team calls this. apply(panel, columns) brings a panel to some columns of a
  // block, factor(block) makes the block a panel. For one column they come in order, for different
  // blocks at the same time; panels are factored one after the other.
  template <class Apply, class Factor>
  void run(Apply apply, Factor factor) {
    const auto finished = [&] { return finished_.load(std::memory_order_acquire) == blocks_; };
    while (!finished()) spin_until([&] { return advance_one(apply, factor) || finished(); });
  }

  // After that, shared by the threads: last(panel, later) for each panel and all columns factored
  // later.
  template <class Last>
  void for_each_panel(Last last) {
    for (int64_t j; (j = next_panel_.fetch_add(1, std::memory_order_relaxed)) < panels_ - 1;) {
      last(columns(j, j + 1), columns(j + 1, panels_));
    }
  }

 private:
  // Columns that stay in the second-level cache while several panels pass.
  static constexpr int64_t kSlice = 32;

  struct alignas(64) State {
    std::atomic<int64_t> steps;  // panels applied, and one more once the block is a panel itself
    std::atomic<bool> taken;
  };

  // The columns of the blocks j to end.
  Range columns(int64_t j, int64_t end) const {
    const int64_t start = first_column(j);
    return {start, first_column(end) - start};
  }
  int64_t first_column(int64_t j) const {
    return j < panels_ ? j * width_ : std::min(n_, factored_ + (j - panels_) * width_);
  }

  int64_t steps_of(int64_t j) const { return j < panels_ ? j + 1 : panels_; }

  // False when no block can go on now.
  template <class Apply, class Factor>
  bool advance_one(Apply& apply, Factor& factor) {
    const int64_t ready = ready_.load(std::memory_order_acquire);
    for (int64_t j = ready; j < blocks_; ++j) {
      State& block = state_[j];
      const auto can_go_on = [&] {
        const int64_t step = block.steps.load(std::memory_order_relaxed);
        return step < steps_of(j) && (step < ready || step == j);
      };
      if (!can_go_on() || block.taken.exchange(true, std::memory_order_acquire)) continue;
      const bool mine = can_go_on();  // others may have moved it before it was taken
      if (mine) advance(j, ready, apply, factor);
      block.taken.store(false, std::memory_order_release);
      if (mine) return true;
    }
    return false;
  }

  template <class Apply, class Factor>
  void advance(int64_t j, int64_t ready, Apply& apply, Factor& factor) {
    int64_t step = state_[j].steps.load(std::memory_order_relaxed);
    const Range block = columns(j, j + 1);
    const int64_t end = std::min(ready, j);
    for (int64_t start = block.start; start < block.end(); start += kSlice) {
      const Range slice{start, std::min(kSlice, block.end() - start)};
      for (int64_t k = step; k < end; ++k) apply(columns(k, k + 1), slice);
    }
    step = std::max(step, end);
    if (step == j && j < panels_) {
      factor(block);
      ready_.store(++step, std::memory_order_release);
    }
    state_[j].steps.store(step, std::memory_order_relaxed);
    if (step == steps_of(j)) finished_.fetch_add(1, std::memory_order_acq_rel);
  }

  int64_t n_, factored_, width_, panels_, blocks_;
  Buffer<State> state_;
  alignas(64) std::atomic<int64_t> ready_{0};  // panels factored so far
  alignas(64) std::atomic<int64_t> finished_{0}, next_panel_{0};
};

}  // namespace dod
