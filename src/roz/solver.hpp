// A handle's solver as every exported function reaches it: dod_roz_zazive and all others that
// factorize or solve through a handle go these ways.
#pragma once

#include <dod/serv.h>

#include <algorithm>
#include <iterator>
#include <memory>

#include "src/roz/context.hpp"

namespace dod::roz {

// The arguments of dod_roz_zazive.
template <class I>
struct Call {
  I maxfct, mnum, mtype, phase, n;
  const void* a;
  const I *ia, *ja, *perm;
  I nrhs;
  I* vazav;
  I msglvl;
  void *b, *x;
};

// What a phase runs: 1 the analysis, 2 the factorization, 3 the solve or one part of it.
struct Phases {
  int phase, first, last, part;

  bool factorizes() const { return first <= 2 && last >= 2; }
  bool solves() const { return last == 3; }
};
constexpr Phases kPhases[] = {{11, 1, 1, 0},  {12, 1, 2, 0},  {13, 1, 3, 0},
                              {22, 2, 2, 0},  {23, 2, 3, 0},  {33, 3, 3, 0},
                              {331, 3, 3, 1}, {332, 3, 3, 2}, {333, 3, 3, 3}};
// Null for a phase that isn't known.
inline const Phases* find_phases(int64_t phase) {
  const Phases* const found = std::find_if(std::begin(kPhases), std::end(kPhases),
                                           [=](const Phases& p) { return p.phase == phase; });
  return found == std::end(kPhases) ? nullptr : found;
}

// The solver that a handle holds, or null.
template <class I>
Solver<I>*& solver_in(void** handle) {
  return reinterpret_cast<Solver<I>*&>(handle[0]);
}

// While it lives, the solver's steps get no more threads from the calling one.
class ThreadLimit {
 public:
  explicit ThreadLimit(int threads) : before_(dod_serv_set_num_threads_local(threads)) {}
  ~ThreadLimit() { dod_serv_set_num_threads_local(before_); }
  ThreadLimit(const ThreadLimit&) = delete;

 private:
  const int before_;
};

// The phases on a solver that has been analysed for this type of matrix and so many rows. They
// return an error of context.hpp, throw std::bad_alloc, and are compiled in solver.cpp for both
// widths of integers.
template <class I>
int32_t factorize(const Call<I>& call, Solver<I>& solver);
// `part` is 0 for the whole solve, or one step of it: 1 forward, 2 diagonal, 3 backward.
template <class I>
int32_t solve(const Call<I>& call, int part, const Solver<I>& solver);

}  // namespace dod::roz
