// Solves with a whole factor on all threads. The solution has the same bits whatever their number.
#pragma once

#include <limits>

#include "core/roz/panel_solve.hpp"
#include "src/roz/division.hpp"
#include "src/roz/panel_store.hpp"

namespace dod::roz {

// The supernodes on which a step of the solve runs.
constexpr Range kAllSupernodes{0, std::numeric_limits<int64_t>::max()};
constexpr Range kNoSupernodes{0, 0};

template <class T, class I>
struct SolveTask {
  Kind kind;
  Supernodes<T, I> factor;
  Matrix<T> x;  // the right-hand sides, which the solution replaces
  int threads;

  Operation operation = Operation::kPlain;  // of the matrix
  // The steps: with L, with D if there is one, and with what mirrors L, or U. Between two calls the
  // rows are in the factor's order, without the interchanges of pivots.
  Range forward = kAllSupernodes, diagonal = kAllSupernodes, backward = kAllSupernodes;

  // In another order than the factor's, the right-hand sides stand in b: row i of the factor has
  // row b_rows[i] of them, and row x_rows[i] of the solution, all from 0.
  Matrix<const T> b = {};
  const I *b_rows = nullptr, *x_rows = nullptr;

  const Division* division = nullptr;  // of the factor; null: the call makes its own
  // Has the factor's values, which are not in memory then. Null: they are.
  const PanelStore* store = nullptr;
};

// Returns 0; -2 when memory is short, and x is as it was; or -11 when the file could not be read,
// and x is of no use. Compiled in solve.cpp for every element and integer type.
template <class T, class I>
int64_t solve(const SolveTask<T, I>& task);

}  // namespace dod::roz
