// A large product on all cores: A and B are packed once for the whole team, one block of the inner
// dimension after another, and tiles of C are computed from the shared panels. Work is taken from
// one numbered list by whoever is free, so no thread waits for a slow one at a barrier. The same
// serves a sum of two products, and products of which only one triangle is wanted.
#pragma once

#include <atomic>
#include <numeric>
#include <optional>

#include "core/blas/gemm_memory.hpp"
#include "core/service/buffer.hpp"
#include "core/service/spin.hpp"
#include "src/blas/gemm.hpp"

namespace dod {

// Panels of a whole team are large, and few teams work at once.
inline constinit PanelMemory panel_memory(2);

// The list runs through rounds. A round multiplies one block of the inner dimension into one region
// of C; in its middle the panels of the next round are packed into the other half of the memory. A
// task only ever waits for tasks that stand before it, so the list ends with any number of threads,
// and each tile of C is updated in the order of the rounds, whoever does it.
template <class T>
class PanelQueue {
 public:
  // The second product, if there is one, has the sizes and the C of the first. triangle is kLower,
  // kUpper or, for all of C, 0.
  PanelQueue(const Product<T>& p, int threads, uint32_t triangle = 0,
             const Product<T>* second = nullptr)
      : p_(p),
        terms_{Operands<T>(p), Operands<T>(second ? *second : p)},
        packers_(threads),
        triangle_(triangle) {
    core::initialize_kernel_info(dod_serv_cpu_detect(), info_);
    blas_gemm_buffers sizes;
    core::initialize_buffers(info_, sizes);
    depth_ = std::min(sizes.block_k, p.k);
    panel_a_ = sizes.desc_a, panel_b_ = sizes.desc_b;
    panel_a_.ld = panel_b_.ld = depth_;

    const int64_t most = kPanelBytes / int64_t(depth_ * sizeof(T));
    region_rows_ = parts(p.m, most), region_cols_ = parts(p.n, most);
    blocks_ = parts(p.k, depth_);
    rounds_ = second ? 2 * blocks_ : blocks_;
    const int64_t rows = parts(p.m, region_rows_), cols = parts(p.n, region_cols_);
    tile_rows_ = parts(rows, sizes.block_m);
    // As many columns of tiles as share the tiles of a round evenly. A triangle has about half of
    // them, so it takes them half as wide.
    const int64_t even = (triangle ? 2 : 1) * threads / std::gcd(tile_rows_, int64_t(threads));
    tile_cols_ = parts(parts(cols, kTileCols<T>), even) * even;

    half_ = round_up(rows, info_.block_rows) * depth_;
    half_b_ = round_up(cols, info_.block_cols) * depth_;
    all_rounds_ = rounds_ * region_rows_ * region_cols_;
    const int64_t counters = 2 * all_rounds_ + tiles();
    counters_ = allocate<std::atomic<int32_t>>(counters);
    panels_.emplace(panel_memory, 2 * (half_ + half_b_));
    if (!ready()) return;
    std::uninitialized_fill_n(counters_.get(), counters, 0);
    packed_ = counters_.get(), computed_ = packed_ + all_rounds_,
    tile_round_ = computed_ + all_rounds_;
  }

  // Whether there was memory for the panels.
  bool ready() const { return panels_->get() && counters_; }

  // What every thread of the team runs.
  void work() {
    const int64_t packing = 2 * packers_, each = packing + tiles();
    const int64_t total = packing + all_rounds_ * each;
    for (int64_t task; (task = next_.fetch_add(1, std::memory_order_relaxed)) < total;) {
      if (task < packing) {
        pack(0, task);
        continue;
      }
      const int64_t round = (task - packing) / each, place = (task - packing) % each;
      const int64_t before = tiles() / 2;
      if (place < before) {
        compute(round, place);
      } else if (place >= before + packing) {
        compute(round, place - packing);
      } else if (round + 1 < all_rounds_) {
        pack(round + 1, place - before);
      }
    }
  }

 private:
  // Panels of two rounds fit the third-level cache together.
  static constexpr int64_t kPanelBytes = 5 << 20;
  template <class E>
  static constexpr int64_t kTileCols = 4096 / sizeof(E);

  static int64_t parts(int64_t n, int64_t size) { return (n + size - 1) / size; }
  static int64_t round_up(int64_t n, int64_t unit) { return parts(n, unit) * unit; }
  int64_t tiles() const { return tile_rows_ * tile_cols_; }

  // What a round works on.
  struct Round {
    Range rows, cols, depth;
    const Operands<T>* term;
    bool first;
    int half;
  };
  Round round_of(int64_t number) const {
    const int64_t region = number / rounds_, place = number % rounds_, l = place % blocks_ * depth_;
    return {balanced_range(p_.m, region % region_rows_, region_rows_),
            balanced_range(p_.n, region / region_rows_, region_cols_),
            {l, std::min(depth_, p_.k - l)},
            &terms_[place / blocks_],
            place == 0,
            int(number % 2)};
  }

  // Whether nothing of a block of C is wanted.
  bool is_outside(Range rows, Range cols) const {
    return triangle_ == kUpper   ? rows.start >= cols.end()
           : triangle_ == kLower ? cols.start >= rows.end()
                                 : false;
  }

  blas_matrix_desc panel_a(const Round& r) const {
    blas_matrix_desc panel = panel_a_;
    panel.base = reinterpret_cast<char*>(panels_->get() + r.half * half_);
    return panel;
  }
  blas_matrix_desc panel_b(const Round& r) const {
    blas_matrix_desc panel = panel_b_;
    panel.base = reinterpret_cast<char*>(panels_->get() + 2 * half_ + r.half * half_b_);
    return panel;
  }

  void pack(int64_t number, int64_t piece) {
    if (number >= 2) wait_for(computed_[number - 2], tiles());  // it used the same memory
    const Round r = round_of(number);
    if (!is_outside(r.rows, r.cols)) pack_piece(r, piece);
    packed_[number].fetch_add(1, std::memory_order_release);
  }

  void pack_piece(const Round& r, int64_t piece) {
    const T one(1);
    if (piece < packers_) {
      const Range rows = balanced_range(r.rows.length, piece, packers_, info_.block_rows);
      const auto source =
          view(r.term->a, r.rows.start + rows.start, r.depth.start, rows.length, r.depth.length);
      const auto target = view(panel_a(r), 0, rows.start, r.depth.length, rows.length);
      info_.pack_a(&source, &target, &one);
    } else {
      const Range cols =
          balanced_range(r.cols.length, piece - packers_, packers_, info_.block_cols);
      const auto source =
          view(r.term->b, r.depth.start, r.cols.start + cols.start, r.depth.length, cols.length);
      const auto target = view(panel_b(r), 0, cols.start, r.depth.length, cols.length);
      info_.pack_b(&source, &target, &one);
    }
  }

  void compute(int64_t number, int64_t tile) {
    const Round r = round_of(number);
    const Range rows =
        balanced_range(r.rows.length, tile % tile_rows_, tile_rows_, info_.block_rows);
    const Range cols =
        balanced_range(r.cols.length, tile / tile_rows_, tile_cols_, info_.block_cols);
    const int64_t row = r.rows.start + rows.start, col = r.cols.start + cols.start;
    if (!is_outside({row, rows.length}, {col, cols.length})) {
      wait_for(packed_[number], 2 * packers_);
      wait_for(tile_round_[tile], number);
      const auto a = view(panel_a(r), 0, rows.start, r.depth.length, rows.length);
      const auto b = view(panel_b(r), 0, cols.start, r.depth.length, cols.length);
      auto c = view(terms_[0].c, row, col, rows.length, cols.length);
      c.flags = triangle_;
      const int64_t diagonal = row - col;
      const T beta = r.first ? p_.beta : T(1);
      info_.compute_packed(&r.term->alpha, &a, &b, &beta, &c, &diagonal);
    }
    tile_round_[tile].store(int32_t(number + 1), std::memory_order_release);
    computed_[number].fetch_add(1, std::memory_order_release);
  }

  static void wait_for(const std::atomic<int32_t>& counter, int64_t value) {
    spin_until([&] { return counter.load(std::memory_order_acquire) >= value; });
  }

  const Product<T> p_;
  const Operands<T> terms_[2];
  blas_kernel_info<T> info_;
  const int64_t packers_;
  const uint32_t triangle_;
  int64_t depth_, blocks_;             // of the inner dimension
  int64_t rounds_, all_rounds_;        // for a region, and in all
  int64_t region_rows_, region_cols_;  // regions of C
  int64_t tile_rows_, tile_cols_;      // tiles of a region
  int64_t half_, half_b_;              // elements that the panels of a round take
  blas_matrix_desc panel_a_, panel_b_;
  std::optional<Panels<T>> panels_;
  Buffer<std::atomic<int32_t>> counters_;
  std::atomic<int32_t>*packed_, *computed_;  // pieces and tiles done, by round
  std::atomic<int32_t>* tile_round_;         // rounds that a tile has had
  alignas(64) std::atomic<int64_t> next_{0};
};

// False, with nothing done, when there was no memory for the panels.
template <class T>
bool run_queue(const Product<T>& p, int threads, uint32_t triangle = 0,
               const Product<T>* second = nullptr) {
  PanelQueue<T> queue(p, threads, triangle, second);
  if (!queue.ready()) {
    dod_serv_check_ptr_and_warn(nullptr, kGemmName<T>);
    return false;
  }
  run_team(threads, [&](Member) { queue.work(); });
  return true;
}

}  // namespace dod
