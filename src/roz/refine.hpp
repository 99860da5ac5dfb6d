// Solutions that can be trusted: solves with a factor that go on until the solution is right.
#pragma once

#include <cmath>

#include "src/roz/linear_system.hpp"

namespace dod::roz {

// Norms of residuals are the root of their mean square over the size of the first right-hand side
// that isn't zero.

// A refinement as callers ask for it. All columns together are corrected until the norm is below
// the tolerance or has stopped to shrink.
struct Refinement {
  int steps;
  float tolerance;
  bool precise;           // residuals in twice the working precision
  bool over_all = false;  // norms are relative to those of all right-hand sides over their elements

  int residuals = 0;  // out: how many were looked at before it stopped, else the steps

  // From the settings of dod_roz_zazive: negative steps are precise, the tolerance is a power of
  // ten.
  Refinement(int64_t steps, int64_t power)
      : steps(int(std::abs(steps))),
        tolerance(power ? std::pow(10.F, float(power)) : 0),
        precise(steps < 0) {}
};
// x has no gaps between its columns. Returns 0, the error of a solve, whose correction isn't
// applied, or -2 when memory is short.
template <class T, class I>
int32_t refine(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
               Refinement& refinement);

// Finds the norm for a solution; returns 0, or -2 when memory is short.
template <class T, class I>
int32_t find_norm(const LinearSystem<T, I>& system, const Matrix<const T>& b,
                  const Matrix<const T>& x, const Refinement& refinement, float& norm);

// Looks at each column of a solution, unless the factor can be trusted fully, and corrects those
// that are wrong by more than rounding, in the end with GMRES. Returns 0; kNotSolved if a column
// stays wrong, as with a singular matrix; or as refine() does. Columns whose right-hand sides
// aren't finite are left as they are. `steps` takes the solves for corrections.
template <class T, class I>
int32_t make_right(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
                   int& steps);

}  // namespace dod::roz
