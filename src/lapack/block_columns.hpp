// A factorization by block columns without a common step: threads first see to the next panels, so
// that nobody waits for them, and then to the blocks that lag behind most, so that all use the same
// panels while these are in the cache.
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

  // Every thread of a team calls this. apply(panels, block) brings factored columns to a block,
  // factor(block) makes the block a panel, settle(panel, later) brings the interchanges of columns
  // that were factored later to a panel. For one block they come in order, for different blocks at
  // the same time; panels are factored one after the other.
  template <class Apply, class Factor, class Settle>
  void run(Apply apply, Factor factor, Settle settle) {
    const auto finished = [&] { return finished_.load(std::memory_order_acquire) == blocks_; };
    while (!finished()) {
      const int64_t ready = ready_.load(std::memory_order_acquire);
      if (advance_one(ready, apply, factor, settle)) continue;
      // Only a new panel gives work to a thread that found none.
      spin_until([&] { return ready_.load(std::memory_order_acquire) != ready || finished(); });
    }
    for (int64_t k; (k = next_panel_.fetch_add(1, std::memory_order_relaxed)) < panels_;) {
      if (const int64_t end = group_end(k); end < panels_)
        settle(columns(k, k + 1), columns(end, panels_));
    }
  }

 private:
  // Panels that blocks outside their group take at once, after they have settled among themselves:
  // one deep product is quicker than several. The first come one by one, lest everybody waits for a
  // group.
  static constexpr int64_t kGroup = 3;
  int64_t group_start(int64_t k) const { return k < kGroup ? k : k / kGroup * kGroup; }
  int64_t group_end(int64_t k) const {
    return k < kGroup ? k + 1 : std::min(panels_, group_start(k) + kGroup);
  }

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

  // Where block j stands after its next step.
  int64_t after(int64_t j, int64_t step) const {
    return j < panels_ && step >= group_start(j) ? step + 1 : group_end(step);
  }

  bool can_go_on(int64_t j, int64_t ready) const {
    const int64_t step = state_[j].steps.load(std::memory_order_relaxed);
    return step < steps_of(j) && (step == j || after(j, step) <= ready);
  }

  // The block to work on when so many panels are ready, or blocks_ when none can go on.
  int64_t choose(int64_t ready) const {
    int64_t choice = blocks_, fewest = panels_;
    for (int64_t j = ready; j < blocks_; ++j) {
      if (state_[j].taken.load(std::memory_order_relaxed) || !can_go_on(j, ready)) continue;
      if (j < ready + kGroup) return j;  // soon a panel
      const int64_t step = state_[j].steps.load(std::memory_order_relaxed);
      if (step < fewest) choice = j, fewest = step;
    }
    return choice;
  }

  // False when no block can go on now.
  template <class Apply, class Factor, class Settle>
  bool advance_one(int64_t ready, Apply& apply, Factor& factor, Settle& settle) {
    const int64_t j = choose(ready);
    if (j == blocks_) return false;
    State& block = state_[j];
    if (!block.taken.exchange(true, std::memory_order_acquire)) {
      // Others may have moved it before it was taken.
      if (can_go_on(j, ready)) advance(j, apply, factor, settle);
      block.taken.store(false, std::memory_order_release);
    }
    return true;
  }

  template <class Apply, class Factor, class Settle>
  void advance(int64_t j, Apply& apply, Factor& factor, Settle& settle) {
    int64_t step = state_[j].steps.load(std::memory_order_relaxed);
    if (step < j) {
      const int64_t end = after(j, step);
      apply(columns(step, end), columns(j, j + 1));
      step = end;
    }
    if (step == j && j < panels_) {
      factor(columns(j, j + 1));
      if (++step == group_end(j)) {
        for (int64_t k = group_start(j); k < j; ++k)
          settle(columns(k, k + 1), columns(k + 1, step));
      }
      ready_.store(step, std::memory_order_release);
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
