// Solutions that can be trusted: residuals on all threads, and solves with a factor that go on
// until the solution is right. All of it works on plain views, in the caller's order of rows.
#pragma once

#include <cmath>
#include <functional>

#include "core/blas/matrix.hpp"
#include "core/roz/columns.hpp"
#include "core/service/arithmetic.hpp"

namespace dod::roz {

// op(A) for a sparse matrix, whose products are summed up row by row.
template <class T, class I>
struct SparseOperand {
  Pattern<I> pattern;
  const T* values;
  bool hermitian = false;  // of a triangle: what it leaves out is conjugated
  Operation operation = Operation::kPlain;
  const Columns<I>* columns = nullptr;  // of the pattern; a whole matrix as it is needs none

  int64_t size() const { return pattern.n; }
};

// r = b - op(A) x, summed up in twice the working precision if `precise`.
template <class T, class I>
void find_residual(const SparseOperand<T, I>& a, const Matrix<const T>& b, const Matrix<const T>& x,
                   const Matrix<T>& r, bool precise, int threads);

// op(A) x = b, and what solves it more or less well.
template <class T, class I>
struct LinearSystem {
  SparseOperand<T, I> a;
  // x = op(A)^-1 b, as well as a factor does it. Returns 0 or an error, with which all ends.
  std::function<int32_t(const Matrix<const T>& b, const Matrix<T>& x)> solve;
  int threads = 1;
  // Whether the factor's pivots are such as a singular matrix has, too.
  bool nearly_singular = false;
  // Where rows of A have been scaled by powers of two: the exponents, for norms as they were.
  const int32_t* row_exponents = nullptr;
};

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

// Looks at each column of a solution and corrects those that are wrong by more than rounding, in
// the end with GMRES. Returns 0; kNotSolved if a column stays wrong, as with a singular matrix; or
// as refine() does. Columns whose right-hand sides aren't finite are left as they are. `steps`
// takes the solves for corrections.
template <class T, class I>
int32_t make_right(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
                   int& steps);

}  // namespace dod::roz
