// Repeated products of a handle with a vector, after optimize, against our product without a
// handle, Eigen and librsb; all with 32-bit integers.
#include <dod/sparse.h>
#include <dod/spblas.h>

#include <memory>

#include "bench/spblas/matrices.hpp"

#if __has_include(<eigen3/Eigen/SparseCore>)
#include <eigen3/Eigen/SparseCore>
#define HAS_EIGEN
#endif
#if __has_include(<rsb.h>)
#include <rsb.h>
#define HAS_RSB
#endif

namespace {

// With 32-bit integers, and the vectors that it is multiplied with.
struct Problem {
  std::vector<double> val;
  std::vector<int32_t> indx, pntr;
  int32_t rows;
  std::vector<double> x, y;

  explicit Problem(bench::Matrix a)
      : val(std::move(a.val)),
        indx(a.indx.begin(), a.indx.end()),
        pntr(a.pntr.begin(), a.pntr.end()),
        rows(int32_t(pntr.size() - 1)),
        x(rows, 1),
        y(rows) {}
};
using Make = bench::Matrix (*)(int64_t);

// prepare(problem) returns what is timed.
template <class Prepare>
bench::Subject subject(const char* name, const char* file, Make make, Prepare prepare) {
  return {name, file, [=](int64_t entries) -> std::function<void()> {
            return prepare(std::make_shared<Problem>(make(entries)));
          }};
}

bench::Subject ours(Make make) {
  return subject("ours", "", make, [](auto p) {
    const sparse_descr general{20, 40, 50};
    sparse_handle* a;  // lives as long as the process
    dod_sparse_d_create_csr_i4(&a, 0, p->rows, p->rows, p->pntr.data(), p->pntr.data() + 1,
                               p->indx.data(), p->val.data());
    dod_sparse_set_mv_hint_i4(a, 10, general, 1000);
    dod_sparse_optimize_i4(a);
    return [=] { dod_sparse_d_mv_i4(10, 1, a, general, p->x.data(), 0, p->y.data()); };
  });
}

bench::Subject csrmv(Make make) {
  return subject("csrmv", "", make, [](auto p) {
    return [=] {
      const double one = 1, zero = 0;
      dod_spblas_lp64_dod_dcsrmv("N", &p->rows, &p->rows, &one, "GLNC", p->val.data(),
                                 p->indx.data(), p->pntr.data(), p->pntr.data() + 1, p->x.data(),
                                 &zero, p->y.data());
    };
  });
}

std::vector<bench::Subject> subjects(Make make) {
  std::vector<bench::Subject> all = {ours(make), csrmv(make)};
#ifdef HAS_EIGEN
  all.push_back(subject("eigen", "", make, [](auto p) {
    using Matrix = Eigen::SparseMatrix<double, Eigen::RowMajor, int32_t>;
    return [=] {
      const Eigen::Map<const Matrix> a(p->rows, p->rows, p->val.size(), p->pntr.data(),
                                       p->indx.data(), p->val.data());
      Eigen::Map<Eigen::VectorXd>(p->y.data(), p->rows).noalias() =
          a * Eigen::Map<const Eigen::VectorXd>(p->x.data(), p->rows);
    };
  }));
#endif
#ifdef HAS_RSB
  all.push_back(subject("librsb", "librsb.so.0", make, [](auto p) {
    bench::function<decltype(rsb_lib_init)>("rsb_lib_init")(RSB_NULL_INIT_OPTIONS);
    const auto* const a = bench::function<decltype(rsb_mtx_alloc_from_csr_const)>(
        "rsb_mtx_alloc_from_csr_const")(p->val.data(), p->pntr.data(), p->indx.data(),
                                        int32_t(p->val.size()), RSB_NUMERICAL_TYPE_DOUBLE, p->rows,
                                        p->rows, 1, 1, RSB_FLAG_DEFAULT_RSB_MATRIX_FLAGS, nullptr);
    const auto spmv = bench::function<decltype(rsb_spmv)>("rsb_spmv");
    return [=] {
      const double one = 1, zero = 0;
      spmv(RSB_TRANSPOSITION_N, &one, a, p->x.data(), 1, &zero, p->y.data(), 1);
    };
  }));
#endif
  return all;
}

bench::Comparison compare(const char* name, Make make) {
  return {name, {10'000, 1'000'000, 10'000'000}, subjects(make)};
}

const bench::Comparison comparisons[] = {compare("d_mv_poisson", bench::poisson),
                                         compare("d_mv_banded", bench::banded),
                                         compare("d_mv_power_law", bench::power_law)};

}  // namespace
