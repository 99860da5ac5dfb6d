// Solves with factors given by their arrays, and the factors that each way of solving is tried on.
#pragma once

#include "tests/roz/factorization.hpp"

namespace test {

// Drives the blocked solve routines directly on factors held as plain arrays and measures how well
// the answers fit. each_solve builds a matrix, runs a Factorization on it and hands the factor
// with a method, an operation and a number of vectors to the caller's check. Solution::run takes
// such a factor, derives the routine's flags from the method and the shape, picks the routine by
// layout and scheduling, and solves in place. residual then compares the result with the dense
// copy that the factor keeps. Solution must be given the method that made the factor, since it
// can't find that out from the arrays.
template <class T, class I>
struct SolveExports;
// Ties a pair of scalar and integer types to its four routines, so that templates can pick by type
// what the C names tell apart by a letter and a suffix.
#define SOLVE_EXPORTS(p, I, Context, kind, T, R)                                     \
  template <>                                                                        \
  struct SolveExports<T, I> {                                                        \
    static constexpr auto* same_size = dod_roz_##p##blkslv_ll_##kind;                \
    static constexpr auto* vary = dod_roz_##p##blkslv_ll_vbsr_##kind;                \
    static constexpr auto* scheduled_same_size = dod_roz_##p##blkslv_omp_zel_##kind; \
    static constexpr auto* scheduled_vary = dod_roz_##p##blkslv_omp_zel_vbsr_##kind; \
  };
DOD_ROZ_FOR_EACH(SOLVE_EXPORTS)
#undef SOLVE_EXPORTS

enum Operation { kPlain, kTransposed, kConjugated };
// The numbers go to the routine as they are, so the order counts: 0 is the whole solve, and 1, 2
// and 3 are its steps.
enum Phase { kAll, kForward, kDiagonal, kBackward };

// One call of the solve, for vectors in the factor's order.
template <class T, class I>
struct Solution {
  FactorArrays<T, I>& f;
  Method method;
  Operation operation = kPlain;
  int threads = 8;
  // With the function for callers who divide the supernodes, which takes one vector.
  bool scheduled = false;
  // Supernodes count from 1 and both ends belong to the range. last reads f, so f has to be
  // declared before it. These three only reach the routine that isn't scheduled.
  I first = 1, last = I(f.structure.nsuper), range_mode = 0;

  // x holds the right-hand sides on entry and the solutions on return, one column of f.order
  // numbers after the other.
  I run(Vector<T>& x, Phase part = kAll, I forward_with_d = 0) const {
    const auto view = f.view();
    // n and ldw count blocks but x counts scalars, so the number of vectors comes from f.order: 7
    // * f.order numbers are 7 vectors.
    const I bs = I(f.bs), n = I(f.blocks), nthreads = threads, nrhs = I(x.size() / f.order);
    const I ldw = n, nsuper = I(view.nsuper), diagpiv = method != Method::kBunchKaufman;
    const I control[] = {0, range_mode}, unsym = method == Method::kLu;
    // Both comparisons belong to the condition. Cholesky and LU share 0 and are told apart by
    // unsym.
    const I ftype = method == Method::kDiagonalPivots || method == Method::kBunchKaufman ? 2 : 0;
    const I symm = f.options.shape == Shape::kHermitian ? -1 : 1, phase = part, trans = operation;
    const bool varies = f.options.layout == Layout::kVariable;
    // Starts as something other than 0, so a routine that never writes it can't pass for a
    // success.
    I status = -7;
    if (scheduled) {
      // One mark for each supernode, with a number that the routine has to replace by -1 before it
      // returns.
      std::vector<I> marks(nsuper, 777);
      const auto call = [&](auto* routine, auto... more) {
        routine(&bs, &n, nullptr, nullptr, nullptr, &nsuper, view.xsuper, view.xlindx, view.lindx,
                view.xlnz, view.lnz, view.xunz, view.unz, view.ipiv, view.jpiv, x.data(), &diagpiv,
                &nthreads, nullptr, marks.data(), &ftype, &unsym, &symm, &phase, &trans, &status,
                more...);
      };
      varies ? call(SolveExports<T, I>::scheduled_vary, view.xlnzv, view.lindx_off, view.xblk)
             : call(SolveExports<T, I>::scheduled_same_size);
      EXPECT_EQ(marks, std::vector<I>(nsuper, -1));
      return status;
    }
    // The routines for blocks of varying size take three more arrays at the end; for one size the
    // pack is empty.
    const auto call = [&](auto* routine, auto... more) {
      return routine(&bs, &n, &nthreads, &nrhs, &ldw, &nsuper, &first, &last, view.xsuper,
                     view.xlindx, view.lindx, view.xlnz, view.lnz, view.xunz, view.unz, view.ipiv,
                     view.jpiv, x.data(), &diagpiv, control, &ftype, &unsym, &symm, &phase, &trans,
                     &forward_with_d, &status, more...);
    };
    const I result = varies ? call(SolveExports<T, I>::vary, view.xlnzv, view.lindx_off, view.xblk)
                            : call(SolveExports<T, I>::same_size);
    EXPECT_EQ(result, status);
    return result;
  }
};

// The largest |op(A) x - b| in units of the rounding of the largest sum that it comes from.
template <class T, class I>
double residual(const FactorArrays<T, I>& f, Operation operation, const Vector<T>& x,
                const Vector<T>& b) {
  const int64_t n = f.order;
  double worst = 0, largest = 0;
  for (size_t column = 0; column < x.size(); column += n) {
    for (int64_t i = 0; i < n; ++i) {
      // Sums in the wider type, so that the check's own rounding stays small beside the error it
      // measures.
      Wide<T> sum = -Wide<T>(b[column + i]);
      double size = double(std::abs(b[column + i]));
      for (int64_t j = 0; j < n; ++j) {
        // dense is stored by columns: element (i, j) is at i + j * n, and that of the transpose at
        // j + i * n.
        const T a = operation == kPlain ? f.dense[i + j * n]
                                        : conj_if(operation == kConjugated, f.dense[j + i * n]);
        if (a == T(0)) continue;
        sum = multiply_add(sum, Wide<T>(a), Wide<T>(x[column + j]));
        size += double(std::abs(a)) * double(std::abs(x[column + j]));
      }
      const double error = double(std::abs(sum));
      worst = error <= worst ? worst : error;
      largest = std::max(largest, size);
    }
  }
  // One scale serves all rows and vectors. In double, an error of 8.9e-16 where the largest sum is
  // 4 gives about 1.
  return worst / (largest * std::numeric_limits<Real<T>>::epsilon());
}

// Calls check(factor, method, operation, number of vectors) for factors of every kind and layout.
template <class T, class I, class Check>
void each_solve(const Check& check) {
  struct Case {
    Method method;
    Shape shape;
    double dominance;
    bool dense = false;  // one supernode, where pivots can be chosen among all rows
    bool scaled = false;
  };
  const Shape one = is_complex<T> ? Shape::kHermitian : Shape::kSymmetric;
  for (const Layout layout : {Layout::kScalar, Layout::kFixed, Layout::kVariable}) {
    // Eight cases in three layouts make 24 factors, and three operations with two counts make 144
    // checks for a pair of types.
    for (const Case& c : {Case{Method::kCholesky, one, 2},
                          {Method::kDiagonalPivots, Shape::kSymmetric, -1.2},
                          {Method::kDiagonalPivots, Shape::kHermitian, -1.2, false, true},
                          {Method::kBunchKaufman, Shape::kSymmetric, 0, true},
                          {Method::kBunchKaufman, Shape::kHermitian, 0, true},
                          {Method::kBunchKaufman, Shape::kHermitian, -1.2},
                          {Method::kLu, Shape::kUnsymmetric, 0, true},
                          {Method::kLu, Shape::kUnsymmetric, -1.2, false, true}}) {
      FactorArrays<T, I> f(c.dense ? full(31) : laplacian<double>(9, 2),
                           {c.shape, layout, c.dominance, false, c.scaled});
      // A failed assertion returns from each_solve, so the factors after it aren't tried.
      ASSERT_EQ((Factorization<T, I>{f, c.method, 2}.run()), 0);
      for (const Operation operation : {kPlain, kTransposed, kConjugated}) {
        for (const int64_t count : {1, 7}) {
          SCOPED_TRACE(testing::Message()
                       << "method " << int(c.method) << " shape " << int(c.shape) << " layout "
                       << int(layout) << " operation " << operation << " vectors " << count);
          check(f, c.method, operation, count);
        }
      }
    }
  }
}

}  // namespace test
