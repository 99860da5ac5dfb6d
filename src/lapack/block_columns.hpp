// A factorization by block columns without a common step: threads first see to the next panel, so
// that nobody waits for it, and then to the blocks that lag behind most. Each has blocks of its
// own, which its cache holds, and helps with others only when those are done.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>

#include "core/service/buffer.hpp"
#include "core/service/share.hpp"
#include "core/service/spin.hpp"
#include "src/service/team.hpp"

namespace dod {

class BlockColumns {
 public:
  // Cuts n columns into blocks for a team; those of the first factored columns become panels.
  BlockColumns(int64_t n, int64_t factored, int64_t least_width, int64_t most_width, int threads) {
    const int64_t least_count = std::max(16, 2 * threads);
    const auto cut = [&](auto add) {
      for (int64_t start = 0, width; start < n; start += width) {
        // Everybody waits for the first panel, and needs blocks up to the end.
        width = std::min({start + least_width, (n - start) / least_count, most_width}) / 8 * 8;
        width = std::min(std::max(width, least_width), (start < factored ? factored : n) - start);
        add(Range{start, width});
      }
    };
    cut([&](Range) { ++blocks_; });
    state_ = allocate<State>(blocks_);
    if (!state_) return;
    std::uninitialized_value_construct_n(state_.get(), blocks_);
    int64_t j = 0;
    cut([&](Range columns) {
      panels_ += columns.start < factored;
      most_width_ = std::max(most_width_, columns.length);
      state_[j++].columns = columns;
    });
  }

  explicit operator bool() const { return state_ != nullptr; }

  int64_t most_width() const { return most_width_; }
  Range columns(int64_t block) const { return state_[block].columns; }
  // All columns that were factored after those of a panel.
  Range columns_after(int64_t panel) const {
    const int64_t start = columns(panel).end();
    return {start, columns(panels_ - 1).end() - start};
  }

  // Panels that blocks still need at a time: before one more is factored, all are through with the
  // first of them.
  static constexpr int64_t kPanelsInUse = 4;

  // Ends run() early, for a factorization that fails or is told to stop. What other threads have
  // begun, they finish; nothing is settled.
  void stop() { stopped_.store(true, std::memory_order_release); }
  bool stopped() const { return stopped_.load(std::memory_order_acquire); }

  // Every thread of a team calls this. apply(panel, block) brings a panel to a block, factor(block)
  // makes the block a panel, settle(panel) brings the interchanges of columns that were factored
  // later to a panel. For one block they come in order, for different blocks at the same time;
  // panels are factored one after the other.
  template <class Apply, class Factor, class Settle>
  void run(Member me, Apply apply, Factor factor, Settle settle) {
    const auto finished = [&] {
      return finished_.load(std::memory_order_acquire) == blocks_ || stopped();
    };
    while (!finished()) {
      const int64_t ready = ready_.load(std::memory_order_acquire);
      if (advance_one(me, ready, apply, factor)) continue;
      // A thread that found no work gets some from a new panel, or when the next one can be made.
      spin_until([&] {
        return ready_.load(std::memory_order_acquire) != ready || finished() ||
               is_free(ready, ready);
      });
    }
    for (int64_t k;
         !stopped() && (k = next_panel_.fetch_add(1, std::memory_order_relaxed)) < panels_ - 1;) {
      settle(k);
    }
  }

 private:
  struct alignas(64) State {
    Range columns;
    std::atomic<int64_t> steps;    // panels applied, and one more once the block is a panel itself
    std::atomic<int64_t> waiting;  // blocks to which the panel has still to be applied
    std::atomic<bool> taken;
  };

  // The steps of block j in all.
  int64_t steps_of(int64_t j) const { return std::min(j + 1, panels_); }

  // Whether block j has something to do when so many panels are ready.
  bool can_go_on(int64_t j, int64_t ready) const {
    const int64_t step = state_[j].steps.load(std::memory_order_relaxed);
    if (step == steps_of(j) || step > ready) return false;
    if (step < j) return step < ready;
    return j < kPanelsInUse ||
           state_[j - kPanelsInUse].waiting.load(std::memory_order_acquire) == 0;
  }

  bool is_free(int64_t j, int64_t ready) const {
    return j < blocks_ && !state_[j].taken.load(std::memory_order_relaxed) && can_go_on(j, ready);
  }

  // The block to work on, or blocks_ when none can go on.
  int64_t choose(Member me, int64_t ready) const {
    int64_t choice = blocks_, fewest = 2 * blocks_;
    for (int64_t j = ready; j < blocks_; ++j) {
      if (!is_free(j, ready)) continue;
      if (j == ready) return j;  // the next panel
      const int64_t step =
          state_[j].steps.load(std::memory_order_relaxed) + (j % me.size == me.index ? 0 : blocks_);
      if (step < fewest) choice = j, fewest = step;
    }
    return choice;
  }

  // False when no block can go on now.
  template <class Apply, class Factor>
  bool advance_one(Member me, int64_t ready, Apply& apply, Factor& factor) {
    const int64_t j = choose(me, ready);
    if (j == blocks_) return false;
    State& block = state_[j];
    if (!block.taken.exchange(true, std::memory_order_acquire)) {
      // Others may have moved it before it was taken. A block that is now up to date becomes a
      // panel while the cache holds it.
      for (int turn = 0; turn < 2 && !stopped() && can_go_on(j, ready); ++turn) {
        advance(j, apply, factor);
      }
      if (stopped()) return true;  // nobody may take up a step that has failed
      block.taken.store(false, std::memory_order_release);
    }
    return true;
  }

  template <class Apply, class Factor>
  void advance(int64_t j, Apply& apply, Factor& factor) {
    const int64_t step = state_[j].steps.load(std::memory_order_relaxed);
    if (step < j) {
      apply(step, j);
      state_[step].waiting.fetch_sub(1, std::memory_order_acq_rel);
    } else {
      factor(j);
      if (stopped()) return;
      state_[j].waiting.store(blocks_ - j - 1, std::memory_order_relaxed);
      ready_.store(j + 1, std::memory_order_release);
    }
    state_[j].steps.store(step + 1, std::memory_order_relaxed);
    if (step + 1 == steps_of(j)) finished_.fetch_add(1, std::memory_order_acq_rel);
  }

  int64_t panels_ = 0, blocks_ = 0, most_width_ = 0;
  Buffer<State> state_;
  alignas(64) std::atomic<int64_t> ready_{0};  // panels factored so far
  alignas(64) std::atomic<int64_t> finished_{0}, next_panel_{0};
  std::atomic<bool> stopped_{false};
};

}  // namespace dod
