// The factored columns of fronts that a process has: all of them in memory or, of a factor in
// files, one front's after the other.
#pragma once

#include "src/cpds/solver.hpp"

namespace dod::cpds {

template <class T, class I>
class FrontColumns {
 public:
  FrontColumns(const Plan<I>& plan, const Factor<I>& factor)
      : plan_(plan),
        values_(reinterpret_cast<T*>(factor.fronts.get())),
        file_(factor.files ? &factor.files->fronts : nullptr),
        in_memory_(count(plan, file_)) {}

  // The values of a triangle that need room in memory.
  static int64_t count(const Plan<I>& plan, bool in_file) {
    if (!in_file) return plan.factor_values;
    int64_t largest = 0;
    for (const Front<I>& front : plan.fronts) {
      largest = std::max(largest, front.holding.factor_values);
    }
    return largest;
  }

  // One of the triangles. A front's columns begin with its place in the factor.
  T* triangle(const Front<I>& front, int side) const {
    return values_ + side * in_memory_ - (file_ ? front.factor : 0);
  }

  // The way of a front to the file and back. Without a file there is nothing to do.
  bool write(const Front<I>& front, int side) const {
    return !file_ || file_->write(place(front, side), triangle(front, side) + front.factor,
                                  front.holding.factor_values * int64_t(sizeof(T)));
  }
  bool read(const Front<I>& front, int side) const {
    return !file_ || file_->read(place(front, side), triangle(front, side) + front.factor,
                                 front.holding.factor_values * int64_t(sizeof(T)));
  }

 private:
  int64_t place(const Front<I>& front, int side) const {
    return (side * plan_.factor_values + front.factor) * int64_t(sizeof(T));
  }

  const Plan<I>& plan_;
  T* const values_;
  const TemporaryFile* const file_;
  const int64_t in_memory_;
};

}  // namespace dod::cpds
