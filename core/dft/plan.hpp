// What the transforms of lines have in common: their plans, and how an array's lines lie.
#pragma once

#include <cstdint>
#include <memory>
#include <new>

namespace dod {

enum Direction : int32_t { kForward, kBackward };

// What depends on a line's length alone. It never changes, so threads may share it.
struct Plan {
  virtual ~Plan() = default;
};
using PlanPointer = std::unique_ptr<const Plan>;

// A new plan, or null when memory is short.
template <class P, class... Arguments>
const Plan* make_plan(Arguments... arguments) {
  std::unique_ptr<P> plan(new (std::nothrow) P(arguments...));
  return plan && plan->complete() ? plan.release() : nullptr;
}

// Lines of an array: their elements lie `stride` apart, the lines themselves `distance`.
template <class T>
struct Lines {
  T* first;
  int64_t stride, distance;
};

}  // namespace dod
