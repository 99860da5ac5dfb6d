// The loops of the statistics and data-fitting routines: every iteration once, in blocks by thread;
// ordered parts in order; sections once on every thread.
#include <dod/serv.h>
#include <dod/statistics.h>
#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

namespace {

struct Call {
  int64_t item, thread, threads;
};
// The loops carry its address as a plain int64_t. The lock covers calls, which threads fill at
// once; ordered is filled without it, because only the thread whose turn it is appends. turns is
// atomic since waiting threads read it outside their turn.
struct Context {
  std::mutex lock;
  std::vector<Call> calls;
  std::vector<int64_t> ordered;
  std::atomic<int64_t> turns = 0;
};

void note(int64_t item, int64_t thread, int64_t threads, int64_t context) {
  auto* const to = reinterpret_cast<Context*>(context);
  std::lock_guard guard(to->lock);
  to->calls.push_back({item, thread, threads});
}

// The types come from the first family, so a function of the second with another signature would
// not compile in kFamilies.
struct Family {
  decltype(&dod_qst_serv_threader_for) loop, ordered_loop;
  decltype(&dod_qst_serv_threader_sections) sections;
  decltype(&dod_qst_serv_threader_ordered) ordered;
  decltype(&dod_qst_serv_threader_get_num_threads_limit) limit;
};
#define FAMILY(prefix)                                                                                \
  {prefix##for, prefix##for_ordered, prefix##sections, prefix##ordered, prefix##get_num_threads_limit \
  }
const Family kFamilies[] = {FAMILY(dod_qst_serv_threader_), FAMILY(dod_df_serv_threader_)};

class Statistics : public testing::TestWithParam<Family> {
 protected:
  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_domain_set_num_threads(4, DOD_DOMAIN_ELW);
  }
  void TearDown() override { dod_serv_domain_set_num_threads(0, DOD_DOMAIN_ELW); }
};
INSTANTIATE_TEST_SUITE_P(Families, Statistics, testing::ValuesIn(kFamilies));

TEST_P(Statistics, LoopsRunEachIterationOnceInBlocks) {
  EXPECT_EQ(GetParam().limit(), 4);
  for (auto run : {GetParam().loop, GetParam().ordered_loop}) {
    // Zero, a negative number and a number above the limit of 4 from SetUp all give a team of 4.
    for (auto [asked, team] : {std::pair{2, 2}, {0, 4}, {-5, 4}, {5, 4}}) {
      for (int64_t n : {-1, 0, 1, 3, 10, 1000}) {
        Context context;
        run(n, asked, reinterpret_cast<int64_t>(&context), note);
        // Threads append in any mixture, but each one's own calls stay in the order it made them,
        // and a stable sort keeps that. Item i at place i then shows that the blocks ascend with
        // the thread number, without gaps or repeats.
        std::stable_sort(context.calls.begin(), context.calls.end(),
                         [](const Call& a, const Call& b) { return a.thread < b.thread; });
        ASSERT_EQ(int64_t(context.calls.size()), std::max<int64_t>(n, 0));
        for (int64_t i = 0; i < n; ++i) {
          EXPECT_EQ(context.calls[i].item, i);
          // Even when n is 1 or 3, the callback is told the size of the whole team, not how many
          // threads got work.
          EXPECT_EQ(context.calls[i].threads, team);
        }
      }
    }
  }
}

// What a callback of an ordered loop does in its turn.
void append(int64_t item, int64_t, int64_t, int64_t context) {
  auto* const to = reinterpret_cast<Context*>(context);
  to->ordered.push_back(item);
  ++to->turns;
}

template <int kFamily>
void append_in_order(int64_t item, int64_t thread, int64_t threads, int64_t context) {
  kFamilies[kFamily].ordered(item, thread, threads, context, append);
}

// The last iteration of a thread's block goes on until the next thread has had some turns.
template <int kFamily>
void append_and_stay(int64_t item, int64_t thread, int64_t threads, int64_t context) {
  append_in_order<kFamily>(item, thread, threads, context);
  // This relies on even blocks of the 1000 iterations: of 4 threads, thread 0 ends at 249 and
  // thread 1 at 499.
  const bool last = item == 1000 * (thread + 1) / threads - 1;
  // After item 249 there have been 250 turns and the thread waits for 254, so thread 1 must get
  // through four of its own while this callback still runs. A loop that let the next thread go on
  // only after the callback returned would hang here. The last thread has no successor and does
  // not wait.
  while (last && thread < threads - 1 && reinterpret_cast<Context*>(context)->turns < item + 5) {
    std::this_thread::yield();
  }
}

TEST_P(Statistics, OrderedPartsRunInOrder) {
  const auto callback =
      GetParam().loop == kFamilies[0].loop ? append_and_stay<0> : append_and_stay<1>;
  for (int threads : {1, 4}) {
    Context context;
    GetParam().ordered_loop(1000, threads, reinterpret_cast<int64_t>(&context), callback);
    ASSERT_EQ(context.ordered.size(), 1000u);
    for (int64_t i = 0; i < 1000; ++i) EXPECT_EQ(context.ordered[i], i);
  }
}

TEST_P(Statistics, OrderedLoopsWithinAnotherTeam) {
  // Each outer thread has its own context, and both loops may run at once, so each loop must count
  // its turns for itself.
  Context contexts[2];
#pragma omp parallel for num_threads(2)
  for (int t = 0; t < 2; ++t) {
    GetParam().ordered_loop(100, 1, reinterpret_cast<int64_t>(&contexts[t]), append_in_order<0>);
  }
  for (const Context& context : contexts) {
    ASSERT_EQ(context.ordered.size(), 100u);
    EXPECT_TRUE(std::is_sorted(context.ordered.begin(), context.ordered.end()));
  }
}

TEST_P(Statistics, SectionsRunOnceOnEachThread) {
  for (auto [asked, team] : {std::pair{3, 3}, {0, 4}, {9, 4}}) {
    Context context;
    GetParam().sections(asked, reinterpret_cast<int64_t>(&context), note);
    std::vector<int> seen(team, 0);
    for (const Call& call : context.calls) {
      EXPECT_EQ(call.item, call.thread);
      EXPECT_EQ(call.threads, team);
      // A thread number outside the team makes at() throw instead of writing past the vector.
      ++seen.at(call.thread);
    }
    EXPECT_EQ(seen, std::vector<int>(team, 1));
  }
}

}  // namespace
