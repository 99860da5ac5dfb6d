// Factors whose rows have to wait for good pivots, wherever these are. Fronts can't take such rows
// in, so process 0 makes such a factor alone, with the solver for one process.
#pragma once

#include "src/cpds/solver.hpp"

namespace dod::cpds {

// What became of the pivots of a factorization.
struct PivotReport {
  roz::Pivots pivots;
  double smallest = INFINITY;  // of those that could have waited for rows behind them

  void add(const roz::Pivots& some, bool can_wait) {
    pivots += some;
    if (can_wait) smallest = std::min(smallest, some.smallest);
  }
  // Those of all processes.
  void gather(const Communicator& all) {
    int64_t counts[] = {pivots.replaced, pivots.positive, pivots.negative};
    all.sum(counts, 3);
    pivots.replaced = counts[0], pivots.positive = counts[1], pivots.negative = counts[2];
    double sizes[] = {smallest, pivots.smallest, -pivots.largest};
    all.least(sizes, 3);
    smallest = sizes[0], pivots.smallest = sizes[1], pivots.largest = -sizes[2];
  }
};

// Looks at the pivots of a distributed factor. If some should have waited, process 0 makes a factor
// with which all solves go on, and `pivots` are those of that one. Where it can't, the distributed
// factor stays. All processes call this; both are compiled in postponed.cpp for every type.
template <class T, class I>
int32_t postpone(Solver<I>& solver, const PivotReport& report, roz::Pivots& pivots);

// Solves in place with that factor, on process 0. The rows are those of the matrix when they have
// moved to its diagonal.
template <class T, class I>
int32_t solve_postponed(const Factor<I>& factor, Operation operation, int part, const Matrix<T>& x);

}  // namespace dod::cpds
