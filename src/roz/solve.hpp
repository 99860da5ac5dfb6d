// Solves with a whole factor on all threads.
#pragma once

#include "core/roz/panel_solve.hpp"

namespace dod::roz {

template <class T, class I>
struct SolveTask {
  Kind kind;
  Supernodes<T, I> factor;
  Matrix<T> x;  // the right-hand sides in the factor's order, which the solution replaces
  int threads;
};

// Returns 0, or -2 when memory is short. Compiled in solve.cpp for every element and integer type.
template <class T, class I>
int64_t solve(const SolveTask<T, I>& task);

}  // namespace dod::roz
