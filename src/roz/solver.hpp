// A handle's solver as every exported function reaches it: dod_roz_zazive and all others that
// factorize or solve through a handle go these ways.
#pragma once

#include <dod/serv.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <memory>

#include "src/roz/context.hpp"
#include "src/service/team.hpp"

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

template <class I>
Solver<I>* solver_in(void** handle) {
  return solver_at<Solver<I>>(handle[0]);
}

// The phases return an error of context.hpp, throw std::bad_alloc, and are compiled in solver.cpp
// for both widths of integers. The first one makes the solver; the others need one that has been
// analysed for this type of matrix and so many rows.
template <class I>
int32_t analyse(const Call<I>& call, std::unique_ptr<Solver<I>>& result);
// `given` is a copy of the solver's context on which the caller runs this step, or null.
template <class I>
int32_t factorize(const Call<I>& call, Solver<I>& solver, Context<I>* given = nullptr);
// `part` is 0 for the whole solve, or one step of it: 1 forward, 2 diagonal, 3 backward.
template <class I>
int32_t solve(const Call<I>& call, int part, const Solver<I>& solver);

// Whether a solver has a factor of such elements to solve with.
template <class T, class I>
bool has_factor(const Solver<I>* solver, int64_t matrix_index) {
  return solver && solver->template has_elements<T>() && matrix_index >= 0 &&
         matrix_index < int64_t(solver->factors.size()) &&
         solver->factors[matrix_index].can_solve(0);
}

// The solve alone, for vectors without gaps and with what vazav says of the matrix. Returns an
// error as above.
template <class T, class I>
int32_t solve_plainly(const Solver<I>& solver, I matrix_number, const I* vazav,
                      const Matrix<const T>& b, const Matrix<T>& x) {
  std::array<I, 64> settings;
  std::copy_n(vazav, settings.size(), settings.begin());
  for (const Setting more : {kInPlace, kRefinement, kResidual, kPartial}) settings[more] = 0;
  return solve(Call<I>{.mnum = matrix_number,
                       .phase = 33,
                       .n = I(b.rows),
                       .nrhs = I(b.columns),
                       .vazav = settings.data(),
                       .b = const_cast<T*>(b.data),
                       .x = x.data},
               0, solver);
}

}  // namespace dod::roz
