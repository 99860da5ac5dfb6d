// The numerical factorization on all threads. Each supernode is finished by one of them: it fetches
// what earlier supernodes change in it, in an order of their own, so that the factor has the same
// bits whatever their number.
#pragma once

#include "core/roz/panel_factor.hpp"

namespace dod::roz {

template <class T, class I>
struct FactorizationTask {
  Kind kind;
  Supernodes<T, I> factor;
  Updates<I> updates;
  Entries<T, I> entries;
  Schedule<I> schedule;
  int threads;

  Real<T> least_pivot = 0;  // smaller pivots are replaced by it, but for Cholesky
  // The supernode with which a Schur complement begins, or -1. It only receives what the earlier
  // ones change; a second call with `trailing` set factorizes what the first one left there.
  int64_t schur = -1;
  bool trailing = false;

  bool prints_progress = false;
  int64_t total = 0;  // what stands for 100 %: rows times columns of all panels, in blocks; 0: that

  // The supernodes to factorize have a 1 here; the others are as an earlier call has left them.
  // Null for all.
  const char* wanted = nullptr;
  // What became of each one's pivots; null for nothing.
  Pivots* outcomes = nullptr;

  // What is wanted of the diagonals of the matrix and of the factor; null for nothing.
  T *matrix_diagonal = nullptr, *pivots = nullptr;
  // A word for each supernode, which becomes 1 when it is finished; null: the call has its own.
  I* done = nullptr;
};

struct FactorizationResult {
  // 0; the column, from 1 in the factor's order, that spoils a Cholesky factorization; -1 for
  // another failure; -2 when memory is short; -13 when the progress callback asked to stop.
  int64_t error = 0;
  Pivots pivots;
};

// Compiled in factorize.cpp for every element and integer type.
template <class T, class I>
FactorizationResult factorize(const FactorizationTask<T, I>& task);

}  // namespace dod::roz
