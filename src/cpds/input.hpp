// Calls whose data lie on many processes, as if process 0 had brought everything.
#pragma once

#include "src/cpds/pieces.hpp"

namespace dod::cpds {

template <class I>
struct Gathered {
  roz::Call<I> call;

  Pieces pieces;
  Buffer<I> ia, ja;
  Buffer<char> a, b, x;
};

// Brings what some phases read to process 0, and solutions that the caller has already if these
// are to be refined.
template <class I>
int32_t gather(const roz::Phases& phases, const roz::Call<I>& call, const Solver<I>& solver,
               Gathered<I>& whole, bool has_solutions = false);
// Gives the solution to those who want it.
template <class I>
void distribute(Gathered<I>& whole, const Solver<I>& solver, const roz::Call<I>& call);

}  // namespace dod::cpds
