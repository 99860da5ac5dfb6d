// Repeated solves with the lower triangle of a handle, after optimize, against our solve in natural
// order and Eigen, with one column and a few by rows; all with 32-bit integers.
#include <dod/sparse.h>
#include <dod/spblas.h>

#include <memory>

#include "bench/spblas/matrices.hpp"

#if __has_include(<eigen3/Eigen/SparseCore>)
#include <eigen3/Eigen/SparseCore>
#define HAS_EIGEN
#endif

namespace {

// With 32-bit integers, and the columns of the solve.
struct Problem {
  std::vector<double> val;
  std::vector<int32_t> indx, pntr;
  int32_t rows, columns;
  std::vector<double> x, y;

  Problem(bench::Matrix a, int32_t columns)
      : val(std::move(a.val)),
        indx(a.indx.begin(), a.indx.end()),
        pntr(a.pntr.begin(), a.pntr.end()),
        rows(int32_t(pntr.size() - 1)),
        columns(columns),
        x(int64_t{rows} * columns, 1),
        y(x.size()) {}
};

// prepare(problem) returns what is timed.
template <class Prepare>
bench::Subject subject(const char* name, int32_t columns, Prepare prepare) {
  return {name, "", [=](int64_t entries) -> std::function<void()> {
            return prepare(std::make_shared<Problem>(bench::poisson(entries), columns));
          }};
}

std::vector<bench::Subject> subjects(int32_t columns) {
  std::vector<bench::Subject> all;
  all.push_back(subject("ours", columns, [](auto p) {
    const sparse_descr lower{23, 40, 50};
    sparse_handle* a;  // lives as long as the process
    dod_sparse_d_create_csr_i4(&a, 0, p->rows, p->rows, p->pntr.data(), p->pntr.data() + 1,
                               p->indx.data(), p->val.data());
    dod_sparse_set_sm_hint_i4(a, 10, lower, 101, p->columns, 1000);
    dod_sparse_optimize_i4(a);
    return [=] {
      dod_sparse_d_trsm_i4(10, 1, a, lower, 101, p->x.data(), p->columns, p->columns, p->y.data(),
                           p->columns);
    };
  }));
  all.push_back(subject("natural order", columns, [](auto p) {
    return [=] {
      const double one = 1;
      dod_spblas_lp64_dod_dcsrsm("N", &p->rows, &p->columns, &one, "TLNC", p->val.data(),
                                 p->indx.data(), p->pntr.data(), p->pntr.data() + 1, p->x.data(),
                                 &p->columns, p->y.data(), &p->columns);
    };
  }));
#ifdef HAS_EIGEN
  all.push_back(subject("eigen", columns, [](auto p) {
    using Matrix = Eigen::SparseMatrix<double, Eigen::RowMajor, int32_t>;
    return [=] {
      const Eigen::Map<const Matrix> a(p->rows, p->rows, p->val.size(), p->pntr.data(),
                                       p->indx.data(), p->val.data());
      using Columns = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
      Eigen::Map<Columns> y(p->y.data(), p->rows, p->columns);
      y = Eigen::Map<const Columns>(p->x.data(), p->rows, p->columns);
      a.triangularView<Eigen::Lower>().solveInPlace(y);
    };
  }));
#endif
  return all;
}

// The larger ones have 80 and 200 rows along each edge of the cube.
const bench::Comparison one{
    "d_trsv_poisson", {10'000, 7 * 80 * 80 * 80, 7 * 200 * 200 * 200}, subjects(1)};
const bench::Comparison few{"d_trsm_poisson", {10'000, 7 * 80 * 80 * 80}, subjects(8)};

}  // namespace
