// The library's teams of threads: how a routine takes one, how many threads it deserves, and how
// its members share their work and meet. Everything that binds to an OpenMP region stands here.
#pragma once

#include <dod/serv.h>
#include <omp.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <utility>

#include "core/service/profile.hpp"
#include "core/service/share.hpp"
#include "core/service/spin.hpp"
#include "src/service/system.hpp"

namespace dod {

// ---- Members

// What the members of a team have in common while it stands.
struct alignas(64) Meeting {
  std::atomic<uint32_t> arrived{0}, held{0};
  alignas(64) std::atomic<int64_t> drawn{0};
};

// One of several who share something evenly.
struct Worker {
  int index, size;

  // Its run of n items; blocks of items stay whole.
  Range share(int64_t n, int64_t block = 1) const { return balanced_range(n, index, size, block); }
};

// One thread of a team. OpenMP may grant fewer threads than asked for, so shares follow from size.
// A team of one behaves like any other, also inside somebody else's parallel region.
class Member : public Worker {
 public:
  Member(int index, int size, Meeting& meeting) : Worker{index, size}, meeting_(&meeting) {}

  // Waits until all members have come here. What each wrote before, everyone can read afterwards.
  void meet() const {
    const uint32_t before = meeting_->held.load(std::memory_order_relaxed);
    const uint32_t arrivals = meeting_->arrived.fetch_add(1, std::memory_order_acq_rel) + 1;
    if (arrivals == (before + 1) * uint32_t(size)) {
      meeting_->drawn.store(0, std::memory_order_relaxed);
      meeting_->held.store(before + 1, std::memory_order_release);
    } else {
      spin_until([=, this] { return meeting_->held.load(std::memory_order_acquire) != before; });
    }
  }

  // Draws the next part of the work: 0, 1, 2 and so on, each for one member only. After a meeting
  // they start from 0 again.
  int64_t next_part() const { return meeting_->drawn.fetch_add(1, std::memory_order_relaxed); }

 private:
  Meeting* meeting_;
};

// ---- Teams

// What a thread's regions asked for: the threads of the last one, which the runtime keeps at hand,
// and how many smaller teams have had the use of them since.
struct Standing {
  int threads, smaller_teams;
};
inline thread_local Standing standing = {0, 0};

// How many threads had a processor each, lately. Beside other programs some members of a team lose
// theirs for milliseconds, and all others wait. As many threads as there are free processors take a
// fraction of the time.
class Crowd {
 public:
  // For a team that begins: whether its members are to tell what time they lost.
  bool asks() {
    if (now() - asked_ < kWindow) return false;
    asked_ = now();
    return true;
  }
  void note(int threads, double lost) {
    // The first answers after a change are about the time before it. They come at once, and don't
    // count.
    if (!std::exchange(settled_, true) || lost == 0) return;
    constexpr double kFree = 2. / 3;  // a thread that has less of a processor is one too many
    free_threads_ = std::max(threads - int(lost + kFree), 1);
    changed_ = now();
    asked_ = 0;
    settled_ = false;
  }
  // After a while the next team tries all processors again.
  int free_threads() {
    if (free_threads_ < kAll && now() - changed_ > kRest) *this = {};
    return free_threads_;
  }

 private:
  // The processor's counter begins anew when the machine has slept, which looks like a long time.
  static uint64_t now() { return __builtin_ia32_rdtsc(); }

  static constexpr uint64_t kWindow = 90'000'000, kRest = 1'500'000'000;  // cycles: 30 ms and 0.5 s
  static constexpr int kAll = INT32_MAX;
  int free_threads_ = kAll;
  bool settled_ = false;
  uint64_t asked_ = 0, changed_ = 0;
};
inline constinit thread_local Crowd crowd;

// The runtime takes microseconds to drop threads from a region and to gather them again, so a few
// smaller teams in a row leave the others idle instead. It stands apart because a function with a
// region asks OpenMP for its thread's number first, which small calls would wait for.
template <class Work>
[[gnu::noinline]] void fork_team(int threads, const Work& work) {
  constexpr int kPatience = 16;
  const bool smaller = threads < standing.threads;
  standing.smaller_teams = smaller ? standing.smaller_teams + 1 : 0;
  if (!smaller || standing.smaller_teams > kPatience) standing.threads = threads;
  const int leader = current_processor();
  Meeting meeting;
  const bool asks = crowd.asks();
  std::atomic<double> lost{0};
  int granted = 1;
#pragma omp parallel num_threads(standing.threads)
  {
    if (asks) lost.fetch_add(time_lost(), std::memory_order_relaxed);
    const int index = omp_get_thread_num();
    const int size = std::min(omp_get_num_threads(), threads);
    if (index == 0) granted = omp_get_num_threads();
    if (index > 0) leave_leader(leader, index);
    if (index < size) work(Member(index, size, meeting));
  }
  if (asks) crowd.note(granted, lost);
}

// Sends all members but the first few to sleep. Otherwise they would wait for the next team for
// 0.2 s, and want a processor all the time. Within a region these are somebody else's.
[[gnu::noinline]] inline void dismiss_members(int kept) {
  if (omp_in_parallel()) return;
#pragma omp parallel num_threads(standing.threads)
  if (omp_get_thread_num() >= kept) kmp_set_blocktime(0);
  standing.threads = kept;
}

// Runs work(member) on every thread of a team; with one thread it is called here, without a fork.
template <class Work>
void run_team(int threads, const Work& work) {
  if (threads > 1) return fork_team(threads, work);
  Meeting meeting;
  work(Member(0, 1, meeting));
}

// Runs work(part) for each part of a number of them. Every thread begins with one of its own; who
// is done early takes more.
template <class Work>
void run_parts(int64_t parts, int threads, const Work& work) {
  run_team(int(std::min<int64_t>(parts, threads)), [&](Member me) {
    for (int64_t part = me.index; part < parts; part = me.size + me.next_part()) work(part);
  });
}

// The same where all parts take about as long. Every thread has a run of them, so that it meets at
// the next call what its caches hold from this one; who is done early takes from the other runs.
template <class Work>
void run_even_parts(int64_t parts, int threads, const Work& work) {
  constexpr int kMostRuns = 64;  // members of a larger team share them
  struct alignas(64) Run {
    int64_t taken;
  } runs[kMostRuns];
  threads = std::max(int(std::min<int64_t>(parts, threads)), 1);
  for (int i = 0; i < std::min(threads, kMostRuns); ++i) runs[i].taken = 0;
  run_team(threads, [&](Member me) {
    if (parts == me.size) return work(me.index);
    const int count = std::min(me.size, kMostRuns);
    for (int turn = 0; turn < count; ++turn) {
      const int owner = (me.index + turn) % count;
      const Range run = balanced_range(parts, owner, count);
      const std::atomic_ref<int64_t> taken(runs[owner].taken);
      for (int64_t i; (i = taken.fetch_add(1, std::memory_order_relaxed)) < run.length;) {
        work(run.start + i);
      }
    }
  });
}

// Runs work(slice) on every thread's balanced slice of a vector of n.
template <class Work>
void split(int64_t n, int threads, const Work& work) {
  run_team(threads, [&](Member me) {
    const Range share = me.share(n);
    work(Slice{share.start, share.length, n});
  });
}

// ---- How many threads
//
// The answer can change within a call, since other programs come and go, and any thread may change
// the settings. Who makes room for threads asks once.

// What a call asks of the processor: multiplications, each with an addition, at the speed at which
// matrix products do them in double precision, and bytes that are read or written once.
struct Cost {
  double multiplications = 0, bytes = 0;

  // In portions of work, each of which takes one thread some 2 us.
  double portions() const {
    constexpr double kMultiplications = 50 * 50 * 50, kBytes = 128 << 10;
    return multiplications / kMultiplications + bytes / kBytes;
  }
};

// From so many portions on a team mostly saves time, and from a few more on a third of it.
constexpr double kLeastPortions = 2;

// Of the threads that a call wants, those that it gets beside other programs.
inline int threads_in_crowd(int wanted, double portions) {
  // With more portions for each of these, all threads are done earlier, even if some have to share.
  constexpr double kMostEach = 4000;
  if (wanted == 1) return 1;
  const int free = crowd.free_threads();
  if (std::max(wanted, standing.threads) <= free || portions > kMostEach * free) return wanted;
  // Where the caller wants the same results again, the team has to be the same, too.
  if (dod_serv_cbwr_get(1) != kBranchOff) return wanted;
  if (standing.threads > free) dismiss_members(free);
  return std::min(wanted, free);
}

// What choose() returns on a quiet machine. A plan outlives the crowd that it was made in, and so
// does work whose threads are chosen by the cost of one of its many steps.
template <class Choose>
auto choose_for_long(const Choose& choose) {
  const Crowd now = std::exchange(crowd, {});
  const auto chosen = choose();
  crowd = now;
  return chosen;
}

// Where the caller has fixed the number of threads, work of so many portions has them all.
constexpr double kLeastFixed = 0.25;

// The threads that this many portions or more deserve. To wake several takes hardly longer than to
// wake one, so that each portion gets two. domain is the one whose setting limits them.
[[gnu::noinline]] inline int threads_for_much(double portions, int32_t domain, double least) {
  const bool fixed = !dod_serv_get_dynamic();
  if (!fixed && portions < least) return 1;
  const int most = dod_serv_domain_get_max_threads(domain);
  if (fixed) return most;
  return threads_in_crowd(int(std::min<double>(std::ceil(2 * portions), most)), portions);
}

// The same for any number of them. Small calls find out here, without a call of their own.
inline int threads_for_portions(double portions, int32_t domain, double least = kLeastPortions) {
  return portions < kLeastFixed ? 1 : threads_for_much(portions, domain, least);
}
inline int threads_for(Cost cost, int32_t domain = DOD_DOMAIN_ALL, double least = kLeastPortions) {
  return threads_for_portions(cost.portions(), domain, least);
}

// The same for a BLAS routine on vectors of n. price is less than 1 where an element takes less
// time than the sum of two vectors.
template <class T>
int threads_for(int64_t n, double price = 1) {
  return threads_for({.bytes = price * double(n) * sizeof(T)}, DOD_DOMAIN_BLAS);
}

// While it lives, routines get no more threads from the calling one.
class ThreadLimit {
 public:
  explicit ThreadLimit(int threads) : before_(dod_serv_set_num_threads_local(threads)) {}
  ~ThreadLimit() { dod_serv_set_num_threads_local(before_); }
  ThreadLimit(const ThreadLimit&) = delete;

 private:
  const int before_;
};

}  // namespace dod
