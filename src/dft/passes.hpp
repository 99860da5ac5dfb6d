// Ways through an array: to all of its lines along one dimension, shared among a team.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>

#include "src/dft/descriptor.hpp"

namespace dod {

// Axes that together lead to many places. Those that continue each other become one.
class Axes {
 public:
  void add(Axis axis) {
    if (axis.length == 1) return;
    for (Axis* other = axes_.data(); other < axes_.data() + count_; ++other) {
      if (continues(*other, axis)) {
        other->length *= axis.length;
        return;
      }
      if (continues(axis, *other)) {
        axis.length *= other->length;
        *other = axis;
        return;
      }
    }
    axes_[count_++] = axis;
  }
  const Axis* begin() const { return axes_.data(); }
  const Axis* end() const { return begin() + count_; }

 private:
  static bool continues(const Axis& first, const Axis& then) {
    return then.input_stride == first.length * first.input_stride &&
           then.output_stride == first.length * first.output_stride;
  }

  // No array has more axes that are longer than 1.
  std::array<Axis, 64> axes_;
  int count_ = 0;
};

// Some neighbours among the places: where the first one lies in the input and in the output, and
// how far apart they are.
struct Run {
  int64_t count;
  int64_t input, output;
  int64_t input_distance, output_distance;
};

// Neighbours should be enough to fill registers, and then as close as possible.
inline bool has_better_neighbours(const Axis& a, const Axis& b) {
  constexpr int64_t kEnough = 8;
  const int64_t a_count = std::min(a.length, kEnough), b_count = std::min(b.length, kEnough);
  return a_count != b_count ? a_count > b_count
                            : std::abs(a.output_stride) < std::abs(b.output_stride);
}

// Calls visit(run) for the worker's share of all places, with at most as many neighbours at a time
// as asked for. It returns a status, and the first that is not 0 ends the walk. Neighbouring
// elements fill a cache line or two, which threads should not share.
template <class Visit>
int32_t walk(const Worker& me, const Axes& axes, int64_t most, Visit visit,
             int64_t neighbours = 8) {
  Axis beside = {1, 0, 0};
  const Axis* chosen = nullptr;
  int64_t total = 1;
  for (const Axis& axis : axes) {
    total *= axis.length;
    if (!chosen || has_better_neighbours(axis, beside)) {
      beside = axis;
      chosen = &axis;
    }
  }
  const Range mine = me.size == 1
                         ? Range{0, total}
                         : me.share(total, std::abs(beside.output_stride) == 1 ? neighbours : 1);
  for (int64_t place = mine.start; place < mine.end();) {
    const int64_t first = place % beside.length;
    Run run = {std::min({beside.length - first, mine.end() - place, most}),
               first * beside.input_stride, first * beside.output_stride, beside.input_stride,
               beside.output_stride};
    int64_t rest = place / beside.length;
    for (const Axis& axis : axes) {
      if (&axis == chosen) continue;
      run.input += rest % axis.length * axis.input_stride;
      run.output += rest % axis.length * axis.output_stride;
      rest /= axis.length;
    }
    if (const int32_t status = visit(run)) return status;
    place += run.count;
  }
  return 0;
}

// Whether threads had better take whole parts than share each: they have equally much to do, or at
// least so many parts each that one more for some of them takes no longer than to exchange numbers.
inline bool balances(int64_t parts, int threads, int64_t least_each = 2) {
  return parts % threads == 0 || parts >= least_each * threads;
}

// The steps of a team's work, each of which needs the one before. After a failure the others are
// left out.
class Steps {
 public:
  // work() returns a status.
  template <class Work>
  void take(const Member& me, Work work) {
    take_last(work);
    me.meet();
  }
  // Nobody waits for the others after the team's last step.
  template <class Work>
  void take_last(Work work) {
    if (failure_) return;
    if (const int32_t status = work()) failure_ = status;
  }
  int32_t status() const { return failure_; }

 private:
  std::atomic<int32_t> failure_ = 0;
};

}  // namespace dod
