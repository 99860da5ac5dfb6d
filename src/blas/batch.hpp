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
  int64_t size(int64_t g) const { return std::max<int64_t>(given_size(g), 0); }
  int64_t given_size(int64_t g) const { return sizes_[g]; }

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
constexpr double kLarge = 5;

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
void run_cut(Stretch::Cut from, Stretch::Cut to, int64_t first, const Task& task) {
  const int64_t pieces = task.pieces.count();
  const auto run = [&](int64_t problem, int64_t count, int64_t start, int64_t end) {
    if (start < end) task.run_slice({first + problem, count}, task.pieces.slice(start, end));
  };
  if (from.problem == to.problem) return run(from.problem, 1, from.piece, to.piece);
  if (from.piece > 0) run(from.problem++, 1, from.piece, pieces);
  run(from.problem, to.problem - from.problem, 0, pieces);
  run(to.problem, 1, 0, to.piece);
}

// A run of groups, with what its problems have to share.
struct Section {
  Range groups;
  int64_t problems;
  double portions, pieces;
  bool any_large;
};

// Does the problems of the chosen groups, each as describe(group) says; the first of them has the
// number `first`. Large ones have a team of their own. The others lie end to end, and one team
// shares that line evenly: a problem is cut only where one thread's share ends and the next begins.
template <class Describe>
class GroupsToShare {
 public:
  GroupsToShare(const Groups& groups, Range chosen, int64_t first, int32_t domain,
                const Describe& describe)
      : groups_(groups),
        chosen_(chosen),
        first_(first),
        domain_(domain),
        describe_(describe),
        count_(int(std::clamp<int64_t>(chosen.length, 0, kSections))) {}

  void run() {
    survey();
    const double all = total(&Section::portions);
    const int threads = threads_for_portions(all, domain_);
    if (threads > 1) run_large(all / threads);
    run_rest();
  }

 private:
  // There can be as many groups as problems. Threads find their shares by sections, so that none
  // goes through all groups.
  static constexpr int kSections = 64;

  // Calls step(task, problems) for the groups of a section that have something to do.
  template <class Step>
  void each_task(const Section& section, int64_t first, const Step& step) const {
    Range problems{first, 0};
    for (int64_t g = section.groups.start; g < section.groups.end(); ++g) {
      problems = {problems.end(), groups_.size(g)};
      if (problems.length == 0) continue;
      const auto task = describe_(g);
      if (task.portions() > 0) step(task, problems);
    }
  }

  void survey() {
    constexpr double kPortions = 0.005;  // what it takes to look at a group
    const int threads = threads_for_portions(kPortions * double(chosen_.length), domain_);
    run_parts(count_, threads, [&](int64_t i) {
      const Range part = balanced_range(chosen_.length, i, count_);
      Section section{{chosen_.start + part.start, part.length}, 0, 0, 0, false};
      for (int64_t g = section.groups.start; g < section.groups.end(); ++g) {
        section.problems += groups_.size(g);
      }
      each_task(section, 0, [&](const auto& task, Range problems) {
        add(task, problems, section);
        section.any_large |= task.is_alone(0);
      });
      sections_[i] = section;
    });
  }
  template <class Task>
  static void add(const Task& task, Range problems, Section& section) {
    section.portions += task.portions() * double(problems.length);
    section.pieces += double(task.pieces.count()) * double(problems.length);
  }
  double total(double Section::*amount) const {
    double sum = 0;
    for (int i = 0; i < count_; ++i) sum += sections_[i].*amount;
    return sum;
  }

  void run_large(double share) {
    share_ = share;
    int64_t first = first_;
    for (int i = 0; i < count_; first += sections_[i++].problems) {
      Section& section = sections_[i];
      if (!section.any_large) continue;
      section.portions = section.pieces = 0;
      each_task(section, first, [&](const auto& task, Range problems) {
        task.is_alone(share) ? task.run_alone(problems) : add(task, problems, section);
      });
    }
  }

  void run_rest() const {
    const double all = total(&Section::portions);
    if (all <= 0) return;
    const double threads = threads_for_portions(all, domain_);
    run_team(int(std::min(threads, total(&Section::pieces))), [&](Member me) {
      const double begin = all * me.index / me.size;
      const double end = me.index + 1 < me.size ? all * (me.index + 1) / me.size : INFINITY;
      double start = 0;
      int64_t first = first_;
      for (int i = 0; i < count_ && start < end; ++i) {
        const Section& section = sections_[i];
        if (start + section.portions > begin) run_between(begin, end, section, start, first);
        start += section.portions;
        first += section.problems;
      }
    });
  }

  // What lies between two positions on the line in a section that starts at a third one.
  void run_between(double begin, double end, const Section& section, double start,
                   int64_t first) const {
    each_task(section, first, [&](const auto& task, Range problems) {
      if (start >= end || task.is_alone(share_)) return;
      const Stretch stretch{start, task.portions(), problems.length, task.pieces.count()};
      start = stretch.end();
      if (start > begin) {
        run_cut(stretch.nearest(begin), stretch.nearest(end), problems.start, task);
      }
    });
  }

  const Groups& groups_;
  const Range chosen_;
  const int64_t first_;
  const int32_t domain_;
  const Describe& describe_;
  const int count_;  // of sections
  double share_ = INFINITY;
  Section sections_[kSections];
};

// All groups at once. domain is the one whose setting limits the threads.
template <class Describe>
void share_batch(const Groups& groups, int32_t domain, const Describe& describe) {
  GroupsToShare(groups, {0, groups.count()}, 0, domain, describe).run();
}

// Each group after the one before it.
template <class Describe>
void share_in_order(const Groups& groups, int32_t domain, const Describe& describe) {
  int64_t first = 0;
  for (int64_t g = 0; g < groups.count(); first += groups.size(g++)) {
    GroupsToShare(groups, {g, 1}, first, domain, describe).run();
  }
}

}  // namespace dod
