// Calls with many independent problems: how they are described, and how a team shares them. A
// routine says for each group what a problem costs, where it may be cut, and what does it:
//
//   const Groups groups(group_count, group_sizes, narrow);
//   share_batch(groups, DOD_DOMAIN_ALL, [=](int64_t g) {
//     const int64_t order = n[g];
//     return Task{Cost{.multiplications = ...}, kWhole,
//                 [=](int64_t problem, Slice) { /* a[problem], on the calling thread */ },
//                 [=](int64_t problem) { /* the same on all threads */ }};
//   });
//
// describe(g) is called often, also for the cost alone: it only reads the group's parameters.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <type_traits>

#include "core/service/batched.hpp"
#include "src/service/team.hpp"

namespace dod {

// ---- What a caller gives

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

// The problems of a call are numbered through its groups; those of a group share their parameters.
class Groups {
 public:
  Groups(const void* count, const void* sizes, int32_t narrow)
      : count_(Integers(count, narrow)[0]), sizes_(sizes, narrow) {}
  explicit Groups(const int64_t* batch_size) : count_(1), sizes_(batch_size) {}

  int64_t count() const { return count_; }
  int64_t size(int64_t g) const { return std::max<int64_t>(sizes_[g], 0); }

 private:
  int64_t count_;
  Integers sizes_;
};

// ---- What a routine makes of it

// The items of a problem that threads can share, cut at multiples of granule.
struct Pieces {
  int64_t length, granule = 1;

  int64_t count() const { return (length + granule - 1) / granule; }
  Slice slice(int64_t from, int64_t to) const {
    const int64_t start = from * granule;
    return {start, std::min(to * granule, length) - start, length};
  }
};
constexpr Pieces kWhole{1};

// From so many portions of work on, a problem that is more than a thread's share of the call has a
// team of its own: it makes up for the fork and for what its threads exchange.
constexpr double kLarge = 10;

// What is done to each problem of a group.
template <class Run, class Team = std::nullptr_t>
struct Task {
  Cost cost;      // of one problem
  Pieces pieces;  // none where there is nothing to do
  // run(problem, slice) does a slice on the calling thread; or run(problems, slice) the same slice
  // of several in a row, for kernels that are chosen once for all of them.
  Run run;
  Team team = {};  // team(problem) does a whole problem on all threads
  double large = kLarge;

  double portions() const { return pieces.length > 0 ? cost.portions() : 0; }

  bool is_alone(double share) const {
    return !std::is_null_pointer_v<Team> && portions() > std::max(large, share);
  }
  void run_alone(Range problems) const {
    if constexpr (!std::is_null_pointer_v<Team>) {
      for (int64_t i = problems.start; i < problems.end(); ++i) team(i);
    }
  }
  void run_slice(Range problems, Slice slice) const {
    if constexpr (std::is_invocable_v<Run, Range, Slice>) {
      if (problems.length > 0) run(problems, slice);
    } else {
      for (int64_t i = problems.start; i < problems.end(); ++i) run(i, slice);
    }
  }
};
template <class Run>
Task(Cost, Pieces, Run) -> Task<Run>;
template <class Run, class Team>
Task(Cost, Pieces, Run, Team) -> Task<Run, Team>;
template <class Run, class Team>
Task(Cost, Pieces, Run, Team, double) -> Task<Run, Team>;

// What vector kernels cost that go through so many elements in so many calls.
template <class T>
Cost vector_cost(int64_t elements, int calls = 1) {
  constexpr double kCall = 40;  // elements that take as long as a call
  return {.bytes = (double(elements) + kCall * calls) * sizeof(T) / 3};
}

// ---- How a team shares it

// The problems of a group on the line that a team shares, where each is as long as it costs.
struct Stretch {
  double start, portions;
  int64_t problems, pieces;  // pieces of each

  double end() const { return start + portions * double(problems); }

  // The cut that is nearest to a position; threads whose shares meet there find the same one.
  struct Cut {
    int64_t problem, piece;
  };
  Cut nearest(double position) const {
    const double distance = (position - start) / portions;
    if (distance <= 0) return {0, 0};
    if (distance >= double(problems)) return {problems, 0};
    const int64_t problem = int64_t(distance);
    const int64_t piece = int64_t((distance - double(problem)) * double(pieces) + 0.5);
    return piece < pieces ? Cut{problem, piece} : Cut{problem + 1, 0};
  }
};

// Does what lies between two cuts of a group whose first problem has the number `first`.
template <class Task>
void run_between(Stretch::Cut from, Stretch::Cut to, int64_t first, const Task& task) {
  const int64_t pieces = task.pieces.count();
  const auto run = [&](int64_t problem, int64_t count, int64_t start, int64_t end) {
    if (start < end) task.run_slice({first + problem, count}, task.pieces.slice(start, end));
  };
  if (from.problem == to.problem) return run(from.problem, 1, from.piece, to.piece);
  if (from.piece > 0) run(from.problem++, 1, from.piece, pieces);
  run(from.problem, to.problem - from.problem, 0, pieces);
  run(to.problem, 1, 0, to.piece);
}

// What there is to share.
struct Load {
  double portions = 0, pieces = 0;

  template <class Task>
  void add(const Task& task, Range problems) {
    portions += task.portions() * double(problems.length);
    pieces += double(task.pieces.count()) * double(problems.length);
  }
};

// Does the problems of the chosen groups, each as describe(group) says; the first of them has the
// number `first`. Large ones have a team of their own. The others lie end to end, and one team
// shares that line evenly: a problem is cut only where one thread's share ends and the next begins.
template <class Describe>
void share_groups(const Groups& groups, Range chosen, int64_t first, int32_t domain,
                  const Describe& describe) {
  const auto each_task = [&](auto step) {
    Range problems{first, 0};
    for (int64_t g = chosen.start; g < chosen.end(); ++g) {
      problems = {problems.end(), groups.size(g)};
      if (problems.length == 0) continue;
      const auto task = describe(g);
      if (task.portions() > 0) step(task, problems);
    }
  };
  Load load;
  bool any_large = false;
  each_task([&](const auto& task, Range problems) {
    load.add(task, problems);
    any_large |= task.is_alone(0);
  });

  double share = INFINITY;  // of one thread, if that matters
  const int most = threads_for_portions(load.portions, domain);
  if (any_large && most > 1) {
    share = load.portions / most;
    load = {};
    each_task([&](const auto& task, Range problems) {
      task.is_alone(share) ? task.run_alone(problems) : load.add(task, problems);
    });
  }
  if (load.portions <= 0) return;

  const double total = load.portions;
  const int threads = int(std::min<double>(threads_for_portions(total, domain), load.pieces));
  run_team(threads, [&](Member me) {
    const double begin = total * me.index / me.size;
    const double end = me.index + 1 < me.size ? total * (me.index + 1) / me.size : INFINITY;
    double start = 0;
    each_task([&](const auto& task, Range problems) {
      if (start >= end || task.is_alone(share)) return;
      const Stretch stretch{start, task.portions(), problems.length, task.pieces.count()};
      start = stretch.end();
      if (start > begin) {
        run_between(stretch.nearest(begin), stretch.nearest(end), problems.start, task);
      }
    });
  });
}

// All groups at once. domain is the one whose setting limits the threads.
template <class Describe>
void share_batch(const Groups& groups, int32_t domain, const Describe& describe) {
  share_groups(groups, {0, groups.count()}, 0, domain, describe);
}

// Each group after the one before it.
template <class Describe>
void share_in_order(const Groups& groups, int32_t domain, const Describe& describe) {
  int64_t first = 0;
  for (int64_t g = 0; g < groups.count(); first += groups.size(g++)) {
    share_groups(groups, {g, 1}, first, domain, describe);
  }
}

}  // namespace dod
