// How the members of a team meet and draw parts: every part once, whatever team OpenMP grants.
#include "src/service/team.hpp"

#include <gtest/gtest.h>
#include <omp.h>

#include <atomic>
#include <cstdlib>
#include <vector>

#include "tests/kit/process.hpp"

namespace {

// So many members of each team share their processors with other programs.
std::atomic<int> sharing{0};

}  // namespace

// The library keeps its own to itself; where threads run makes no difference here.
namespace dod {
int current_processor() { return 0; }
void leave_leader(int, int) {}
double time_lost() { return omp_get_thread_num() < sharing ? 0.5 : 0; }
}  // namespace dod

namespace {

// In each round everyone draws parts, of which each is to come once, and adds to plain numbers that
// all read after the meeting. Returns the team's size, or 0 when something was wrong.
int meet_many_times(int threads) {
  constexpr int kRounds = 100, kParts = 7;
  std::atomic<int> wrong{0}, granted{0};
  std::vector<int> draws(kParts), words(threads);
  dod::run_team(threads, [&](dod::Member me) {
    granted = me.size;
    for (int round = 1; round <= kRounds; ++round) {
      for (int64_t part; (part = me.next_part()) < kParts;) ++draws[part];
      words[me.index] = round;
      me.meet();
      for (int draw : draws) wrong += draw != round;
      for (int i = 0; i < me.size; ++i) wrong += words[i] != round;
      me.meet();
    }
  });
  return wrong ? 0 : granted.load();
}

TEST(Team, DrawsEveryPartOnceBetweenMeetings) {
  for (int threads : {1, 2, 5, 9, 3}) EXPECT_EQ(meet_many_times(threads), threads);
}

TEST(Team, WorksInSomebodysRegion) {
  for (int levels : {1, 2}) {
    omp_set_max_active_levels(levels);
    std::atomic<int> right{0};
#pragma omp parallel num_threads(3)
    right += meet_many_times(4) == (levels == 1 ? 1 : 4);
    EXPECT_EQ(right, 3) << levels;
  }
}

FRESH_CASE(ask_for_five) { std::exit(meet_many_times(5)); }
TEST(Team, WorksWithFewerThreadsThanAskedFor) {
  EXPECT_EQ(test::run_fresh("ask_for_five", {{"OMP_THREAD_LIMIT", "3"}}).status, 3);
}

TEST(Team, GrowsWithTheWork) {
  const auto threads = [](double portions) {
    return dod::threads_for_portions(portions, DOD_DOMAIN_ALL);
  };
  dod::crowd = {};  // whatever the machine is doing
  dod_serv_set_dynamic(1);
  const int most = dod_serv_get_max_threads();
  EXPECT_EQ(threads(1.9), 1);
  EXPECT_EQ(threads(2), std::min(4, most));
  EXPECT_EQ(threads(1000), most);
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(7);
  EXPECT_EQ(threads(0.2), 1);
  EXPECT_EQ(threads(0.3), 7);
}

// Runs teams until small work gets another number of threads, and returns that.
int threads_after_change(int before) {
  int threads = before;
  dod::spin_until([&] {
    dod::run_team(threads, [](dod::Member) {});
    threads = dod::threads_for_portions(1000, DOD_DOMAIN_ALL);
    return threads != before;
  });
  return threads;
}

TEST(Team, LeavesSharedProcessorsToOthers) {
  const auto threads = [](double portions) {
    return dod::threads_for_portions(portions, DOD_DOMAIN_ALL);
  };
  dod::crowd = {};
  dod_serv_set_dynamic(1);
  const int most = dod_serv_get_max_threads();
  if (most < 4) GTEST_SKIP() << "too few processors";
  sharing = 4;
  EXPECT_EQ(threads_after_change(most), most - 2);
  sharing = 0;
  EXPECT_EQ(threads(2), std::min(4, most - 2));
  EXPECT_EQ(threads(100'000), most) << "so much work gains from shared processors, too";
  EXPECT_EQ(dod::choose_for_long([&] { return threads(1000); }), most);
  EXPECT_EQ(threads(1000), most - 2);
  ASSERT_TRUE(dod_serv_cbwr_set("AUTO"));
  EXPECT_EQ(threads(1000), most) << "the same results need the same threads";
  dod_serv_cbwr_set("OFF");
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(7);
  EXPECT_EQ(threads(1000), 7);
  dod_serv_set_dynamic(1);
  dod_serv_set_num_threads(most);
  EXPECT_EQ(threads_after_change(most - 2), most) << "after a while all are tried again";
  dod_serv_set_dynamic(0);
}

TEST(Team, RunsEveryPartOnce) {
  for (int64_t parts : {0, 1, 6, 1000}) {
    for (int threads : {1, 4, 70}) {
      std::vector<std::atomic<int>> runs(parts);
      dod::run_parts(parts, threads, [&](int64_t part) { ++runs[part]; });
      dod::run_even_parts(parts, threads, [&](int64_t part) { ++runs[part]; });
      for (const auto& count : runs) EXPECT_EQ(count, 2);
    }
  }
}

// Nobody ends his first part before all have one, so that none can be taken from another's run.
TEST(Team, BeginsWithPartsOfItsOwn) {
  constexpr int kThreads = 4, kParts = 100;
  for (int call = 0; call < 2; ++call) {
    std::vector<int64_t> first(kThreads, -1);
    std::atomic<int> begun{0};
    dod::run_even_parts(kParts, kThreads, [&](int64_t part) {
      int64_t& own = first[omp_get_thread_num()];
      if (own >= 0) return;
      own = part;
      ++begun;
      dod::spin_until([&] { return begun == kThreads; });
    });
    EXPECT_EQ(first, (std::vector<int64_t>{0, 25, 50, 75}));
  }
}

}  // namespace
