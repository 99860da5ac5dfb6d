// Solutions that can be trusted: solves with a factor that go on until the solution is right.
#pragma once

#include <algorithm>
#include <cmath>

#include "src/roz/linear_system.hpp"

namespace dod::roz {

// Norms of residuals are the root of their mean square over the size of the first right-hand side
// that isn't zero, or over 1 if all are.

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
// aren't finite are left as they are, and those that stay wrong get the best that was found.
// `steps` takes the solves for corrections.
template <class T, class I>
int32_t make_right(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
                   int& steps);

// Solves for a solution that is known, whose elements are all as large in the units of the factor,
// but zero in rows with a 1 in `zeros`. Returns 0, kNotSolved if something else comes out, or as
// refine() does.
template <class T, class I>
int32_t try_out(const LinearSystem<T, I>& system, const char* zeros = nullptr);

// ---- Whole solves

// What a caller asks of a solve beside the solutions, and what he gets to know.
struct Request {
  Refinement refinement;  // without steps, the library corrects what is wrong
  bool has_solutions;     // which are only refined
  bool wants_norm;        // of the residual

  int corrections = 0;  // out: how often solutions were looked at or corrected
  float norm = 0;       // out

  // How many columns are solved with at a time: enough for fast products, and a bound for the
  // memory. What callers ask for concerns all of them at once.
  int64_t together(int64_t columns) const {
    constexpr int64_t kTogether = 128;
    return refinement.steps != 0 || wants_norm ? columns : std::min(columns, kTogether);
  }
};

// The whole solve with a scaled system, for b and solutions in the caller's units. x has what is to
// be refined, and may be changed; the solutions go to `result`, which may be x. Where the rows are
// scaled, `room` is for as many columns as are solved with at a time. Returns kNotSolved also where
// a solution or right-hand side leaves the range of numbers; then `result` has the best that was
// found, and after other errors nothing.
template <class T, class I>
int32_t solve_scaled(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
                     const Matrix<T>& result, T* room, Request& request);

}  // namespace dod::roz
