// Solves with a sparse triangle, for one and for 64 right-hand sides, against Eigen and librsb; all
// with 32-bit integers.
#include <dod/spblas.h>

#include <memory>

#include "bench/spblas/peers.hpp"

namespace {

using bench::Make;

// The lower triangle, and right-hand sides by columns.
struct Problem {
  std::vector<double> val;
  // Row i lies at pntr[i] - 1 up to but not including pntr[i + 1] - 1 in val and indx. The leading
  // 1 is the start of the first row, so that pntr has one element more than there are rows.
  std::vector<int32_t> indx, pntr{1};  // counted from 1
  int32_t rows = 0, columns;
  std::vector<double> b, x;

  Problem(const bench::Matrix& a, int32_t columns) : columns(columns) {
    // The member rows is itself the loop counter and ends as the order of the matrix.
    for (; rows < a.rows(); ++rows) {
      for (int64_t entry = a.pntr[rows]; entry < a.pntr[rows + 1]; ++entry) {
        // The diagonal stays. Of the seven entries in an inner row of the Poisson matrix four
        // remain, of the 25 in a banded one 13.
        if (a.indx[entry] > rows) continue;
        indx.push_back(int32_t(a.indx[entry]) + 1);
        val.push_back(a.val[entry]);
      }
      pntr.push_back(int32_t(val.size()) + 1);
    }
    // The product is taken in 64 bits: with 64 columns, 32 bits would overflow from 33,554,432
    // rows on.
    b.assign(int64_t{rows} * columns, 1);
    x = b;
  }
  // Counted from 0.
  Problem& from_zero() {
    // This changes the arrays in place and may be called only once for a Problem. Each subject has
    // a Problem of its own, so the others still count from 1.
    for (int32_t& column : indx) --column;
    for (int32_t& position : pntr) --position;
    return *this;
  }
};

std::vector<bench::Subject> subjects(Make make, int32_t columns) {
  const auto subject = [=](const char* name, const char* file, auto prepare) {
    return bench::Subject{name, file, [=](int64_t entries) -> std::function<void()> {
                            // About half of the entries are dropped with the upper triangle, hence
                            // twice as many are asked for.
                            return prepare(std::make_shared<Problem>(make(2 * entries), columns));
                          }};
  };
  std::vector<bench::Subject> all = {subject("ours", "", [](auto p) {
    return [=] {
      const double one = 1;
      if (p->columns == 1) {
        dod_spblas_lp64_dod_dcsrsv("N", &p->rows, &one, "TLNF", p->val.data(), p->indx.data(),
                                   p->pntr.data(), p->pntr.data() + 1, p->b.data(), p->x.data());
      } else {
        // Both b and x lie by columns without gaps, so their leading dimension is the number of
        // rows.
        dod_spblas_lp64_dod_dcsrsm("N", &p->rows, &p->columns, &one, "TLNF", p->val.data(),
                                   p->indx.data(), p->pntr.data(), p->pntr.data() + 1, p->b.data(),
                                   &p->rows, p->x.data(), &p->rows);
      }
    };
  })};
#ifdef HAS_EIGEN
  all.push_back(subject("eigen", "", [](auto p) {
    p->from_zero();
    return [=] {
      Eigen::Map<Eigen::MatrixXd> x(p->x.data(), p->rows, p->columns);
      // The solve overwrites its right-hand sides, so they are copied from b first. Otherwise a
      // second call would start from the solution of the first.
      x = Eigen::Map<const Eigen::MatrixXd>(p->b.data(), p->rows, p->columns);
      bench::eigen_matrix(*p).template triangularView<Eigen::Lower>().solveInPlace(x);
    };
  }));
#endif
#ifdef HAS_RSB
  all.push_back(subject("librsb", "librsb.so.0", [](auto p) {
    p->from_zero();
    // The matrix is converted and the routine looked up during preparation, so that a call of the
    // returned function only solves.
    const auto* const a = bench::rsb_matrix(*p, RSB_FLAG_LOWER_TRIANGULAR);
    const auto spsm = bench::function<decltype(rsb_spsm)>("rsb_spsm");
    return [=] {
      const double one = 1, zero = 0;
      spsm(RSB_TRANSPOSITION_N, &one, a, p->columns, RSB_FLAG_WANT_COLUMN_MAJOR_ORDER, &zero,
           p->b.data(), p->rows, p->x.data(), p->rows);
    };
  }));
#endif
  return all;
}

const bench::Comparison comparisons[] = {
    {"dcsrsv_poisson", {10'000, 10'000'000}, subjects(bench::poisson, 1)},
    {"dcsrsv_banded", {10'000, 10'000'000}, subjects(bench::banded, 1)},
    {"dcsrsm_poisson", {100'000, 10'000'000}, subjects(bench::poisson, 64)},
    {"dcsrsm_banded", {100'000, 10'000'000}, subjects(bench::banded, 64)}};

}  // namespace
