// Calls with many independent problems: how they are described, and how a team shares them.
#pragma once

#include <algorithm>

#include "src/service/team.hpp"

namespace dod {

// A caller's integers, which have 64 bits or, where narrow is not 0, 32.
class Integers {
 public:
  Integers(const int64_t* values) : values_(values) {}
  Integers(const void* values, int32_t narrow) : values_(values), narrow_(narrow != 0) {}
  int64_t operator[](int64_t i) const {
    return narrow_ ? static_cast<const int32_t*>(values_)[i]
                   : static_cast<const int64_t*>(values_)[i];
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

// What is done to each problem of a group. It has so many pieces, and run(problem, slice) does some
// of them; all of them where it must stay whole.
template <class Run>
struct Task {
  int64_t pieces;
  int64_t elements;  // of a vector that would take as long
  bool whole;
  Run run;

  int64_t cost() const { return pieces > 0 ? elements : 0; }
};
template <class Run>
Task(int64_t, int64_t, bool, Run) -> Task<Run>;

// What the call of a vector kernel costs beside its elements, in elements.
constexpr int64_t kCall = 40;

// Does the problems of these groups, each as describe(group) says; the first of them has the number
// `first`. They lie end to end, and a team shares that line evenly: a problem is cut only where one
// thread's share ends and the next begins.
template <class T, class Describe>
void share_problems(const Groups& groups, Range chosen, int64_t first, Describe describe) {
  int64_t total = 0;
  for (int64_t g = chosen.start; g < chosen.end(); ++g)
    total += groups.sizes[g] * describe(g).cost();
  if (total <= 0) return;

  run_team(threads_for<T>(total, 1.0 / 3), [=](Member member) {
    const Range share = balanced_range(total, member.index, member.size);
    int64_t problem = first, start = 0;  // of a group on the line
    for (int64_t g = chosen.start; start < share.end(); ++g) {
      const auto task = describe(g);
      const int64_t size = groups.sizes[g], cost = task.cost();
      // The first piece after a cut so far from the start of a problem.
      const auto piece = [&](int64_t distance) {
        return task.whole ? task.pieces
                          : int64_t(double(distance) / double(cost) * double(task.pieces));
      };
      int64_t i = cost > 0 ? std::max<int64_t>(share.start - start, 0) / cost : size;
      for (int64_t at = start + i * cost; i < size && at < share.end(); ++i, at += cost) {
        const int64_t from = at < share.start ? piece(share.start - at) : 0;
        const int64_t to = at + cost > share.end() ? piece(share.end() - at) : task.pieces;
        task.run(problem + i, Slice{from, to - from, task.pieces});
      }
      problem += size;
      start += size * cost;
    }
  });
}

// The same for all groups, each after the one before it.
template <class T, class Describe>
void run_groups(const Groups& groups, Describe describe) {
  int64_t first = 0;
  for (int64_t g = 0; g < groups.count; first += groups.sizes[g++]) {
    share_problems<T>(groups, {g, 1}, first, describe);
  }
}

}  // namespace dod
