// How a routine takes its team of threads: every driver of the library forks through here.
#pragma once

#include <dod/serv.h>
#include <omp.h>

#include <algorithm>
#include <cstdint>

#include "core/service/share.hpp"
#include "src/service/system.hpp"

namespace dod {

// One thread of a team. OpenMP may grant fewer threads than asked for, so shares are computed from
// size.
struct Member {
  int index, size;
};

// What a thread's regions asked for: the threads of the last one, which the runtime keeps at hand,
// and how many smaller teams have had the use of them since.
struct Standing {
  int threads, smaller_teams;
};
inline thread_local Standing standing = {0, 0};

// Runs work(member) on every thread of a parallel region, which exists even for one thread.
template <class Work>
void run_region(int threads, Work work) {
  standing.threads = threads;
  const int leader = current_processor();
#pragma omp parallel num_threads(threads)
  {
    const Member member{omp_get_thread_num(), omp_get_num_threads()};
    if (member.index > 0) leave_leader(leader, member.index);
    work(member);
  }
}

// Runs work(member) on every thread of a team; with one thread it is called here, without a fork.
template <class Work>
void run_team(int threads, Work work) {
  if (threads <= 1) return work(Member{0, 1});
  run_region(threads, work);
}

// The same for members that never meet at an OpenMP barrier. The runtime takes microseconds to drop
// threads from a region and to gather them again, so a few smaller teams in a row leave the others
// idle instead.
template <class Work>
void run_independently(int threads, Work work) {
  constexpr int kPatience = 16;
  if (threads <= 1) return work(Member{0, 1});
  const bool smaller = threads < standing.threads;
  standing.smaller_teams = smaller ? standing.smaller_teams + 1 : 0;
  const bool keeps = smaller && standing.smaller_teams <= kPatience;
  run_region(keeps ? standing.threads : threads, [=](Member member) {
    member.size = std::min(member.size, threads);
    if (member.index < member.size) work(member);
  });
}

// A run of consecutive logical elements of a vector of n.
struct Slice {
  int64_t start, length, n;

  // A backward vector is walked from its far end.
  template <class T>
  T* of(T* v, int64_t inc) const {
    return v + inc * (inc >= 0 ? start : start + length - n);
  }
};

// Runs work(slice) on every thread's balanced slice of a vector of n.
template <class Work>
void split(int64_t n, int threads, Work work) {
  run_independently(threads, [=](Member member) {
    const Range share = balanced_range(n, member.index, member.size);
    work(Slice{share.start, share.length, n});
  });
}

// The threads that a vector of n deserves: one for each chunk, from two chunks on. A chunk is what
// makes up for a fork, in bytes of the vector.
constexpr int64_t kVectorChunk = 16 << 10;

template <class T>
int threads_for(int64_t n, int64_t chunk_bytes = kVectorChunk) {
  const int64_t chunk = chunk_bytes / int64_t(sizeof(T));
  if (n < 2 * chunk) return 1;
  return std::min<int64_t>((n + chunk - 1) / chunk,
                           dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS));
}

}  // namespace dod
