// The units in which a matrix is factorized on many processes. They decide which pivots look good,
// and how far rounding errors grow on their way.
#pragma once

#include <functional>

#include "src/cpds/postponed.hpp"

namespace dod::cpds {

// Factorizes the matrix of the current factor once, in the units that it has.
using Attempt = std::function<int32_t(PivotReport&)>;

// Makes attempts, each in other units, until some serve, and lets rows wait that should. `pivots`
// are those of the factor that stays. All processes call this; compiled in units.cpp for every
// type.
template <class T, class I>
int32_t factorize_in_units(Solver<I>& solver, const Attempt& attempt, roz::Pivots& pivots);

}  // namespace dod::cpds
