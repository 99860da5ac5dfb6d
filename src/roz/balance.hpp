// The choice of a scaling where the analysis has found one whose factors lie far apart, on one
// process or on many.
//
// These factors may have grown from row to row. That is right where solutions grow as well, as in
// recurrences. Where the end of a chain acts back on its start, as in boundary value problems, it
// makes a poor system of a good one, and factors that only balance rows and columns serve. Only a
// solve tells: each factorization that begins with these is tried out.
#pragma once

#include <algorithm>

#include "src/roz/context.hpp"

namespace dod::roz {

// The balanced scaling, if a factorization of these values is to begin with it. Then it needs no
// factors far apart either.
template <class T, class Solver>
std::optional<Scaling> find_balance(const Solver& solver, const void* values, int threads,
                                    FactorState& factor) {
  const auto is_wide = [](const Scaling& scaling) {
    constexpr int kMost = sizeof(Real<T>) == sizeof(float) ? 24 : 40;  // corrections cope with less
    if (scaling.columns.empty()) return false;
    const auto [least, most] = std::minmax_element(scaling.columns.begin(), scaling.columns.end());
    return *most - *least > kMost;
  };
  const bool wanted = factor.balanced ? *factor.balanced : is_wide(solver.scaling);
  if (!wanted) return {};
  if (!factor.balanced) factor.scaling = {};
  Scaling scaling = factor.scaling;
  if (scaling.columns.empty()) scaling = neutral_scaling(solver.pattern());
  balance(solver.pattern(), solver.columns, static_cast<const T*>(values), threads, scaling,
          factor.schur ? solver.marked.data() : nullptr);
  if (!is_wide(scaling)) return scaling;
  factor.scaling = {};
  return {};
}

}  // namespace dod::roz
