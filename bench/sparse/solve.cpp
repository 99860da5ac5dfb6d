// Repeated solves with the lower triangle of a handle, after optimize, against our solve in natural
// order and Eigen, with one column and a few by rows; all with 32-bit integers.
#include <dod/spblas.h>

#include "bench/sparse/problem.hpp"

namespace {

template <class Prepare>
bench::Subject subject(const char* name, int32_t columns, Prepare prepare) {
  return bench::subject(name, "", bench::poisson, columns, prepare);
}

std::vector<bench::Subject> subjects(int32_t columns) {
  std::vector<bench::Subject> all;
  all.push_back(subject("ours", columns, [](auto p) {
    const sparse_descr lower{DOD_SPARSE_TRIANGULAR, DOD_SPARSE_LOWER, DOD_SPARSE_STORED};
    sparse_handle* const a = p->new_handle();
    dod_sparse_set_sm_hint_i4(a, DOD_SPARSE_PLAIN, lower, DOD_SPARSE_BY_ROWS, p->columns, 1000);
    dod_sparse_optimize_i4(a);
    return [=] {
      dod_sparse_d_trsm_i4(DOD_SPARSE_PLAIN, 1, a, lower, DOD_SPARSE_BY_ROWS, p->x.data(),
                           p->columns, p->columns, p->y.data(), p->columns);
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
    return [=] {
      auto y = p->eigen_y();
      y = p->eigen_x();
      bench::eigen_matrix(*p).template triangularView<Eigen::Lower>().solveInPlace(y);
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
