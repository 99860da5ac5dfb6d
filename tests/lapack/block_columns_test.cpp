// The schedule of a factorization by block columns: every block receives the panels in their order,
// and nothing follows a step that stops it.
#include "src/lapack/block_columns.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

// The library keeps its own to itself; where threads run makes no difference here.
namespace dod {
int current_processor() { return 0; }
void leave_leader(int, int) {}
double time_lost() { return 0; }
}  // namespace dod

namespace {

// Runs a schedule of 40 blocks, of which 30 become panels, that stops in the one given. Returns how
// many panels came to be, or -1 when something was out of order.
int64_t panels_made(int threads, int64_t stops_in, int64_t* settled) {
  constexpr int64_t kWidth = 16, kBlocks = 40, kPanels = 30;
  dod::BlockColumns blocks(kBlocks * kWidth, kPanels * kWidth, kWidth, kWidth, threads);
  std::vector<std::atomic<int64_t>> received(kBlocks);
  std::atomic<int64_t> panels{0}, settles{0};
  std::atomic<bool> ended{false}, wrong{false};
  dod::run_team(threads, [&](dod::Member me) {
    const auto apply = [&](int64_t panel, int64_t block) {
      if (panel >= panels || received[block]++ != panel) wrong = true;
    };
    const auto factor = [&](int64_t block) {
      if (received[block] != block || panels != block || ended) wrong = true;
      if (block == stops_in) {
        ended = true;
        return blocks.stop();
      }
      ++panels;
    };
    blocks.run(me, apply, factor, [&](int64_t) { ++settles; });
  });
  *settled = settles;
  for (int64_t j = 0; stops_in < 0 && j < kBlocks; ++j) {
    if (received[j] != std::min(j, kPanels)) wrong = true;
  }
  return wrong ? -1 : panels.load();
}

TEST(BlockColumnsTest, KeepTheirOrderAndStop) {
  int64_t settled;
  for (int threads : {1, 2, 5, 16}) {
    for (int turn = 0; turn < 20; ++turn) {
      EXPECT_EQ(panels_made(threads, -1, &settled), 30) << threads;
      EXPECT_EQ(settled, 29);
      for (int64_t stop : {0, 7, 29}) {
        EXPECT_EQ(panels_made(threads, stop, &settled), stop) << threads;
        EXPECT_EQ(settled, 0);
      }
    }
  }
}

}  // namespace
