// The teams that a descriptor's node offers to callbacks.
#include <dod/dft.h>

#include <atomic>
#include <mutex>
#include <set>
#include <tuple>

#include "tests/kit/threaded.hpp"

namespace {

// node_ and services_ are reached through descriptor_, which is all that TearDown frees, so
// neither may be used after it.
class DftServices : public test::ThreadedTest {
 protected:
  void SetUp() override {
    ThreadedTest::SetUp();
    dod_dft_dfticreatedescriptor_d_1d(&descriptor_, DOD_DFT_COMPLEX, 8);
    node_ = *reinterpret_cast<dod_dft_node**>(descriptor_);  // the first word leads to it
    services_ = node_->services;
    most_ = services_->get_max_threads();
    // With two threads, CutTeamsIntoGroups would get (2 - 1) / 2 = 0 groups and divide by zero. A
    // failure here skips the test's body.
    ASSERT_GT(most_, 2);
  }
  void TearDown() override {
    dod_dft_dftifreedescriptor(&descriptor_);
    ThreadedTest::TearDown();
  }

  dod_dft_descriptor* descriptor_ = nullptr;
  dod_dft_node* node_;
  dod_dft_services* services_;
  int32_t most_;
};

// The status repeats what the team size says, 0 for several threads and -5 for one, so that it can
// be held against the number of calls.
int64_t count_calls(int64_t, int64_t threads, void* calls) {
  ++*static_cast<std::atomic<int64_t>*>(calls);
  return threads > 1 ? 0 : -5;
}

TEST_F(DftServices, SizeTeamsByTheirItems) {
  // Returns how often the callback ran, which stands for the size of the team.
  const auto threads = [&](auto run) {
    std::atomic<int64_t> calls = 0;
    const int64_t status = run(&calls);
    EXPECT_EQ(status, calls > 1 ? 0 : -5);
    return calls.load();
  };
  for (const bool dynamic : {false, true}) {
    services_->set_dynamic(dynamic);
    EXPECT_EQ(services_->get_dynamic(), dynamic);
    const int64_t most = services_->get_max_threads();
    const auto plain = [&](int64_t n) {
      return threads([&](void* calls) { return services_->parallel_for(n, count_calls, calls); });
    };
    EXPECT_EQ(plain(0), 1);
    EXPECT_EQ(plain(1), 1);
    // Two items shrink the team only when dynamic is on: with a limit of 8, 2 calls instead of 8.
    EXPECT_EQ(plain(2), dynamic ? std::min<int64_t>(2, most) : most);
    EXPECT_EQ(plain(1000), most);
    EXPECT_EQ(
        threads([&](void* calls) { return services_->parallel_for_capped(2, count_calls, calls); }),
        std::min<int64_t>(2, most));
    // The flag caps the team by itself; 0 leaves the decision to the dynamic setting.
    for (const int32_t capped : {0, 1}) {
      EXPECT_EQ(threads([&](void* calls) {
                  return services_->parallel_for_flagged(capped, 2, count_calls, calls);
                }),
                capped || dynamic ? std::min<int64_t>(2, most) : most);
    }
  }
}

TEST_F(DftServices, ShareAnAreaAndMeet) {
  struct Task {
    dod_dft_services* services;
    std::atomic<int> wrong = 0;
  } task = {services_};
  const auto run = [](void* shared, int64_t thread, int64_t threads, void* argument) -> int64_t {
    auto& task = *static_cast<Task*>(argument);
    auto* arrived = static_cast<std::atomic<int64_t>*>(shared);
    for (int64_t round = 1; round <= 20; ++round) {
      // The count goes on from round to round, so the area has to start at zero: 4 threads bring
      // it to 12 in round 3.
      ++*arrived;
      task.services->barrier(0);
      if (*arrived != round * threads) ++task.wrong;
      // Holds back the increments of the next round until all threads have compared; otherwise a
      // quick one could raise the count before a slow one reads it.
      task.services->barrier(0);
      task.services->barrier(-1);  // nobody waits here
    }
    // Just the last thread returns nonzero, so the 11 expected below shows that a single thread's
    // status reaches the caller.
    return thread == threads - 1 ? 11 : 0;
  };
  EXPECT_EQ(services_->parallel_for_shared(most_, run, &task), 11);
  EXPECT_EQ(services_->parallel_for_shared_capped(most_, run, &task), 11);
  EXPECT_EQ(task.wrong, 0);
  services_->barrier(0);  // outside any team
}

TEST_F(DftServices, CutTeamsIntoGroups) {
  using Place = std::tuple<int64_t, int64_t, int64_t, int64_t>;
  struct Task {
    std::mutex mutex;
    std::set<Place> places;
    std::set<std::pair<int64_t, void*>> areas;
  };
  const auto run = [](void* area, int64_t groups, int64_t group, int64_t threads, int64_t thread,
                      void* argument) -> int64_t {
    auto& task = *static_cast<Task*>(argument);
    const std::lock_guard lock(task.mutex);
    task.places.insert({groups, group, threads, thread});
    // Threads left over report a group beyond the last and are kept out. As the set holds pairs,
    // it has one entry for each group only if its members all saw the same area.
    if (group < groups) task.areas.insert({group, area});
    return 0;
  };
  {
    // Pairs, and those that are left over.
    Task task;
    // With 8 threads this makes 3 groups of 8 / 3 = 2; threads 6 and 7 land in group 3, one past
    // the last, as members 0 and 1.
    const int64_t groups = (most_ - 1) / 2;
    EXPECT_EQ(services_->parallel_for_grouped(0, most_, groups, run, &task), 0);
    std::set<Place> expected;
    for (int64_t thread = 0; thread < most_; ++thread) {
      const int64_t members = most_ / groups;
      expected.insert({groups, thread / members, members, thread % members});
    }
    EXPECT_EQ(task.places, expected);
    EXPECT_EQ(int64_t(task.areas.size()), groups) << "one area for each group";
  }
  {
    // More groups than threads: each thread is one.
    Task task;
    EXPECT_EQ(services_->parallel_for_grouped(0, most_, most_ + 1, run, &task), 0);
    EXPECT_EQ(int64_t(task.places.size()), most_);
    EXPECT_TRUE(task.places.count({most_, most_ - 1, 1, 0}));
  }
  {
    Task task;
    EXPECT_EQ(services_->parallel_for_grouped(1, 1, 0, run, &task), 0);
    EXPECT_EQ(task.places, (std::set<Place>{{1, 0, 1, 0}}));
  }
}

// A null get_dynamic is what gets the table filled again: with barrier alone cleared, the call
// leaves it null.
TEST_F(DftServices, AreFilledOnce) {
  services_->barrier = nullptr;
  dod_dft_bless_node_thr(node_);
  EXPECT_EQ(services_->barrier, nullptr);
  const auto cache_size = services_->cache_size;
  services_->get_dynamic = nullptr;
  dod_dft_bless_node_thr(node_);
  EXPECT_NE(services_->barrier, nullptr);
  EXPECT_EQ(services_->cache_size, cache_size);
  EXPECT_GT(cache_size(1), 0);
  EXPECT_EQ(services_->always_zero(), 0);
}

}  // namespace
