// Solves with a whole factor on all threads. The solution has the same bits whatever their number.
#pragma once

#include <limits>

#include "core/roz/panel_solve.hpp"
#include "src/roz/division.hpp"

namespace dod::roz {

// The supernodes on which a step of the solve runs.
constexpr Range kAllSupernodes{0, std::numeric_limits<int64_t>::max()};
constexpr Range kNoSupernodes{0, 0};

template <class T, class I>
struct SolveTask {
  Kind kind;
  Supernodes<T, I> factor;
  Matrix<T> x;  // the right-hand sides in the factor's order, which the solution replaces
  int threads;

  Operation operation = Operation::kPlain;  // of the matrix
  // The steps: with L, with D if there is one, and with what mirrors L, or U. Between two calls the
  // rows are in the factor's order, without the interchanges of pivots.
  Range forward = kAllSupernodes, diagonal = kAllSupernodes, backward = kAllSupernodes;

  const Division* division = nullptr;  // of the factor; null: the call makes its own
};

// Returns 0, or -2 when memory is short; x is then as it was. Compiled in solve.cpp for every
// element and integer type.
template <class T, class I>
int64_t solve(const SolveTask<T, I>& task);

}  // namespace dod::roz
