// One call of the factorization that takes a factor by its arrays.
#pragma once

#include <dod/roz_scheduled.h>
#include <gtest/gtest.h>

#include "tests/roz/factor.hpp"

namespace test {

// Calls the factorization routine that fits an element type, an integer type and a layout, on
// arrays that a FactorArrays object holds. The macro makes one specialisation per pair of types
// with four routines, and Factorization::run picks among them by the layout and by `scheduled`.
// Callers set the inputs first, then call run, which writes the factor through the reference `f`
// and leaves counters and diagonals in its own members.
template <class T, class I>
struct FactorExports;
#define FACTOR_EXPORTS(p, I, Context, kind, T, R)                                  \
  template <>                                                                      \
  struct FactorExports<T, I> {                                                     \
    static constexpr auto* same_size = dod_roz_##p##blkl_ll_##kind;                \
    static constexpr auto* vary = dod_roz_##p##blkl_ll_vbsr_##kind;                \
    static constexpr auto* scheduled_same_size = dod_roz_##p##blkl_omp_zel_##kind; \
    static constexpr auto* scheduled_vary = dod_roz_##p##blkl_omp_zel_vbsr_##kind; \
  };
DOD_ROZ_FOR_EACH(FACTOR_EXPORTS)
#undef FACTOR_EXPORTS

enum class Method { kCholesky, kDiagonalPivots, kBunchKaufman, kLu };

// One call of the factorization, with what it leaves besides the factor.
template <class T, class I>
struct Factorization {
  // Held by reference, so the arrays have to outlive this object, and a second run works on what
  // the first one left in them.
  FactorArrays<T, I>& f;
  Method method;
  int threads = 8;
  double pivot_eps = 0;
  // These two, `schur`, `is_filled` and `keeps_rows` reach only the routines without a schedule.
  I schur_mode = 0, nschur = 0;
  bool scheduled = false;   // with the function for callers who divide the supernodes
  bool is_filled = false;   // the panels have the matrix's values already
  bool keeps_rows = false;  // in their places

  // They start at -7 so that a counter the routine doesn't write differs from a real 0. run
  // doesn't reset them, so a second run on the same object begins with the results of the first.
  I replaced = -7, positive = -7, negative = -7, error = -7;
  // run gives the two diagonals their size, but not `schur`: a caller who wants a Schur complement
  // has to size it beforehand.
  Vector<T> schur = {}, matrix_diagonal = {}, pivots = {};
  std::vector<I> done = {};

  I run() {
    const auto view = f.view();
    const auto updates = f.structure.updates();
    const I nthreads = threads, n = I(f.blocks), nsuper = I(view.nsuper), tmp_len = 0, quiet = 0;
    // The flag is inverted: 0 goes with kBunchKaufman and 1 with the other methods.
    const I bunch_kaufman = method != Method::kBunchKaufman, scaling = f.options.scaled;
    const I unsym = method == Method::kLu;
    // Scaled LU shares type 2 with both symmetric indefinite methods; Cholesky and unscaled LU
    // have type 0.
    const I fact_type =
        method == Method::kCholesky || (method == Method::kLu && !f.options.scaled) ? 0 : 2;
    const I sign = f.options.shape == Shape::kHermitian ? -1 : 1, diagonals = 1, bs = I(f.bs);
    const Real<T> eps = Real<T>(pivot_eps);
    int64_t total = 0;
    for (int64_t s = 0; s < nsuper; ++s) {
      const int64_t width = view.columns(s).length;
      if (width > 0) total += width * view.row_count(s);
    }
    std::vector<I> order(nsuper);
    // One-based numbers with alternating signs: four supernodes give -1, 2, -3, 4.
    for (I s = 0; s < nsuper; ++s) order[s] = s % 2 ? s + 1 : -(s + 1);
    done.assign(nsuper, 0);
    // The first element also carries an input, whether the values come by rows. Without supernodes
    // there is no such element to write.
    if (nsuper > 0) done[0] = f.options.by_rows;
    // Elements the routine leaves alone stay NaN, which equals no number. After a scheduled run
    // both diagonals are still all NaN, as that call doesn't take them.
    matrix_diagonal.assign(f.order, T(NAN));
    pivots.assign(f.order, T(NAN));

    const bool varies = f.options.layout == Layout::kVariable;
    if (scheduled) {
      // The pack adds the arrays that only the variable layout needs at the end, so both layouts
      // share one argument list.
      const auto call = [&](auto* routine, auto... more) {
        return routine(nullptr, f.val_col.data(), f.a.data(), &nthreads, &n, &nsuper, &total,
                       nullptr, view.xlindx, view.lindx, view.xlnz, view.lnz, nullptr, nullptr,
                       &tmp_len, nullptr, updates.nupd, updates.xupd, nullptr, view.xsuper,
                       view.ipiv, f.ia.data(), f.apos.data(), f.avpos.data(), f.perm.data(),
                       nullptr, nullptr, &quiet, &quiet, &error, nullptr, view.xunz, view.unz,
                       f.iau.data(), f.aposu.data(), view.jpiv, &replaced, &eps, f.scale.data(),
                       &bunch_kaufman, &scaling, &negative, &positive, f.arow.data(), done.data(),
                       nullptr, nullptr, updates.updsn, updates.updlen, &unsym, &fact_type, &sign,
                       order.data(), nullptr, &bs, more...);
      };
      return varies ? call(FactorExports<T, I>::scheduled_vary, view.xlnzv, view.lindx_off,
                           f.avoff.data(), view.xblk)
                    : call(FactorExports<T, I>::scheduled_same_size);
    }
    const auto call = [&](auto* routine, auto... more) {
      return routine(nullptr, f.val_col.data(), f.a.data(), &nthreads, &n, &nsuper, &total,
                     view.xlindx, view.lindx, view.xlnz, view.lnz, nullptr, nullptr, &tmp_len,
                     nullptr, updates.nupd, updates.xupd, f.snode.data(), view.xsuper,
                     keeps_rows ? nullptr : view.ipiv, is_filled ? nullptr : f.ia.data(),
                     f.apos.data(), f.avpos.data(), f.perm.data(), nullptr, &quiet, &error, nullptr,
                     view.xunz, view.unz, f.iau.data(), f.aposu.data(), view.jpiv, &replaced, &eps,
                     f.scale.data(), &bunch_kaufman, &scaling, &negative, &positive, f.arow.data(),
                     done.data(), updates.updsn, updates.updlen, &unsym, &fact_type, &sign,
                     &schur_mode, &nschur, schur.data(), matrix_diagonal.data(), pivots.data(),
                     &diagonals, &bs, order.data(), more...);
    };
    return varies ? call(FactorExports<T, I>::vary, nullptr, view.xlnzv, view.lindx_off,
                         f.avoff.data(), view.xblk)
                  : call(FactorExports<T, I>::same_size);
  }
};

// Element types with both types of integers, for typed tests.
template <class T, class I>
struct Pair {
  using Element = T;
  using Integer = I;
};
using Pairs =
    testing::Types<Pair<double, int64_t>, Pair<float, int64_t>, Pair<dod_complex_double, int64_t>,
                   Pair<dod_complex_float, int64_t>, Pair<double, int32_t>, Pair<float, int32_t>,
                   Pair<dod_complex_double, int32_t>, Pair<dod_complex_float, int32_t>>;

// The pattern of a dense matrix, whose supernodes are as wide as any.
inline SparseMatrix<double> full(int64_t n) {
  // Only the pattern is set, and `a` stays empty. Indices count from 1 and cover the upper
  // triangle: n = 3 gives ia = 1, 4, 6, 7 and ja = 1, 2, 3, 2, 3, 3.
  SparseMatrix<double> m;
  m.shape = m.kSymmetric;
  m.n = n;
  for (int64_t i = 1; i <= n; ++i) {
    m.ia.push_back(int64_t(m.ja.size()) + 1);
    for (int64_t j = i; j <= n; ++j) m.ja.push_back(j);
  }
  // Closes the last row, so that ia has n + 1 elements even for n = 0.
  m.ia.push_back(int64_t(m.ja.size()) + 1);
  return m;
}

}  // namespace test
