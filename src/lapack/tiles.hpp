// The factorization of one triangle by square tiles without a common step: a thread takes any tile
// whose next panel is ready, first of all one that the next diagonal tile waits for. Whole block
// columns would not do, because those of a triangle hold less and less work.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <memory>

#include "core/service/buffer.hpp"
#include "core/service/share.hpp"
#include "core/service/spin.hpp"

namespace dod {

class Tiles {
 public:
  // Cuts n rows and columns, of which the first factored ones become panels.
  Tiles(int64_t n, int64_t factored, int64_t width)
      : n_(n),
        factored_(factored),
        width_(width),
        panels_((factored + width - 1) / width),
        count_(panels_ + (n - factored + width - 1) / width),
        state_(allocate<State>(count_ * (count_ + 1) / 2)) {
    if (state_) std::uninitialized_value_construct_n(state_.get(), count_ * (count_ + 1) / 2);
  }
  explicit operator bool() const { return state_ != nullptr; }

  // A width with which so many threads find tiles enough, and that kernels like.
  static int64_t width_for(int64_t n, int threads, int64_t least, int64_t most) {
    const int64_t across = std::max(16, int(4 * std::sqrt(double(threads))));
    return std::clamp((n / across + 15) / 16 * 16, least, most);
  }

  // Tiles in a column of the matrix, and the rows, or columns, of one or several.
  int64_t count() const { return count_; }
  Range range(int64_t tile) const { return range(Range{tile, 1}); }
  Range range(Range tiles) const {
    return {start(tiles.start), start(tiles.end()) - start(tiles.start)};
  }

  // Ends run() early. What other threads have begun, they finish.
  void stop() { stopped_.store(true, std::memory_order_release); }

  // Every thread of a team calls this. update(i, j, panels) brings panels to the tile in row i and
  // column j <= i: it multiplies what rows i and j have in them. finish(i, j) then makes the tile
  // part of panel j: a diagonal one is factored, the others are solved with that. The tiles of a
  // panel are finished at the same time, diagonal ones in their order.
  template <class Update, class Finish>
  void run(Update update, Finish finish) {
    int64_t column = -1;
    while (!is_over()) {
      const int64_t before = moves_.load(std::memory_order_acquire);
      if (advance_one(column, update, finish)) continue;
      spin_until([&] { return moves_.load(std::memory_order_acquire) != before || is_over(); });
    }
  }

 private:
  struct State {
    std::atomic<int32_t> steps;  // panels received, and one more once it is part of one itself
    std::atomic<bool> taken;
  };

  int64_t start(int64_t tile) const {
    return tile < panels_ ? tile * width_ : std::min(n_, factored_ + (tile - panels_) * width_);
  }
  State& state(int64_t i, int64_t j) const { return state_[i * (i + 1) / 2 + j]; }

  bool is_over() const {
    return finished_.load(std::memory_order_acquire) == count_ * (count_ + 1) / 2 ||
           stopped_.load(std::memory_order_acquire);
  }
  int64_t steps_of(int64_t j) const { return std::min(j + 1, panels_); }
  bool is_final(int64_t i, int64_t j) const {
    return state(i, j).steps.load(std::memory_order_acquire) == j + 1;
  }

  // Whether a tile that has made so many steps can make the next one.
  bool can_go_on(int64_t i, int64_t j, int64_t step) const {
    if (step == steps_of(j)) return false;
    return step < j ? is_final(i, step) && is_final(j, step) : i == j || is_final(j, j);
  }

  struct Place {
    int64_t i, j;
  };

  // The tile to work on; i is below 0 when none can go on. After those that the next diagonal tile
  // waits for come the others in the thread's last column, whose updates share an operand that its
  // cache still holds. Else the one that lags behind most comes first, so that the last columns
  // don't pile up work for the end.
  Place choose(int64_t column) const {
    Place choice{-1, -1};
    int64_t fewest = panels_ + 1;
    const auto consider = [&](int64_t i, int64_t j) {
      const State& tile = state(i, j);
      const int64_t step = tile.steps.load(std::memory_order_relaxed);
      if (step >= fewest || tile.taken.load(std::memory_order_relaxed)) return;
      if (can_go_on(i, j, step)) choice = {i, j}, fewest = step;
    };
    const int64_t next = next_diagonal_.load(std::memory_order_relaxed);
    if (next < panels_) {
      for (int64_t j = 0; j <= next; ++j) consider(next, j);
    }
    if (choice.i >= 0) return choice;
    if (column >= 0) {
      for (int64_t i = column; i < count_; ++i) consider(i, column);
    }
    if (choice.i >= 0) return choice;
    for (int64_t j = 0; j < count_; ++j) {
      for (int64_t i = j; i < count_; ++i) consider(i, j);
    }
    return choice;
  }

  // False when no tile can go on now. column is that of the thread's last tile.
  template <class Update, class Finish>
  bool advance_one(int64_t& column, Update& update, Finish& finish) {
    const auto [i, j] = choose(column);
    if (i < 0) return false;
    column = j;
    State& tile = state(i, j);
    if (tile.taken.exchange(true, std::memory_order_acquire)) return true;
    // Others may have moved it before it was taken.
    const int64_t first = tile.steps.load(std::memory_order_relaxed);
    int64_t step = first;
    while (step < std::min(j, panels_) && can_go_on(i, j, step)) ++step;
    if (step > first) update(i, j, Range{first, step - first});
    if (step == j && can_go_on(i, j, step)) {
      finish(i, j);
      if (stopped_.load(std::memory_order_acquire)) return true;  // the tile stays taken
      if (i == j) next_diagonal_.store(j + 1, std::memory_order_relaxed);
      ++step;
    }
    tile.steps.store(int32_t(step), std::memory_order_release);
    if (step > first && step == steps_of(j)) finished_.fetch_add(1, std::memory_order_acq_rel);
    tile.taken.store(false, std::memory_order_release);
    moves_.fetch_add(1, std::memory_order_release);
    return true;
  }

  int64_t n_, factored_, width_, panels_, count_;
  Buffer<State> state_;
  alignas(64) std::atomic<int64_t> finished_{0};  // tiles without further steps
  std::atomic<int64_t> moves_{0}, next_diagonal_{0};
  std::atomic<bool> stopped_{false};
};

}  // namespace dod
