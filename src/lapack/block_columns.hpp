// A factorization by block columns without a common step: every thread takes the leftmost block that has
// a factored panel to catch up with, so that the next panel never waits for the rest of the matrix.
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
  BlockColumns(int64_t n, int64_t factored, int64_t width) : width_(width), factored_(factored), n_(n) {
    panels_ = (factored + width - 1) / width;
    blocks_ = panels_ + (n - factored + width - 1) / width;
    state_ = allocate<State>(blocks_);
    if (state_) std::uninitialized_value_construct_n(state_.get(), blocks_);
  }

  explicit operator bool() const { return state_ != nullptr; }
  int64_t panels() const { return panels_; }

  Range operator[](int64_t j) const {
    const int64_t start = j < panels_ ? j * width_ : factored_ + (j - panels_) * width_;
    return {start, std::min(width_, (j < panels_ ? factored_ : n_) - start)};
  }

  // Every thread of a team calls this. apply(k, j) brings panel k to block j, factor(j) makes block j a
  // panel; for one block they come in order, for different blocks at the same time.
  template <class Apply, class Factor>
  void run(Apply apply, Factor factor) {
    const auto finished = [&] { return finished_.load(std::memory_order_acquire) == blocks_; };
    while (!finished()) spin_until([&] { return advance_one(apply, factor) || finished(); });
  }

 private:
  struct alignas(64) State {
    std::atomic<int64_t> steps;  // panels applied, and one more once the block is a panel itself
    std::atomic<bool> taken;
  };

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
      if (mine) advance(j, apply, factor);
      block.taken.store(false, std::memory_order_release);
      if (mine) return true;
    }
    return false;
  }

  template <class Apply, class Factor>
  void advance(int64_t j, Apply& apply, Factor& factor) {
    int64_t step = state_[j].steps.load(std::memory_order_relaxed);
    if (step < j) apply(step++, j);
    if (step == j && j < panels_) {
      factor(j);
      ++step;
      ready_.store(j + 1, std::memory_order_release);
    }
    state_[j].steps.store(step, std::memory_order_relaxed);
    if (step == steps_of(j)) finished_.fetch_add(1, std::memory_order_acq_rel);
  }

  int64_t width_, factored_, n_, panels_, blocks_;
  Buffer<State> state_;
  alignas(64) std::atomic<int64_t> ready_{0};  // panels factored so far
  alignas(64) std::atomic<int64_t> finished_{0};
};

}  // namespace dod
