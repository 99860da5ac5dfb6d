// The factorization of one triangle by square tiles without a common step: every thread has columns
// of tiles of its own, so that a tile and what it is updated with stay in that thread's caches, and
// helps with others only when those have nothing to do. Whole block columns would not do, because
// those of a triangle hold less and less work.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <memory>

#include "core/service/buffer.hpp"
#include "core/service/share.hpp"
#include "core/service/spin.hpp"
#include "src/service/team.hpp"

namespace dod {

class Tiles {
 public:
  // The most panels that a tile receives at once. More would keep its thread from what others wait
  // for.
  static constexpr int64_t kMostPanels = 4;

  // Cuts n rows and columns, of which the first factored ones become panels.
  Tiles(int64_t n, int64_t factored, int64_t width)
      : n_(n),
        factored_(factored),
        width_(width),
        panels_((factored + width - 1) / width),
        count_(panels_ + (n - factored + width - 1) / width),
        state_(allocate<State>(count_ * (count_ + 1) / 2)),
        final_(allocate<std::atomic<int64_t>>(count_)) {
    if (state_) std::uninitialized_value_construct_n(state_.get(), count_ * (count_ + 1) / 2);
    if (final_) std::uninitialized_value_construct_n(final_.get(), count_);
  }
  explicit operator bool() const { return state_ && final_; }

  // A width with which so many threads find tiles enough, and that whole tiles of the products
  // fill.
  static int64_t width_for(int64_t n, int threads, int64_t least, int64_t most) {
    const int64_t across = std::max(16, int(4 * std::sqrt(double(threads))));
    return std::clamp((n / across + 23) / 24 * 24, least, most);
  }

  // Tiles in a column of the matrix, and the rows, or columns, of one or several.
  int64_t count() const { return count_; }
  int64_t width() const { return width_; }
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
  void run(Worker me, Update update, Finish finish) {
    while (!is_over()) {
      const int64_t before = moves_.load(std::memory_order_acquire);
      if (advance_one(me, update, finish)) continue;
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

  // What a tile can do next: receive panels, and then be finished.
  struct Next {
    int64_t panels;
    bool finish;
  };
  Next next_of(int64_t i, int64_t j, int64_t step) const {
    const int64_t in_row = final_[i].load(std::memory_order_acquire);
    const int64_t in_column = final_[j].load(std::memory_order_acquire);
    const int64_t ready = std::min({in_row, in_column, j}) - step;
    const int64_t panels = std::clamp<int64_t>(ready, 0, kMostPanels);
    return {panels, j < panels_ && step + panels == j && (i == j || in_column > j)};
  }

  struct Place {
    int64_t i, j;
  };

  // The tile to work on; i is below 0 when none can go on. After those that the next diagonal tile
  // waits for come the thread's own: first any that can be finished, because others wait for it,
  // then those with the most to receive.
  Place choose(Worker me) const {
    Place choice{-1, -1};
    int64_t best = 0;
    const auto consider = [&](int64_t i, int64_t j) {
      const State& tile = state(i, j);
      if (tile.taken.load(std::memory_order_relaxed)) return;
      const Next next = next_of(i, j, tile.steps.load(std::memory_order_relaxed));
      const int64_t worth = next.finish ? kMostPanels + count_ - j : next.panels;
      if (worth > best) choice = {i, j}, best = worth;
    };
    const auto consider_columns = [&](int64_t first, int64_t step) {
      for (int64_t j = first; j < count_; j += step) {
        for (int64_t i = j; i < count_; ++i) consider(i, j);
      }
    };
    const int64_t next = next_diagonal_.load(std::memory_order_relaxed);
    if (next < panels_) {
      for (int64_t j = 0; j <= next; ++j) consider(next, j);
    }
    if (best == 0) consider_columns(me.index, me.size);
    if (best == 0) consider_columns(0, 1);
    return choice;
  }

  // False when no tile can go on now.
  template <class Update, class Finish>
  bool advance_one(Worker me, Update& update, Finish& finish) {
    const auto [i, j] = choose(me);
    if (i < 0) return false;
    State& tile = state(i, j);
    if (tile.taken.exchange(true, std::memory_order_acquire)) return true;
    // Others may have moved it before it was taken.
    const int64_t step = tile.steps.load(std::memory_order_relaxed);
    const Next next = next_of(i, j, step);
    if (next.panels > 0) update(i, j, Range{step, next.panels});
    if (next.finish) {
      finish(i, j);
      if (stopped_.load(std::memory_order_acquire)) return true;  // the tile stays taken
      if (i == j) next_diagonal_.store(j + 1, std::memory_order_relaxed);
      final_[i].store(j + 1, std::memory_order_release);
    }
    const int64_t steps = step + next.panels + next.finish;
    tile.steps.store(int32_t(steps), std::memory_order_release);
    if (steps > step && steps == std::min(j + 1, panels_)) {
      finished_.fetch_add(1, std::memory_order_acq_rel);
    }
    tile.taken.store(false, std::memory_order_release);
    moves_.fetch_add(1, std::memory_order_release);
    return true;
  }

  int64_t n_, factored_, width_, panels_, count_;
  Buffer<State> state_;
  Buffer<std::atomic<int64_t>> final_;            // in each row, the tiles that are part of panels
  alignas(64) std::atomic<int64_t> finished_{0};  // tiles without further steps
  std::atomic<int64_t> moves_{0}, next_diagonal_{0};
  std::atomic<bool> stopped_{false};
};

}  // namespace dod
