// Calls with many independent problems: how they are described, and how a team shares them.
#pragma once

#include <algorithm>

#include "src/blas/team.hpp"

namespace dod {

// A caller's integers, which have 64 bits or, where narrow is not 0, 32.
class Integers {
 public:
  Integers(const int64_t* values) : values_(values) {}
  Integers(const void* values, int32_t narrow) : values_(values), narrow_(narrow != 0) {}
  int64_t operator[](int64_t i) const {
    return narrow_ ? static_cast<const int32_t*>(values_)[i] : static_cast<const int64_t*>(values_)[i];
  }

 private:
  const void* values_;
  bool narrow_ = false;
};

// The operands of a strided batch, indexed like the array of addresses of a grouped one.
template <class T>
struct Strided {
  T* first;
  int64_t stride;
  T* operator[](int64_t problem) const { return first + problem * stride; }
};
template <class T>
Strided(T*, int64_t) -> Strided<T>;

// The problems of a call are numbered through its groups; those of a group share their parameters.
struct Groups {
  int64_t count;
  Integers sizes;

  Groups(const void* count, const void* sizes, int32_t narrow)
      : count(Integers(count, narrow)[0]), sizes(sizes, narrow) {}
  explicit Groups(const int64_t* batch_size) : count(1), sizes(batch_size) {}
};

// Runs run(group, problem) for every problem. The groups take their turn; threads(group) threads share the
// problems of one.
template <class Threads, class Run>
void run_groups(const Groups& groups, Threads threads, Run run) {
  int64_t first = 0;
  for (int64_t group = 0; group < groups.count; ++group) {
    const int64_t size = groups.sizes[group];
    if (size <= 0) continue;
    // A problem that is alone is not run within a team, so that its routine can have one.
    split(size, std::min<int64_t>(threads(group), size), [=](Slice problems) {
      for (int64_t i = 0; i < problems.length; ++i) run(group, first + problems.start + i);
    });
    first += size;
  }
}

// The same for groups that need not wait for each other: one team deals out all problems in turn.
template <class Run>
void run_together(const Groups& groups, int threads, Run run) {
  int64_t total = 0;
  for (int64_t group = 0; group < groups.count; ++group) total += groups.sizes[group];
  if (total <= 0) return;
  run_team(std::min<int64_t>(threads, total), [=](Member member) {
    int64_t group = 0, end = groups.sizes[0];
    for (int64_t problem = member.index; problem < total; problem += member.size) {
      while (end <= problem) end += groups.sizes[++group];
      run(group, problem);
    }
  });
}

}  // namespace dod
